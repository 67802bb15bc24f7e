/*
 * Turns frames into an MP4 or QuickTime file that goes out piece by piece through Deliver, while
 * the tables that locate the samples grow in memory. WriteHeader lays down the file type, the
 * reserved space and, unless frames get their own, an open "mdat". InputData appends samples at
 * end_ and enters them in their track. Finish builds the "moov" from the tracks, puts it into the
 * reserved space or behind the frames, and rewrites the head with the real sizes, so the output
 * must accept earlier positions. While end_ is 0, InputData and Finish refuse to work.
 */
#include "streampackage/Src/mp4packet/Mp4Packet.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "streampackage/Src/mp4packet/Mp4Times.h"
#include "streampackage/Src/mp4packet/SampleEntry.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streampackage/Src/tool/MuxServices.h"
#include "streampackage/Src/tool/SoundFrames.h"
#include "streamparser/Src/ESParse/FrameUnits.h"

namespace Quzon::StreamPackage {

namespace {

constexpr int kVideo[] = {VideoCodec::H264, VideoCodec::MPEG4, VideoCodec::H265, VideoCodec::MJPEG,
                          VideoCodec::MPEG2};
constexpr int kAudio[] = {AudioCodec::AAC, AudioCodec::MP2, AudioCodec::G711a};

constexpr std::uint32_t kBoxHead = 8;
constexpr std::uint32_t kOne = 0x10000;

// Recorders have several numbers for H.264.
int CodecOf(const SGFrameInfo& frame) {
    return frame.type == FrameType::Video && isH264(frame.encodeType) ? VideoCodec::H264 : frame.encodeType;
}

bool Has(std::span<const int> list, int codec) { return std::ranges::count(list, codec) > 0; }

// Units a second of which each picture lasts a whole number.
std::uint32_t TimeScaleFor(std::uint64_t rate, std::uint64_t per) {
    // `rate` pictures come in `per` seconds. 25/1 keeps milliseconds, as 1000 % 25 is 0 and a
    // picture lasts 40; 30/1 leaves a remainder and becomes 30000, with 1000 units a picture;
    // 30000/1001 stays 30000, with 1001 units.
    constexpr std::uint64_t kMilliseconds = 1000, kFinest = 240'000;
    const std::uint64_t common = std::gcd(rate, per);
    rate /= common;
    if (kMilliseconds * (per / common) % rate == 0) return kMilliseconds;
    if (rate < kMilliseconds) rate *= kMilliseconds;
    return rate <= kFinest ? static_cast<std::uint32_t>(rate) : 90'000;  // nearly whole, at least
}

std::uint32_t SizeOf(int pixels) {
    return pixels > 0 && pixels <= UINT16_MAX ? static_cast<std::uint32_t>(pixels) * kOne : 0;
}

// Players stretch pictures whose samples aren't square.
std::uint32_t ShownWidth(const SGFrameInfo& key) {
    const auto format = StreamParser::FindVideoFormat(key.encodeType, payloadOf(key));
    if (!format || format->aspectWidth <= 0 || format->aspectHeight <= 0) return SizeOf(key.width);
    const auto across = static_cast<std::uint64_t>(format->aspectWidth),
               down = static_cast<std::uint64_t>(format->aspectHeight);
    // Rounded to the nearest 1/65536: 720 pixels with samples of 16:15 are shown 768 wide.
    const std::uint64_t width = (SizeOf(key.width) * across + down / 2) / down;
    return width <= UINT32_MAX ? static_cast<std::uint32_t>(width) : 0;
}

void PutFileType(BeWriter& out, bool isQuickTime) {
    const Box type(out, "ftyp");
    out.Name(isQuickTime ? "qt  " : "isom");
    out.Put32(512);
    // The second one stands for pictures that are shown before the time at which they are decoded.
    for (const char* brand : {"isom", "iso4", "avc1", "mp41"})
        if (!isQuickTime) out.Name(brand);
    if (isQuickTime) out.Name("qt  ");
}

void PutFree(BeWriter& out, std::int64_t length) {
    // Another length must be 8 or more, since the box's own head is part of it and the subtraction
    // below would wrap.
    if (length == 0) return;
    const Box free(out, "free");
    out.Zeros(static_cast<std::size_t>(length) - kBoxHead);
}

// `length`: of the frames behind it.
void PutDataHead(BeWriter& out, std::int64_t length, bool isLong) {
    const auto bytes = static_cast<std::uint64_t>(length);
    // The size includes the head: 100 bytes of frames give 108. In the long form this field holds
    // 1, and the real size, 116, follows the name in 64 bits.
    out.Put32(isLong ? 1 : static_cast<std::uint32_t>(kBoxHead + bytes));
    out.Name("mdat");
    if (isLong) out.Put({2 * kBoxHead + bytes});
}

}  // namespace

CMp4Packet::CMp4Packet(const SGCallbacks& callbacks, int type)
    : CPackage(callbacks),
      isQuickTime_(type == SGContainer::MOVSmall || type == SGContainer::MOV),
      isWide_(type == SGContainer::MP4 || type == SGContainer::MOV),
      isSplit_(type == SGContainer::MP4Split) {}

std::span<const int> CMp4Packet::VideoTypes() const { return kVideo; }
std::span<const int> CMp4Packet::AudioTypes() const { return kAudio; }

bool CMp4Packet::IsFrameSupported(const SGFrameInfo& frame) const {
    return (frame.type == FrameType::Video && Has(kVideo, CodecOf(frame))) ||
           (frame.type == FrameType::Audio && Has(kAudio, frame.encodeType));
}

int CMp4Packet::WriteHeader(const SGHeaderInfo* header) {
    // Sets end_ to 0, so that the Append below writes at the beginning of the file.
    Release();
    BeWriter head;
    PutFileType(head, isQuickTime_);
    free_ = static_cast<std::int64_t>(head.Bytes().size());
    // Even with nothing reserved an empty box of 8 bytes is written. Finish can use them to give
    // the "mdat" a long head without moving a frame.
    PutFree(head, kBoxHead + std::int64_t{header ? header->reservedSpace : 0});
    if (!isSplit_) PutDataHead(head, 0, isWide_);
    frames_ = static_cast<std::int64_t>(head.Bytes().size());
    if (Append(head.Bytes())) return SGResult::Ok;
    end_ = 0;
    return SGResult::Failure;
}

int CMp4Packet::Release() {
    clock_ = {};
    pictures_.reset();
    sounds_ = {};
    isDescribed_ = false;
    moved_ = created_ = end_ = 0;
    return SGResult::Ok;
}

int CMp4Packet::InputData(const SGFrameInfo& frame) {
    if (end_ == 0) return SGResult::Failure;
    if (const int refused = CheckFrame(frame)) return refused;
    return frame.type == FrameType::Video ? PutPicture(frame) : PutSound(frame);
}

int CMp4Packet::PutPicture(const SGFrameInfo& frame) {
    const int codec = CodecOf(frame);
    const bool isKey = isKeySubType(frame.subType) || codec == VideoCodec::MJPEG;
    // Nothing could decode what comes before the first key frame, nor another codec in the same track.
    if (pictures_ ? codec != encodeType_ : !isKey) return SGResult::Ok;

    // Comes after the check, so that dropped pictures don't move the clock, and before
    // BeginPictures, which asks the clock for the rate.
    const PictureTimes times = clock_.NextPicture(frame);
    if (!pictures_) BeginPictures(frame);
    // A key frame without its parameter sets gives an incomplete entry, which later key frames
    // replace until one is complete. That is early enough, as entries are written in Finish.
    if (isKey && !isDescribed_) {
        PictureEntry entry = DescribePictures(frame);
        isDescribed_ = entry.isComplete;
        pictures_->SetEntry(std::move(entry.box));
    }

    Bytes sample = payloadOf(frame);
    if (codec == VideoCodec::H264 || codec == VideoCodec::H265) {
        units_.clear();
        StreamParser::AppendWithLengths(sample, units_);
        // Just a view: units_ must stay unchanged until PutSample has written it.
        sample = units_;
    }
    if (sample.empty()) return SGResult::Failure;
    const auto [rate, per] = clock_.Rate();
    // A picture's length in track units, rounded and at least 1: (1000 * 1 + 12) / 25 = 40 at 25
    // pictures a second.
    const auto interval = static_cast<std::int64_t>(
        std::max<std::uint64_t>(1, (pictures_->TimeScale() * per + rate / 2) / rate));
    const int result =
        PutSample(*pictures_, sample,
                  {pictures_->Units(times.decoding), pictures_->Units(times.display), interval}, isKey);
    if (pictures_->IsEmpty()) {  // it was refused: time begins with the next one
        clock_ = {};
        pictures_.reset();
        isDescribed_ = false;
    }
    return result;
}

void CMp4Packet::BeginPictures(const SGFrameInfo& key) {
    const auto [rate, per] = clock_.Rate();
    pictures_.emplace(TrackFormat{.id = 1,
                                  .isVideo = true,
                                  .timeScale = TimeScaleFor(rate, per),
                                  .width = ShownWidth(key),
                                  .height = SizeOf(key.height),
                                  .rotation = key.rotation});
    encodeType_ = CodecOf(key);
    created_ = ToMp4Time(key.wallClock != 0 ? ToSystemTime(key.wallClock) : CurrentTime());
}

int CMp4Packet::PutSound(SGFrameInfo frame) {
    if (!pictures_) return SGResult::Ok;
    const auto format = ReadSoundFormat(frame);
    if (!format || frame.channels <= 0) return SGResult::Failure;
    // The times, the durations and the sample entry below all rely on the rate that
    // ReadSoundFormat found.
    frame.sampleRate = format->sampleRate;

    const auto [tracks, number] = frame.bytes96;
    Sound& sound = sounds_[tracks == 2 && number == 2 ? 1 : 0];
    if (!sound.track) BeginSound(sound, frame, format->aacConfig);
    // Kept back instead of written, and the count of sound stands still. A later one replaces it.
    if (frame.isUnheard)
        return PutSoundFrames(frame, [&](const SoundFrame& one) {
            sound.unheard.assign(one.data.begin(), one.data.end());
            return int{SGResult::Ok};
        });
    SampleTime time;
    time.decoding = sound.track->Units(TimeOfSound(sound, frame));
    return PutSoundFrames(frame, [&](const SoundFrame& one) {
        time.display = time.decoding;
        // The track keeps the rate of its first frame as its scale: 1024 samples at 24000 in a
        // track of 48000 units a second last 2048.
        time.duration = one.samples * sound.track->TimeScale() / frame.sampleRate;
        if (const int failed = PutUnheard(sound, time)) return failed;
        const int result = PutSample(*sound.track, one.data, time, true);
        time.decoding += time.duration;
        return result;
    });
}

int CMp4Packet::PutUnheard(Sound& sound, const SampleTime& next) {
    // Taken out at once, so that it is used a single time; it is dropped if the track has samples
    // already.
    const std::vector<std::uint8_t> sample = std::exchange(sound.unheard, {});
    if (sample.empty() || !sound.track->IsEmpty()) return SGResult::Ok;
    // It ends where the first heard sample begins: with 1024 units before a start at 2000 it is
    // put at 976. SetUnheard must come before PutSample, because AddSample reckons the track's
    // delay with it.
    const std::int64_t time = next.decoding - next.duration;
    sound.track->SetUnheard(next.duration);
    return PutSample(*sound.track, sample, {time, time, next.duration}, true);
}

void CMp4Packet::BeginSound(Sound& sound, const SGFrameInfo& frame, std::uint16_t aacConfig) {
    const bool isSecond = &sound == &sounds_[1];
    sound.track.emplace(
        TrackFormat{.id = isSecond ? 3u : 2u, .timeScale = static_cast<std::uint32_t>(frame.sampleRate)});
    sound.track->SetEntry(DescribeSound(frame, aacConfig, isQuickTime_));
    if (isSecond) sound.end = sounds_[0].last;
}

// Both tracks of a recorder have the same holes: the second one follows the first.
std::int64_t CMp4Packet::TimeOfSound(Sound& sound, const SGFrameInfo& frame) {
    // Lengths are added up as fractions of ms and rounded just for the result, so frames of 21.333
    // ms don't drift. For the first track the clock decides, and moved_ keeps its distance from
    // the count: 70000 µs against 64 ms counted gives 6000. The second track adds the same 6000 to
    // its own count.
    const double duration = GetAudioFrameDuration(frame);
    sound.last = sound.end;
    sound.end += duration;
    const std::int64_t counted = std::llround(sound.last * 1000);
    if (&sound == &sounds_[0]) moved_ = clock_.NextSound(frame, duration) - counted;
    return counted + moved_;
}

int CMp4Packet::PutSample(CMp4Track& track, Bytes sample, const SampleTime& time, bool isKey) {
    const std::int64_t begin = end_;
    bool isWritten = true;
    if (isSplit_) {
        BeWriter head;
        PutDataHead(head, static_cast<std::int64_t>(sample.size()), false);
        isWritten = Append(head.Bytes());
    }
    const std::int64_t position = end_;
    if (!isWritten || !Append(sample)) {
        end_ = begin;  // the next one takes its place
        return SGResult::Failure;
    }
    track.AddSample(position, static_cast<std::uint32_t>(sample.size()), time, isKey);
    return SGResult::Ok;
}

bool CMp4Packet::Write(Bytes data, std::int64_t position) {
    return Deliver(data, SGSeek::FromStart, position) == data.size();
}

bool CMp4Packet::Append(Bytes data) {
    const bool isWritten = Write(data, end_);
    // Moves on even if the write fell short; PutSample then sets it back.
    end_ += static_cast<std::int64_t>(data.size());
    return isWritten;
}

std::vector<std::uint8_t> CMp4Packet::BuildMovie() const {
    std::vector<const CMp4Track*> tracks;
    // Empty tracks are left out, as CMp4Track::Write needs a sample. The order is that of the ids,
    // so the last one plus 1 is free.
    for (const auto* track : {&pictures_, &sounds_[0].track, &sounds_[1].track})
        if (*track && !(*track)->IsEmpty()) tracks.push_back(&**track);
    Mp4Times times{created_, 0};
    for (const CMp4Track* track : tracks) times.duration = std::max(times.duration, track->Duration());

    BeWriter out;
    {
        // The enclosing block ends before the bytes are returned, because the size is filled in
        // when the Box is destroyed.
        const Box movie(out, "moov");
        {
            const Box header(out, "mvhd", times.Version());
            times.Put(out, {1000});
            out.Put32(kOne);  // speed
            out.Put16(0x100);
            out.Zeros(10);
            out.Put({kOne, 0u, 0u, 0u, kOne, 0u, 0u, 0u, 0x40000000u});
            out.Zeros(24);
            out.Put32(tracks.empty() ? 1 : tracks.back()->Id() + 1);
        }
        for (const CMp4Track* track : tracks)
            track->Write(out, ToMp4Time(CurrentTime()), isWide_ || end_ > UINT32_MAX);
    }
    return out.Bytes();
}

int CMp4Packet::Finish() {
    if (end_ == 0) return SGResult::Failure;
    // Positions in the tables count from the beginning of the file and the frames stay where they
    // are, so the movie is the same wherever it is put.
    const std::vector<std::uint8_t> movie = BuildMovie();
    const auto length = static_cast<std::int64_t>(movie.size());

    // All from the reserved space to the frames is written anew. A header with 64 bits takes a part of the
    // space.
    const std::int64_t data = end_ - frames_;
    const bool isLong = isWide_ || data + kBoxHead > UINT32_MAX;
    const std::int64_t dataHead = isSplit_ ? 0 : isLong ? 2 * kBoxHead : kBoxHead;
    // In an MP4 without reserved space frames_ is 48 and free_ is 32: a short head leaves 48 - 8 -
    // 32 = 8 bytes, the empty "free" box, and a long one leaves 0.
    const std::int64_t room = frames_ - dataHead - free_;
    // A gap of 1 to 7 bytes couldn't hold a "free" box, so the movie must fill the room exactly or
    // leave at least 8.
    const bool fits = length == room || length + kBoxHead <= room;
    BeWriter head;
    PutFree(head, fits ? room - length : room);
    if (fits) head.Add(movie);
    if (!isSplit_) PutDataHead(head, data, isLong);
    // `data` was reckoned before this moves end_, so the "mdat" doesn't include the movie.
    const bool isWritten = fits || Append(movie);
    return Write(head.Bytes(), free_) && isWritten ? SGResult::Ok : SGResult::Failure;
}

}  // namespace Quzon::StreamPackage
