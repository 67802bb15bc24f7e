/*
 * Keeps the ports of the process: makes their graphs on demand, follows their states and runs
 * callbacks on threads of their own. A callback holds its port's mutex and may then need
 * callsMutex_, so shutDown joins these threads only after it has released callsMutex_. Once
 * closing_ is set, no new graph, callback or trimming starts; shutDown then waits for the
 * callbacks and ends the graphs.
 */
#include "qzplay/Src/PortManager/PortManager.h"

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <exception>
#include <new>
#include <system_error>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/MessageDispatcher.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\portmanager"};
constexpr std::chrono::seconds kUnused{2};

}  // namespace

CPortMgr& CPortMgr::GetInstance() {
    // Its memory stays as it is to the very end: other threads may be inside a call when the process exits.
    static CPortMgr& instance = []() -> CPortMgr& {
        alignas(CPortMgr) static std::byte memory[sizeof(CPortMgr)];
        return *new (memory) CPortMgr;
    }();
    // Built after the instance, whose own destructor never runs; this one calls shutDown at exit
    // in its place.
    static const Closer closer;
    return instance;
}

CPortMgr::~CPortMgr() { shutDown(); }

CPortMgr::Closer::~Closer() { GetInstance().shutDown(); }

// Can run more than once, as there are two closers: a later run finds the lists empty and skips
// the graphs that hasEnded keeps.
void CPortMgr::shutDown() {
    std::list<platform::Thread> calls;
    std::jthread trimmer;  // ends with this function
    {
        // CallWhilePlaying tests closing_ under the same mutex, so a call is either in the list
        // taken here or never starts.
        const std::lock_guard lock(callsMutex_);
        closing_ = true;
        calls.swap(calls_);
        trimmer.swap(trimmer_);
    }
    for (platform::Thread& call : calls)
        if (call.id() != platform::threadId()) call.join();  // a callback may end the process
    for (Port& port : ports_) port.endGraph();
}

void CPortMgr::Port::endGraph() {
    if (hasEnded) return;
    const auto taken = takeGraph();
    // A graph that is calling out on this thread can't be destroyed from within that call, so it
    // is put back below. Any other is let go on return, outside graphMutex.
    hasEnded = taken && taken->WaitsForThisThread(true);
    if (!hasEnded) return;
    taken->EndWithProcess();
    const std::lock_guard lock(graphMutex);
    graph = taken;  // for good
}

std::shared_ptr<IPlayGraph> CPortMgr::Port::takeGraph() {
    const std::lock_guard lock(graphMutex);
    return std::exchange(graph, nullptr);
}

std::shared_ptr<IPlayGraph> CPortMgr::GetPlayGraph(int port) {
    Port& slot = ports_[port];
    // Held while the graph is made, so two callers can't make two. endGraph takes it after
    // closing_ is set and so finds a graph that was just being made.
    const std::lock_guard lock(slot.graphMutex);
    const GraphFactory make = factory_;
    if (!slot.graph && make && !closing_) {
        QZ_LOG(kLog, LogLevel::Debug, "new one port %d\n", port);
        try {
            slot.graph = make(port);
            // Statics are destroyed in reverse order: built after the first graph, this one goes
            // before the statics which that graph's making has built.
            static const Closer closer;  // one more, before the statics that graphs use are destroyed
        } catch (const std::exception& error) {
            QZ_LOG(kLog, LogLevel::Error, "no graph for port %d: %s\n", port, error.what());
        }
    }
    return slot.graph;
}

// The state changes only after the graph was let go, so ReservePort can't hand out the port too
// early.
int CPortMgr::SetPortState(int port, int state) {
    Port& slot = ports_[port];
    if (state == PortState::Free)
        if (const auto graph = slot.takeGraph()) graph->CloseRenders();
    if (state == PortState::Free)
        MessageDispatcher::GetInstance().RegisterStatisticCallback(port, nullptr, 0);
    const int before = slot.state.exchange(state);
    // Playing to Stopped counts, Playing to Playing doesn't. CallWhilePlaying tells one play from
    // the next by this number.
    if (before == PortState::Playing && state != PortState::Playing) ++slot.playsEnded;
    if (before != state && state == PortState::Free) trimWhenUnused();
    return before;
}

bool CPortMgr::isUsed() const {
    return std::ranges::any_of(ports_, [](const Port& port) { return port.state > PortState::Reserved; });
}

// The C library keeps what pictures took: hundreds of megabytes for ports that are closed. It isn't asked for
// them at once, for who goes on to another record opens it right away.
void CPortMgr::trimWhenUnused() {
    const std::lock_guard lock(callsMutex_);
    if (closing_ || isUsed()) return;
    try {
        // The assignment stops and joins an earlier trimmer, so the two seconds start again. That
        // is possible under callsMutex_ because the trimmer never takes it.
        trimmer_ = std::jthread([this](const std::stop_token& stop) {
            std::mutex mutex;
            std::unique_lock waiting(mutex);
            std::condition_variable_any().wait_for(waiting, stop, kUnused, [] { return false; });
            if (!stop.stop_requested() && !isUsed()) ::malloc_trim(0);
        });
    } catch (const std::system_error&) {  // no thread: they stay
    }
}

int CPortMgr::ReservePort() {
    for (int port = kFirstGiven; port < kPorts; ++port) {
        Port& slot = ports_[port];
        if (slot.state != PortState::Free) continue;  // nobody waits here for a port that is busy playing
        const CKWAutoMutexLock lock(slot.mutex);
        // Another thread may have taken the port before the mutex was ours.
        if (slot.state != PortState::Free) continue;
        slot.state = PortState::Reserved;
        return port;
    }
    return kNoPort;
}

void CPortMgr::CallWhilePlaying(int port, std::function<void()> call) {
    Port& slot = ports_[port];
    const std::lock_guard lock(callsMutex_);
    if (closing_) return;
    calls_.remove_if([](platform::Thread& ended) { return ended.join(0); });
    // The count is read now, not in the thread: asked for at 0, a call is dropped when a stop and
    // a new start have made it 1, though the state is Playing again.
    const bool started =
        calls_.emplace_back().start([this, &slot, play = slot.playsEnded.load(), call = std::move(call)] {
            const CKWAutoMutexLock portLock(slot.mutex);
            if (!closing_ && slot.state == PortState::Playing && slot.playsEnded == play) call();
        });
    if (!started) {
        calls_.pop_back();
        QZ_LOG(kLog, LogLevel::Error, "no thread for a callback.port:%d\n", port);
    }
}

bool CPortMgr::HasShareSoundPort() const {
    const std::lock_guard lock(sharedSoundMutex_);
    return sharedSound_.any();
}

bool CPortMgr::IsShareSoundPort(int port) const {
    const std::lock_guard lock(sharedSoundMutex_);
    return sharedSound_[port];
}

void CPortMgr::AddShareSoundPort(int port) {
    const std::lock_guard lock(sharedSoundMutex_);
    // A bit, not a count: one removal undoes any number of additions.
    sharedSound_[port] = true;
}

void CPortMgr::DelShareSoundPort(int port) {
    const std::lock_guard lock(sharedSoundMutex_);
    sharedSound_[port] = false;
}

}  // namespace qzplay
