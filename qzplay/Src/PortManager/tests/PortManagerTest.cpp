/*
 * Tests the port manager on instances of its own, without graphs: which callbacks still run, what
 * its destructor waits for, and how the ports with sound are kept. What the callbacks use is
 * declared before the manager, whose destructor joins their threads first.
 */
#include "qzplay/Src/PortManager/PortManager.h"

#include <gtest/gtest.h>

#include <atomic>

#include "platform/event.h"

namespace {

using namespace qzplay;

TEST(PortManager, CallsOnlyForThePlayThatAskedForIt) {
    std::atomic<int> calls = 0;
    platform::Event called;
    CPortMgr ports;
    ports.SetPortState(3, PortState::Playing);
    {
        // Holds both calls back until the port has stopped and started again. The first has noted
        // 0 ended plays and finds 1, so its 100 is never added.
        const CKWAutoMutexLock busy(ports.GetMutex(3));
        ports.CallWhilePlaying(3, [&] { calls += 100; });
        ports.SetPortState(3, PortState::Stopped);
        ports.SetPortState(3, PortState::Playing);
        ports.CallWhilePlaying(3, [&] {
            ++calls;
            ports.SetPortState(3, PortState::Free);
            called.set();
        });
    }
    called.wait();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(ports.GetPortState(3), PortState::Free);
}

TEST(PortManager, WaitsAtItsEndForCallsThatRun) {
    std::atomic<bool> ended = false;
    {
        platform::Event inside;
        CPortMgr ports;
        ports.SetPortState(3, PortState::Playing);
        ports.CallWhilePlaying(3, [&] {
            inside.set();
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            ended = true;
        });
        // Without this wait the destructor could set closing_ first, and the call would be
        // skipped.
        inside.wait();
    }
    EXPECT_TRUE(ended);
}

TEST(PortManager, KnowsWhichPortsAreHeard) {
    CPortMgr ports;
    EXPECT_FALSE(ports.HasSoundPort());
    // Port 0 counts as a port, since kNoPort is -1.
    ports.SetSoundPort(0);
    EXPECT_TRUE(ports.HasSoundPort());
    for (const int port : {6, 7, 6}) ports.AddShareSoundPort(port);
    ports.DelShareSoundPort(6);
    ports.DelShareSoundPort(8);
    EXPECT_FALSE(ports.IsShareSoundPort(6));
    EXPECT_TRUE(ports.HasShareSoundPort());
    ports.DelShareSoundPort(7);
    EXPECT_FALSE(ports.HasShareSoundPort());
}

}  // namespace
