#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

namespace Quzon::StreamPackage {

// Base of every muxer, one object a container. A new format is a class in a folder beside zavpacket/, which
// shows how, its types in SGContainer and a row in CreatePackage (StreamPackageAPI.cpp). What it has no use
// for keeps its default here; tool/ holds what muxers share. Results are SGResult, and std::bad_alloc may
// leave a muxer: the caller gets a result for it.
class CPackage {
public:
    explicit CPackage(const SGCallbacks& callbacks);
    virtual ~CPackage() = default;
    CPackage(const CPackage&) = delete;
    CPackage& operator=(const CPackage&) = delete;

    void SetOutputCallback(decltype(SGCallbacks::output) output, void* user);
    void SetOutputCallbackEx(decltype(SGCallbacks::output2) output, void* user);

    // The two steps of SG_CreateHeader: build what the container needs, write its head.
    virtual int Prepare() { return SGResult::Ok; }
    virtual int WriteHeader(const SGHeaderInfo* /*header*/) { return SGResult::Ok; }
    virtual int InputData(const SGFrameInfo& frame) = 0;
    // The two steps of SG_CreateTailer: complete the container, let go of what Prepare built.
    virtual int Finish() { return SGResult::Ok; }
    virtual int Release() { return SGResult::Ok; }

    // Describes the last packed frame.
    virtual int GetFrameInfo(SGFrameDescription* /*info*/) const { return SGResult::Ok; }
    virtual int SetExtraData(const void* /*data*/, int /*length*/) { return SGResult::Ok; }
    virtual int GetExtraData(const void** /*data*/, int* /*length*/) const { return SGResult::Ok; }
    // Kind 0 is AES with a key of 16, 24 or 32 bytes; no key ends encryption.
    virtual int SetEncrypt(int /*kind*/, const void* /*key*/, int /*length*/) { return SGResult::Ok; }

    virtual bool IsFrameSupported(const SGFrameInfo& frame) const = 0;
    // The encode types that the container is made for; kind 0 asks for video, 1 for sound. The second form
    // lists the same ones in the numbering that frame descriptions use.
    int GetPacketCapacityC(int kind, std::span<const int>* types) const;
    int GetPacketCapacityCPP(int kind, std::vector<int>* types) const;

protected:
    virtual std::span<const int> VideoTypes() const = 0;
    virtual std::span<const int> AudioTypes() const = 0;

    // Why a frame cannot be packed, or Ok.
    int CheckFrame(const SGFrameInfo& frame) const;
    // All but its times.
    static SGFrameDescription DescribeFrame(const SGFrameInfo& frame);
    // Hands one piece to the caller and returns how much of it was taken. Without an output function all is.
    std::uint32_t Deliver(std::span<const std::uint8_t> data, int seekMode, std::int64_t position,
                          const SGFrameDescription* frame = nullptr);

    const SGCallbacks& Callbacks() const { return callbacks_; }

private:
    SGCallbacks callbacks_;
};

// From an encode type of the frame records to the second numbering; 0 when it has none.
int SecondEncodeNumber(int frameType, int encodeType);

}  // namespace Quzon::StreamPackage
