// Exported functions for ports that play in step.

#include <functional>
#include <memory>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/PlayGroup/PlayGroup.h"

using namespace qzplay;

namespace {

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
        return group->Open() == 0 ? group.release() : nullptr;
    });
}

int VEXO_ClosePlayGroup(void* group) {
    return ExportCall().enter(".hPlayGroup:%p", group).run([group] {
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
