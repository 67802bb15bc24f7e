/*
 * Reads H.264 parameter sets and slice headers and draws from them the picture's type, format,
 * field structure and place in display order. NextSlice walks a frame, stores the sets it passes
 * and stops at a slice; ReadSliceHeader then needs those sets, because they tell how many bits its
 * fields have. ParseFrameInfo, GetDisplayPlace and GetPictureStructure learn sets in this way,
 * while the const methods only use what is stored. GetDisplayPlace also carries its count from
 * frame to frame, so it depends on the order of calls.
 */
#include "streamparser/Src/ESParse/H264ESParser.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/Vui.h"

namespace Quzon::StreamParser {

namespace {

// The profiles whose sets tell chroma format and bit depths.
constexpr int kProfilesWithChroma[] = {44, 83, 86, 100, 110, 118, 122, 128, 138, 144, 244};

void SkipScalingList(CBitReader& bits, int size) {
    unsigned last = 8, next = 8;
    for (int i = 0; i < size && bits.Ok(); ++i) {
        // Once the next value is 0 the list has no more codes, and the loop runs out without
        // reading. A first difference of -8 does this at once: 8 - 8 = 0. Reading on would shift
        // all that follows.
        if (next != 0) next = (last + static_cast<unsigned>(bits.GetSE())) & 0xFF;
        if (next != 0) last = next;
    }
}

// Like the other readers of parts here, returns null when all is well, or the text of the fault.
const char* ReadChroma(CBitReader& bits, H264Sps& sps) {
    sps.chromaFormat = bits.GetUE();
    if (sps.chromaFormat > 3) return "chroma_format_idc out of range";
    if (sps.chromaFormat == 3) sps.separateColourPlanes = bits.GetBit();
    const std::uint32_t luma = bits.GetUE();
    const std::uint32_t chroma = bits.GetUE();
    if (luma != chroma) return "Different chroma and luma bit depth.";
    if (luma > 6) return "Illagel bit depth.";
    sps.format.bitDepth = 8 + static_cast<int>(luma);
    bits.GetBit();  // qpprime_y_zero_transform_bypass
    if (bits.GetBit()) {
        // The lists must be passed exactly, though their values aren't kept, because the fields
        // behind them are needed. The first six have 16 values, the others 64.
        const int lists = sps.chromaFormat == 3 ? 12 : 8;
        for (int i = 0; i < lists; ++i)
            if (bits.GetBit()) SkipScalingList(bits, i < 6 ? 16 : 64);
    }
    return nullptr;
}

const char* ReadPictureOrder(CBitReader& bits, H264Sps& sps) {
    sps.orderType = bits.GetUE();
    switch (sps.orderType) {
        case 0: {
            const std::uint32_t orderBits = bits.GetUE();
            if (orderBits > 12) return "Out of range.";
            // Gives 4 to 16 bits, the width with which ReadSliceHeader reads the order.
            sps.orderBits = static_cast<int>(orderBits) + 4;
            return nullptr;
        }
        case 1: {
            bits.GetBit();
            bits.GetSE();
            bits.GetSE();
            const std::uint32_t cycle = bits.GetUE();
            if (cycle > 255) return "Out of range.";
            // Nothing of this type is kept, but the picture size stands behind it. The test of the
            // bits ends the loop early when the data runs out.
            for (std::uint32_t i = 0; i < cycle && bits.Ok(); ++i) bits.GetSE();
            return nullptr;
        }
        case 2:
            return nullptr;
        default:
            return "Out of range.";
    }
}

const char* ReadPictureSize(CBitReader& bits, H264Sps& sps) {
    constexpr std::uint32_t kMostBlocks = 65536 / 16;
    const std::uint32_t columns = bits.GetUE();
    const std::uint32_t rows = bits.GetUE();
    sps.frameMbsOnly = bits.GetBit();
    // Tested before the sizes are worked out, so a side is at most 4096 * 16 = 65536.
    if (columns >= kMostBlocks || rows >= kMostBlocks) return "picture size out of range";
    const std::int64_t fields = sps.frameMbsOnly ? 1 : 2;
    std::int64_t width = (std::int64_t{columns} + 1) * 16;
    // Where pictures may be fields, a row counts for both of them: 67 gives 68 * 16 = 1088 for
    // frames only, and 33 gives 34 * 16 * 2 = 1088 otherwise.
    std::int64_t height = (std::int64_t{rows} + 1) * 16 * fields;
    sps.format.interlaced = !sps.frameMbsOnly;
    if (!sps.frameMbsOnly) bits.GetBit();  // mb_adaptive_frame_field
    bits.GetBit();                         // direct_8x8_inference
    if (bits.GetBit()) {
        const bool subsampled = sps.chromaFormat == 1 || sps.chromaFormat == 2;
        const std::int64_t unitX = subsampled ? 2 : 1;
        // Cropping is told in steps of the colour samples, and of both fields. With chroma format
        // 1 a bottom of 4 takes 2 * 4 lines from 1088 and leaves 1080; with fields the step is 4,
        // so 2 is enough.
        const std::int64_t unitY = (sps.chromaFormat == 1 ? 2 : 1) * fields;
        const std::int64_t left = bits.GetUE(), right = bits.GetUE(), top = bits.GetUE(),
                           bottom = bits.GetUE();
        const std::int64_t shownWidth = width - unitX * (left + right);
        const std::int64_t shownHeight = height - unitY * (top + bottom);
        if (shownWidth <= 0 || shownHeight <= 0) return "cropping leaves no picture";
        width = shownWidth;
        height = shownHeight;
    }
    sps.format.width = static_cast<int>(width);
    sps.format.height = static_cast<int>(height);
    return nullptr;
}

void SkipBufferModel(CBitReader& bits) {
    const std::uint32_t buffers = bits.GetUE() + 1;
    bits.GetBits(8);
    // The count comes from the stream and may be huge when damaged; the end of the bits stops the
    // loop.
    for (std::uint32_t i = 0; i < buffers && bits.Ok(); ++i) {
        bits.GetUE();
        bits.GetUE();
        bits.GetBit();
    }
    bits.GetBits(20);
}

void ReadVui(CBitReader& bits, VideoFormat& format) {
    ReadVuiStart(bits, format);
    if (bits.GetBit()) {
        const std::uint64_t unitsInTick = bits.GetBits(32);
        const std::uint64_t timeScale = bits.GetBits(32);
        // Both values must be there and not 0, or the rate stays unknown. 50 ticks a second with
        // one unit each become 50/2, so 25 frames.
        if (bits.Ok() && unitsInTick && timeScale) {  // a tick is a field
            format.rate = timeScale;
            format.per = unitsInTick * 2;
        }
        bits.GetBit();  // fixed_frame_rate
    }
    const bool hasModel = bits.GetBit();
    if (hasModel) SkipBufferModel(bits);
    // Read on its own, not within one condition with the first flag: both bits are in the stream
    // whatever the first one says.
    const bool hasSecondModel = bits.GetBit();
    if (hasSecondModel) SkipBufferModel(bits);
    if (hasModel || hasSecondModel) bits.GetBit();  // low_delay_hrd
    bits.GetBit();                                  // pic_struct_present
    if (!bits.GetBit()) return;
    bits.GetBit();
    for (int i = 0; i < 4; ++i) bits.GetUE();
    const std::uint32_t reordered = bits.GetUE();
    // Replaces the 0 that ReadSps may have set. A count above 16 is ignored, and the earlier value
    // stays.
    if (bits.Ok() && reordered <= 16) format.reordered = static_cast<int>(reordered);
}

const char* ReadSps(CBitReader& bits, H264Sps& sps) {
    bits.GetBits(8);  // unit header
    sps.profile = static_cast<int>(bits.GetBits(8));
    sps.constraints = static_cast<int>(bits.GetBits(8));
    sps.level = static_cast<int>(bits.GetBits(8));
    sps.id = bits.GetUE();
    if (sps.id >= 32) return "sps_id out of range";
    if (std::ranges::find(kProfilesWithChroma, sps.profile) != std::end(kProfilesWithChroma))
        if (const char* fault = ReadChroma(bits, sps)) return fault;
    const std::uint32_t frameNumBits = bits.GetUE();
    if (frameNumBits > 12) return "Out of range.";
    sps.frameNumBits = static_cast<int>(frameNumBits) + 4;
    if (const char* fault = ReadPictureOrder(bits, sps)) return fault;
    const std::uint32_t references = bits.GetUE();
    bits.GetBit();  // gaps_in_frame_num_allowed
    if (const char* fault = ReadPictureSize(bits, sps)) return fault;
    // Size and order have to be complete here; what follows is optional.
    if (!bits.Ok()) return "cut short";
    constexpr int kBaseline = 66;  // has no B pictures, which need two others
    // Set before the rest is read, so that a count told there wins over this conclusion.
    if (sps.profile == kBaseline || sps.orderType == 2 || references < 2) sps.format.reordered = 0;
    // A damaged end costs the timing only.
    if (bits.GetBit()) ReadVui(bits, sps.format);
    return nullptr;
}

int SubTypeOf(std::uint32_t sliceType) {
    // 5 to 9 mean the same as 0 to 4, for a picture whose slices are all alike: 7 becomes 2, a key
    // picture.
    switch (sliceType % 5) {
        case 0:
        case 3:
            return VideoSubType::Predicted;
        case 1:
            return VideoSubType::Bidirectional;
        default:
            return VideoSubType::Key;
    }
}

// Reads the first byte, so the unit must not be empty.
int UnitType(Bytes unit) { return unit[0] & 0x1F; }
bool IsSlice(Bytes unit) { return UnitType(unit) == H264Unit::Slice || UnitType(unit) == H264Unit::IdrSlice; }

}  // namespace

H264SpsResult ReadH264Sps(Bytes unit) {
    H264SpsResult result;
    CBitReader bits(unit, CBitReader::Kind::Unit);
    // With a fault the set is filled only up to where reading stopped, so callers look at the
    // fault first.
    result.fault = ReadSps(bits, result.sps);
    return result;
}

std::optional<VideoFormat> FindH264Format(Bytes data) {
    while (NextUnit(data)) {
        // A set that can't be read doesn't end the search; a later one may do.
        if (UnitType(data) != H264Unit::Sps) continue;
        const H264SpsResult result = ReadH264Sps(data);
        if (!result.fault) return result.sps.format;
    }
    return std::nullopt;
}

bool CH264ESParser::IsUnitHeader(std::uint8_t header) {
    if (header & 0x80) return false;
    // The two bits tell whether others refer to the unit. Sets and key slices must have one of
    // them, delimiters and the like none: 0x67 passes, 0x07 does not, 0x06 passes, 0x26 does not.
    const bool reference = header & 0x60;
    switch (header & 0x1F) {
        case 5:
        case 7:
        case 8:
        case 13:
            return reference;
        case 6:
        case 9:
        case 10:
        case 11:
        case 12:
            return !reference;
        default:
            return true;
    }
}

const H264Sps* CH264ESParser::AddSps(Bytes unit) {
    const H264SpsResult result = ReadH264Sps(unit);
    if (result.fault) {
        LogFault(result.fault);
        return nullptr;
    }
    lastSps_ = static_cast<int>(result.sps.id);
    // The pointer leads into the table, so a later set with the same number changes what it points
    // to.
    return &sps_[result.sps.id].emplace(result.sps);
}

void CH264ESParser::AddPps(Bytes unit) {
    CBitReader bits(unit, CBitReader::Kind::Unit);
    bits.GetBits(8);
    const std::uint32_t pps = bits.GetUE();
    const std::uint32_t sps = bits.GetUE();
    bits.GetBit();  // entropy_coding_mode
    const bool hasBottomOrder = bits.GetBit();
    // Both numbers are checked before anything is stored, since each serves as an index later. A
    // damaged set leaves the old entry as it was.
    if (bits.Ok() && pps < pps_.size() && sps < sps_.size())
        pps_[pps] = {static_cast<std::uint8_t>(sps), hasBottomOrder};
}

const H264Sps* CH264ESParser::SpsOf(std::uint32_t pps) const {
    if (pps < pps_.size() && pps_[pps].sps < sps_.size() && sps_[pps_[pps].sps]) return &*sps_[pps_[pps].sps];
    // When the picture set is unknown or its sequence set is missing, the sequence set read last
    // stands in. Null only until there is one.
    return lastSps_ < 0 ? nullptr : &*sps_[static_cast<std::size_t>(lastSps_)];
}

std::optional<H264SliceHeader> CH264ESParser::ReadSliceHeader(Bytes unit) const {
    CBitReader bits(unit, CBitReader::Kind::Unit);
    bits.GetBits(8);
    H264SliceHeader slice;
    slice.firstMacroblock = bits.GetUE();
    slice.sliceType = bits.GetUE();
    const std::uint32_t pps = bits.GetUE();
    // Types end at 9; a higher one means damage, not a slice.
    if (!bits.Ok() || slice.sliceType > 9) return std::nullopt;
    slice.subType = SubTypeOf(slice.sliceType);
    slice.sps = SpsOf(pps);
    // Without a set the widths of the next fields are unknown, so only the macroblock, the type
    // and the sub type are filled in.
    if (const H264Sps* sps = slice.sps) {
        if (sps->separateColourPlanes) bits.GetBits(2);
        slice.frameNumber = bits.GetBits(sps->frameNumBits);
        if (!sps->frameMbsOnly && bits.GetBit())
            slice.structure = bits.GetBit() ? PictureStructure::BottomField : PictureStructure::TopField;
        if (!bits.Ok()) return std::nullopt;
        // The number of a key picture isn't used, but it stands before the order.
        if (UnitType(unit) == H264Unit::IdrSlice) bits.GetUE();
        if (sps->orderType == 0) slice.order = bits.GetBits(sps->orderBits);
        const bool isFrame = slice.structure == PictureStructure::Frame;
        if (sps->orderType == 0 && isFrame && pps < pps_.size() && pps_[pps].hasBottomOrder)
            slice.bottomOrder = bits.GetSE();
    }
    return slice;
}

// Leaves `rest` at the slice it found, so the caller can still look at its header byte, and the
// next call goes on behind it. Slices that can't be read are passed over.
bool CH264ESParser::NextSlice(Bytes& rest, H264SliceHeader& slice) {
    while (NextUnit(rest)) {
        if (UnitType(rest) == H264Unit::Sps) AddSps(rest);
        if (UnitType(rest) == H264Unit::Pps) AddPps(rest);
        if (!IsSlice(rest)) continue;
        if (const auto found = ReadSliceHeader(rest)) {
            slice = *found;
            return true;
        }
    }
    return false;
}

int CH264ESParser::ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) {
    H264SliceHeader slice;
    // Fails before anything is written, so the record stays untouched.
    if (!NextSlice(data, slice)) return -1;
    frame.subType = slice.subType;
    if (slice.sps) FillFormat(slice.sps->format, frame);
    // 1 and 2 each stand for one field. More slices of the same field change nothing; the other
    // one makes it 3 and ends the loop.
    frame.fieldFlags = slice.structure == PictureStructure::Frame ? 0 : slice.structure;
    // Only behind a field it is worth looking for the other one.
    while ((frame.fieldFlags == 1 || frame.fieldFlags == 2) && NextSlice(data, slice))
        frame.fieldFlags |= slice.structure;
    return 0;
}

// Sets inside this data aren't stored, but the sub type needs none. Stored ones still matter, as a
// header cut short by their measure is passed over.
int CH264ESParser::GetFrameType(Bytes data) const {
    while (NextUnit(data))
        if (IsSlice(data))
            if (const auto slice = ReadSliceHeader(data)) return slice->subType;
    return -1;
}

// Key frames have the number 0, but some cameras count on through them. Where those do that come behind one,
// its number holds; where they begin anew, it was damaged.
void CH264ESParser::CheckFirstOrder(std::uint32_t next, int bits) {
    // With 8 bits and a key frame at 100, a next order of 102 is 2 ahead, so the stream counts on.
    // A next order of 2 is 98 behind, so the start becomes 0. After 200, a 2 is 58 ahead but
    // nearer to 0, and the start becomes 0 unless the stream was seen counting on before.
    const std::int64_t on = ContinueCount(0, next - firstOrder_, bits), anew = ContinueCount(0, next, bits);
    if (anew > 0 && (on <= 0 || (anew < on && !countsOn_)))
        firstOrder_ = 0;
    else
        countsOn_ = countsOn_ || firstOrder_ != 0;
}

std::optional<DisplayPlace> CH264ESParser::GetDisplayPlace(Bytes frame) {
    H264SliceHeader slice;
    if (!NextSlice(frame, slice) || !slice.sps) return std::nullopt;
    const bool isReference = frame[0] & 0x60;
    const bool isFirst = UnitType(frame) == H264Unit::IdrSlice;
    // True for the one frame right behind a key frame; the flag is renewed with each frame that
    // gets this far.
    const bool isBehindFirst = std::exchange(wasFirst_, isFirst) && !isFirst;
    if (isFirst) {
        ++place_.sequence;
        place_.count = 0;
    }
    // A copy, since place_ is what the next frame counts from. Without an order in the headers
    // this frame gets the old count and place_ moves on by a step.
    DisplayPlace place = place_;
    if (slice.sps->orderType == 0) {
        const int bits = slice.sps->orderBits;
        const std::int32_t firstField = std::min(slice.bottomOrder, 0);  // a frame is shown with it
        // May wrap below 0, which does no harm: ContinueCount looks at the low bits alone.
        if (isFirst) firstOrder_ = slice.order + static_cast<std::uint32_t>(firstField);
        if (isBehindFirst) CheckFirstOrder(slice.order, bits);
        place.count = ContinueCount(place_.count, slice.order - firstOrder_, bits);
        // Only pictures that others refer to move the base. With 4 bits and a base of 14, an order
        // of 2 is 4 ahead and gives 18.
        if (isReference) place_ = place;
        place.count = isFirst ? 0 : place.count + firstField;  // whatever a damaged one says
    } else {
        // Such streams are shown as they come. The other way to count would allow more, but no encoder does
        // it.
        place_.count += place_.step;
    }
    return place;
}

// Stores the sets on its way, as the slice can't tell its structure without them.
int CH264ESParser::GetPictureStructure(Bytes data) {
    H264SliceHeader slice;
    return NextSlice(data, slice) ? slice.structure : PictureStructure::Unknown;
}

bool CH264ESParser::HasPicture(Bytes data) const {
    while (NextUnit(data))
        if (IsSlice(data)) return true;
    return false;
}

bool CH264ESParser::IsFrameStart(Bytes data) const {
    // The first set, delimiter or slice decides; other units are passed over, and data with none
    // of these opens nothing.
    while (NextUnit(data)) {
        const int type = UnitType(data);
        if (type == H264Unit::Sps || type == H264Unit::Pps || type == H264Unit::AccessUnit) return true;
        // The first bit of a slice is set when its first macroblock is 0.
        if (IsSlice(data)) return data.size() > 1 && (data[1] & 0x80);
    }
    return false;
}

}  // namespace Quzon::StreamParser
