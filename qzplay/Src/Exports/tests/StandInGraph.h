#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayGraph/PropertyRouter.h"
#include "qzplay/Src/PortManager/IPlayGraph.h"

namespace qzplay {

// A play graph that plays nothing and notes what it is asked for.
class StandInGraph final : public IPlayGraph {
public:
    explicit StandInGraph(int port) : callBacks(port), port_(port) { ++alive; }
    ~StandInGraph() override { --alive; }

    Property& Properties() override { return router_; }
    int Stop() override { return note("Stop"); }
    bool WaitsForThisThread(bool closes) const override { return callsBack && closes; }
    void EndWithProcess() override { note("EndWithProcess"); }
    void CloseRenders() override { note("CloseRenders"); }

    int Open(const char* path) { return note("Open") && std::string(path) != "missing"; }
    int Play(int result) { return result; }
    int Close() { return note("Close"); }
    int Port() const { return port_; }

    static std::vector<std::string> takeNotes() {
        const std::lock_guard lock(notesMutex_);
        return std::exchange(notes_, {});
    }

    CCallBackManager callBacks;
    bool callsBack = false;
    static inline std::atomic<int> alive = 0;

private:
    static int note(const char* what) {
        const std::lock_guard lock(notesMutex_);
        notes_.emplace_back(what);
        return 1;
    }
    static inline std::mutex notesMutex_;
    static inline std::vector<std::string> notes_;

    const int port_;
    PropertyRouter router_{{.callbacks = &callBacks}};
};

}  // namespace qzplay
