#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/thread.h"
#include "qzplay/Src/KW_Platform/KWMutex.h"
#include "qzplay/Src/PortManager/IPlayGraph.h"

namespace qzplay {

namespace PortState {
enum : int { Free = 0, Reserved = 1, Opened = 2, Playing = 3, Stopped = 4 };
}

// All ports of the process: what state each is in, whose turn it is, and its play graph. Port numbers are
// checked by the callers. Any thread may call.
class CPortMgr {
public:
    static constexpr int kPorts = 512;
    static constexpr int kFirstGiven = 101;  // callers choose among those below for themselves
    static constexpr int kNoPort = -1;
    using GraphFactory = std::shared_ptr<IPlayGraph> (*)(int port);

    static CPortMgr& GetInstance();

    CPortMgr() = default;
    ~CPortMgr();
    CPortMgr(const CPortMgr&) = delete;
    CPortMgr& operator=(const CPortMgr&) = delete;

    // Who makes the graphs from now on. Without a factory there are none.
    void SetGraphFactory(GraphFactory factory) { factory_ = factory; }

    // Whoever calls into a port holds its mutex, except for plain questions.
    CKWMutex& GetMutex(int port) { return ports_[port].mutex; }
    // Makes the graph when the port has none. Null when that fails.
    std::shared_ptr<IPlayGraph> GetPlayGraph(int port);
    int GetPortState(int port) const { return ports_[port].state; }
    // Returns the state before. A port that becomes free lets its graph go, with everything set on it, and
    // the function that hears its statistics: when this returns, that runs no more.
    int SetPortState(int port, int state);
    // The lowest free port that callers do not choose for themselves, now reserved; kNoPort when there is
    // none.
    int ReservePort();

    // Calls on a thread of its own, with the port's mutex held: the call may use every function of the port,
    // and closing waits for it. Nothing is called once the port has stopped playing what it plays now.
    void CallWhilePlaying(int port, std::function<void()> call);

    // The port that has the sound for itself, or kNoPort. It keeps it when it is closed.
    int GetSoundPort() const { return soundPort_; }
    void SetSoundPort(int port) { soundPort_ = port; }
    bool HasSoundPort() const { return soundPort_ != kNoPort; }
    // The ports that are heard together.
    bool HasShareSoundPort() const;
    bool IsShareSoundPort(int port) const;
    void AddShareSoundPort(int port);
    void DelShareSoundPort(int port);

private:
    struct Port {
        CKWMutex mutex;
        std::atomic<int> state = PortState::Free;
        std::atomic<unsigned> playsEnded = 0;
        std::mutex graphMutex;  // for the pointer alone, but also while the graph is made
        std::shared_ptr<IPlayGraph> graph;
        bool hasEnded = false;  // with the process, which still needs the graph

        std::shared_ptr<IPlayGraph> takeGraph();
        void endGraph();
    };
    // Closes all ports when it is destroyed, at the end of the process or when the library is unloaded.
    struct Closer {
        ~Closer();
    };
    void shutDown();
    bool isUsed() const;
    void trimWhenUnused();

    std::array<Port, kPorts> ports_;
    std::atomic<GraphFactory> factory_ = nullptr;

    std::atomic<int> soundPort_ = kNoPort;
    mutable std::mutex sharedSoundMutex_;
    std::bitset<kPorts> sharedSound_;

    std::atomic<bool> closing_ = false;
    std::mutex callsMutex_;
    std::list<platform::Thread> calls_;
    std::jthread trimmer_;
};

}  // namespace qzplay
