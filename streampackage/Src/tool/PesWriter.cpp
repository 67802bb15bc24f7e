/*
 * Writes the fields that program and transport streams have in common: times of 33 bits broken up
 * by marker bits, the header of a PES packet, and the number by which a map names a codec.
 * PesHead::Write takes its length fields from Length(), so a part added to one must be added to
 * the other.
 */
#include "streampackage/Src/tool/PesWriter.h"

namespace Quzon::StreamPackage {

namespace {
// kStart reaches to the end of the length field, which counts only what follows it. kFixed ends
// with the byte that tells how long the rest of the header is.
constexpr std::size_t kStart = 6, kFixed = 9, kTime = 5;
enum : std::uint8_t { kDisplayAlone = 2, kDisplay = 3, kDecoding = 1 };

// 33 bits behind four that say what time it is, with marker bits between.
void PutTime(BeWriter& out, std::uint8_t kind, std::int64_t time) {
    const auto bits = static_cast<std::uint64_t>(time);
    // Bits 32 to 30 follow the kind: kind 2 with time 0 gives 0x21.
    out.Put({static_cast<std::uint8_t>(kind << 4 | (bits >> 30 & 7) << 1 | 1)});
    // The first marker covers bit 14, but the second number carries that bit at its top.
    out.Put({static_cast<std::uint16_t>(bits >> 14 | 1), static_cast<std::uint16_t>(bits << 1 | 1)});
}
}  // namespace

void PutPackClock(BeWriter& out, std::int64_t time) {
    const auto bits = static_cast<std::uint64_t>(time);
    // Bits 29 to 15 are split: ten end this number and five begin the next. The extension, which
    // counts in 27 MHz, stays 0.
    out.Put({static_cast<std::uint16_t>(1 << 14 | (bits >> 30 & 7) << 11 | 1 << 10 | (bits >> 20 & 0x3FF))});
    out.Put({static_cast<std::uint32_t>((bits >> 15 & 0x1F) << 27 | 1 << 26 | (bits & 0x7FFF) << 11 |
                                        1 << 10 | 1)});
}

std::uint8_t StreamTypeOf(const SGFrameInfo& frame) {
    if (frame.type == FrameType::Video) {
        switch (frame.encodeType) {
            case VideoCodec::MPEG2:
                return 0x02;
            case VideoCodec::MPEG4:
                return 0x10;
            case VideoCodec::H265:
                return 0x24;
            case VideoCodec::SVAC:
            case VideoCodec::SVAC2:
                return 0x80;
            case VideoCodec::H26L:
                return 0xB0;
            case VideoCodec::MJPEG:
                return 0xB1;
            default:
                return isH264(frame.encodeType) ? 0x1B : 0;
        }
    }
    switch (frame.encodeType) {
        case AudioCodec::MP2:
            return 0x04;
        case AudioCodec::AAC:
            return 0x0F;
        case AudioCodec::G711a:
            return 0x90;
        case AudioCodec::G711uOther:
            return 0x91;
        case AudioCodec::G723_1:
            return 0x93;
        case AudioCodec::G729:
            return 0x99;
        default:
            return 0;
    }
}

std::size_t PesHead::Length() const {
    return kFixed + (display ? kTime : 0) + (decoding ? kTime : 0) + stuffing + (marker ? 1 : 0);
}

void PesHead::Write(std::size_t payload, BeWriter& out) const {
    // With both times and 1000 bytes of payload this is 19 - 6 + 1000 = 1013.
    const std::size_t length = Length() - kStart + payload;
    out.Put({0, 0, 1, id});
    out.Put({static_cast<std::uint16_t>(length <= UINT16_MAX ? length : 0)});
    // There is no flag for a decoding time alone, so whoever sets decoding must set display too.
    const std::uint8_t times = !display ? 0 : decoding ? 0xC0 : 0x80;
    out.Put({flags, times, static_cast<std::uint8_t>(Length() - kFixed)});
    if (display) PutTime(out, decoding ? kDisplay : kDisplayAlone, *display);
    if (decoding) PutTime(out, kDecoding, *decoding);
    out.Fill(stuffing, kStuffing);
    if (marker) out.Put8(*marker);
}

}  // namespace Quzon::StreamPackage
