/*
 * Finds the format, type, field structure and display place of MPEG-2 pictures in units whose
 * first byte is their start code. A sequence header gives the base format and its extension then
 * amends it, so the order of the two matters. NextPicture gathers both, along with the picture
 * header and its extension, up to the first slice. The parser carries the format and the display
 * place from call to call, so data should come in stream order.
 */
#include "streamparser/Src/ESParse/MPEG2ESParser.h"

#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

enum : std::uint32_t { kSequenceExtension = 1, kPictureExtension = 8 };

std::optional<VideoFormat> ReadSequence(Bytes unit) {
    // Indexed by the 4-bit rate code; codes past the end leave the rate at its default.
    constexpr struct {
        std::uint16_t rate, per;
    } kRates[] = {{0, 1},  {24000, 1001}, {24, 1},       {25, 1}, {30000, 1001},
                  {30, 1}, {50, 1},       {60000, 1001}, {60, 1}};
    CBitReader bits(unit);
    bits.GetBits(8);
    VideoFormat format;
    format.width = static_cast<int>(bits.GetBits(12));
    format.height = static_cast<int>(bits.GetBits(12));
    const std::uint32_t shape = bits.GetBits(4);
    const std::uint32_t rate = bits.GetBits(4);
    if (!bits.Ok() || format.width == 0 || format.height == 0) return std::nullopt;
    if (rate < std::size(kRates)) {
        format.rate = kRates[rate].rate;
        format.per = kRates[rate].per;
    }
    // It tells the shape of the whole picture.
    constexpr std::uint32_t kTelevision = 2, kWide = 3;
    // The shape of a pixel follows from that of the picture. 720 x 576 at 4:3 gives 576 * 4 = 2304
    // to 720 * 3 = 2160, which is 16:15 unreduced.
    if (shape == kTelevision || shape == kWide) {
        format.pixelWidth = format.height * (shape == kWide ? 16 : 4);
        format.pixelHeight = format.width * (shape == kWide ? 9 : 3);
    }
    return format;
}

// Upper bits of the size, and what MPEG-1 does not have.
void ReadSequenceExtension(CBitReader& bits, VideoFormat& format) {
    bits.GetBits(8);  // profile and level
    format.interlaced = !bits.GetBit();
    bits.GetBits(2);
    // Bits 12 and 13 of the size. A width of 7680 comes as 3584 in the header and 1 here: 4096 +
    // 3584.
    const std::uint32_t width = bits.GetBits(2) << 12;
    const std::uint32_t height = bits.GetBits(2) << 12;
    bits.GetBits(21);  // bit rate, buffer size
    format.reordered = bits.GetBit() ? 0 : 1;
    const std::uint32_t rate = bits.GetBits(2) + 1, per = bits.GetBits(5) + 1;
    // Size and rate change only when the extension is complete.
    if (!bits.Ok()) return;
    format.width = (format.width & 0xFFF) | static_cast<int>(width);
    format.height = (format.height & 0xFFF) | static_cast<int>(height);
    format.rate *= rate;
    format.per *= per;
}

int SubTypeOf(Bytes picture) {
    if (picture.size() < 3) return -1;
    // Ten bits of temporal reference follow the code byte, which puts the type in bits 5 to 3 of
    // the third byte.
    switch (picture[2] >> 3 & 7) {
        case 1:
            return VideoSubType::Key;
        case 2:
            return VideoSubType::Predicted;
        case 3:
            return VideoSubType::Bidirectional;
        default:
            return -1;
    }
}

}  // namespace

std::optional<VideoFormat> FindMpeg2Format(Bytes data) {
    std::optional<VideoFormat> format;
    while (NextUnit(data)) {
        if (data[0] == Mpeg2Code::Sequence) {
            format = ReadSequence(data);
        } else if (data[0] == Mpeg2Code::Extension && format) {
            CBitReader bits(data.subspan(1));
            if (bits.GetBits(4) == kSequenceExtension) ReadSequenceExtension(bits, *format);
        } else if (format && data[0] <= Mpeg2Code::LastSlice) {
            // A picture or slice behind the sequence header ends the search, as its extension
            // would have come before.
            break;
        }
    }
    return format;
}

// Gives 1 or 2 for a field and 3 for a frame, or 0 when no picture extension comes before the
// first slice, as in MPEG-1.
int FindMpeg2Structure(Bytes data) {
    bool isPicture = false;
    while (NextUnit(data)) {
        if (data[0] == Mpeg2Code::Picture)
            isPicture = true;
        else if (isPicture && data[0] <= Mpeg2Code::LastSlice)
            break;
        else if (isPicture && data[0] == Mpeg2Code::Extension && data.size() > 3 &&
                 data[1] >> 4 == kPictureExtension)
            return data[3] & 3;
    }
    return 0;
}

// Stops with rest at the first slice of the picture, so the next call goes on to the picture
// behind it. Slices before a picture header are passed over.
std::optional<CMPEG2ESParser::Picture> CMPEG2ESParser::NextPicture(Bytes& rest) {
    std::optional<Picture> picture;
    while (NextUnit(rest)) {
        const int code = rest[0];
        if (code == Mpeg2Code::Picture) {
            picture = Picture{.subType = SubTypeOf(rest)};
        } else if (code <= Mpeg2Code::LastSlice) {
            if (picture) break;
        } else if (code == Mpeg2Code::Sequence) {
            if (const auto format = ReadSequence(rest)) format_ = format;
        } else if (code == Mpeg2Code::Extension) {
            CBitReader bits(rest.subspan(1));
            const std::uint32_t kind = bits.GetBits(4);
            if (kind == kSequenceExtension && format_) ReadSequenceExtension(bits, *format_);
            if (kind != kPictureExtension || !picture) continue;
            // Four motion ranges of 4 bits and 2 bits of DC precision; the 8 bits skipped further
            // down are single flags.
            bits.GetBits(18);
            picture->structure = static_cast<int>(bits.GetBits(2));
            bits.GetBits(8);
            picture->progressive = bits.GetBit() && bits.Ok();
        }
    }
    if (picture && picture->subType < 0) picture.reset();
    return picture;
}

int CMPEG2ESParser::ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) {
    auto picture = NextPicture(data);
    if (!picture) return -1;
    frame.subType = picture->subType;
    if (format_) FillFormat(*format_, frame);
    // Has to come after FillFormat, so that the flag of the picture overrides the sequence's.
    if (picture->progressive) frame.interlace = ScanMode::Progressive;
    // A whole frame is reported as 0. For a field, the loop below adds the other one: 1 | 2 = 3
    // ends it.
    frame.fieldFlags = picture->structure == 3 ? 0 : picture->structure;
    // Only behind a field it is worth looking for the other one.
    while ((frame.fieldFlags == 1 || frame.fieldFlags == 2) && (picture = NextPicture(data)))
        frame.fieldFlags |= picture->structure;
    return 0;
}

// The first picture header decides: if its type cannot be told, the result is -1 even when others
// follow.
int CMPEG2ESParser::GetFrameType(Bytes data) const {
    while (NextUnit(data))
        if (data[0] == Mpeg2Code::Picture) return SubTypeOf(data);
    return -1;
}

std::optional<DisplayPlace> CMPEG2ESParser::GetDisplayPlace(Bytes frame) {
    constexpr int kReferenceBits = 10;
    while (NextUnit(frame)) {
        // Temporal references begin again at 0 in each group, so the count must, too.
        if (frame[0] == Mpeg2Code::GroupOfPictures) {
            ++place_.sequence;
            place_.count = 0;
        }
        if (frame[0] != Mpeg2Code::Picture || frame.size() < 3) continue;
        // The upper 8 bits are in the second byte and the lower 2 on top of the third: 0x01 and
        // 0x40 give 4 | 1 = 5.
        const std::uint32_t reference = std::uint32_t{frame[1]} << 2 | frame[2] >> 6;
        place_.count = ContinueCount(place_.count, reference, kReferenceBits);
        return place_;
    }
    return std::nullopt;
}

// A sequence header is enough, even without a picture behind it.
bool CMPEG2ESParser::HasPicture(Bytes data) const {
    while (NextUnit(data))
        if (data[0] == Mpeg2Code::Picture || data[0] == Mpeg2Code::Sequence) return true;
    return false;
}

}  // namespace Quzon::StreamParser
