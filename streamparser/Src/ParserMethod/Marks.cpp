/*
 * Finds the marks by which formats are known and tells the byte at which each proof is complete,
 * or 0 without one. Most containers are known by fixed bytes at the start. Program and transport
 * streams, AAC and bare video are searched for throughout the data, as a recording may begin in
 * the middle. The two counting functions find where a given number of pictures has begun, with
 * which DetectFormat shortens the wait for a live bare stream.
 */
#include "streamparser/Src/ParserMethod/Marks.h"

#include <algorithm>
#include <string_view>

#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/SvacESParser.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kTransportPackets[] = {188, 192};  // cameras put the time before each
constexpr std::uint8_t kTransportSync = 0x47;

bool Has(Bytes data, std::size_t at, std::string_view mark) {
    // The length is checked first, so that the comparison stays within the data. The cast is
    // needed where char is signed: a mark byte such as 0xB2 would otherwise be negative and match
    // nothing.
    return data.size() >= at + mark.size() &&
           std::equal(mark.begin(), mark.end(), data.begin() + at,
                      [](char a, std::uint8_t b) { return static_cast<std::uint8_t>(a) == b; });
}

// The four bytes between "RIFF" and the kind hold a size and may be anything; the proof ends
// behind the kind, at 8 + 4 = 12.
std::size_t DetectRiff(Bytes data, std::string_view kind) {
    return Has(data, 0, "RIFF") && Has(data, 8, kind) ? 12 : 0;
}

std::size_t DetectBare(Bytes data, int codec) {
    const Bytes rest = BehindSlices(data);
    std::size_t certain = 0;
    // `certain` counts from the start of `rest` and is moved to that of the data: with 1000 bytes,
    // 900 of them in `rest`, 20 becomes 120. Without a rest the answer is 1001, which DetectFormat
    // takes only once the data has ended.
    if (DetectVideoCodec(rest.empty() ? data : rest, &certain) != codec) return 0;
    // What can still be slices of MPEG-2 holds if nothing more comes.
    return rest.empty() ? data.size() + 1 : data.size() - rest.size() + certain;
}

template <typename BeginsPicture>
std::size_t CountPictures(Bytes data, int count, BeginsPicture beginsPicture) {
    // The answer lies three bytes into the unit, as far as the H.265 test reads: a unit that
    // begins at 500 gives 503. `count` must be at least 1.
    for (Bytes unit = data; NextUnit(unit);)
        if (beginsPicture(unit) && --count == 0) return data.size() - unit.size() + 3;
    return 0;
}

}  // namespace

std::size_t DetectProgramStream(Bytes data) {
    // In 00 00 01 BA 44 the unit begins at 3, and the proof ends behind the 44, at 5.
    for (Bytes unit = data; NextUnit(unit);)
        // The byte behind the code tells MPEG-2 and MPEG-1 packs.
        if (unit[0] == 0xBA && unit.size() > 1 && ((unit[1] & 0xC0) == 0x40 || (unit[1] & 0xF0) == 0x20))
            return data.size() - unit.size() + 2;
    return 0;
}

// Three packets in a row show it at the start. Behind a damaged one it takes another: other data has such
// bytes by chance.
std::size_t DetectTransportStream(Bytes data) {
    std::size_t first = 0;
    for (const std::size_t packet : kTransportPackets) {
        const auto isSync = [&](std::size_t at) { return at < data.size() && data[at] == kTransportSync; };
        for (std::size_t at = 0; at + 2 * packet < data.size(); ++at) {
            if (!isSync(at) || !isSync(at + packet) || !isSync(at + 2 * packet)) continue;
            // Before the first packet length the third sync byte is enough; from there on a fourth
            // is needed. With 188 bytes a hit at 0 gives 376 + 1 = 377, one at 200 gives 764 + 1 =
            // 765. While the fourth lies behind the data, nothing is proved.
            const std::size_t last = at + (at < packet ? 2 : 3) * packet;
            if (!isSync(last)) continue;
            // Both packet sizes are tried and the earlier proof holds. Within one size `last`
            // grows with `at`, so the first hit is enough.
            if (first == 0 || last < first) first = last + 1;
            break;
        }
    }
    return first;
}

std::size_t DetectAvi(Bytes data) { return DetectRiff(data, "AVI "); }
std::size_t DetectWave(Bytes data) { return DetectRiff(data, "WAVE"); }
std::size_t DetectFlv(Bytes data) { return Has(data, 0, "FLV\1") ? 4 : 0; }

std::size_t DetectMp4(Bytes data) {
    // A box begins with its size in four bytes, so its name stands at 4 and ends at 8.
    for (const char* box : {"ftyp", "moov", "mdat", "free", "skip", "wide"})
        if (Has(data, 4, box)) return 8;
    return 0;
}

std::size_t DetectAsf(Bytes data) {
    return Has(data, 0, "\x30\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9") ? 10 : 0;
}

std::size_t DetectMp3(Bytes data) { return Has(data, 0, "ID3") ? 3 : 0; }

std::size_t DetectAac(Bytes data) {
    for (std::size_t at = 0; at + kAdtsHeaderSize <= data.size(); ++at) {
        const Bytes frame = data.subspan(at);
        if (!IsAdtsHeader(frame)) continue;
        const std::size_t next = AdtsFrameLength(frame), end = next + kAdtsHeaderSize;
        // Whether this is one shows with the next: a later one mustn't be found before.
        if (frame.size() < end) return 0;
        // The next header must repeat the first three bytes, which hold the sync word and settings
        // such as the sample rate. If it doesn't, the match was chance and the search goes on one
        // byte further.
        if (IsAdtsHeader(frame.subspan(next)) && std::equal(&frame[0], &frame[3], &frame[next]))
            return at + end;
    }
    return 0;
}

std::size_t DetectH264(Bytes data) { return DetectBare(data, DetectedCodec::H264); }
std::size_t DetectH265(Bytes data) { return DetectBare(data, DetectedCodec::H265); }

std::size_t CountH264Pictures(Bytes data, int count) {
    return CountPictures(data, count, [](Bytes unit) {
        // The top bit of the byte behind the header is set when the slice begins at macroblock 0,
        // so a picture of several slices counts once.
        const int type = unit[0] & 0x1F;
        return CH264ESParser::IsUnitHeader(unit[0]) && unit.size() > 1 && (unit[1] & 0x80) != 0 &&
               (type == H264Unit::Slice || type == H264Unit::IdrSlice);
    });
}

std::size_t CountH265Pictures(Bytes data, int count) {
    return CountPictures(data, count, [](Bytes unit) {
        // The header takes two bytes here, so the bit that marks a picture's first slice segment
        // is the top one of the third.
        return CH265ESParser::IsUnitHeader(unit) && unit.size() > 2 && (unit[2] & 0x80) != 0 &&
               H265Unit::IsSlice(H265Unit::TypeOf(unit[0]));
    });
}
std::size_t DetectMpeg4(Bytes data) { return DetectBare(data, DetectedCodec::MPEG4); }
std::size_t DetectMpeg2(Bytes data) { return DetectBare(data, DetectedCodec::MPEG2); }

std::size_t DetectSvac(Bytes data) {
    bool isDescribed = false;
    for (Bytes unit = data; NextUnit(unit);) {
        if (isDescribed && SvacUnit::IsHeader(unit[0]) &&
            SvacUnit::TypeOf(unit[0]) == SvacUnit::PictureParameters)
            return data.size() - unit.size() + 1;
        // This holds for the next unit alone: picture parameters prove the format only directly
        // behind a sequence that could be read.
        isDescribed = ReadSvacSequence(unit).has_value();
    }
    return 0;
}

}  // namespace Quzon::StreamParser
