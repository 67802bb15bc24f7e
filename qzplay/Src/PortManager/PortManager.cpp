#include "qzplay/Src/PortManager/PortManager.h"

#include <cstddef>
#include <exception>
#include <new>
#include <utility>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\portmanager"};

}  // namespace

CPortMgr& CPortMgr::GetInstance() {
    // Its memory stays as it is to the very end: other threads may be inside a call when the process exits.
    static CPortMgr& instance = []() -> CPortMgr& {
        alignas(CPortMgr) static std::byte memory[sizeof(CPortMgr)];
        return *new (memory) CPortMgr;
    }();
    static const Closer closer;
    return instance;
}

CPortMgr::~CPortMgr() { shutDown(); }

CPortMgr::Closer::~Closer() { GetInstance().shutDown(); }

void CPortMgr::shutDown() {
    std::list<platform::Thread> calls;
    {
        const std::lock_guard lock(callsMutex_);
        closing_ = true;
        calls.swap(calls_);
    }
    for (platform::Thread& call : calls)
        if (call.id() != platform::threadId()) call.join();  // a callback may end the process
    for (Port& port : ports_) port.takeGraph();
}

std::shared_ptr<IPlayGraph> CPortMgr::Port::takeGraph() {
    const std::lock_guard lock(graphMutex);
    return std::exchange(graph, nullptr);
}

std::shared_ptr<IPlayGraph> CPortMgr::GetPlayGraph(int port) {
    Port& slot = ports_[port];
    const std::lock_guard lock(slot.graphMutex);
    const GraphFactory make = factory_;
    if (!slot.graph && make && !closing_) {
        QZ_LOG(kLog, LogLevel::Debug, "new one port %d\n", port);
        try {
            slot.graph = make(port);
            static const Closer closer;  // one more, before the statics that graphs use are destroyed
        } catch (const std::exception& error) {
            QZ_LOG(kLog, LogLevel::Error, "no graph for port %d: %s\n", port, error.what());
        }
    }
    return slot.graph;
}

int CPortMgr::SetPortState(int port, int state) {
    Port& slot = ports_[port];
    if (state == PortState::Free)
        if (const auto graph = slot.takeGraph()) graph->CloseRenders();
    const int before = slot.state.exchange(state);
    if (before == PortState::Playing && state != PortState::Playing) ++slot.playsEnded;
    return before;
}

int CPortMgr::ReservePort() {
    for (int port = kFirstGiven; port < kPorts; ++port) {
        Port& slot = ports_[port];
        if (slot.state != PortState::Free) continue;  // nobody waits here for a port that is busy playing
        const CKWAutoMutexLock lock(slot.mutex);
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
    sharedSound_[port] = true;
}

void CPortMgr::DelShareSoundPort(int port) {
    const std::lock_guard lock(sharedSoundMutex_);
    sharedSound_[port] = false;
}

}  // namespace qzplay
