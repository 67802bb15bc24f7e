#pragma once

#include <algorithm>
#include <array>

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

namespace SvacUnit {
enum : int {
    Slice = 1,
    IdrSlice = 2,
    LargerSlice = 3,  // of the second layer, which shows the same pictures larger
    LargerIdrSlice = 4,
    Scene = 5,
    Sequence = 7,
    PictureParameters = 8
};
constexpr bool IsHeader(std::uint8_t header) { return (header & 0x80) == 0; }
constexpr int TypeOf(std::uint8_t header) { return header >> 2 & 0xF; }
constexpr bool IsSlice(int type) { return type >= Slice && type <= LargerIdrSlice; }
}  // namespace SvacUnit

struct SvacSequence {
    std::uint32_t id = 0;
    VideoFormat format;  // in whole macroblocks: what lies beyond the picture isn't told
};
// From the unit's header on. Nothing for other units, encrypted ones, and what no decoder takes.
std::optional<SvacSequence> ReadSvacSequence(Bytes unit);

struct SvacSliceHeader {
    int subType = VideoSubType::Predicted;
    // The picture's place in the order of display, modulo 256: all its slices have the same, in both layers.
    // Nothing where the slice is encrypted.
    std::optional<std::uint32_t> distance;

    // Another slice of the same picture. One B slice makes it a B picture, else one P slice a P picture.
    void Join(const SvacSliceHeader& other) {
        static_assert(VideoSubType::Key < VideoSubType::Predicted &&
                      VideoSubType::Predicted < VideoSubType::Bidirectional);
        subType = std::max(subType, other.subType);
    }
};

class CSvacESParser : public CESParser {
public:
    int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) override;
    int GetFrameType(Bytes data) const override;
    int GetEncodeType() const override { return VideoCodec::SVAC; }
    std::optional<DisplayPlace> GetDisplayPlace(Bytes frame) override;
    bool HasPicture(Bytes data) const override;
    bool IsFrameStart(Bytes data) const override;

    // Takes in a unit that is a sequence header or a parameter set; other units change nothing.
    void AddParameterSet(Bytes unit);
    // Nothing for a unit that is no slice.
    std::optional<SvacSliceHeader> ReadSliceHeader(Bytes unit) const;
    // The format that the last sequence header tells.
    const std::optional<VideoFormat>& Format() const { return format_; }

private:
    // What the slices of a frame say together. Takes in the other units.
    std::optional<SvacSliceHeader> ReadPicture(Bytes frame);

    std::optional<VideoFormat> format_;
    std::array<bool, 32> isInterlaced_{};        // by sequence
    std::array<std::uint8_t, 256> sequences_{};  // by parameter set
    DisplayPlace place_;                         // of the last picture
    std::optional<std::uint32_t> distance_;      // and what it told
};

}  // namespace Quzon::StreamParser
