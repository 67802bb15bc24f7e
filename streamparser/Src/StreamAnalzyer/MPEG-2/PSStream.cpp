/*
 * Turns the packets of a program stream into described frames. ParseData cuts packets from the
 * input; a map among them renews codecs and the pending date, then the payload goes to the track
 * of its stream id. The tracks cut the frames and hand them back to OnFrame, which adds flavour,
 * time and format and passes them to the caller. That happens inside the call, so callback_ and
 * current_ must be set before a track gets to work. The date of a new map waits until the picture
 * before it is out.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSStream.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "infra/Records/ParserRecord.h"
#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

namespace {

// Goes by way of whole milliseconds, so that a carry runs through to the date: 10:00:00.900 and
// 250 more make 1150, which is one second later with 150 left.
SP_TIME Later(const SP_TIME& time, std::int64_t milliseconds) {
    if (time.month < 1 || time.month > 12 || time.day < 1) return time;  // no date
    const std::int64_t then = Infra::toSeconds(time) * 1000 + time.millisecond + milliseconds;
    SP_TIME later = Infra::toTime(then / 1000).value_or(SP_TIME{});
    later.millisecond = static_cast<int>(then % 1000);
    return later;
}

int G726Of(int bitRate) {
    switch (bitRate) {
        case 40'000:
            return AudioCodec::G726_40;
        case 32'000:
            return AudioCodec::G726_32;
        case 24'000:
            return AudioCodec::G726_24;
        case 16'000:
            return AudioCodec::G726_16;
        default:
            return 0;
    }
}

}  // namespace

// The packets point into the input, so nothing is consumed before the loop is over. What stands
// from `at` on is a packet not yet whole, which the next call sees again.
int CPSStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    callback_ = &callback;
    inputSize_ = input.Size();
    buffers_.Clear();
    for (StreamTrack& track : tracks_) track.stream->BeginInput(inputSize_);
    std::size_t at = 0;
    const PacketInput data(input);
    for (PSPacket packet; packets_.Next(data, at, packet);) Add(packet, data);
    input.Consume(at);
    return ParserResult::Ok;
}

// ParseData comes first, since it sets the callback that End still needs for the frames left in
// the tracks.
int CPSStream::FlushRemainder(CLogicData& input, IFrameCallBack& callback) {
    const int result = ParseData(input, callback);
    TakeDate();  // the last picture may be the one behind the last map
    for (StreamTrack& track : tracks_) {
        current_ = &track;
        track.stream->End();
    }
    return result;
}

// Tracks, map and date stay. With dropsBeforeKey_ set, frames are left out again until the next
// key frame.
void CPSStream::Reset() {
    for (StreamTrack& track : tracks_) track.stream->Reset();
    hasKey_ = false;
}

// A change of the codec detection acts at the next SetCodec, that is with the next map or a new
// track.
bool CPSStream::SetParam(std::string_view name, std::int64_t value) {
    if (name == "drop_frames_before_i")
        dropsBeforeKey_ = value != 0;
    else if (name == "auto_detect_video_encode_type")
        detectsCodec_ = value != 0;
    else
        return false;
    return true;
}

void CPSStream::Add(const PSPacket& packet, const PacketInput& input) {
    // Before FindTrack, because this map may be the one that names the stream of this very packet.
    if (!packet.map.empty()) ReadMap(packet.map);
    StreamTrack* const track = FindTrack(packet.id);
    PesHeader header;
    StreamPacket payload;
    if (!track || !ReadPayload(packet, input, header, payload)) return;
    // Set before the stream gets the packet: Add can hand out frames at once, and DescribeSound
    // looks up their channel by it.
    current_ = track;
    track->stream->Add(payload);
}

void CPSStream::ReadMap(Bytes map) {
    map_ = ReadProgramMap(map);
    // A copy, as the map points into input that is consumed before later key frames need it.
    mapBytes_.assign(map.begin(), map.end());
    isMapNew_ = true;
    // The first date has no older one to protect, so it holds at once. Later ones wait for OnFrame
    // or the end of the input.
    if (!date_) TakeDate();
    if (map_.flavour != 0) flavour_ = map_.flavour;
    for (StreamTrack& track : tracks_) {
        // A new codec can make the stream hand out what it has collected, which comes to OnFrame
        // as a frame of this track.
        current_ = &track;
        SetCodec(track);
    }
}

// With detection on, the map's word on video counts for H26L and MJPEG alone. A codec of 0 isn't
// passed on, so the stream keeps what it has or finds out by itself.
void CPSStream::SetCodec(StreamTrack& track) {
    const int type = StreamTypeOf(track.id);
    const bool isMarked = VideoCodecOf(type) == VideoCodec::H26L || VideoCodecOf(type) == VideoCodec::MJPEG;
    const int codec = !track.isVideo               ? AudioCodecOf(type)
                      : detectsCodec_ && !isMarked ? 0
                                                   : VideoCodecOf(type);
    if (codec != 0) track.stream->SetCodec(codec);
}

int CPSStream::StreamTypeOf(int id) const {
    const auto found = map_.streams.find(id);
    return found == map_.streams.end() ? 0 : found->second;
}

StreamTrack* CPSStream::FindTrack(int id) {
    const auto known = std::ranges::find(tracks_, id, &StreamTrack::id);
    if (known != tracks_.end()) return &*known;
    const int type = StreamTypeOf(id);
    // The type in the map goes before the id: an id from the video range that the map calls sound
    // becomes sound.
    const bool isVideo = VideoCodecOf(type) != 0 || (AudioCodecOf(type) == 0 && PsCode::IsVideo(id));
    const bool isSound = !isVideo && (AudioCodecOf(type) != 0 || PsCode::IsSound(id));
    // Counts the tracks of the same kind, which serves both as the limit and as the channel: with
    // one sound track there, the next gets channel 1, if so many are allowed.
    const auto before = std::ranges::count(tracks_, isVideo, &StreamTrack::isVideo);
    if ((!isVideo && !isSound) || before >= (isVideo ? 1 : kMostSoundTracks)) return nullptr;
    StreamTrack track = CreateTrack(id, isVideo, *this, bytes_);
    track.channel = static_cast<int>(before);
    track.stream->BeginInput(inputSize_);
    track.stream->SetUsualRate(usualRate_);
    SetCodec(track);
    // This can move the tracks in memory and leave current_ behind, so Add sets it again before a
    // frame comes out.
    return &tracks_.emplace_back(std::move(track));
}

int CPSStream::OnFrame(SP_FRAME_INFO& frame) {
    const bool isPicture = frame.type == FrameType::Video;
    hasKey_ = hasKey_ || isKeyFrame(frame);
    // Leaves before the counter and the dates are touched, so a dropped frame uses up no sound
    // number and no pending date.
    if (dropsBeforeKey_ && !hasKey_) return ParserResult::Ok;
    frame.streamType = flavour_;
    if (isKeyFrame(frame)) TellTables(buffers_, mapBytes_, frame);
    // Most pictures are whole only when the next one begins, with a map of its own before it.
    if (frame.encodeType == VideoCodec::H26L) TakeDate();
    frame.time = TimeOf(frame);
    if (isPicture) {
        // Behind TimeOf, so that this picture still has the old date and the next one gets the
        // new.
        TakeDate();
        DescribePicture(frame);
    } else {
        frame.number = ++sounds_;
        DescribeSound(frame);
    }
    return callback_->OnFrame(frame);
}

// Between two maps the time stamps go on, where dates have milliseconds.
SP_TIME CPSStream::TimeOf(const SP_FRAME_INFO& frame) {
    if (!date_) return {};
    if (flavour_ != StreamType::HikPS) return *date_;
    // The first picture behind the date is its zero point. Sound that comes earlier finds no stamp
    // and gets the date unchanged.
    if (!dateStamp_ && frame.type == FrameType::Video) dateStamp_ = frame.timeStamp;
    // Unsigned, so it holds over the wrap: from 0xFFFFFFF0 to 0x10 are 32. A stamp before the zero
    // point turns negative as a signed number and counts as 0.
    const std::uint32_t passed = frame.timeStamp - dateStamp_.value_or(frame.timeStamp);
    return Later(*date_, std::max(static_cast<std::int32_t>(passed), 0));
}

void CPSStream::TakeDate() {
    // The flag lets one call for each map through; the others change nothing. Without it, each
    // picture would move the zero point.
    if (!std::exchange(isMapNew_, false)) return;
    date_ = map_.time;
    dateStamp_.reset();
}

void CPSStream::DescribePicture(SP_FRAME_INFO& frame) const {
    if (!map_.video) return;
    const HikVideo& video = *map_.video;
    frame.bPictures = video.bPictures;
    if (frame.encodeType == VideoCodec::H26L) {
        frame.width = video.width;
        frame.height = video.height;
        frame.interlace = video.isInterlaced ? ScanMode::Interlaced : ScanMode::Progressive;
    }
    // The interval is in ticks of 90 kHz: 3600 of them make 25 pictures a second. Without a usable
    // rate, the frame keeps what it has.
    const VideoFormat rate{.rate = 90'000, .per = static_cast<std::uint64_t>(video.frameInterval)};
    if (rate.FrameRate() > 0) {
        frame.frameRate = rate.FrameRate();
        std::tie(frame.rateNumerator, frame.rateDenominator) =
            FitFraction(90'000, static_cast<std::uint32_t>(video.frameInterval));
    }
}

void CPSStream::DescribeSound(SP_FRAME_INFO& frame) const {
    TellChannel(tracks_, *current_, frame);
    if (frame.encodeType == AudioCodec::AAC || frame.encodeType == AudioCodec::MP2 ||
        frame.encodeType == AudioCodec::MP3)
        return;  // their headers tell
    // What the map says of sound goes before what SetMedia gave. Channels and bits come from the
    // latter alone.
    const HikAudio audio = map_.audio.value_or(HikAudio{media_.sampleRate, media_.bitRate});
    // The type in the map stands for G.726 of several rates, and the bit rate tells which: 16'000
    // turns it into G726_16.
    if (frame.encodeType == AudioCodec::G726_32 && audio.bitRate > 0)
        frame.encodeType = G726Of(audio.bitRate);
    if (audio.sampleRate > 0) frame.sampleRate = audio.sampleRate;
    if (media_.channels > 0) frame.channels = media_.channels;
    if (media_.bits > 0) frame.bitsPerSample = media_.bits;
    frame.audioBitRate = audio.bitRate;
}

}  // namespace Quzon::StreamParser
