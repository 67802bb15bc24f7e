#include "qzplay/Src/Exports/ExportCall.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <new>
#include <stdexcept>
#include <thread>

#include "platform/event.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/tests/StandInGraph.h"

namespace {

using namespace qzplay;
using Call = PortCall<StandInGraph>;

int soundShareStopped = -1;
int stopSoundShare(int port) {
    soundShareStopped = port;
    return 1;
}

int openFile(int port, const char* path) {
    return Call(port)
        .enter(".port:%d,file:%s", port, loggedPath(path).c_str())
        .rule(PortRules::OpenFile)
        .forward(&StandInGraph::Open, path);
}
int play(int port, int result) {
    return Call(port).rule(PortRules::Play).forward(&StandInGraph::Play, result);
}
int stop(int port) { return Call(port).rule(PortRules::Stop).forward(&StandInGraph::Stop); }
int setPlayPos(int port) { return Call(port).rule(PortRules::SetPlayPos).forward(&StandInGraph::Play, 1); }
int closeFile(int port) {
    return Call(port).rule(PortRules::CloseFile).close(&StandInGraph::Close, stopSoundShare);
}
int closeStream(int port) {
    return Call(port).rule(PortRules::CloseStream).close(&StandInGraph::Close, stopSoundShare);
}

class ExportCallTest : public testing::Test {
protected:
    ExportCallTest() {
        ports.SetGraphFactory(
            [](int port) -> std::shared_ptr<IPlayGraph> { return std::make_shared<StandInGraph>(port); });
        StandInGraph::takeNotes();
        CKWLastErrorInfo::SetErrorCode(0);
    }
    ~ExportCallTest() override {
        for (int port = 0; port < CPortMgr::kPorts; ++port) ports.SetPortState(port, PortState::Free);
        ports.SetGraphFactory(nullptr);
        EXPECT_EQ(StandInGraph::alive, 0);
    }
    static int takeError() {
        const int error = CKWLastErrorInfo::GetErrorCode();
        CKWLastErrorInfo::SetErrorCode(0);
        return error;
    }
    CPortMgr& ports = CPortMgr::GetInstance();
};

TEST_F(ExportCallTest, PortGoesThroughItsStates) {
    using namespace PortState;
    const struct {
        const char* name;
        std::function<int()> call;
        int result, error, state;
    } steps[] = {
        {"play a free port", [] { return play(5, 1); }, 0, 3, Free},
        {"close a free port", [] { return closeFile(5); }, 0, 5, Free},
        {"close a free port as a stream", [] { return closeStream(5); }, 0, 3, Free},
        {"open what isn't there", [] { return openFile(5, "missing"); }, 0, 8, Free},
        {"open", [] { return openFile(5, "a"); }, 1, 0, Opened},
        {"open once more", [] { return openFile(5, "a"); }, 0, 4, Opened},
        {"stop what doesn't play", [] { return stop(5); }, 0, 3, Opened},
        {"play without success", [] { return play(5, 0); }, 0, 0, Opened},
        {"play", [] { return play(5, 1); }, 1, 0, Playing},
        {"stop", [] { return stop(5); }, 1, 0, Stopped},
        {"seek a stopped port", [] { return setPlayPos(5); }, 0, 3, Stopped},
        {"play again", [] { return play(5, 1); }, 1, 0, Playing},
        {"seek", [] { return setPlayPos(5); }, 1, 0, Playing},
        {"close", [] { return closeFile(5); }, 1, 0, Free},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        EXPECT_EQ(step.call(), step.result);
        EXPECT_EQ(takeError(), step.error);
        EXPECT_EQ(ports.GetPortState(5), step.state);
    }
}

TEST_F(ExportCallTest, ClosingStopsFirstAndFreesReservedPorts) {
    openFile(7, "a");
    play(7, 1);
    ports.AddShareSoundPort(9);
    StandInGraph::takeNotes();
    EXPECT_EQ(closeStream(7), 1);
    EXPECT_EQ(StandInGraph::takeNotes(), (std::vector<std::string>{"Stop", "Close", "CloseRenders"}));
    EXPECT_EQ(soundShareStopped, 7);
    ports.DelShareSoundPort(9);

    const int reserved = ports.ReservePort();
    EXPECT_EQ(closeFile(reserved), 1);
    EXPECT_EQ(ports.ReservePort(), reserved);
}

TEST_F(ExportCallTest, WrongPortsAndArgumentsReachNoGraph) {
    for (const int port : {-1, 512, 600}) {
        EXPECT_EQ(Call(port).forward(&StandInGraph::Port), 0);
        EXPECT_EQ(takeError(), VEXO_ERROR_PORT);
        EXPECT_EQ(Call(port).ask([](StandInGraph&) { return 2.5; }), 0.0);
        EXPECT_EQ(takeError(), VEXO_ERROR_PORT);
        // Some arguments are looked at before the port.
        EXPECT_EQ(Call(port).check(false).forward(&StandInGraph::Port), 0);
        EXPECT_EQ(takeError(), VEXO_ERROR_ARGUMENT);
    }
    EXPECT_EQ(Call(511).check(true).forward(&StandInGraph::Port), 511);
    EXPECT_EQ(StandInGraph::alive, 1);
    EXPECT_EQ(setPlayPos(510), 0);
    EXPECT_EQ(StandInGraph::alive, 2) << "a free port gets its graph although the call is refused";
}

TEST_F(ExportCallTest, SettingsComeBeforeTheFileAndGoWithIt) {
    static int called = 0;
    const VEXO_FileRefCallBack function = [](int port, intptr_t user) {
        called = port * 100 + static_cast<int>(user);
    };
    const auto fire = [] {
        return Call(5).forward([](StandInGraph& graph) { return graph.callBacks.Call(CallBack::FileRef); });
    };
    EXPECT_EQ(Call(5).setCallBack(CallBack::FileRef, function, 3), 1);
    EXPECT_EQ(ports.GetPortState(5), PortState::Free);
    openFile(5, "a");
    EXPECT_TRUE(fire());
    EXPECT_EQ(called, 503);
    closeFile(5);
    EXPECT_FALSE(fire());
}

TEST_F(ExportCallTest, NoExceptionLeaves) {
    openFile(5, "a");
    play(5, 1);
    EXPECT_EQ(Call(5).forward([](StandInGraph&) -> int { throw std::bad_alloc(); }), 0);
    EXPECT_EQ(takeError(), VEXO_ERROR_MEMORY);
    EXPECT_EQ(
        Call(5).rule(PortRules::Stop).forward([](StandInGraph&) -> int { throw std::runtime_error("x"); }),
        0);
    EXPECT_EQ(takeError(), VEXO_ERROR_FAILED);
    EXPECT_EQ(ports.GetPortState(5), PortState::Stopped);
    EXPECT_EQ(ExportCall().run([]() -> int { throw 5; }), 0);
    EXPECT_EQ(takeError(), VEXO_ERROR_FAILED);

    ports.SetGraphFactory([](int) -> std::shared_ptr<IPlayGraph> { throw std::bad_alloc(); });
    EXPECT_EQ(Call(6).forward(&StandInGraph::Port), 0);
}

TEST_F(ExportCallTest, LogTellsTheCallButNoPassword) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Info);
    testing::internal::CaptureStdout();
    openFile(5, "efs://user:secret@host:80/x");
    Call(5).enterTrace(".port:%d", 5).forward(&StandInGraph::Port);
    const std::string log = testing::internal::GetCapturedStdout();
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Fatal);
    EXPECT_NE(log.find(", Enter openFile.port:5,file:efs://***@host:80/x\n"), std::string::npos) << log;
    EXPECT_EQ(log.find("secret"), std::string::npos);
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 1);
}

TEST_F(ExportCallTest, CallsWaitForTheirPortAloneAndQuestionsForNone) {
    platform::Event inside;
    platform::Event leave;
    std::thread busy([&] {
        Call(5).forward([&](StandInGraph&) {
            inside.set();
            leave.wait();
            return 1;
        });
    });
    inside.wait();
    EXPECT_EQ(Call(6).forward(&StandInGraph::Port), 6);
    EXPECT_EQ(Call(5).ask(&StandInGraph::Port), 5);
    std::atomic<bool> entered = false;
    std::thread waiting([&] { Call(5).forward([&](StandInGraph&) { return entered = true; }); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(entered);
    leave.set();
    busy.join();
    waiting.join();
    EXPECT_TRUE(entered);
}

TEST_F(ExportCallTest, QuestionsOutliveAPortThatIsClosed) {
    std::atomic<bool> done = false;
    std::thread asking([&] {
        while (!done) EXPECT_EQ(Call(5).ask(&StandInGraph::Port), 5);
    });
    std::thread other([&] {
        while (!done) {
            openFile(6, "a");
            closeFile(6);
        }
    });
    for (int i = 0; i < 300; ++i) {
        openFile(5, "a");
        play(5, 1);
        closeFile(5);
    }
    done = true;
    asking.join();
    other.join();
}

}  // namespace
