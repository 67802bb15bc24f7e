#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "infra/Records/QzavFrame.h"
#include "streampackage/Src/Package.h"
#include "streampackage/Src/tool/GrowBuffer.h"
#include "streampackage/Src/tool/MuxServices.h"

namespace Quzon::StreamPackage {

// Packs each frame into one QZAV frame. A ZAV record file is nothing but these in their order, so there is
// no head and no tail to write. Video begins with a key frame; until then it is refused.
class CZavPacket : public CPackage {
public:
    explicit CZavPacket(const SGCallbacks& callbacks);

    int WriteHeader(const SGHeaderInfo* header) override;
    int InputData(const SGFrameInfo& frame) override;
    int GetFrameInfo(SGFrameDescription* info) const override;
    // A refused key leaves the writer without encryption, and says so.
    int SetEncrypt(int kind, const void* key, int length) override;
    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    // What later frames refer to.
    struct KeyFrame {
        int encodeType = 0;
        int interlace = 0;
        int width = 0;
        int height = 0;
        int frameRate = 0;
    };
    // A part of the payload as it is written.
    struct Region {
        std::size_t offset = 0;
        std::size_t length = 0;
    };
    struct Stamps {
        std::uint32_t number;
        std::uint32_t timeStamp;
        _QZTIME dateTime;
    };
    class Extension;

    int PutPayload(const SGFrameInfo& frame, Region& encrypted);
    std::uint32_t Checksum(std::span<const std::uint8_t> data) const;
    void AddVideoFormat(const SGFrameInfo& frame, Extension& extension) const;
    void AddAudioFormat(const SGFrameInfo& frame, Extension& extension) const;
    void AddProtection(Region encrypted, Extension& extension) const;
    void AddMarks(const SGFrameInfo& frame, Extension& extension) const;
    void AddUserData(const SGFrameInfo& frame, Extension& extension);
    std::span<const std::uint8_t> PutHeader(const SGFrameInfo& frame, const Extension& extension,
                                            const Stamps& stamps);
    Stamps NextStamps(const SGFrameInfo& frame);
    _QZTIME DateTime(const SGFrameInfo& frame);
    void Describe(const SGFrameInfo& frame, const Stamps& stamps);

    KeyFrame key_;
    bool keySeen_ = false;
    std::array<std::uint32_t, 4> nextNumber_ = {1, 1, 1, 1};  // by frame type
    std::uint32_t derivedTimeStamp_ = 0;
    std::int64_t rememberedTime_;
    bool videoWritten_ = false;

    bool stampWithCurrentTime_ = false;
    bool checksum_ = true;
    int checksumKind_ = 0;
    std::array<std::uint8_t, Qzav::kMaxExtension> userRecord_{};
    std::size_t userRecordLength_ = 0;  // 0: none yet

    CAes cipher_;
    CGrowBuffer frame_;  // room for header and extension, payload, trailer
    SGFrameDescription last_;
};

}  // namespace Quzon::StreamPackage
