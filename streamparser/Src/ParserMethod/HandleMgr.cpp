/*
 * Hands out the indexes of an array as handles, each slot with a lock of its own: the owning
 * pointer keeps an object until Destroy, and the weak one shows when its last user has let go and
 * the slot can be taken again.
 */
#include "streamparser/Src/ParserMethod/HandleMgr.h"

#include <utility>

namespace Quzon::StreamParser {

CHandleMgr::Slot* CHandleMgr::SlotOf(int handle) {
    // 0, negative numbers and 4096 give null, which also ends the loop in Add.
    return handle > 0 && handle < static_cast<int>(slots_.size()) ? &slots_[static_cast<std::size_t>(handle)]
                                                                  : nullptr;
}

int CHandleMgr::Add(std::shared_ptr<IDemuxObject> object) {
    for (int handle = 1; Slot* slot = SlotOf(handle); ++handle) {
        const std::lock_guard lock(slot->mutex);
        if (!slot->object.expired()) continue;
        // The weak pointer must be set first, as the move leaves `object` empty.
        slot->object = object;
        slot->owner = std::move(object);
        return handle;
    }
    return 0;
}

std::shared_ptr<IDemuxObject> CHandleMgr::Lock(int handle) {
    Slot* slot = SlotOf(handle);
    if (!slot) return nullptr;
    const std::lock_guard lock(slot->mutex);
    return slot->object.lock();
}

bool CHandleMgr::Destroy(int handle) {
    Slot* slot = SlotOf(handle);
    if (!slot) return false;
    std::shared_ptr<IDemuxObject> object;
    {
        const std::lock_guard lock(slot->mutex);
        if (!slot->owner) return !slot->object.expired();
        // Only one caller can move the owner out, so Close runs once for each Add, and the local
        // pointer keeps the object alive meanwhile.
        object = std::move(slot->owner);
    }
    object->Close();
    return true;
}

}  // namespace Quzon::StreamParser
