/*
 * Gathers what is known of one video and one audio stream and lays it out as the header list of an
 * AVI file. The setters describe the streams, while CountChunk and AddIndex keep their totals up
 * to date as chunks and segments are written. Build only reads this state, so it can be called at
 * any time and gives the picture of that moment. AddIndex relies on the counts, so the chunks of a
 * segment have to be counted before its index is added.
 */
#include "streampackage/Src/avipacket/AviHdrlList.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "streampackage/Src/avipacket/RiffWriter.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/WaveFormat.h"

namespace Quzon::StreamPackage {

namespace {

constexpr Infra::LogSource kLog{"STREAMPACKAGE", "Src\\avipacket\\AviHdrlList"};

// This many fill the room exactly: 8 bytes of chunk head, 24 bytes of fields and 62 entries of 16
// bytes make 1024. Raising one number needs the other to follow.
constexpr std::size_t kMostIndexes = 62;
constexpr std::size_t kIndexRoom = 1024;  // of a stream, whether there are any or not

const char* NameOf(int encodeType) {
    switch (encodeType) {
        case VideoCodec::MPEG4:
            return "XVID";
        case VideoCodec::MJPEG:
            return "MJPG";
        case VideoCodec::H265:
            return "hev1";
        default:
            return "H264";
    }
}

// Stops at the largest value instead of wrapping round to a small one.
std::uint32_t Fit(std::uint64_t value) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(value, UINT32_MAX));
}

}  // namespace

// With a unit of 2 bytes, 1600 bytes are 800 units. Without a unit the chunks themselves are
// counted, as for video and AAC.
std::uint32_t CAviHdrlList::Track::Length() const { return unit > 0 ? Fit(bytes / unit) : chunks; }

void CAviHdrlList::SetVideo(const SGFrameInfo& picture) {
    Track& video = tracks_[AviStream::Video];
    video.format = picture;
    const auto format = StreamParser::FindVideoFormat(picture.encodeType, payloadOf(picture));
    SetRate(RateOf(picture, format));
}

void CAviHdrlList::SetRate(const std::pair<std::uint64_t, std::uint64_t>& pictures) {
    Track& video = tracks_[AviStream::Video];
    const auto [rate, per] = pictures;
    const std::uint64_t common = std::gcd(rate, per);
    // Reduced first, so 50000/2000 becomes 25/1 and fits more often. A rate of 0, or one too large
    // even then, falls back to 25/1. The test for 0 comes first because two zeros have the divisor
    // 0, and it keeps PutMainHeader from dividing by a rate of 0.
    const bool isTold = rate > 0 && std::max(rate, per) / common <= UINT32_MAX;
    video.rate = isTold ? static_cast<std::uint32_t>(rate / common) : 25;
    video.scale = isTold ? static_cast<std::uint32_t>(per / common) : 1;
}

void CAviHdrlList::SetAudio(const SGFrameInfo& sound, std::uint16_t aacConfig) {
    Track& audio = tracks_[AviStream::Audio];
    audio.format = sound;
    aacConfig_ = aacConfig;
    if (sound.encodeType == AudioCodec::AAC) {
        // A chunk holds one AAC frame of 1024 samples, so at 48000 Hz the units run at 48000/1024
        // = 46.875 a second.
        audio.scale = 1024;
        audio.rate = static_cast<std::uint32_t>(sound.sampleRate);
        audio.unit = 0;
    } else {
        const WaveFormat format(sound);
        audio.scale = format.tag == 1 ? 2 : 1;
        // Both numbers carry the same factor, so rate/scale remains the sample rate: 8000 Hz is
        // told as 16000/2 or 8000/1.
        audio.rate = format.sampleRate * audio.scale;
        audio.unit = format.blockAlign;
    }
}

void CAviHdrlList::CountChunk(int stream, std::uint32_t length) {
    Track& track = tracks_[static_cast<std::size_t>(stream)];
    ++track.chunks;
    track.bytes += length;
    track.largest = std::max(track.largest, length);
}

void CAviHdrlList::AddIndex(int stream, std::int64_t position, std::uint32_t length) {
    Track& track = tracks_[static_cast<std::size_t>(stream)];
    // Only the units since the last index: with 250 counted and 100 already indexed, this one
    // covers 150. `indexed` moves on even when the entry finds no room.
    const std::uint32_t duration = track.Length() - track.indexed;
    track.indexed += duration;
    // The flag is shared by both streams, so the warning appears once for the whole file.
    if (track.indexes.size() < kMostIndexes)
        track.indexes.push_back({position, length, duration});
    else if (!std::exchange(isFull_, true))  // players find the rest by reading on
        QZ_LOG_PLACE(kLog, Infra::LogLevel::Warn, "no room for more than %zu segments\n", kMostIndexes);
}

void CAviHdrlList::PutMainHeader(RiffWriter& out) const {
    constexpr std::uint32_t kHasIndex = 0x10, kTrustChunkType = 0x800;
    const Track &video = tracks_[AviStream::Video], &audio = tracks_[AviStream::Audio];
    const SGFrameInfo picture = video.format.value_or(SGFrameInfo());
    // In µs, rounded to the nearest by adding half the divisor: 30000/1001 gives (1'001'000'000 +
    // 15'000) / 30'000 = 33'367.
    const std::uint64_t interval = (std::uint64_t{1'000'000} * video.scale + video.rate / 2) / video.rate;
    const std::uint64_t average = video.chunks > 0 ? video.bytes / video.chunks : 0;
    const std::size_t begin = out.Begin("avih");
    out.Put({Fit(interval), Fit(average * video.rate / video.scale), 0u, kHasIndex | kTrustChunkType,
             video.chunks, 0u, std::uint32_t{video.format.has_value()} + audio.format.has_value(),
             std::max(video.largest, audio.largest), static_cast<std::uint32_t>(picture.width),
             static_cast<std::uint32_t>(picture.height), 0u, 0u, 0u, 0u});
    out.End(begin);
}

void CAviHdrlList::PutStreamHeader(RiffWriter& out, const Track& track, const char* kind,
                                   std::uint32_t handler) const {
    const SGFrameInfo picture = tracks_[AviStream::Video].format.value_or(SGFrameInfo());
    // The buffer size to suggest while no chunk was counted. The stream is told by its address, so
    // `track` has to be the element of `tracks_` itself; a copy of the video track would get the
    // value for audio.
    const std::uint32_t expected = &track == &tracks_[AviStream::Video] ? 0x100000 : 0x3000;
    const std::size_t begin = out.Begin("strh");
    out.Name(kind);
    out.Put({handler, 0u, 0u, 0u, track.scale, track.rate, 0u, track.Length(),
             track.largest > 0 ? track.largest : expected, UINT32_MAX, track.unit});
    out.Put<std::uint16_t>(
        {0, 0, static_cast<std::uint16_t>(picture.width), static_cast<std::uint16_t>(picture.height)});
    out.End(begin);
}

void CAviHdrlList::PutVideo(RiffWriter& out) const {
    const Track& track = tracks_[AviStream::Video];
    if (!track.format) return;
    const SGFrameInfo& picture = *track.format;
    const std::uint32_t code = CodeOf(NameOf(picture.encodeType));
    const auto width = static_cast<std::uint32_t>(picture.width),
               height = static_cast<std::uint32_t>(picture.height);
    const std::size_t list = out.BeginList("strl");
    PutStreamHeader(out, track, "vids", code);
    const std::size_t format = out.Begin("strf");
    // The first number is the size of this structure: 12 bytes here, 4 in the next line and 24 in
    // the one after make 40. The image size assumes 3 bytes a pixel, matching the 24 bits.
    out.Put({40u, width, height});
    out.Put<std::uint16_t>({1, 24});
    out.Put({code, width * height * 3, 0u, 0u, 0u, 0u});
    out.End(format);
    PutIndexes(out, AviStream::Video);
    out.End(list);
}

void CAviHdrlList::PutAudio(RiffWriter& out) const {
    const Track& track = tracks_[AviStream::Audio];
    if (!track.format) return;
    const bool isAac = track.format->encodeType == AudioCodec::AAC;
    WaveFormat sound(*track.format);
    // Average frame size times frames a second: 48'000 bytes in 100 chunks at 48000/1024 give 480
    // * 48000 / 1024 = 22'500. Until a chunk was counted, the value from WaveFormat stays.
    if (isAac && track.chunks > 0)
        sound.bytesPerSecond = Fit(track.bytes / track.chunks * track.rate / track.scale);
    const std::size_t list = out.BeginList("strl");
    PutStreamHeader(out, track, "auds", 1);
    const std::size_t format = out.Begin("strf");
    sound.Write(out.Zeros(WaveFormat::kSize));
    out.Put<std::uint16_t>({static_cast<std::uint16_t>(isAac ? sizeof(aacConfig_) : 0)});
    // Decoders read this as a string of bits, so the high byte goes first, unlike the numbers
    // around it: 0x1210 becomes 0x12, 0x10.
    if (isAac)
        out.Put({static_cast<std::uint8_t>(aacConfig_ >> 8), static_cast<std::uint8_t>(aacConfig_ & 0xFF)});
    out.End(format);
    PutIndexes(out, AviStream::Audio);
    out.End(list);
}

// While there are none, players pass over their room.
void CAviHdrlList::PutIndexes(RiffWriter& out, int stream) const {
    const std::vector<Index>& indexes = tracks_[static_cast<std::size_t>(stream)].indexes;
    const std::size_t begin = out.Begin(indexes.empty() ? "JUNK" : "indx");
    out.Put<std::uint16_t>({4, 0});  // longs an entry; an index of indexes
    out.Put({static_cast<std::uint32_t>(indexes.size())});
    out.Name(AviStream::kChunks[stream]);
    out.Put({0u, 0u, 0u});
    for (const Index& index : indexes) {
        out.Put({static_cast<std::uint64_t>(index.position)});
        out.Put({index.length, index.duration});
    }
    // Fills up the room so that the chunk takes the same space with any number of entries. The
    // size is unsigned and would wrap if AddIndex let in more than kMostIndexes.
    out.Zeros(begin + kIndexRoom - out.Length());
    out.End(begin);
}

std::vector<std::uint8_t> CAviHdrlList::Build() const {
    constexpr std::size_t kLongHeader = 248;
    RiffWriter out;
    const std::size_t list = out.BeginList("hdrl");
    PutMainHeader(out);
    PutVideo(out);
    PutAudio(out);
    const Track& video = tracks_[AviStream::Video];
    // The video has an index here only once a segment was closed with one, which a file of a
    // single segment never does.
    if (!video.indexes.empty()) {
        const std::size_t more = out.BeginList("odml");
        const std::size_t header = out.Begin("dmlh");
        out.Put({video.chunks});
        out.Zeros(kLongHeader - sizeof(std::uint32_t));
        out.End(header);
        out.End(more);
    }
    const std::size_t rest = out.Begin("JUNK");
    // Takes up whatever the parts above left over. They have to stay below kSize together, as the
    // difference is unsigned; a new part or a larger kIndexRoom uses up this reserve.
    out.Zeros(kSize - out.Length());
    out.End(rest);
    out.End(list);
    return out.Bytes();
}

}  // namespace Quzon::StreamPackage
