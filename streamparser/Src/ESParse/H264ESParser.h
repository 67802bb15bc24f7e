#pragma once

#include <array>

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

namespace H264Unit {
enum : int { Slice = 1, IdrSlice = 5, Sei = 6, Sps = 7, Pps = 8, AccessUnit = 9 };
}

namespace PictureStructure {
enum : int { Unknown = 0, TopField = 1, BottomField = 2, Frame = 3 };
}

struct H264Sps {
    int profile = 0;
    int constraints = 0;  // the byte between profile and level
    int level = 0;
    std::uint32_t id = 0;
    std::uint32_t chromaFormat = 1;
    bool separateColourPlanes = false;
    int frameNumBits = 4;
    bool frameMbsOnly = true;
    std::uint32_t orderType = 0;  // how pictures tell their place in the order of display: 0 in so many bits
    int orderBits = 4;
    VideoFormat format;
};

// A sequence parameter set, from its header byte on. `fault` says why the rest could not be read; what was
// read before stays.
struct H264SpsResult {
    H264Sps sps;
    const char* fault = nullptr;
};
H264SpsResult ReadH264Sps(Bytes unit);
std::optional<VideoFormat> FindH264Format(Bytes data);

struct H264SliceHeader {
    std::uint32_t firstMacroblock = 0;  // 0: the picture begins here
    std::uint32_t sliceType = 0;        // as it stands in the stream: 0 to 9
    int subType = -1;                   // VideoSubType
    std::uint32_t frameNumber = 0;
    int structure = PictureStructure::Frame;
    std::uint32_t order = 0;       // the low bits of the picture order count
    std::int32_t bottomOrder = 0;  // how much later than that the bottom field of a frame is shown
    const H264Sps* sps = nullptr;  // null while unknown: frameNumber and structure are a guess then
};

class CH264ESParser : public CESParser {
public:
    int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) override;
    int GetFrameType(Bytes data) const override;
    int GetEncodeType() const override { return VideoCodec::H264High; }
    std::optional<DisplayPlace> GetDisplayPlace(Bytes frame) override;
    bool HasPicture(Bytes data) const override;
    bool IsFrameStart(Bytes data) const override;

    // Whether a byte can be the header of a unit: forbidden bit clear, reference value fitting the type.
    static bool IsUnitHeader(std::uint8_t header);

    // Units from their header byte on. The newest set with an id counts. Null for a damaged set, which is
    // logged and changes nothing.
    const H264Sps* AddSps(Bytes unit);
    void AddPps(Bytes unit);
    // Without its parameter sets a slice still tells the first macroblock and its type.
    std::optional<H264SliceHeader> ReadSliceHeader(Bytes unit) const;

    // How the first picture in the data is coded; Unknown when there is none.
    int GetPictureStructure(Bytes data);

private:
    const H264Sps* SpsOf(std::uint32_t pps) const;
    // Takes in the parameter sets on the way to the next slice; false when none follows.
    bool NextSlice(Bytes& rest, H264SliceHeader& slice);
    void CheckFirstOrder(std::uint32_t next, int bits);

    std::array<std::optional<H264Sps>, 32> sps_;
    struct Pps {
        std::uint8_t sps = 0xFF;
        bool hasBottomOrder = false;
    };
    std::array<Pps, 256> pps_{};
    int lastSps_ = -1;
    DisplayPlace place_{.step = 2};  // of the last reference picture; fields count
    std::uint32_t firstOrder_ = 0;   // of the last key frame: counts begin there
    bool wasFirst_ = false;          // the picture before is that
    bool countsOn_ = false;          // through key frames
};

}  // namespace Quzon::StreamParser
