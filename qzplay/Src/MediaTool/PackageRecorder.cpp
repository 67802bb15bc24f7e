/*
 * Takes the frames of a stream, with decoded pictures or samples where they must be encoded, and
 * writes one file of them through a muxer. Write puts frames of all files but records on one
 * clock, WriteInTime sorts them by type, and PutInLine holds them until both their steady time and
 * the format are known. WriteSteady then sends each to WritePicture or WriteSound. Records skip
 * that line and keep their own stamps. The first key frame, kept in start_, opens the file for
 * pictures, and what the first sound was decides how later sound is treated. End has to come last,
 * as it empties the lines.
 */
#include "qzplay/Src/MediaTool/PackageRecorder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "infra/Utils/PackedTime.h"
#include "streampackage/Src/tool/SoundFrames.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace qzplay {

using namespace Quzon::StreamPackage;

namespace {

constexpr std::size_t kMostHeads = 64;  // decoders hold no more pictures
constexpr int kMostUnheard = 4'000;     // ms: streams keep sound and pictures closer together

// Both take as much from the beginning as begins within these ms, and tell how long it lasts.
double TakeFrames(SP_FRAME_INFO& sound, double time) {
    // A copy from before the loop, which moves the payload of `sound` on.
    const SGFrameInfo whole{sound};
    const auto format = ReadSoundFormat(whole);
    double taken = 0;
    std::span<const std::uint8_t> rest = payloadOf(sound), frame;
    // Frames aren't cut, so the last one may reach beyond `time`: of AAC at 48000 Hz with 1024
    // samples each, 50 ms take three frames, and the answer is 64. Without a readable format
    // nothing is taken.
    while (format && taken < time && Quzon::StreamParser::TakeAudioFrame(rest, sound.encodeType, frame)) {
        taken += static_cast<double>(SamplesIn(whole, frame)) * 1000 / format->sampleRate;
        sound.payload = rest.data();
        sound.payloadLength = static_cast<int>(rest.size());
    }
    return taken;
}
double TakeSamples(AudioDecodeOutput& sound, double time) {
    const int block = sound.channels * sound.bits / 8;
    if (block <= 0 || sound.sampleRate <= 0) return 0;
    // Rounded up to a whole sample of all channels, and never more than there is: 10.01 ms at 8000
    // Hz are 80.08, so 81 samples go and 10.125 ms are told.
    const int taken =
        std::min(static_cast<int>(std::ceil(time * sound.sampleRate / 1000)), sound.length / block);
    sound.pcm += taken * block;
    sound.length -= taken * block;
    return taken * 1000.0 / sound.sampleRate;
}

// By the one clock of all files but records, which don't ask. In ms.
int Passed(const SP_FRAME_INFO& from, const SP_FRAME_INFO& to) {
    // The signed difference stays right where the 32 bits wrap: from 0xFFFFFFF0 to 0x10 it is 32,
    // and it is negative where `to` is earlier.
    return static_cast<std::int32_t>(to.timeStamp - from.timeStamp);
}
double DurationOf(const SGFrameInfo& frame, const AudioDecodeOutput* sound) {
    const int block = sound ? sound->channels * sound->bits / 8 : 0;
    // Decoded samples tell it exactly: 640 bytes of 16 bits, mono, at 8000 Hz are 40 ms. Only
    // without them is the frame itself asked.
    if (block > 0 && sound->sampleRate > 0 && sound->length > 0)
        return sound->length * 1000.0 / block / sound->sampleRate;
    return Quzon::StreamParser::AudioFrameDurationMs(frame);
}

}  // namespace

SGFrameInfo CPackageRecorder::Describe(const SP_FRAME_INFO& frame) {
    SGFrameInfo info{frame};
    info.isStamped = true;
    // A year of 0 means that the frame tells no time of day.
    if (frame.time.year > 0) info.wallClock = Quzon::Infra::toSeconds(frame.time);
    if (frame.type == FrameType::Audio) info.bytes96 = {};  // of two tracks one is recorded
    return info;
}

bool CPackageRecorder::Begin() { return muxer_.Begin(); }

bool CPackageRecorder::End() {
    // No more frames come that could settle stamps or format, so what waits is released with what
    // is known. Both are needed, or the loop would leave frames behind.
    steady_.Judge();
    awaitsFormat_ = false;
    // The write stands before the && so that one loss doesn't keep the rest from being written.
    bool isWritten = true;
    while (const auto next = steady_.Next()) isWritten = WriteWaiting(*next) != Lost && isWritten;
    // Before the muxer ends, as the encoder can still hand frames to PutEncodedSound. The muxer is
    // ended whatever was lost before.
    const bool hasSound = encodedSound_.Finish();
    return muxer_.End() && hasSound && isWritten;
}

// Other programs don't play pictures of SVAC and H.26L.
bool CPackageRecorder::NeedsPicture(const SP_FRAME_INFO& frame) {
    // CanBegin isn't only a question: it takes the first key frame as the start of the file.
    if (frame.type != FrameType::Video || !CanBegin(frame)) return false;
    constexpr std::array<int, 3> kWithoutPlayers{VideoCodec::SVAC, VideoCodec::SVAC2, VideoCodec::H26L};
    // Once one picture was encoded, all that follow are, so that the file holds one codec.
    const bool isNeeded = order_.encodesAll || IsEncoding() ||
                          std::ranges::count(kWithoutPlayers, frame.encodeType) > 0 || !muxer_.Takes(frame);
    // The decoder gives pictures back later and maybe in another order. What a record tells in the
    // head of the frame is kept by number until Encode fetches it with TakeHead; at the limit the
    // oldest goes.
    if (isNeeded && IsRecord()) {
        if (heads_.size() == kMostHeads) heads_.pop_front();
        heads_.emplace_back(frame.number, headOf(frame));
    }
    return isNeeded;
}

// Frames of a record tell their codec, and the tables of program and transport streams do.
bool CPackageRecorder::Holds(const SP_FRAME_INFO& key) const {
    // All kinds of H.264 count as one codec here, so a change among them needs no new file.
    const auto codecOf = [](const SP_FRAME_INFO& frame) {
        return isH264(frame.encodeType) ? int{VideoCodec::H264} : frame.encodeType;
    };
    // The codec matters only where pictures go in as they came, into a file that tells it once.
    // Before the first key frame nothing is fixed yet.
    return !hasKey_ || !BeginsWithPicture() || order_.encodesAll || IsEncoding() ||
           codecOf(key) == codecOf(start_);
}

// Takes the head out, so each is used once. An empty one comes back for an unknown number, as in
// all files but records, which store none.
FrameHead CPackageRecorder::TakeHead(int number) {
    const auto found = std::ranges::find(heads_, number, &std::pair<int, FrameHead>::first);
    if (found == heads_.end()) return {};
    FrameHead head = std::move(found->second);
    heads_.erase(found);
    return head;
}

IDataRecorder::Result CPackageRecorder::Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                                              const AudioDecodeOutput* sound) {
    // With a decoded picture the bytes of the frame aren't needed, so only without one must there
    // be some.
    if (!picture && (!frame.payload || frame.payloadLength <= 0)) return LeftOut;
    if (IsRecord() || frame.type == FrameType::Data) return WriteInTime(frame, picture, sound);
    SP_FRAME_INFO joined = frame;
    joined.timeStamp = stamps_.Next(frame);
    // BeginSound needs the stamp from before joining when it passes sound on to the earlier file.
    ownStamp_ = frame.timeStamp;
    return WriteInTime(joined, picture, sound);
}

IDataRecorder::Result CPackageRecorder::WriteInTime(const SP_FRAME_INFO& frame,
                                                    const VideoDecodeOutput* picture,
                                                    const AudioDecodeOutput* sound) {
    if (frame.type == FrameType::Audio) {
        // The track is asked here, on the frame as it came, because Describe clears the bytes that
        // tell it.
        if (IsOtherTrack(frame) || (BeginsWithPicture() && !hasKey_)) return LeftOut;
        // An empty unheard_ is also unequal to 0, so the first sound goes to BeginSound, which
        // measures it. Once nothing is left to cut, sound goes straight into the line.
        return BeginsWithPicture() && unheard_ != 0 ? BeginSound(frame, sound)
                                                    : PutInLine(Describe(frame), sound);
    }
    if (frame.type == FrameType::Data && IsRecord()) return Put(Describe(frame));
    if (frame.type != FrameType::Video) return LeftOut;
    if (!CanBegin(frame)) return LeftOut;
    if (!Holds(frame)) return Lost;
    // By now sound from before the start would have come, so the earlier file needn't be kept open
    // for it.
    if (Passed(start_, frame) > kMostUnheard) before_ = nullptr;
    if (picture) return Encode(frame, *picture);
    // The frame goes into the line in either case. A key frame without headers only changes the
    // answer to Lost.
    const Result result = PutInLine(Describe(frame), nullptr);
    return isKeyFrame(frame) && !HasHeaders(frame) ? Lost : result;
}

// Nobody can decode pictures without them. They can have stood in a part of the stream that is gone.
bool CPackageRecorder::HasHeaders(const SP_FRAME_INFO& key) {
    if (hasHeaders_) return true;
    Quzon::StreamParser::CStreamHeaders headers;
    headers.ReadPayload(key);
    auto units = payloadOf(key);
    // A payload in which no unit is found can't be searched for headers and counts as having them.
    // Until one key frame passes, each is looked at by itself; after that none is.
    return hasHeaders_ = headers.HasAllKinds() || !Quzon::StreamParser::NextUnit(units);
}

void CPackageRecorder::BeginEncoding(const SP_FRAME_INFO& frame, const VideoDecodeOutput& picture) {
    // Width and height are chosen apart, each from the order or else from this first picture. A
    // width above 0 is also what IsEncoding asks, so this runs once.
    encoding_.width = order_.size.width > 0 ? order_.size.width : picture.widths[0];
    encoding_.height = order_.size.height > 0 ? order_.size.height : picture.heights[0];
    encoding_.frameRate = std::max(static_cast<int>(std::lround(frameRateOf(frame))), 1);
    // Whatever their size, the pictures look as they did.
    const bool isTold = picture.shapeWidth > 0 && picture.shapeHeight > 0;
    // Shape of one pixel: shown width by coded height, to shown height by coded width. A 4:3
    // picture coded as 704x576 gives 4 * 576 : 3 * 704 = 2304:2112, or 12:11. 64 bits, as sizes
    // are multiplied.
    encoding_.pixelWidth = std::int64_t{isTold ? picture.shapeWidth : picture.widths[0]} * encoding_.height;
    encoding_.pixelHeight = std::int64_t{isTold ? picture.shapeHeight : picture.heights[0]} * encoding_.width;
}

IDataRecorder::Result CPackageRecorder::Encode(const SP_FRAME_INFO& frame, const VideoDecodeOutput& picture) {
    if (!IsEncoding()) BeginEncoding(frame, picture);
    // Key frames of the input ask for key pictures here, but what was really coded decides the
    // type below.
    const CMPEG4Encoder::Frame coded = encoder_.Encode(picture, encoding_, isKeyFrame(frame));
    SGFrameInfo info = Describe(frame);
    const FrameHead head = TakeHead(frame.number);
    forgetInput(info);
    // After forgetInput, so that the head from the record isn't cleared with the rest.
    setHead(info, head);
    info.codedWidth = info.codedHeight = 0;
    info.ext.referenceNumber = 0;
    // This points into `coded`, which lives until PutInLine returns; a frame that has to wait is
    // copied there.
    info.payload = coded.data.data();
    info.payloadLength = static_cast<int>(coded.data.size());
    info.encodeType = VideoCodec::MPEG4;
    info.subType = coded.isKey ? VideoSubType::Key : VideoSubType::Predicted;
    info.interlace = ScanMode::Progressive;
    info.width = encoding_.width;
    info.height = encoding_.height;
    info.number = 0;  // pictures can come in another order than their frames
    return coded.data.empty() ? Lost : PutInLine(info, nullptr);
}

// Nothing could decode what comes before the first key frame.
bool CPackageRecorder::CanBegin(const SP_FRAME_INFO& picture) {
    // Until the first key frame all other pictures are refused, and from then on all are let in.
    if (hasKey_ || !isKeyFrame(picture)) return hasKey_;
    start_ = picture;
    forgetInput(start_);
    return hasKey_ = true;
}

bool CPackageRecorder::IsOtherTrack(const SP_FRAME_INFO& frame) {
    const auto [tracks, track] = frame.bytes96;
    // The first frame that tells of two tracks settles which one is taken. Until then no sound is
    // refused.
    if (tracks == 2 && !track_) track_ = track;
    return track_ && *track_ != track;
}

IDataRecorder::Result CPackageRecorder::PutInLine(const SGFrameInfo& frame, const AudioDecodeOutput* sound) {
    constexpr std::int64_t kMostBytes = 64 << 20;
    const bool isSound = frame.type == FrameType::Audio;
    // Refused before steady_ hears of it: for each frame that steady_ counts, there must be one in
    // a line or in hand, or WriteWaiting would take the wrong one. Sound to be encoded needs
    // samples; an empty set of them is no loss.
    if (isSound && !Keeps(frame)) {
        if (!sound) return Lost;
        if (sound->length <= 0) return LeftOut;
    }
    SGFrameInfo own = frame;
    if (IsRecord()) return isSound ? WriteSound(own, sound) : WritePicture(own);
    // A picture lasts as long as its rate tells, 40 ms at 25 a second.
    steady_.Add(frame, isSound ? DurationOf(frame, sound) : 1000 / frameRateOf(frame));
    if (!isSound) AwaitFormat(frame);
    // Too much is waiting, so stamps and format are settled with what is known so far, and the
    // loop below can empty the lines.
    if (waitingBytes_ > kMostBytes) {
        steady_.Judge();
        awaitsFormat_ = false;
    }
    std::deque<Waiting>& line = isSound ? sounds_ : pictures_;
    bool isDone = false;
    Result result = Written;
    while (const auto next = awaitsFormat_ ? std::nullopt : steady_.Next()) {
        // The frame in hand stands behind all waiting ones of its type, so it is its turn only
        // when their line is empty. It is then written without a copy.
        const bool isThis = next->type == frame.type && line.empty();
        const Result one = isThis ? WriteSteady(own, sound, next->timeStamp) : WriteWaiting(*next);
        isDone = isDone || isThis;
        // A loss of any frame is told, even of one that waited. Otherwise only what became of this
        // frame counts.
        if (one == Lost || isThis) result = result == Lost ? Lost : one;
    }
    if (isDone) return result;
    // Its time isn't settled yet. The caller's memory lasts only for this call, so bytes and
    // samples are copied.
    Waiting& waiting = line.emplace_back(Waiting{frame, {}, {}, {}});
    waiting.bytes = Quzon::StreamParser::OwnBytes(waiting.frame);
    if (sound) {
        waiting.samples.assign(sound->pcm, sound->pcm + std::max(sound->length, 0));
        waiting.sound = *sound;
        // The samples have to be read from the copy. Moving a vector keeps its memory, so the
        // pointer still holds when WriteWaiting moves the entry out.
        waiting.sound->pcm = waiting.samples.data();
    }
    waitingBytes_ += std::ssize(waiting.bytes) + std::ssize(waiting.samples);
    return result;
}

// Files tell one rate for all pictures, and decode the first ones as much earlier as decoders hold them back.
void CPackageRecorder::AwaitFormat(const SGFrameInfo& picture) {
    constexpr std::size_t kMostPictures = 500;  // some never tell
    if (!delay_.IsCertain()) delay_.Add(picture);
    // A new rate isn't relied on while nothing is written yet; after the first frame there is no
    // use in waiting for another.
    const bool isKnown = delay_.IsCertain() && (hasFirst_ || !picture.isRateNew);
    // Holds back sound too, as the loop in PutInLine releases nothing meanwhile.
    const bool hasWaited = std::exchange(awaitsFormat_, !isKnown && pictures_.size() < kMostPictures);
    // Goes on only at the moment when waiting ends with a settled rate. The pictures in line then
    // get it, so that the first one written tells the right rate.
    if (!hasWaited || awaitsFormat_ || picture.isRateNew) return;
    for (Waiting& waiting : pictures_) {
        if (!waiting.frame.isRateNew) continue;
        waiting.frame.frameRate = picture.frameRate;
        waiting.frame.rateNumerator = picture.rateNumerator;
        waiting.frame.rateDenominator = picture.rateDenominator;
    }
}

IDataRecorder::Result CPackageRecorder::WriteWaiting(const CSteadyStamps::Steady& next) {
    std::deque<Waiting>& line = next.type == FrameType::Audio ? sounds_ : pictures_;
    // The lines keep the order of arrival, so the front is the frame that `next` means. It is
    // moved to a local, which keeps its bytes alive during the write.
    Waiting waiting = std::move(line.front());
    line.pop_front();
    waitingBytes_ -= std::ssize(waiting.bytes) + std::ssize(waiting.samples);
    return WriteSteady(waiting.frame, waiting.sound ? &*waiting.sound : nullptr, next.timeStamp);
}

IDataRecorder::Result CPackageRecorder::WriteSteady(SGFrameInfo& frame, const AudioDecodeOutput* sound,
                                                    std::uint32_t timeStamp) {
    frame.timeStamp = timeStamp;
    frame.heldBack = delay_.Count();
    // The first frame written sets the zero from which DueOf counts.
    if (!std::exchange(hasFirst_, true)) firstStamp_ = timeStamp;
    return frame.type == FrameType::Audio ? WriteSound(frame, sound) : WritePicture(frame);
}

// Sound that follows the first picture in a stream can be of the time before it, which this file doesn't
// have: all that comes behind would be late.
IDataRecorder::Result CPackageRecorder::BeginSound(SP_FRAME_INFO frame, const AudioDecodeOutput* sound) {
    if (!unheard_) {
        // How far the sound begins before the first picture: with the picture at 1000 and sound at
        // 900, 100 ms have to go. Frames of 40 ms then leave 60, 20 and 0. More than kMostUnheard
        // isn't believed, and nothing is cut.
        const int early = Passed(frame, start_);
        unheard_ = early <= kMostUnheard ? std::max(early, 0) : 0;
    }
    // `early` will keep the beginning, which goes to the earlier file, and `frame` and `samples`
    // the rest.
    SP_FRAME_INFO early = frame;
    AudioDecodeOutput samples = sound ? *sound : AudioDecodeOutput(), earlySamples = samples;
    const double taken = Keeps(frame) ? TakeFrames(frame, *unheard_) : TakeSamples(samples, *unheard_);
    unheard_ = std::max(*unheard_ - taken, 0.0);
    if (before_ && taken > 0) {
        // Both still start at the same byte, so the length of the rest is taken off and only the
        // cut part remains.
        if (Keeps(frame)) early.payloadLength -= frame.payloadLength;
        earlySamples.length -= samples.length;
        early.timeStamp = ownStamp_;  // that file has a clock of its own
        before_->Write(early, nullptr, sound ? &earlySamples : nullptr);
    }
    if (unheard_ == 0) before_ = nullptr;
    // What is left begins later by what was cut.
    frame.timeStamp += static_cast<std::uint32_t>(std::lround(taken));
    // Used up whole. Where samples were cut instead, the payload keeps its length, and PutInLine
    // leaves out empty samples.
    if (frame.payloadLength == 0) return LeftOut;
    return PutInLine(Describe(frame), sound ? &samples : nullptr);
}

CPackageRecorder::SoundKind CPackageRecorder::KindOf(const SP_FRAME_INFO& sound) {
    SP_FRAME_INFO told = sound;
    // AAC can tell rate and channels in its own header, which then count instead of those of the
    // frame.
    if (sound.encodeType == AudioCodec::AAC) Quzon::StreamParser::ParseAdtsHeader(payloadOf(sound), told);
    return {sound.encodeType, told.sampleRate, told.channels};
}

bool CPackageRecorder::Keeps(const SP_FRAME_INFO& sound) const {
    const bool isMp2 = sound.encodeType == AudioCodec::MP2;
    if (order_.keepsSound) return true;
    if (!isMp2 && sound.encodeType != AudioCodec::AAC) return false;
    if (IsRecord()) return true;
    // There is no way back: after AAC at 48000 Hz and then 44100 Hz, which is encoded, later sound
    // at 48000 Hz is encoded too.
    if (encodedSound_.HasBegun()) return false;
    // Sound of the first kind is kept. MPEG audio may also change its rate or channels, except in
    // MP4.
    return !kept_ || KindOf(sound) == *kept_ || (isMp2 && kept_->codec == AudioCodec::MP2 && !IsMp4());
}

IDataRecorder::Result CPackageRecorder::WriteSound(const SGFrameInfo& frame, const AudioDecodeOutput* sound) {
    if (Keeps(frame)) {
        if (!kept_) kept_ = KindOf(frame);
        // Encoded sound that is still held has to go out before this frame, or it would stand
        // behind it.
        const bool isFinished = !encodedSound_.HasBegun() || encodedSound_.Finish();  // of a record
        return isFinished ? Put(frame) : Lost;
    }
    if (!sound) return Lost;
    if (sound->length <= 0 || (!hasKey_ && BeginsWithPicture())) return LeftOut;
    // Sound encoded after kept AAC takes over its rate and channels, so that the track stays as it
    // began. This is set once, before the first conversion.
    if (kept_ && kept_->codec == AudioCodec::AAC && !converter_.HasFormat())
        converter_.SetFormat(kept_->sampleRate, 16, kept_->channels);
    if (kept_ && kept_->codec == AudioCodec::MP2 && IsMp4()) return Lost;  // nothing here encodes that
    muxer_.AwaitEncodedSound();
    return WriteEncoded(frame, IsRecord() ? *sound : InOneFormat(*sound));
}

// The encoder joins what it gets: nothing from behind a hole is heard before it.
IDataRecorder::Result CPackageRecorder::WriteEncoded(SGFrameInfo frame, AudioDecodeOutput sound) {
    if (!IsRecord() && sound.length > 0) {
        // Kept sound came before, so the line begins where this sound does and not at the start of
        // the file.
        if (kept_ && !encodedSound_.HasBegun()) encodedLine_.Begin(DueOf(frame));
        SGFrameInfo samples = frame;
        samples.encodeType = 0;
        samples.payload = sound.pcm;
        samples.payloadLength = sound.length;
        samples.sampleRate = sound.sampleRate;
        samples.bitsPerSample = sound.bits;
        samples.channels = sound.channels;
        const auto heard = encodedLine_.Add(samples, DueOf(frame));
        // More bytes came back than went in: the hole before this sound was filled. The stamp
        // moves back by as much: 1600 bytes of 16 bits, mono, at 8000 Hz are 100 ms.
        if (const auto added = std::ssize(heard) - sound.length; added > 0) {
            // A member, as `sound` points into it until the encoder has read it below.
            filled_.assign(heard.begin(), heard.end());
            sound.pcm = filled_.data();
            sound.length = static_cast<int>(filled_.size());
            frame.timeStamp -= static_cast<std::uint32_t>(
                std::lround(static_cast<double>(added) / bytesPerMillisecond(samples)));
        }
    }
    return encodedSound_.Write(frame, sound) ? Written : Lost;
}

IDataRecorder::Result CPackageRecorder::Put(const SGFrameInfo& frame) {
    return muxer_.Put(frame) ? Written : Lost;
}

IDataRecorder::Result CPackageRecorder::PutEncodedSound(const SGFrameInfo& frame) {
    // Other formats can't tell that it isn't heard.
    if (frame.isUnheard && (!IsMp4() || kept_)) return Written;
    return muxer_.PutEncodedSound(frame) ? Written : Lost;
}

}  // namespace qzplay
