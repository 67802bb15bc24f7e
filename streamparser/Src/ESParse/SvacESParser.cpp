/*
 * Reads SVAC units into picture types, formats and places in the order of display. A slice header
 * can be read in full only with the state of earlier units: its parameter set names a sequence,
 * and the sequence tells whether a field bit follows. So ReadPicture walks a frame from front to
 * back and takes in each unit's sets before it tries the unit as a slice. ParseFrameInfo and
 * GetDisplayPlace both build on it and change the parser, so frames must come in stream order.
 */
#include "streamparser/Src/ESParse/SvacESParser.h"

#include <algorithm>

#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

// These equal the sizes of isInterlaced_ and sequences_. Numbers from the stream are checked
// against them before they become an index.
constexpr std::uint32_t kMostSequences = 32, kMostParameterSets = 256;

// Reads the first byte, so the unit must not be empty. 0 is no type of SvacUnit and matches none
// of the comparisons.
int UnitType(Bytes unit) { return SvacUnit::IsHeader(unit[0]) ? SvacUnit::TypeOf(unit[0]) : 0; }
bool IsEncrypted(Bytes unit) { return (unit[0] & 2) != 0; }

// A signed unit has one more byte in front.
CBitReader PayloadOf(Bytes unit) {
    // Bit 0 of the header marks a signed unit: 0x1D is a sequence (type 7) whose payload begins at
    // byte 2. The minimum below keeps a unit of one byte from being cut beyond its end.
    const std::size_t header = 1 + (unit[0] & 1);
    return CBitReader(unit.subspan(std::min(header, unit.size())), CBitReader::Kind::Unit);
}

}  // namespace

std::optional<SvacSequence> ReadSvacSequence(Bytes unit) {
    if (UnitType(unit) != SvacUnit::Sequence || IsEncrypted(unit)) return std::nullopt;
    constexpr std::uint32_t kMostMacroblocks = 512;
    CBitReader bits = PayloadOf(unit);
    bits.SkipBits(8 + 8);
    SvacSequence sequence{.id = bits.GetUE(), .format = {}};
    const std::uint32_t chroma = bits.GetBits(2), lumaDepth = bits.GetUE(), chromaDepth = bits.GetUE();
    const std::uint32_t columns = bits.GetUE(), rows = bits.GetUE();  // less 1
    VideoFormat& format = sequence.format;
    format.interlaced = !bits.GetBit();
    bits.GetBit();  // regions
    const int macroblock = bits.GetBit() ? 32 : 16;
    if (bits.GetBit() && bits.GetBit()) {
        // Doubling turns fields into frames: 1 and 50 become 2 and 50, which is 25 frames a
        // second. The 64 bits keep the doubled value from overflowing.
        format.per = 2 * std::uint64_t{bits.GetBits(32)};  // counted in fields
        format.rate = bits.GetBits(32);
    }
    // Checked once, after the last read. The limit on columns and rows must hold before 1 is added
    // and the result multiplied: 119 columns of 16 give 1920, and 511 of 32 give 16384, the most
    // there can be.
    if (!bits.Ok() || sequence.id >= kMostSequences || chroma > 2 || lumaDepth != chromaDepth ||
        (lumaDepth != 0 && lumaDepth != 2) || std::max(columns, rows) >= kMostMacroblocks)
        return std::nullopt;
    format.width = static_cast<int>(columns + 1) * macroblock;
    format.height = static_cast<int>(rows + 1) * macroblock;
    format.bitDepth = 8 + static_cast<int>(lumaDepth);
    return sequence;
}

void CSvacESParser::AddParameterSet(Bytes unit) {
    if (const auto sequence = ReadSvacSequence(unit)) {
        format_ = sequence->format;
        isInterlaced_[sequence->id] = sequence->format.interlaced;
    }
    if (UnitType(unit) != SvacUnit::PictureParameters || IsEncrypted(unit)) return;
    CBitReader bits = PayloadOf(unit);
    const std::uint32_t id = bits.GetUE(), sequence = bits.GetUE();
    if (bits.Ok() && id < kMostParameterSets && sequence < kMostSequences)
        sequences_[id] = static_cast<std::uint8_t>(sequence);
}

std::optional<SvacSliceHeader> CSvacESParser::ReadSliceHeader(Bytes unit) const {
    const int type = UnitType(unit);
    if (!SvacUnit::IsSlice(type)) return std::nullopt;
    const bool isIdr = type == SvacUnit::IdrSlice || type == SvacUnit::LargerIdrSlice;
    SvacSliceHeader slice;
    // The payload can't be read, but the type in the header byte can. It still tells a key
    // picture; others stay Predicted, and distance stays empty.
    if (IsEncrypted(unit)) {
        if (isIdr) slice.subType = VideoSubType::Key;
        return slice;
    }
    CBitReader bits = PayloadOf(unit);
    const std::uint32_t parameters = bits.GetUE();
    if (parameters >= kMostParameterSets) return std::nullopt;
    slice.distance = bits.GetBits(8);
    if (isIdr) bits.GetUE();
    // Reading this bit for the wrong kind of sequence would shift every field behind it. A
    // parameter set not yet seen leads to sequence 0.
    if (isInterlaced_[sequences_[parameters]] && bits.GetBit()) bits.GetBit();  // a field, and which one
    bits.GetUE();                                                               // first macroblock
    constexpr int kSubTypes[] = {VideoSubType::Predicted, VideoSubType::Bidirectional, VideoSubType::Key};
    const std::uint32_t kind = bits.GetUE();
    // Kinds 3 to 5 repeat 0 to 2, so 5 % 3 gives Key.
    if (!bits.Ok() || kind >= 2 * std::size(kSubTypes)) return std::nullopt;
    slice.subType = kSubTypes[kind % std::size(kSubTypes)];
    return slice;
}

std::optional<SvacSliceHeader> CSvacESParser::ReadPicture(Bytes frame) {
    std::optional<SvacSliceHeader> picture;
    // A B slice outranks the others in Join, so no later slice could change the result. Sets
    // behind that slice aren't taken in.
    while (NextUnit(frame) && !(picture && picture->subType == VideoSubType::Bidirectional)) {
        AddParameterSet(frame);
        const auto slice = ReadSliceHeader(frame);
        if (picture && slice)
            picture->Join(*slice);
        else if (slice)
            picture = slice;
    }
    return picture;
}

int CSvacESParser::ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) {
    const auto picture = ReadPicture(data);
    if (!picture) return -1;
    frame.subType = picture->subType;
    frame.fieldFlags = 0;
    if (format_) FillFormat(*format_, frame);
    return 0;
}

int CSvacESParser::GetFrameType(Bytes data) const {
    CSvacESParser parser = *this;  // the frame may bring its own parameter sets
    SP_FRAME_INFO frame;
    return parser.ParseFrameInfo(data, frame) == 0 ? frame.subType : -1;
}

std::optional<DisplayPlace> CSvacESParser::GetDisplayPlace(Bytes frame) {
    constexpr int kDistanceBits = 8;
    const auto picture = ReadPicture(frame);
    if (!picture || !picture->distance) return std::nullopt;
    // The first picture is measured against itself and has passed 0, so a key picture there opens
    // a sequence too. Encrypted pictures returned above and leave the count as it was.
    const std::int64_t last = distance_.value_or(*picture->distance);
    const std::int64_t passed = ContinueCount(last, *picture->distance, kDistanceBits) - last;
    distance_ = picture->distance;
    place_.count += passed;
    // Nothing that came before a key picture is shown behind it: here the encoder counts anew.
    if (picture->subType == VideoSubType::Key && passed <= 0) {
        ++place_.sequence;
        place_.count = 0;
    }
    return place_;
}

bool CSvacESParser::HasPicture(Bytes data) const {
    while (NextUnit(data))
        if (SvacUnit::IsSlice(UnitType(data))) return true;
    return false;
}

bool CSvacESParser::IsFrameStart(Bytes data) const {
    while (NextUnit(data)) {
        const int type = UnitType(data);
        // Slices of the larger layer belong to a picture that has already begun. The first unit of
        // a known type decides; others are passed over.
        if (SvacUnit::IsSlice(type)) return type <= SvacUnit::IdrSlice;
        if (type == SvacUnit::Scene || type == SvacUnit::Sequence || type == SvacUnit::PictureParameters)
            return true;
    }
    return false;
}

}  // namespace Quzon::StreamParser
