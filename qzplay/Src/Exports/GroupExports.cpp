// Exported functions for ports that play in step.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "platform/thread.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/PlayGroup/PlayGroup.h"

using namespace qzplay;

namespace {

// Groups end with the library, as ports do: their threads run its code. Whoever still has one may close it
// all the same.
class OpenGroups {
public:
    static OpenGroups& GetInstance() {
        // The memory of the groups stays as it is to the very end, as that of the ports does.
        alignas(OpenGroups) static std::byte memory[sizeof(OpenGroups)];
        static OpenGroups& instance = *new (memory) OpenGroups;
        static const Closer closer;
        return instance;
    }
    CPlayGroup* Add(std::unique_ptr<CPlayGroup> group) {
        const std::lock_guard lock(mutex_);
        groups_.push_back(group.get());
        return group.release();
    }
    void Remove(CPlayGroup* group) {
        const std::lock_guard lock(mutex_);
        std::erase(groups_, group);
    }

private:
    // ms. A function that a port calls may end the process, and the group may wait for that port.
    static constexpr std::uint32_t kPatience = 1'000;

    struct Closer {
        ~Closer() { GetInstance().CloseAll(); }
    };
    void CloseAll() {
        std::vector<CPlayGroup*> groups;
        {
            const std::lock_guard lock(mutex_);
            groups.swap(groups_);
        }
        for (CPlayGroup* const group : groups) {
            platform::Thread closing;
            if (closing.start([group] { group->Close(); })) closing.join(kPatience);
        }
    }

    std::mutex mutex_;
    std::vector<CPlayGroup*> groups_;
};

// Does it with the group, if there is one. Groups answer 0 for success.
template <typename Operation, typename... Arguments>
int forward(const ExportCall& call, void* group, Operation operation, const Arguments&... arguments) {
    return call.run(
        [&] { return group && std::invoke(operation, static_cast<CPlayGroup*>(group), arguments...) == 0; });
}

template <typename Operation>
int forwardPort(const ExportCall& call, void* group, Operation operation, int port) {
    if (group && (port < 0 || port >= CPortMgr::kPorts)) return failWith(VEXO_ERROR_PORT);
    return forward(call, group, operation, port);
}

}  // namespace

void* VEXO_OpenPlayGroup(void) {
    return ExportCall().enter(".").run([]() -> void* {
        auto group = std::make_unique<CPlayGroup>();
        return group->Open() == 0 ? OpenGroups::GetInstance().Add(std::move(group)) : nullptr;
    });
}

int VEXO_ClosePlayGroup(void* group) {
    return ExportCall().enter(".hPlayGroup:%p", group).run([group] {
        if (group) OpenGroups::GetInstance().Remove(static_cast<CPlayGroup*>(group));
        delete static_cast<CPlayGroup*>(group);
        return int{group != nullptr};
    });
}

int VEXO_AddToPlayGroup(void* group, int port) {
    return forwardPort(ExportCall().enter(".hPlayGroup:%p, nPort:%d", group, port), group,
                       &CPlayGroup::AddPlayGraph, port);
}

int VEXO_DelFromPlayGroup(void* group, int port) {
    return forwardPort(ExportCall().enter(".hPlayGroup:%p, nPort:%d", group, port), group,
                       &CPlayGroup::DelPlayGraph, port);
}

int VEXO_SetPlayGroupDirection(void* group, int direction) {
    return forward(ExportCall().enter(".hPlayGroup:%p, nDirection:%d", group, direction), group,
                   &CPlayGroup::SetPlayDirection, direction);
}

int VEXO_SetPlayGroupSpeed(void* group, float speed) {
    return forward(ExportCall().enter(".hPlayGroup:%p, fSpeed:%f", group, static_cast<double>(speed)), group,
                   &CPlayGroup::SetPlaySpeed, speed);
}

int VEXO_PausePlayGroup(void* group, int pause) {
    return forward(ExportCall().enter(".hPlayGroup:%p, nPause:%d", group, pause), group, &CPlayGroup::Pause,
                   pause);
}

int VEXO_StepPlayGroup(void* group) {
    return forward(ExportCall().enter(".hPlayGroup:%p", group), group, &CPlayGroup::Step);
}

int VEXO_SeekPlayGroup(void* group, const VEXO_TIME* time) {
    return forward(ExportCall().enter(".hPlayGroup:%p", group), group, &CPlayGroup::Seek, time);
}

int VEXO_SetPlayGroupBaseChannel(void* group, int port) {
    return ExportCall().enter(".hPlayGroup:%p, nPort:%d", group, port).run([=] {
        return group ? static_cast<CPlayGroup*>(group)->SetBaseChannel(port) : 0;
    });
}

int VEXO_QueryGroupPlayingTime(void* group, VEXO_TIME* time) {
    return forward(ExportCall(), group, &CPlayGroup::QueryPlayingTime, time);
}
