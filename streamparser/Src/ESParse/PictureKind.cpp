/*
 * Tells key pictures from predicted ones by a small type field near the start, which each codec
 * has in its own position. MJPEG is answered without reading, and unknown codecs give a key
 * picture.
 */
#include "streamparser/Src/ESParse/PictureKind.h"

#include "infra/Records/FrameRecord.h"

namespace Quzon::StreamParser {

namespace {

bool IsH263Predicted(CBitReader& bits) {
    constexpr std::uint32_t kExtended = 7, kWithFormat = 1;
    bits.SkipBits(22 + 8 + 5);  // start code, time, what concerns the display
    // Format 7 announces the longer header, whose 3-bit type is 0 for key pictures only; otherwise
    // a single bit tells.
    if (bits.GetBits(3) != kExtended) return bits.GetBit();
    if (bits.GetBits(3) == kWithFormat) bits.SkipBits(18);
    return bits.GetBits(3) != 0;
}

}  // namespace

int FindPictureKind(int encodeType, Bytes picture) {
    CBitReader bits(picture);
    bool isPredicted = false;
    switch (encodeType) {
        case VideoCodec::MJPEG:
            return VideoSubType::KeyJpeg;
        case VideoCodec::H263:
            isPredicted = IsH263Predicted(bits);
            break;
        case VideoCodec::MSMPEG4v1:
            // Behind these 37 bits version 1 has the same 2-bit type as the others.
            bits.SkipBits(32 + 5);  // start code, number
            [[fallthrough]];
        case VideoCodec::MSMPEG4v2:
        case VideoCodec::MSMPEG4v3:
        case VideoCodec::WMV1:
            isPredicted = bits.GetBits(2) != 0;
            break;
        case VideoCodec::WMV2:
            isPredicted = bits.GetBit();
            break;
        default:
            break;
    }
    return isPredicted ? VideoSubType::Predicted : VideoSubType::Key;
}

}  // namespace Quzon::StreamParser
