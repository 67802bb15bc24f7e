/*
 * Puts H.264 or MPEG-4 pictures and AAC sound into the blocks of a Matroska file. PutPicture and
 * PutSound both end in PutBlock, which sets the front before the very first block and opens and
 * closes clusters as the times demand. A track is described when its first usable frame comes, and
 * sound is dropped until a picture has been written. Lengths not known yet are marked as unknown
 * and put right later, so the order in Finish matters: close the last cluster, add the cues, then
 * write the front again.
 */
#include "streampackage/Src/mkvpacket/MkvPacket.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "streampackage/Src/mkvpacket/Element.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streampackage/Src/tool/CodecConfig.h"

namespace Quzon::StreamPackage {

namespace {

constexpr int kVideo[] = {VideoCodec::H264High, VideoCodec::MPEG4};
constexpr int kAudio[] = {AudioCodec::AAC};

namespace Name {
enum : std::uint32_t {
    Ebml = 0x1A45DFA3,
    Segment = 0x18538067,
    SeekHead = 0x114D9B74,
    Seek = 0x4DBB,
    SeekId = 0x53AB,
    SeekPosition = 0x53AC,
    Info = 0x1549A966,
    Tracks = 0x1654AE6B,
    TrackEntry = 0xAE,
    TrackNumber = 0xD7,
    TrackUid = 0x73C5,
    TrackType = 0x83,
    FlagLacing = 0x9C,
    Language = 0x22B59C,
    CodecId = 0x86,
    CodecPrivate = 0x63A2,
    DefaultDuration = 0x23E383,
    Video = 0xE0,
    PixelWidth = 0xB0,
    PixelHeight = 0xBA,
    Audio = 0xE1,
    SamplingFrequency = 0xB5,
    Channels = 0x9F,
    BitDepth = 0x6264,
    Cluster = 0x1F43B675,
    Timestamp = 0xE7,
    SimpleBlock = 0xA3,
    Cues = 0x1C53BB6B,
    CuePoint = 0xBB,
    CueTime = 0xB3,
    CueTrackPositions = 0xB7,
    CueTrack = 0xF7,
    CueClusterPosition = 0xF1,
    CueRelativePosition = 0xF0,
    Void = 0xEC,
};
}

enum : std::uint32_t { kPictures = 1, kSound = 2 };               // the tracks, and their types
constexpr std::int64_t kMillisecond = 1000, kSecond = 1'000'000;  // µs
constexpr std::int64_t kClusterHead = 12;                         // name and length
// The EBML element takes 12 bytes of head and 35 of content, the segment's name and length 12
// more: 59. Positions in seeks and cues count from here, so a change to the EBML fields in
// BuildFront changes this number too.
constexpr std::int64_t kSegment = 59;                             // where its content begins

std::int64_t Milliseconds(std::int64_t time) { return (time + kMillisecond / 2) / kMillisecond; }

// Number, UID and type can share one value because Matroska's types for video and audio are 1 and
// 2 as well.
void PutTrackStart(BeWriter& out, std::uint32_t track) {
    PutNumber(out, Name::TrackNumber, track);
    PutNumber(out, Name::TrackUid, track);
    PutNumber(out, Name::TrackType, track);
    PutNumber(out, Name::FlagLacing, 0);
    PutText(out, Name::Language, "und");
}

// Fills exactly `length` bytes, its own head of nine included, so `length` can't be less than
// nine. For 96 it declares a content of 87.
void PutVoid(BeWriter& out, std::size_t length) {
    constexpr std::size_t kHead = 9;
    out.Put8(Name::Void);
    out.Put({kWideLength | (length - kHead)});
    out.Zeros(length - kHead);
}

// The names used here have four bytes each and the position is given eight whatever its value, so
// the length of the SeekHead doesn't depend on what it points to.
void PutSeek(BeWriter& out, std::uint32_t name, std::uint64_t position) {
    const Element seek(out, Name::Seek);
    PutNumber(out, Name::SeekId, name);
    PutNumber(out, Name::SeekPosition, position, 8);
}

}  // namespace

std::span<const int> CMkvPacket::VideoTypes() const { return kVideo; }
std::span<const int> CMkvPacket::AudioTypes() const { return kAudio; }

bool CMkvPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    if (frame.type == FrameType::Video)
        return frame.encodeType == VideoCodec::H264 || std::ranges::count(kVideo, frame.encodeType) > 0;
    return frame.type == FrameType::Audio && frame.encodeType == AudioCodec::AAC;
}

int CMkvPacket::InputData(const SGFrameInfo& frame) {
    if (const int refused = CheckFrame(frame)) return refused;
    return frame.type == FrameType::Video ? PutPicture(frame) : PutSound(frame);
}

int CMkvPacket::PutPicture(const SGFrameInfo& frame) {
    const bool isKey = isKeySubType(frame.subType), isMpeg4 = frame.encodeType == VideoCodec::MPEG4;
    Bytes data = payloadOf(frame);
    if (end_ == 0 && !isMpeg4) {
        const auto sets = StreamParser::FindParameterSets(VideoCodec::H264, data);
        BeWriter config;
        PutAvcConfig(config, sets);
        // Parameter sets may arrive ahead of the key frame, so frames that are then dropped are
        // searched too. One without an SPS doesn't replace what was found earlier.
        if (config_.empty() || !sets.sps.empty()) config_ = config.Bytes();
    }
    // Nothing could decode what comes before the first key frame, nor another codec in the same track.
    if (end_ == 0 ? !isKey : isMpeg4 != isMpeg4_) return SGResult::Ok;

    const PictureTimes times = clock_.NextPicture(frame);
    if (end_ == 0) {
        start_ = times.decoding;
        BeginPictures(frame);
    }
    if (isMpeg4) {
        const Bytes headers = Mpeg4Headers(data);
        // Headers that the track's description holds already are left out of the block; different
        // ones stay in, so that a change reaches the decoder.
        if (std::ranges::equal(headers, config_)) data = data.subspan(headers.size());
    } else {
        units_.clear();
        StreamParser::AppendWithLengths(data, units_);
        // This view points into units_, which must stay untouched until PutBlock has copied it.
        data = units_;
    }
    if (data.empty()) return SGResult::Failure;
    const auto [rate, per] = clock_.Rate();
    duration_ = std::max(duration_, times.display + static_cast<std::int64_t>(kSecond * per / rate));
    // Clusters go by decoding time, as display times jump back and forth with reordered pictures.
    // 2,040,000 µs after the start is second 2; a next picture at 2,080,000 is in it too, passes
    // no second and so stays in the cluster.
    const std::int64_t second = (times.decoding - start_) / kSecond;
    return PutBlock(kPictures, data, Milliseconds(times.display), isKey,
                    std::exchange(second_, second) != second ? std::optional(second) : std::nullopt);
}

void CMkvPacket::BeginPictures(const SGFrameInfo& key) {
    isMpeg4_ = key.encodeType == VideoCodec::MPEG4;
    if (isMpeg4_) {
        const Bytes headers = Mpeg4Headers(payloadOf(key));
        config_.assign(headers.begin(), headers.end());
    }
    BeWriter out;
    {
        const auto [rate, per] = clock_.Rate();
        const Element entry(out, Name::TrackEntry);
        PutTrackStart(out, kPictures);
        PutText(out, Name::CodecId, isMpeg4_ ? "V_MPEG4/ISO/ASP" : "V_MPEG4/ISO/AVC");
        if (!config_.empty()) PutData(out, Name::CodecPrivate, config_);
        PutNumber(out, Name::DefaultDuration, 1'000'000'000 * per / rate);
        const Element video(out, Name::Video);
        PutNumber(out, Name::PixelWidth, static_cast<std::uint32_t>(key.width));
        PutNumber(out, Name::PixelHeight, static_cast<std::uint32_t>(key.height));
    }
    pictureTrack_ = out.Bytes();
}

int CMkvPacket::PutSound(SGFrameInfo frame) {
    if (end_ == 0) return SGResult::Ok;
    const auto format = ReadSoundFormat(frame);
    if (!format) return SGResult::Failure;
    if (!recorderTrack_.Holds(frame)) return SGResult::Ok;
    frame.sampleRate = format->sampleRate;
    const double duration = GetAudioFrameDuration(frame);
    const std::int64_t time = clock_.NextSound(frame, duration);
    if (soundTrack_.empty() && !BeginSound(frame, format->aacConfig)) return SGResult::Failure;
    duration_ = std::max<std::int64_t>(duration_, time + std::llround(duration * kMillisecond));
    return PutSoundFrames(frame, [&](const SoundFrame& one) {
        return PutBlock(kSound, one.data, Milliseconds(std::max<std::int64_t>(time + one.offset, 0)), true);
    });
}

bool CMkvPacket::BeginSound(const SGFrameInfo& frame, std::uint16_t aacConfig) {
    std::uint8_t config[2];
    Infra::putBe(config, aacConfig);
    BeWriter out;
    {
        const Element entry(out, Name::TrackEntry);
        PutTrackStart(out, kSound);
        PutText(out, Name::CodecId, "A_AAC");
        PutData(out, Name::CodecPrivate, config);
        const Element audio(out, Name::Audio);
        PutFloat(out, Name::SamplingFrequency, frame.sampleRate);
        PutNumber(out, Name::Channels, static_cast<std::uint32_t>(std::max(frame.channels, 1)));
        PutNumber(out, Name::BitDepth, static_cast<std::uint32_t>(std::clamp(frame.bitsPerSample, 8, 16)));
    }
    soundTrack_ = out.Bytes();
    // The first block has brought a front into the file already. This one replaces it at the same
    // length, the new track taking its bytes from the empty room at the end.
    return Write(BuildFront(0), 0);
}

int CMkvPacket::PutBlock(std::uint32_t track, Bytes data, std::int64_t time, bool isKey,
                         std::optional<std::int64_t> second) {
    out_.Clear();
    if (end_ == 0) {
        out_.Add(BuildFront(0));
        front_ = static_cast<std::int64_t>(out_.Length());
    }
    // Times in a cluster have 16 bits. Where pictures are rare, sound begins one, too.
    const std::int64_t farthest = INT16_MAX, passed = time - clusterTime_;
    const bool begins = cluster_ == 0 || second || passed > farthest || passed < -farthest;
    if (begins) {
        if (!EndCluster()) return SGResult::Failure;
        // A new second gives the cluster its round time: second 2 makes 2000, and a picture shown
        // at 2120 ms is stored as 120. A frame that begins one for another reason lends its own
        // time and is stored as 0.
        BeginCluster(second ? *second * 1000 : time);
    }
    const std::int64_t block = end_ + static_cast<std::int64_t>(out_.Length());
    PutElementName(out_, Name::SimpleBlock);
    PutElementLength(out_, data.size() + 4);
    out_.Put8(0x80 | track);
    out_.Put16(static_cast<std::uint32_t>(time - clusterTime_));
    out_.Put8(isKey ? 0x80 : 0);
    out_.Add(data);
    if (!Write(out_.Bytes(), end_)) {
        if (begins) cluster_ = 0;  // the next one takes its place
        return SGResult::Failure;
    }
    // Only blocks that were written get a cue. The place counts from the cluster's content: the
    // first block stands behind a Timestamp of six bytes, so it gets 6.
    if (track == kPictures && isKey)
        cues_.push_back({static_cast<std::uint32_t>(time), cluster_,
                         static_cast<std::uint32_t>(block - cluster_ - kClusterHead)});
    end_ += static_cast<std::int64_t>(out_.Length());
    return SGResult::Ok;
}

void CMkvPacket::BeginCluster(std::int64_t time) {
    // Counts what out_ holds already, since the front stands before the first cluster in the same
    // delivery. So the position is never 0, which would mean that no cluster is open.
    cluster_ = end_ + static_cast<std::int64_t>(out_.Length());
    clusterTime_ = time;
    PutElementName(out_, Name::Cluster);
    out_.Put({kUnknownLength});
    PutNumber(out_, Name::Timestamp, static_cast<std::uint64_t>(time), 4);
}

bool CMkvPacket::EndCluster() {
    if (cluster_ == 0) return true;
    BeWriter length;
    // end_ still lies right behind the last block, as PutBlock moves it only after a successful
    // write. The length goes over the unknown one, behind the four bytes of the name.
    length.Put({kWideLength | static_cast<std::uint64_t>(end_ - cluster_ - kClusterHead)});
    return Write(length.Bytes(), std::exchange(cluster_, 0) + 4);
}

std::vector<std::uint8_t> CMkvPacket::BuildFront(std::int64_t cues) const {
    constexpr std::size_t kRoomForSound = 200;
    BeWriter info, tracks, seeks, out;
    {
        const Element element(info, Name::Info);
        PutNumber(info, 0x2AD7B1, 1'000'000);  // times are in ms
        PutFloat(info, 0x4489, static_cast<double>(duration_) / kMillisecond);
        PutText(info, 0x4D80, "qzplay");
        PutText(info, 0x5741, "qzplay");
    }
    {
        const Element element(tracks, Name::Tracks);
        tracks.Add(pictureTrack_);
        tracks.Add(soundTrack_);
    }
    {
        // The SeekHead's own length: 12 bytes of head and three entries of 28. Info follows at 96,
        // and as it takes 48 bytes, Tracks stands at 144.
        constexpr std::size_t kLength = 96;
        const Element element(seeks, Name::SeekHead);
        PutSeek(seeks, Name::Info, kLength);
        PutSeek(seeks, Name::Tracks, kLength + info.Length());
        // While `cues` is 0 this position means nothing, but then only the length of the list is
        // used, for the Void that keeps its place.
        PutSeek(seeks, Name::Cues, static_cast<std::uint64_t>(cues - kSegment));
    }
    {
        const Element ebml(out, Name::Ebml);
        PutNumber(out, 0x4286, 1);  // versions of the form
        PutNumber(out, 0x42F7, 1);
        PutNumber(out, 0x42F2, 4);  // longest names and lengths
        PutNumber(out, 0x42F3, 8);
        PutText(out, 0x4282, "matroska");
        PutNumber(out, 0x4287, 4);  // versions of the content
        PutNumber(out, 0x4285, 2);
    }
    PutElementName(out, Name::Segment);
    out.Put({cues > 0 ? kWideLength | static_cast<std::uint64_t>(end_ - kSegment) : kUnknownLength});
    if (cues > 0)
        out.Add(seeks.Bytes());
    else
        PutVoid(out, seeks.Length());
    out.Add(info.Bytes());
    out.Add(tracks.Bytes());
    // The first build leaves 200 bytes free, and PutBlock keeps the total in front_. A sound track
    // of 67 bytes then shrinks the room to 133, and the clusters behind it needn't move. At least
    // nine bytes must remain for the Void itself.
    PutVoid(out, front_ > 0 ? static_cast<std::size_t>(front_) - out.Length() : kRoomForSound);
    return std::move(out.Bytes());
}

std::vector<std::uint8_t> CMkvPacket::BuildCues() const {
    BeWriter out;
    {
        const Element cues(out, Name::Cues);
        for (const Cue& cue : cues_) {
            const Element point(out, Name::CuePoint);
            PutNumber(out, Name::CueTime, cue.time, 4);
            const Element positions(out, Name::CueTrackPositions);
            PutNumber(out, Name::CueTrack, kPictures);
            // Clusters are remembered by their place in the file but written relative to the
            // segment's content: 1059 becomes 1000.
            PutNumber(out, Name::CueClusterPosition, static_cast<std::uint64_t>(cue.cluster - kSegment), 8);
            PutNumber(out, Name::CueRelativePosition, cue.inCluster, 4);
        }
    }
    return std::move(out.Bytes());
}

bool CMkvPacket::Write(Bytes data, std::int64_t position) {
    return Deliver(data, SGSeek::FromStart, position) == data.size();
}

int CMkvPacket::Finish() {
    if (end_ == 0 || !EndCluster()) return SGResult::Failure;
    const std::int64_t position = end_;
    const std::vector<std::uint8_t> cues = BuildCues();
    // If this fails, the front isn't touched: the segment's length stays unknown and the place of
    // the SeekHead stays empty.
    if (!Write(cues, position)) return SGResult::Failure;
    // Moved on before BuildFront, which takes the segment's length from end_ and has to cover the
    // cues.
    end_ += static_cast<std::int64_t>(cues.size());
    return Write(BuildFront(position), 0) ? SGResult::Ok : SGResult::Failure;
}

}  // namespace Quzon::StreamPackage
