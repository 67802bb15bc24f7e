#pragma once

#include <array>

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

namespace H265Unit {
enum : int { Vps = 32, Sps = 33, Pps = 34, AccessUnit = 35, PrefixSei = 39 };
constexpr int TypeOf(std::uint8_t header) { return header >> 1 & 0x3F; }
// All that came before such a picture is shown before it.
constexpr bool IsKey(int type) { return type >= 16 && type <= 21; }
constexpr bool IsSlice(int type) { return type <= 9 || IsKey(type); }
constexpr bool IsIdr(int type) { return type == 19 || type == 20; }
constexpr bool IsSplice(int type) { return type >= 16 && type <= 18; }  // a key picture behind a cut
// Pictures that can be cut out without harm to others: every second type below 16, and those that lead a key
// picture.
constexpr bool IsDispensable(int type) { return type < 16 && (type % 2 == 0 || (type >= 6 && type <= 9)); }
}  // namespace H265Unit

struct H265Sps {
    std::uint32_t vpsId = 0;
    std::uint32_t subLayers = 1;
    bool temporalIdNested = false;
    // Profile space, tier and profile, compatibility flags, constraint flags and level, as they stand there.
    std::array<std::uint8_t, 12> generalProfile{};
    std::uint32_t id = 0;
    std::uint32_t chromaFormat = 1;
    bool separateColourPlanes = false;
    int orderBits = 4;   // of the picture order count in slice headers
    VideoFormat format;  // without a rate when only the video parameter set has one
};

// A sequence parameter set, from its two header bytes on. `fault` says why the rest could not be read; what
// was read before stays.
struct H265SpsResult {
    H265Sps sps;
    const char* fault = nullptr;
};
H265SpsResult ReadH265Sps(Bytes unit);
std::optional<VideoFormat> FindH265Format(Bytes data);

// The first slice of a picture.
struct H265SliceHeader {
    int subType = VideoSubType::Predicted;
    const H265Sps* sps = nullptr;  // null while unknown; then there is no place, either
    DisplayPlace place;
};

class CH265ESParser : public CESParser {
public:
    int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) override;
    int GetFrameType(Bytes data) const override;
    int GetEncodeType() const override { return VideoCodec::H265; }
    std::optional<DisplayPlace> GetDisplayPlace(Bytes frame) override;
    bool HasPicture(Bytes data) const override;
    bool IsFrameStart(Bytes data) const override;

    // Whether the bytes can be the header of a unit: forbidden bit clear, base layer.
    static bool IsUnitHeader(Bytes unit) {
        return unit.size() >= 2 && (unit[0] & 0x81) == 0 && (unit[1] & 0xF8) == 0;
    }

    // Takes in a unit that is a parameter set; other units change nothing. Returns a sequence parameter set
    // that could be read, with the rate of its video parameter set when it has none of its own.
    const H265Sps* AddParameterSet(Bytes unit);
    // Nothing for a unit that begins no picture.
    //
    // A B picture is shown before one that came earlier. Graphics processors write others in B slices, too,
    // which then look back alone: these count as predicted.
    std::optional<H265SliceHeader> ReadSliceHeader(Bytes unit) const;
    // The picture is passed: what follows is read as what comes behind it.
    void GoOnBehind(Bytes unit, const H265SliceHeader& slice);

private:
    struct Rate {
        std::uint64_t rate = 0, per = 1;
    };
    struct Pps {
        std::uint8_t sps = 0;
        std::uint8_t extraSliceBits = 0;
        bool hasOutputFlag = false;
    };

    std::array<Rate, 16> vps_;
    std::array<std::optional<H265Sps>, 16> sps_;
    std::array<Pps, 64> pps_{};
    DisplayPlace place_;   // of the last picture that others are predicted from
    DisplayPlace latest_;  // of those so far
};

}  // namespace Quzon::StreamParser
