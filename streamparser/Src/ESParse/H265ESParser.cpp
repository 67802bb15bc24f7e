/*
 * Reads H.265 parameter sets and the first slice header of a picture to tell its format, type and
 * place in the order of display. The free functions walk through a unit field by field; few fields
 * have a fixed offset, so one skipped with the wrong length spoils what follows. The parser files
 * what it learns by id: a slice names a picture parameter set, and that one names a sequence set,
 * which may have borrowed its rate from a video set. GoOnBehind carries the place on from picture
 * to picture, so frames have to come in stream order.
 */
#include "streamparser/Src/ESParse/H265ESParser.h"

#include <algorithm>

#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/Vui.h"

namespace Quzon::StreamParser {

namespace {

int UnitType(Bytes unit) { return H265Unit::TypeOf(unit[0]); }

// general: the 12 bytes that describe the whole stream; those of its sub-layers are passed over.
void ReadProfile(CBitReader& bits, std::uint32_t subLayers, std::array<std::uint8_t, 12>& general) {
    // Space, tier and profile take 8 bits, compatibility 32, constraints 48 and the level 8: 96
    // bits, or twelve whole bytes.
    for (auto& byte : general) byte = static_cast<std::uint8_t>(bits.GetBits(8));
    if (subLayers <= 1) return;
    // The highest sub-layer has no flags, as the general bytes describe it; unused pairs are
    // padding. With three sub-layers, i = 0 tests bits 15 and 14, and i = 1 tests bits 13 and 12.
    const std::uint32_t present = bits.GetBits(16);  // two flags for each of eight
    for (std::uint32_t i = 0; i + 1 < subLayers; ++i) {
        if (present >> (15 - 2 * i) & 1) bits.SkipBits(88);
        if (present >> (14 - 2 * i) & 1) bits.SkipBits(8);
    }
}

// Nothing is kept, but the codes vary in length, so the lists have to be read through to find
// their end.
void SkipScalingLists(CBitReader& bits) {
    for (int size = 0; size < 4; ++size) {
        // The largest size has lists for matrices 0 and 3 alone, hence the step of 3.
        for (int matrix = 0; matrix < 6 && bits.Ok(); matrix += size == 3 ? 3 : 1) {
            if (!bits.GetBit()) {
                bits.GetUE();  // a copy of an earlier one
                continue;
            }
            if (size > 1) bits.GetSE();
            // 16 for size 0 and 64 from size 1 on, where 1 << 6 already reaches the cap.
            const int coefficients = std::min(64, 1 << (4 + 2 * size));
            for (int i = 0; i < coefficients && bits.Ok(); ++i) bits.GetSE();
        }
    }
}

// The number of pictures of each set says how long a set predicted from it is.
bool SkipReferenceSets(CBitReader& bits) {
    const std::uint32_t sets = bits.GetUE();
    if (sets > 64) return false;
    // The size of the set just read. A predicted set builds on the one directly before it, so one
    // number is enough.
    std::uint32_t pictures = 0;
    for (std::uint32_t set = 0; set < sets && bits.Ok(); ++set) {
        if (set > 0 && bits.GetBit()) {
            bits.GetBit();
            bits.GetUE();
            std::uint32_t kept = 0;
            // A predicted set has one entry more than its base. The second bit is in the stream
            // only when the first is 0, which the short circuit follows. From a base of 2, the
            // bits 1, 0 1 and 0 0 make three entries, of which two are kept.
            for (std::uint32_t i = 0; i <= pictures; ++i) kept += bits.GetBit() || bits.GetBit();
            pictures = kept;
        } else {
            const std::uint32_t before = bits.GetUE(), after = bits.GetUE();
            if (before > 16 || after > 16) return false;
            pictures = before + after;
            for (std::uint32_t i = 0; i < pictures; ++i) {
                bits.GetUE();
                bits.GetBit();
            }
        }
        if (pictures > 32) return false;
    }
    return bits.Ok();
}

const char* ReadPictureSize(CBitReader& bits, H265Sps& sps) {
    constexpr std::uint32_t kLargest = 65535;
    const std::uint32_t width = bits.GetUE(), height = bits.GetUE();
    if (width == 0 || height == 0 || width > kLargest || height > kLargest)
        return "picture size out of range";
    // 64 bits wide, so that the doubled sum of two large offsets cannot wrap round to a plausible
    // size.
    std::int64_t shownWidth = width, shownHeight = height;
    if (bits.GetBit()) {
        // Cropping counts in chroma samples, which span two luma samples where chroma is halved. A
        // coded height of 1088 in 4:2:0 with bottom = 4 becomes 1088 - 2 * 4 = 1080.
        const std::int64_t unitX = sps.chromaFormat == 1 || sps.chromaFormat == 2 ? 2 : 1;
        const std::int64_t unitY = sps.chromaFormat == 1 ? 2 : 1;
        const std::int64_t left = bits.GetUE(), right = bits.GetUE(), top = bits.GetUE(),
                           bottom = bits.GetUE();
        shownWidth -= unitX * (left + right);
        shownHeight -= unitY * (top + bottom);
        if (shownWidth <= 0 || shownHeight <= 0) return "cropping leaves no picture";
    }
    sps.format.width = static_cast<int>(shownWidth);
    sps.format.height = static_cast<int>(shownHeight);
    return nullptr;
}

const char* ReadBlockSizes(CBitReader& bits) {
    const std::uint32_t minCoding = bits.GetUE() + 3;
    // The lower bound catches a sum that wrapped: 0xFFFFFFFF + 3 gives 2. The test of minTransform
    // does the same.
    if (minCoding < 3 || minCoding > 30) return "log2_min_luma_coding_block_size Invalid.";
    const std::uint32_t codingSteps = bits.GetUE();
    if (codingSteps >= 31) return "log2_diff_max_min_luma_coding_block_size Invalid.";
    const std::uint32_t minTransform = bits.GetUE() + 2;
    if (minTransform < 2 || minTransform >= minCoding) return "log2_min_luma_transform_block_size Invalid.";
    const std::uint32_t transformSteps = bits.GetUE();
    // Sizes are powers of two. With minCoding 3 and codingSteps 3 the largest block is 2^6 = 64,
    // but a transform ends at 2^5 = 32, so minTransform 2 leaves at most 3 steps. Testing
    // transformSteps first keeps the sum from wrapping.
    if (transformSteps > 5 || minTransform + transformSteps > std::min(minCoding + codingSteps, 5u))
        return "log2_diff_max_min_luma_transform_block_size Invalid.";
    bits.GetUE();  // max_transform_hierarchy_depth_inter
    bits.GetUE();  // and _intra
    return nullptr;
}

// Leaves both values as the caller set them when the data ends or one number is zero. 1001 units
// on a scale of 60000 become 60000 / 1001, about 59.94 pictures a second.
void ReadTiming(CBitReader& bits, std::uint64_t& rate, std::uint64_t& per) {
    const std::uint32_t unitsInTick = bits.GetBits(32), timeScale = bits.GetBits(32);
    if (!bits.Ok() || unitsInTick == 0 || timeScale == 0) return;
    rate = timeScale;
    per = unitsInTick;
}

void ReadVui(CBitReader& bits, VideoFormat& format) {
    ReadVuiStart(bits, format);
    bits.GetBit();  // neutral_chroma_indication
    const bool fields = bits.GetBit();
    bits.GetBit();  // frame_field_info_present
    if (bits.GetBit())
        for (int i = 0; i < 4; ++i) bits.GetUE();  // default display window
    if (bits.GetBit()) ReadTiming(bits, format.rate, format.per);
    // Stored this late because only now is it known that the reads up to here stayed within the
    // data.
    if (bits.Ok()) format.interlaced = fields;
}

// From the picture order count to the flag before the usability information.
const char* ReadCodingTools(CBitReader& bits, H265Sps& sps) {
    const std::uint32_t orderBits = bits.GetUE() + 4;
    if (orderBits < 4 || orderBits > 16) return "pic_order_cnt_lsb out range.";
    sps.orderBits = static_cast<int>(orderBits);
    // Without the flag, one group of three values holds for the whole stream. With it, the groups
    // run from the lowest sub-layer up, and the last value in range stays in format.reordered.
    const std::uint32_t layers = bits.GetBit() ? sps.subLayers : 1;
    for (std::uint32_t i = 0; i < layers; ++i) {
        bits.GetUE();
        const std::uint32_t reordered = bits.GetUE();
        if (bits.Ok() && reordered <= 16) sps.format.reordered = static_cast<int>(reordered);
        bits.GetUE();
    }
    if (const char* fault = ReadBlockSizes(bits)) return fault;
    // The second flag is in the stream only when the first is set, so the short circuit is part of
    // the parsing.
    if (bits.GetBit() && bits.GetBit()) SkipScalingLists(bits);
    bits.GetBits(2);      // asymmetric partitions, sample adaptive offset
    if (bits.GetBit()) {  // uncompressed blocks
        bits.GetBits(8);
        bits.GetUE();
        bits.GetUE();
        bits.GetBit();
    }
    if (!SkipReferenceSets(bits)) return "reference picture sets out of range";
    if (bits.GetBit()) {
        const std::uint32_t longTerm = bits.GetUE();
        if (longTerm > 32) return "long-term reference pictures out of range";
        // Each entry is an order count and one flag: two entries at 8 bits skip 2 * 9 = 18.
        bits.SkipBits(longTerm * (orderBits + 1));
    }
    bits.GetBits(2);  // temporal motion vectors, strong smoothing
    return nullptr;
}

// Fills the set in stream order and returns null or the reason for stopping. The range of the id
// checked here is what lets AddParameterSet use it as an index.
const char* ReadSps(CBitReader& bits, H265Sps& sps) {
    bits.GetBits(16);  // unit header
    sps.vpsId = bits.GetBits(4);
    sps.subLayers = bits.GetBits(3) + 1;
    if (sps.subLayers > 7) return "sps max_sub_layer  is out of range.";
    sps.temporalIdNested = bits.GetBit();
    ReadProfile(bits, sps.subLayers, sps.generalProfile);
    sps.id = bits.GetUE();
    if (sps.id >= 16) return "sps id  is out of range.";
    sps.chromaFormat = bits.GetUE();
    if (sps.chromaFormat >= 4) return "chroma_format_idc is invalid.";
    // The flag exists for chroma format 3 alone; for the others it must stay unread.
    sps.separateColourPlanes = sps.chromaFormat == 3 && bits.GetBit();
    if (const char* fault = ReadPictureSize(bits, sps)) return fault;
    const std::uint32_t luma = bits.GetUE(), chroma = bits.GetUE();
    if (sps.chromaFormat != 0 && !sps.separateColourPlanes && luma != chroma)
        return "bit_depth_luma not equal bit_depth_chroma.";
    if (luma > 8) return "bit depth out of range";
    sps.format.bitDepth = 8 + static_cast<int>(luma);
    if (!bits.Ok()) return "cut short";
    return nullptr;
}

// Behind the layers' and profiles' tables the video parameter set may tell the rate.
void ReadVpsTiming(CBitReader& bits, std::uint64_t& rate, std::uint64_t& per) {
    // Reading begins behind the unit header and the 4-bit id, which AddParameterSet has taken
    // already.
    bits.GetBits(8);  // flags, layers
    const std::uint32_t subLayers = bits.GetBits(3) + 1;
    bits.GetBits(17);
    std::array<std::uint8_t, 12> profile;
    ReadProfile(bits, subLayers, profile);
    const std::uint32_t layers = bits.GetBit() ? subLayers : 1;
    for (std::uint32_t i = 0; i < 3 * layers; ++i) bits.GetUE();
    const std::uint32_t lastLayer = bits.GetBits(6);
    const std::uint32_t layerSets = bits.GetUE();
    if (layerSets > 1023) return;
    // One flag per layer number from 0 to lastLayer for each further set, so at most 1023 * 64
    // bits.
    bits.SkipBits(layerSets * (lastLayer + 1));
    if (bits.GetBit()) ReadTiming(bits, rate, per);
}

}  // namespace

H265SpsResult ReadH265Sps(Bytes unit) {
    H265SpsResult result;
    CBitReader bits(unit, CBitReader::Kind::Unit);
    result.fault = ReadSps(bits, result.sps);
    // Size and depth are known: damage further on costs the rate and the aspect ratio only.
    if (!result.fault && !ReadCodingTools(bits, result.sps) && bits.GetBit())
        ReadVui(bits, result.sps.format);
    return result;
}

// The parser starts empty, so the rate of a video parameter set counts only if that set stands
// before the sequence set. The format is copied out before the parser goes away.
std::optional<VideoFormat> FindH265Format(Bytes data) {
    CH265ESParser parser;
    while (NextUnit(data))
        if (const H265Sps* sps = parser.AddParameterSet(data)) return sps->format;
    return std::nullopt;
}

// The pointer returned leads into sps_; a later set with the same id replaces what it points to.
const H265Sps* CH265ESParser::AddParameterSet(Bytes unit) {
    if (!IsUnitHeader(unit)) return nullptr;
    CBitReader bits(unit, CBitReader::Kind::Unit);
    bits.GetBits(16);
    switch (UnitType(unit)) {
        case H265Unit::Vps: {
            Rate& rate = vps_[bits.GetBits(4)];
            // Cleared first, so that a new set without timing does not inherit the rate of the old
            // one.
            rate = {};
            ReadVpsTiming(bits, rate.rate, rate.per);
            return nullptr;
        }
        case H265Unit::Sps: {
            H265SpsResult result = ReadH265Sps(unit);
            if (result.fault) {
                LogFault(result.fault);
                return nullptr;
            }
            // The rate is borrowed once, on arrival: a video set that comes later does not change
            // a stored sequence set.
            if (result.sps.format.rate == 0) {
                result.sps.format.rate = vps_[result.sps.vpsId].rate;
                result.sps.format.per = vps_[result.sps.vpsId].per;
            }
            return &sps_[result.sps.id].emplace(result.sps);
        }
        case H265Unit::Pps: {
            const std::uint32_t id = bits.GetUE(), sps = bits.GetUE();
            bits.GetBit();  // dependent slices
            const bool hasOutputFlag = bits.GetBit();
            const std::uint32_t extra = bits.GetBits(3);
            // The sequence set may still be missing: the link is an id, followed when a slice is
            // read.
            if (bits.Ok() && id < pps_.size() && sps < sps_.size())
                pps_[id] = {static_cast<std::uint8_t>(sps), static_cast<std::uint8_t>(extra), hasOutputFlag};
            return nullptr;
        }
        default:
            return nullptr;
    }
}

// Works on a copy of the place. Until GoOnBehind gets the result, the next picture is read as if
// this one had not come.
std::optional<H265SliceHeader> CH265ESParser::ReadSliceHeader(Bytes unit) const {
    const int type = UnitType(unit);
    if (!H265Unit::IsSlice(type)) return std::nullopt;
    CBitReader bits(unit, CBitReader::Kind::Unit);
    bits.GetBits(16);
    // Clear in a slice that continues a picture. A first slice has neither an address nor a
    // dependent flag, so the extra bits follow the id directly.
    if (!bits.GetBit()) return std::nullopt;
    if (type >= 16) bits.GetBit();  // no_output_of_prior_pics
    const std::uint32_t id = bits.GetUE();
    if (id >= pps_.size()) return std::nullopt;
    bits.GetBits(pps_[id].extraSliceBits);
    const std::uint32_t kind = bits.GetUE();
    if (!bits.Ok() || kind > 2) return std::nullopt;
    constexpr int kSubTypes[] = {VideoSubType::Bidirectional, VideoSubType::Predicted, VideoSubType::Key};
    const auto& sps = sps_[pps_[id].sps];
    H265SliceHeader slice{.subType = kSubTypes[kind], .sps = sps ? &*sps : nullptr, .place = place_};
    if (!sps) return slice;
    // Counting starts again here. An IDR picture carries no low bits and keeps order 0; a splice
    // picture has them, and they are read below.
    if (H265Unit::IsIdr(type) || H265Unit::IsSplice(type)) {
        ++slice.place.sequence;
        slice.place.count = 0;
    }
    std::uint32_t order = 0;  // the low bits of the picture order count
    if (!H265Unit::IsIdr(type)) {
        // One bit for the output flag and two for the colour plane, each if present.
        bits.GetBits(pps_[id].hasOutputFlag + 2 * sps->separateColourPlanes);
        order = bits.GetBits(sps->orderBits);
    }
    slice.place.count = ContinueCount(slice.place.count, order, sps->orderBits);
    if (slice.subType == VideoSubType::Bidirectional && !slice.place.IsBefore(latest_))
        slice.subType = VideoSubType::Predicted;
    return slice;
}

void CH265ESParser::GoOnBehind(Bytes unit, const H265SliceHeader& slice) {
    if (!slice.sps) return;
    const int type = UnitType(unit);
    const bool isLowestLayer = (unit[1] & 7) == 1;
    // Counts go on from pictures of the lowest temporal layer that are not dispensable, so
    // dropping the others does not disturb them.
    if (isLowestLayer && !H265Unit::IsDispensable(type)) place_ = slice.place;
    if (H265Unit::IsKey(type) || latest_.IsBefore(slice.place)) latest_ = slice.place;
}

// Sets in front of the slice are taken in first, as they tell how to read it. Without a known
// sequence set the type is still filled in, but not the format.
int CH265ESParser::ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) {
    while (NextUnit(data)) {
        AddParameterSet(data);
        const auto slice = ReadSliceHeader(data);
        if (!slice) continue;
        GoOnBehind(data, *slice);
        frame.subType = slice->subType;
        frame.fieldFlags = 0;
        if (slice->sps) FillFormat(slice->sps->format, frame);
        return 0;
    }
    return -1;
}

// Changes no state: parameter sets within the data are not taken in, so the slice is read with
// those known before.
int CH265ESParser::GetFrameType(Bytes data) const {
    while (NextUnit(data))
        if (const auto slice = ReadSliceHeader(data)) return slice->subType;
    return -1;
}

// Moves the same state as ParseFrameInfo, and an IDR or splice picture opens a new sequence each
// time it passes through either.
std::optional<DisplayPlace> CH265ESParser::GetDisplayPlace(Bytes frame) {
    while (NextUnit(frame)) {
        AddParameterSet(frame);
        const auto slice = ReadSliceHeader(frame);
        if (!slice) continue;
        if (!slice->sps) return std::nullopt;
        GoOnBehind(frame, *slice);
        return slice->place;
    }
    return std::nullopt;
}

bool CH265ESParser::HasPicture(Bytes data) const {
    while (NextUnit(data))
        if (H265Unit::IsSlice(UnitType(data))) return true;
    return false;
}

// The first parameter set or slice decides; other units before it are passed over.
bool CH265ESParser::IsFrameStart(Bytes data) const {
    while (NextUnit(data)) {
        const int type = UnitType(data);
        if (type >= H265Unit::Vps && type <= H265Unit::Pps) return true;
        // The first bit behind the header of a slice is set when the picture begins there.
        if (H265Unit::IsSlice(type)) return data.size() > 2 && (data[2] & 0x80);
    }
    return false;
}

}  // namespace Quzon::StreamParser
