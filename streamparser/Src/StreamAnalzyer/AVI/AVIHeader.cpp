/*
 * Turns the header list of an AVI file into tracks that tell codec, format and timing.
 * ReadAviHeader walks the list with TakeChunk and hands the content of an "strl" list to
 * ReadStream, where "strh" has to come before "strf", because the type it sets decides whether the
 * format is read as picture or sound. A track's place in the result is the number that chunk names
 * refer to, so streams that aren't played stay in as type None. Later TimeOf and UnitsIn turn
 * counted chunks and bytes into milliseconds.
 */
#include "streamparser/Src/StreamAnalzyer/AVI/AVIHeader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "infra/Records/FrameRecord.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/Tools/ParseTools.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\AVI\\AVIHeader";

constexpr int kMostSounds = 10;  // a port has so many outputs
constexpr std::size_t kLongestCodecData = 65'535;
constexpr std::uint32_t kUsualRate = 25;

struct CodecNames {
    int encodeType;
    std::string_view names;  // in upper case
};
// Names are four letters and a space, so that one begins at each multiple of 5. A shorter name is
// filled up with spaces, as Y8 is, and where a list goes on in another line the space has to stay
// at the end, or the names behind it would no longer be found.
constexpr CodecNames kCodecs[] = {
    {VideoCodec::MPEG4,
     "XVID DIVX FMP4 M4S2 N264 DX50 MP4S ZMP4 DIV1 BLZ0 UMP4 WV1F SEDG RMP4 3IV2 WAWV FFDS FVFW DCOD MVXM "
     "PM4V SMP4 DXGM VIDM M4T3 GEOX G264 HDX4 DM4V DMK2 DYM4 DIGI EPHV EM4A M4CC SN40 VSPX ULDX GEOV SIPP "
     "SM4V XVIX QMP4 PLV1 GLV4 GMP4 MNM4 GTM4 MCM4 MP4V"},
    {VideoCodec::H264, "H264 X264 AVC1 DAVC SMV2 VSSH Q264 V264 GAVC UMSV INMC"},
    {VideoCodec::MJPEG,
     "MJPG JPEG MSC2 LJPG JPGL MJLS IJPG ACDV QIVG SLMJ CJPG IJLV MVJP AVI1 AVI2 MTSJ ZJPG MMJP"},
    {VideoCodec::JPEG2000, "MJP2 MJ2C LJ2C LJ2K IPJ2"},
    {VideoCodec::MPEG2, "MPG2 MPEG"},
    {VideoCodec::H265, "HEV1 HVC1 H265 HEVC"},
    {VideoCodec::H263, "H263 X263 T263 L263 VX1K M263 I263 U263"},
    {VideoCodec::MSMPEG4v1, "MPG4 MP41"},
    {VideoCodec::MSMPEG4v2, "MP42 DIV2"},
    {VideoCodec::MSMPEG4v3, "MP43 DIV3 MPG3 DIV5 DIV6 DIV4 DVX3 AP41 COL1 COL0"},
    {VideoCodec::WMV1, "WMV1"},
    {VideoCodec::WMV2, "WMV2 GXVE"},
    {VideoCodec::Raw,
     "I420 YUY2 Y422 V422 YUNV UYNV UYNY P422 YV12 YV16 YV24 UYVY VYUY IYUV Y800 Y8   HDYC YVU9 VDTZ Y411 "
     "NV12 NV21 Y41B Y42B YUV9 YVYU YUYV I410 I411 I422 I440 I444 J420 J422 J440 J444 YUVA I40A I42A RGB2 "
     "RV15 RV16 RV24 RV32 RGBA AV32 GREY I09L I09B I29L I29B I49L I49B I0AL I0AB I2AL I2AB I4AL I4AB I4FL "
     "I4FB"},
    {VideoCodec::H261, "H261"},
};

int VideoCodecOf(Bytes name) {
    std::array<char, 4> upper{};
    std::ranges::transform(name, upper.begin(), [](std::uint8_t c) {
        return static_cast<char>(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
    });
    // Compression 0 is BI_RGB, plain pixels without a name.
    if (std::ranges::count(upper, '\0') == 4) return VideoCodec::Raw;
    for (const CodecNames& codec : kCodecs)
        for (std::size_t at = 0; at < codec.names.size(); at += 5)
            if (codec.names.substr(at, 4) == std::string_view(upper.data(), upper.size()))
                return codec.encodeType;
    PARSER_LOG(kSource, Infra::LogLevel::Warn, "Unknow compression name.\n");
    return 0;
}

int AudioCodecOf(std::uint16_t tag, int bitsPerSample) {
    switch (tag) {
        case 0x0001:
            // The bits are as the file has them, before ReadAudioFormat puts 16 for odd values:
            // PCM with 0 or 24 bits gets 0, no known codec.
            return bitsPerSample == 8 ? AudioCodec::PCM8 : bitsPerSample == 16 ? AudioCodec::PCM16Other : 0;
        case 0x0002:
            return AudioCodec::MsAdpcm;
        case 0x0006:
            return AudioCodec::G711a;
        case 0x0007:
        case 0x6C75:
            return AudioCodec::G711uOther;
        case 0x0014:
        case 0x0042:
            return AudioCodec::G723_1;
        case 0x0038:
        case 0x0057:
        case 0x4201:
            return AudioCodec::AMR;
        case 0x0040:
            return 11;  // nothing decodes it, nor the last one
        case 0x0044:
            return AudioCodec::G729;
        case 0x0050:
            return AudioCodec::MP2;
        case 0x0055:
            return AudioCodec::MP3;
        case 0x00FF:
            return AudioCodec::AAC;
        case 0x2000:
            return 49;
        default:
            return WaveFormatTagToAudioEncodeType(tag);
    }
}

struct Chunk {
    std::uint32_t name = 0;
    Bytes content;
};
// Takes the next chunk off the front. One that claims more than there is ends with the rest.
bool TakeChunk(Bytes& rest, Chunk& chunk) {
    constexpr std::size_t kHead = 8;
    if (rest.size() < kHead) return false;
    chunk.name = Infra::getBe<std::uint32_t>(rest.data());
    const std::size_t length = Infra::getLe<std::uint32_t>(&rest[4]);
    rest = rest.subspan(kHead);
    chunk.content = rest.first(std::min(length, rest.size()));
    // Chunks are padded to an even length: one of 5 bytes has 5 of content, and 6 are passed.
    rest = rest.subspan(std::min(length + length % 2, rest.size()));
    return true;
}

int SizeOf(std::uint32_t field) {
    constexpr std::int64_t kLargest = 65'535;
    // In 64 bits even the lowest 32-bit value has a magnitude. A height of -480 gives 480, and
    // more than 65535 gives 0.
    const std::int64_t size =
        std::abs(std::int64_t{static_cast<std::int32_t>(field)});  // below 0: upside down
    return size <= kLargest ? static_cast<int>(size) : 0;
}

void ReadStreamHeader(Bytes chunk, AviTrack& track) {
    constexpr std::size_t kUsualSize = 56;
    if (chunk.size() != kUsualSize)
        PARSER_LOG(kSource, Infra::LogLevel::Warn, "strh.dwSize is wrong, %zu->%zu\n", kUsualSize,
                   chunk.size());
    Infra::ByteReader reader(chunk);
    const std::uint32_t kind = reader.be<std::uint32_t>();
    if (kind == RiffName("vids")) track.type = FrameType::Video;
    if (kind == RiffName("auds")) track.type = FrameType::Audio;
    // Passes handler, flags, priority, language and initial frames; the second skip passes start,
    // length, buffer size and quality.
    reader.skip(16);
    track.scale = reader.le<std::uint32_t>();
    track.rate = reader.le<std::uint32_t>();
    reader.skip(16);
    track.unitBytes = track.type == FrameType::Audio ? reader.le<std::uint32_t>() : 0;
}

void ReadStream(Bytes list, AviHeader& header) {
    AviTrack track;
    bool hasFormat = false;
    for (Chunk chunk; TakeChunk(list, chunk);) {
        if (chunk.name == RiffName("strh")) ReadStreamHeader(chunk.content, track);
        if (chunk.name == RiffName("indx")) header.hasIndexes = true;
        // The exchange is reached for "strf" alone, so the first one counts and later ones are
        // passed over. One ahead of its "strh" is used up unread, as the type is still None.
        if (chunk.name != RiffName("strf") || std::exchange(hasFormat, true)) continue;
        if (track.type == FrameType::Video) ReadVideoFormat(chunk.content, track);
        if (track.type != FrameType::Audio) continue;
        ReadAudioFormat(chunk.content, track);
        // Where the two differ it is the block that the sound is made of.
        if (track.unitBytes > 0 && track.blockBytes > 0) track.unitBytes = track.blockBytes;
        track.chunkBytes = track.blockBytes;
    }
    if (track.codecData.size() > kLongestCodecData) track.codecData.clear();
    // TimeOf divides by rate, so it may not stay 0. Sound without a unit size counts in blocks: at
    // 44100 Hz and blocks of 1152 the scale becomes 1152, about 26 ms a block. With a unit size a
    // unit lasts one sample, and pictures run at 25 a second.
    if (track.rate == 0 || track.scale == 0) {
        const bool isSound = track.type == FrameType::Audio && track.sampleRate > 0;
        track.rate = isSound ? static_cast<std::uint32_t>(track.sampleRate) : kUsualRate;
        track.scale = isSound && track.unitBytes == 0 ? std::max(track.chunkBytes, 1u) : 1;
    }
    // Counts the earlier tracks of the same type. An eleventh sound or a second video becomes
    // None, but is still added, to keep the numbers of those behind it.
    const auto before = std::ranges::count(header.tracks, track.type, &AviTrack::type);
    track.channelIndex = static_cast<int>(before);
    if (before >= (track.type == FrameType::Audio ? kMostSounds : 1)) track.type = FrameType::None;
    header.tracks.push_back(std::move(track));
}

}  // namespace

void ReadVideoFormat(Bytes format, RiffFormat& stream) {
    Infra::ByteReader reader(format);
    reader.skip(4);
    stream.width = SizeOf(reader.le<std::uint32_t>());
    stream.height = SizeOf(reader.le<std::uint32_t>());
    reader.skip(4);
    const Bytes name = reader.take(4);
    stream.encodeType = VideoCodecOf(name);
    std::array<std::uint8_t, 4> upper{};
    std::ranges::copy(name, upper.begin());
    StrToUpper(upper);
    stream.codecName = Infra::getBe<std::uint32_t>(upper.data());
    // Passes image size, resolution and colour counts, up to the end of the 40 bytes of
    // BITMAPINFOHEADER; what follows is the codec's own data.
    reader.skip(20);
    const Bytes apart = reader.rest();
    const bool isH265 = stream.encodeType == VideoCodec::H265;
    stream.hasLengths = (isH265 || isH264(stream.encodeType)) && IsUnitConfig(apart);
    if (stream.hasLengths)
        stream.codecData = isH265 ? ReadHevcConfig(apart) : ReadAvcConfig(apart);
    else
        stream.codecData.assign(apart.begin(), apart.end());
}

std::size_t RiffFormat::DecodedTogether(std::size_t bytes) const {
    constexpr std::size_t kShortest = 128;  // of any writer; smaller ones would make too many frames
    // Blocks of 1024 bytes in 4000 give 1024; blocks of 64 give 4000, the whole. DeliverBlocks
    // steps by the result.
    const bool isAdpcm = encodeType == AudioCodec::ImaAdpcm || encodeType == AudioCodec::MsAdpcm;
    return isAdpcm && blockBytes >= kShortest ? std::min<std::size_t>(blockBytes, bytes) : bytes;
}

void ReadAudioFormat(Bytes format, RiffFormat& stream) {
    Infra::ByteReader reader(format);
    const std::uint16_t tag = reader.le<std::uint16_t>();
    stream.channels = reader.le<std::uint16_t>();
    stream.sampleRate = static_cast<int>(std::min<std::uint32_t>(reader.le<std::uint32_t>(), INT32_MAX));
    // Bytes a second become bits. The limit comes before the multiplication, so the product fits
    // an int: at most 2147483640.
    stream.bitRate = static_cast<int>(std::min<std::uint32_t>(reader.le<std::uint32_t>(), INT32_MAX / 8) * 8);
    stream.blockBytes = reader.le<std::uint16_t>();
    const int bits = reader.le<std::uint16_t>();
    stream.encodeType = AudioCodecOf(tag, bits);
    stream.bitsPerSample = bits == 0 || bits % 8 != 0 || bits > 64 ? 16 : bits;
    const Bytes more = reader.take(std::min<std::size_t>(reader.le<std::uint16_t>(), reader.left()));
    stream.codecData.assign(more.begin(), more.end());
}

std::uint32_t AviTrack::TimeOf(std::uint64_t units) const {
    // 50 units at 25/1 are 2000 ms. The remainder by 2^32 lets the time wrap after some 49.7 days
    // and keeps the value within what the casts can hold.
    const double time = static_cast<double>(units) * 1000 * scale / rate;
    return static_cast<std::uint32_t>(static_cast<std::uint64_t>(std::fmod(time, 1ull << 32)));
}

std::uint64_t AviTrack::UnitsIn(std::uint64_t bytes) const {
    // Whole units are counted and a rest is dropped: 4410 bytes in units of 4 are 1102. Blocks are
    // rounded up instead, so 1153 bytes in blocks of 1152 are two. A picture is one unit even when
    // its chunk is empty.
    if (unitBytes > 0) return bytes / unitBytes;
    return type == FrameType::Audio && chunkBytes > 0 ? (bytes + chunkBytes - 1) / chunkBytes : 1;
}

AviHeader ReadAviHeader(Bytes list) {
    constexpr std::size_t kKind = 4;
    constexpr std::size_t kMostTracks = 100;  // as many as their names can number
    AviHeader header;
    for (Chunk chunk; TakeChunk(list, chunk) && header.tracks.size() < kMostTracks;)
        if (chunk.name == RiffName("LIST") && chunk.content.size() >= kKind &&
            Infra::getBe<std::uint32_t>(chunk.content.data()) == RiffName("strl"))
            ReadStream(chunk.content.subspan(kKind), header);
    return header;
}

}  // namespace Quzon::StreamParser
