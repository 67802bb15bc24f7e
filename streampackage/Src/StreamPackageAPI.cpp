#include "streampackage/Src/StreamPackageAPI.h"

#include <memory>
#include <new>

#include "infra/Infra3/PrintLog.h"
#include "streampackage/Src/Package.h"
#include "streampackage/Src/zavpacket/ZavPacket.h"

namespace {

using Quzon::StreamPackage::CPackage;
using Quzon::StreamPackage::CZavPacket;
namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"STREAMPACKAGE", "Src\\StreamPackageAPI"};

CPackage* CreatePackage(int type, const SGCallbacks& callbacks) {
    switch (type) {
        case SGContainer::ZAV:
        case SGContainer::ZAVToo:
            return new (std::nothrow) CZavPacket(callbacks);
        default:
            return nullptr;
    }
}

}  // namespace

SGHandle SG_CreateHandle(int type, const SGCallbacks* callbacks) {
    QZ_LOG_PLACE(kLog, LogLevel::Trace, "SG_CreateHandle handle %d.\n", type);
    return callbacks ? CreatePackage(type, *callbacks) : nullptr;
}

int SG_DestroyHandle(SGHandle handle) {
    QZ_LOG_PLACE(kLog, LogLevel::Trace, "SG_DestroyHandle handle %p.\n", static_cast<void*>(handle));
    if (!handle) return SGResult::NullHandle;
    delete handle;
    return SGResult::Ok;
}

int SG_CreateHeader(SGHandle handle, const SGHeaderInfo* header) {
    QZ_LOG_PLACE(kLog, LogLevel::Trace, "SG_CreateHeader handle %p, pHeader %p.\n",
                 static_cast<void*>(handle), static_cast<const void*>(header));
    if (!handle) return SGResult::NullHandle;
    const bool done = handle->Prepare() == SGResult::Ok && handle->WriteHeader(header) == SGResult::Ok;
    return done ? SGResult::Ok : SGResult::Failure;
}

int SG_InputFrame(SGHandle handle, const SGFrameInfo* frame) {
    if (!handle) return SGResult::NullHandle;
    if (!frame) return SGResult::Failure;
    if (frame->size != SGFrameInfo().size) {
        QZ_LOG_PLACE(kLog, LogLevel::Error,
                     "<StreamPackageAPI> not match! May cause unknown exception, Please update!\n");
        return SGResult::Failure;
    }
    return handle->InputData(*frame);
}

int SG_CreateTailer(SGHandle handle) {
    if (!handle) return SGResult::NullHandle;
    const bool done = handle->Finish() == SGResult::Ok && handle->Release() == SGResult::Ok;
    return done ? SGResult::Ok : SGResult::Failure;
}

const char* SG_GetVersion() { return "1.3.33.44413"; }
