/*
 * Finds the owner of a setting by the group bits in its id and passes the call on, with the
 * owner's answer as the result. Whole numbers have the widest choice of owners; the other kinds
 * reach one or two. An id that finds no owner gets 0.
 */
#include "qzplay/Src/PlayGraph/PropertyRouter.h"

#include "infra/Infra3/PrintLog.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};
}

int PropertyRouter::SetInt32(int id, int value) {
    // Comes before the groups, whatever bits the id has. With value 0, or without the function,
    // the id is routed like others.
    if (id == PropertyId::Flush && value != 0 && owners_.dropStream) return owners_.dropStream();
    // An id can have several of the bits: the order decides.
    const struct {
        int group;
        Property* owner;
    } routes[] = {{PropertyGroup::PushedStream, owners_.pushedStream},
                  {PropertyGroup::VideoDecoder, owners_.videoDecoder},
                  {PropertyGroup::VideoRender, owners_.videoRender},
                  {PropertyGroup::Recorder, owners_.recorder},
                  {PropertyGroup::Callbacks, owners_.callbacks}};
    for (const auto& [group, owner] : routes)
        if ((id & group) != 0) return owner ? owner->SetInt32(id, value) : 0;
    if (id == PropertyId::IntervalFactor && owners_.intervalFactor) {
        *owners_.intervalFactor = value;
        return 1;
    }
    // Ids of the graph's own group get 0 without a line in the log.
    if ((id & PropertyGroup::Graph) == 0)
        QZ_LOG(kLog, LogLevel::Info, "SetInt32 not implement. type is %d\n", id);
    return 0;
}

int PropertyRouter::SetDouble(int id, double value) {
    if ((id & PropertyGroup::AudioRender) == 0 || !owners_.audioRender) return 0;
    return owners_.audioRender->SetDouble(id, value);
}

int PropertyRouter::SetCallBack(int id, AnyFunction function, std::intptr_t user) {
    if ((id & PropertyGroup::Callbacks) != 0)
        return owners_.callbacks ? owners_.callbacks->SetCallBack(id, function, user) : 0;
    QZ_LOG(kLog, LogLevel::Info, "SetCallBack not implement. type is %d\n", id);
    return 0;
}

int PropertyRouter::GetInt32(int id, int* value) {
    if ((id & PropertyGroup::PushedStream) == 0 || !owners_.pushedStream) return 0;
    return owners_.pushedStream->GetInt32(id, value);
}

int PropertyRouter::GetDouble(int id, double* value) {
    Property* owner = nullptr;
    if ((id & PropertyGroup::AudioRender) != 0) owner = owners_.audioRender;
    // The later line wins: an id with both bits goes to the video render, and gets 0 if that is
    // missing, even with an audio render there.
    if ((id & PropertyGroup::VideoRender) != 0) owner = owners_.videoRender;
    return owner ? owner->GetDouble(id, value) : 0;
}

}  // namespace qzplay
