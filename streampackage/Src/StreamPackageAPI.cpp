/*
 * Puts plain functions in front of the muxer classes: a container type becomes an object, and
 * later calls go to its virtual methods through the handle. Each function checks its pointers
 * first and turns std::bad_alloc into a result, or into null when creating. Nothing is kept here
 * between calls; all state lies in the object, which the caller owns until SG_DestroyHandle.
 */
#include "streampackage/Src/StreamPackageAPI.h"

#include <new>

#include "infra/Infra3/PrintLog.h"
#include "streampackage/Src/Package.h"
#include "streampackage/Src/asfpacket/AsfPacket.h"
#include "streampackage/Src/avipacket/AviPacket.h"
#include "streampackage/Src/flvpacket/FlvPacket.h"
#include "streampackage/Src/mkvpacket/MkvPacket.h"
#include "streampackage/Src/mp4packet/Mp4Packet.h"
#include "streampackage/Src/pspacket/PsPacket.h"
#include "streampackage/Src/rtppacket/RtpPacket.h"
#include "streampackage/Src/tspacket/TsPacket.h"
#include "streampackage/Src/wavpacket/WavPacket.h"
#include "streampackage/Src/zavpacket/ZavPacket.h"

namespace {

using Quzon::StreamPackage::CAsfPacket;
using Quzon::StreamPackage::CAviPacket;
using Quzon::StreamPackage::CFlvPacket;
using Quzon::StreamPackage::CMkvPacket;
using Quzon::StreamPackage::CMp4Packet;
using Quzon::StreamPackage::CPackage;
using Quzon::StreamPackage::CPsPacket;
using Quzon::StreamPackage::CRtpPacket;
using Quzon::StreamPackage::CTsPacket;
using Quzon::StreamPackage::CWavPacket;
using Quzon::StreamPackage::CZavPacket;
namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"STREAMPACKAGE", "Src\\StreamPackageAPI"};

// Makes the muxer for a container type, or gives null for an unknown one. Classes that serve
// several types get the type itself, or a flag where there are just two to tell apart; both ZAV
// types are treated alike.
CPackage* CreatePackage(int type, const SGCallbacks& callbacks) {
    switch (type) {
        case SGContainer::ASF:
        case SGContainer::ASFBroadcast:
            return new CAsfPacket(callbacks, type == SGContainer::ASFBroadcast);
        case SGContainer::AVI:
            return new CAviPacket(callbacks);
        case SGContainer::FLV:
        case SGContainer::FLVLive:
            return new CFlvPacket(callbacks, type == SGContainer::FLVLive);
        case SGContainer::ZAV:
        case SGContainer::ZAVToo:
            return new CZavPacket(callbacks);
        case SGContainer::MP4Small:
        case SGContainer::MOVSmall:
        case SGContainer::MP4Split:
        case SGContainer::MP4:
        case SGContainer::MOV:
            return new CMp4Packet(callbacks, type);
        case SGContainer::PS:
        case SGContainer::QzPS:
        case SGContainer::GaysPS:
        case SGContainer::GdPS:
        case SGContainer::CdjfPS:
            return new CPsPacket(callbacks, type);
        case SGContainer::TS:
        case SGContainer::CdjfTS:
        case SGContainer::TzdzTS:
        case SGContainer::QzTS:
            return new CTsPacket(callbacks, type);
        case SGContainer::MKV:
            return new CMkvPacket(callbacks);
        case SGContainer::RTP:
            return new CRtpPacket(callbacks);
        case SGContainer::WAV:
            return new CWavPacket(callbacks);
        default:
            return nullptr;
    }
}

}  // namespace

// Callers are threads of the play engine: where a muxer finds no memory for its tables they get a result.

SGHandle SG_CreateHandle(int type, const SGCallbacks* callbacks) try {
    QZ_LOG_PLACE(kLog, LogLevel::Trace, "SG_CreateHandle handle %d.\n", type);
    // The callbacks are passed on by reference and CPackage keeps its own copy, so the caller's
    // record need not outlive the call.
    return callbacks ? CreatePackage(type, *callbacks) : nullptr;
} catch (const std::bad_alloc&) {
    // Also reached from a muxer's constructor; new itself gives back the memory of an object that
    // was not completed.
    return nullptr;
}

int SG_DestroyHandle(SGHandle handle) {
    QZ_LOG_PLACE(kLog, LogLevel::Trace, "SG_DestroyHandle handle %p.\n", static_cast<void*>(handle));
    if (!handle) return SGResult::NullHandle;
    // Only deletes: Finish and Release are called by SG_CreateTailer, so a container that needs
    // its end must have had that call before.
    delete handle;
    return SGResult::Ok;
}

int SG_CreateHeader(SGHandle handle, const SGHeaderInfo* header) try {
    QZ_LOG_PLACE(kLog, LogLevel::Trace, "SG_CreateHeader handle %p, pHeader %p.\n",
                 static_cast<void*>(handle), static_cast<const void*>(header));
    if (!handle) return SGResult::NullHandle;
    // WriteHeader relies on what Prepare built and is skipped if that failed. Whatever either
    // returns, say Unsupported, the caller sees Failure. A null header is passed on, since its
    // settings are optional.
    const bool done = handle->Prepare() == SGResult::Ok && handle->WriteHeader(header) == SGResult::Ok;
    return done ? SGResult::Ok : SGResult::Failure;
} catch (const std::bad_alloc&) {
    return SGResult::Failure;
}

int SG_InputFrame(SGHandle handle, const SGFrameInfo* frame) try {
    if (!handle) return SGResult::NullHandle;
    if (!frame) return SGResult::Failure;
    // The number stands for the layout the caller was built with and is compared with the default
    // of the record, not with sizeof. It comes before the muxer reads the frame: a caller whose
    // record says 240 instead of 256 gets Failure.
    if (frame->size != SGFrameInfo().size) {
        QZ_LOG_PLACE(kLog, LogLevel::Error,
                     "<StreamPackageAPI> not match! May cause unknown exception, Please update!\n");
        return SGResult::Failure;
    }
    // Unlike head and tail, a frame's result comes out unchanged, so callers can tell Unsupported
    // from Failure.
    return handle->InputData(*frame);
} catch (const std::bad_alloc&) {
    return SGResult::OutOfMemory;
}

int SG_CreateTailer(SGHandle handle) try {
    if (!handle) return SGResult::NullHandle;
    // Finish goes first, as it may still need what Release lets go of; Release runs only after
    // Finish gave Ok.
    const bool done = handle->Finish() == SGResult::Ok && handle->Release() == SGResult::Ok;
    return done ? SGResult::Ok : SGResult::Failure;
} catch (const std::bad_alloc&) {
    return SGResult::Failure;
}

const char* SG_GetVersion() { return "1.3.33.44413"; }
