#pragma once

#include <array>
#include <memory>
#include <mutex>

namespace Quzon::StreamParser {

class IDemuxObject {
public:
    virtual ~IDemuxObject() = default;
    // The object's handle is destroyed: ends what runs on its own. Calls that still use the object go on.
    virtual void Close() {}
};

// The demux objects of the process by their handles, 1 to 4095. A call holds its object while it runs, so
// that another thread can destroy the handle meanwhile; the object goes, and the handle is free again, when
// the last call has let go of it. No lock is held while an object works or ends.
class CHandleMgr {
public:
    // 0 when no handle is free.
    int Add(std::shared_ptr<IDemuxObject> object);

    // Null for a handle that is free or names another kind of object.
    template <typename Object>
    std::shared_ptr<Object> Find(int handle) {
        return std::dynamic_pointer_cast<Object>(Lock(handle));
    }

    // False when the handle is free. True changes nothing for one that was destroyed and is still in use.
    bool Destroy(int handle);

private:
    struct Slot {
        std::mutex mutex;
        std::shared_ptr<IDemuxObject> owner;  // until Destroy
        std::weak_ptr<IDemuxObject> object;
    };
    std::shared_ptr<IDemuxObject> Lock(int handle);
    Slot* SlotOf(int handle);

    std::array<Slot, 4096> slots_;  // the first one is never used
};

}  // namespace Quzon::StreamParser
