#pragma once

#include <cstdint>
#include <span>

#include "streampackage/Src/pspacket/PsFlavour.h"
#include "streampackage/Src/tool/PesPackage.h"

namespace Quzon::StreamPackage {

// Writes an MPEG-2 program stream: a pack for each frame.
class CPsPacket : public CPesPackage {
public:
    // `container`: the SGContainer of a program stream.
    CPsPacket(const SGCallbacks& callbacks, int container);

    int WriteHeader(const SGHeaderInfo* header) override;
    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override { return flavour_.video.first(flavour_.videoCount); }
    std::span<const int> AudioTypes() const override { return flavour_.audio; }

    std::int64_t StartTime(const SGFrameInfo& frame) const override;
    Times NextTimes(const SGFrameInfo& frame) override;
    bool PutPicture(const SGFrameInfo& frame, const Times& times) override;
    bool PutSound(const SGFrameInfo& frame, const Times& times) override;

private:
    using Bytes = std::span<const std::uint8_t>;

    void PutPackHeader(std::int64_t decoding, std::size_t payload);
    void PutSystemHeader();
    void PutMap();
    void PutMapEntry(const SGFrameInfo& format, std::uint8_t id);
    void PutPictureFormat();
    void PutPacket(PesHead head, Bytes payload);
    void NoteDate(const SGFrameInfo& frame, const Times& times);

    const PsFlavour& flavour_;

    std::int64_t clock_ = 0;  // in the last pack header

    // When the stream began: by its own clock, and in seconds since 1970.
    std::int64_t startTime_ = -1;
    std::int64_t startDate_ = 0;
    std::uint32_t date_ = 0;     // of the last frame
    std::uint32_t mapDate_ = 0;  // in the last map

    // The last frames of both kinds, without their payloads; no type while there was none.
    SGFrameInfo picture_, sound_;
    int mapTypes_ = 0;  // of both, in the last map
    std::uint8_t mapVersion_ = 0;
    std::uint32_t sounds_ = 0;
};

}  // namespace Quzon::StreamPackage
