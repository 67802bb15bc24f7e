/*
 * Brings pictures and sound into order and feeds them to a muxer, whose output a callback writes
 * to the record file. A frame can wait twice: in held_ for encoded sound to catch up, then in
 * early_ until the file can be opened. Begin must come first, as it makes the muxer; End empties
 * held_ and then early_ before the tailer is written.
 */
#include "qzplay/Src/MediaTool/FrameMuxer.h"

#include <algorithm>
#include <utility>

#include "codecs/audio/aac/AacEncoder.h"
#include "infra/Records/FrameTime.h"
#include "qzplay/Src/MediaTool/RecordFile.h"
#include "streampackage/Src/Package.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace qzplay {

namespace {
constexpr std::size_t kMostHeld = 64;     // frames, for sound that doesn't come
constexpr std::size_t kMostEarly = 1000;  // for a picture that doesn't
constexpr int kLongestWait = 10'000;      // ms, for one of the two
constexpr std::size_t kMostWaiting = 64 << 20;

// One frame in the same format. Nothing where that can't be made.
std::vector<std::uint8_t> SilenceLike(const SGFrameInfo& sound) {
    using codecs::AacEncoder;
    const auto payload = payloadOf(sound);
    SP_FRAME_INFO format;
    std::vector<std::uint8_t> silence;
    if (sound.encodeType == AudioCodec::AAC && Quzon::StreamParser::ParseAdtsHeader(payload, format) == 0) {
        AacEncoder encoder;
        // Zeros for one frame, two bytes for a sample of each channel.
        std::vector<std::uint8_t> samples(std::size_t{2} * AacEncoder::kFrameSamples *
                                          static_cast<std::size_t>(format.channels));
        const codecs::AudioCodecBuffer in{.data = samples.data(),
                                          .length = static_cast<int>(samples.size()),
                                          .bits = 16,
                                          .channels = format.channels};
        constexpr int kLowComplexity = 1 << 4;
        if (encoder.setConfig({format.sampleRate, format.channels, 2 * format.sampleRate, kLowComplexity}) !=
            0)
            return {};
        // The encoder can take input before it gives anything back, so the same zeros go in until
        // a frame comes out. An error ends the loop too, and leaves the result empty.
        while (silence.empty() && encoder.encode(in, silence) == 0) {
        }
    } else if (const auto header = Quzon::StreamParser::ReadMpegAudioHeader(payload);
               sound.encodeType == AudioCodec::MP2 && header && header->length > 4) {
        // The length comes from the header that is copied next, so the frame stays consistent with
        // its own bit rate and sampling rate.
        silence.resize(header->length);  // no band has any bits
        std::copy_n(payload.begin(), 4, silence.begin());
        silence[1] |= 1;  // nor is there a check value
    }
    return silence;
}

}  // namespace

// ---- The muxer ----

bool CFrameMuxer::Begin() {
    SGCallbacks callbacks;
    callbacks.user = &file_;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        // The length comes in as what is to be written and goes back as what was, so a short write
        // shows there.
        const std::size_t written = static_cast<CRecordFile*>(user)->Write(
            {output->data, output->length}, output->position, static_cast<platform::From>(output->seekMode));
        output->length = static_cast<std::uint32_t>(written);
    };
    muxer_.reset(SG_CreateHandle(container_, &callbacks));
    isOpen_ = container_ == SGContainer::ZAV;
    // Where the header names the codecs, it can't be written yet: Open does that once frames have
    // told them.
    return muxer_ && (NamesSound() || SG_CreateHeader(muxer_.get(), nullptr) == SGResult::Ok);
}

bool CFrameMuxer::End() {
    // Held frames go first, because they can still land in early_, which the next line empties
    // even if sound or pictures never came.
    const bool hasRest = PackHeld([](const SGFrameInfo&) { return true; });
    const bool hasEarly = early_.empty() || Open();
    // The tailer stands first in the condition, so it is written even where frames before it were
    // lost.
    return SG_CreateTailer(muxer_.get()) == SGResult::Ok && hasRest && hasEarly;
}

bool CFrameMuxer::Takes(const SP_FRAME_INFO& frame) const {
    return muxer_->IsFrameSupported(SGFrameInfo{frame});
}

bool CFrameMuxer::Input(const SGFrameInfo& frame) {
    return SG_InputFrame(muxer_.get(), &frame) == SGResult::Ok && file_.IsWhole();
}

// ---- Encoded sound ----

// Players stop for sound that stands far behind its pictures.
bool CFrameMuxer::Put(const SGFrameInfo& frame) {
    if (!awaitsSound_) return Pack(frame);
    held_.push_back(Keep(frame));
    // The size is asked again after each frame that leaves: with 65 held, one goes and 64 stay.
    return PackHeld([this](const SGFrameInfo&) { return held_.size() > kMostHeld; });
}

bool CFrameMuxer::PutEncodedSound(const SGFrameInfo& frame) {
    // For sound at 1000 ms, a picture at 960 goes out before it, and so does one at 1000; one at
    // 1040 stays and ends the loop.
    const bool hasBefore = PackHeld([&](const SGFrameInfo& held) { return Passed(frame, held) <= 0; });
    return Pack(frame) && hasBefore;
}

template <typename IsDue>
bool CFrameMuxer::PackHeld(IsDue isDue) {
    bool isWritten = true;
    for (; !held_.empty() && isDue(held_.front().frame); held_.pop_front())
        isWritten = Pack(held_.front().frame) && isWritten;
    return isWritten;
}

// In ms. Records keep the stamps of their recorder, which have 16 bits.
int CFrameMuxer::Passed(const SGFrameInfo& from, const SGFrameInfo& to) const {
    // The unsigned difference read as signed holds across the wrap: from 0xFFFFFFF0 to 0x10 it is
    // 32 ms.
    return container_ == SGContainer::ZAV ? StampDifference(to.timeStamp, from.timeStamp)
                                          : static_cast<std::int32_t>(to.timeStamp - from.timeStamp);
}

CFrameMuxer::Held CFrameMuxer::Keep(const SGFrameInfo& frame) {
    // The frame's pointers lead into its own bytes. Moving a Held keeps them valid, since a vector
    // takes its buffer along; a copy would still point into the first one's.
    Held held{frame, {}};
    held.bytes = Quzon::StreamParser::OwnBytes(held.frame);
    return held;
}

// ---- The beginning of the file ----

bool CFrameMuxer::NamesSound() const {
    return container_ == SGContainer::TS || container_ == SGContainer::PS;
}

bool CFrameMuxer::Pack(const SGFrameInfo& frame) {
    if (isOpen_) return Input(frame);
    (frame.type == FrameType::Video ? hasPicture_ : hasSound_) = true;
    // Program and transport streams drop nothing here, because CanOpen limits their wait by bytes
    // and time. That is also why earlyBytes_ needn't be lowered.
    if (!NamesSound() && early_.size() == kMostEarly) early_.pop_front();
    early_.push_back(Keep(frame));
    earlyBytes_ += early_.back().bytes.size();
    return !CanOpen() || Open();
}

// Most formats begin with a picture: their muxers leave out what comes before it.
bool CFrameMuxer::CanOpen() const {
    if (!NamesSound()) return hasPicture_;
    // With pictures alone, the file opens once they span more than 10 s or fill more than 64 MiB,
    // and its header then names no sound.
    return (hasPicture_ && hasSound_) || earlyBytes_ > kMostWaiting ||
           Passed(early_.front().frame, early_.back().frame) > kLongestWait;
}

// There are players that look for the packets of a program stream's sound in its first seconds alone.
bool CFrameMuxer::PutSilence(const SGFrameInfo& picture, const SGFrameInfo& sound) {
    // Sound 800 ms after the picture needs no help; at 5000 ms, one silent frame gets the
    // picture's stamp.
    constexpr int kSoon = 1000;
    if (container_ != SGContainer::PS || Passed(picture, sound) <= kSoon) return true;
    const std::vector<std::uint8_t> frame = SilenceLike(sound);
    SGFrameInfo silence = sound;
    silence.timeStamp = picture.timeStamp;
    silence.payload = frame.data();
    silence.payloadLength = static_cast<int>(frame.size());
    // Where no silence can be made, the file goes on without it: that isn't a failure.
    return frame.empty() || Input(silence);
}

bool CFrameMuxer::Open() {
    const auto isSound = [](const Held& held) { return held.frame.type == FrameType::Audio; };
    bool isWritten = true;
    if (NamesSound()) {
        const auto sound = std::ranges::find_if(early_, isSound);
        const auto picture = std::ranges::find_if_not(early_, isSound);
        SGHeaderInfo header;
        if (sound != early_.end()) {
            header.audioEncodeType = sound->frame.encodeType;
            header.sampleRate = sound->frame.sampleRate;
            header.bitsPerSample = sound->frame.bitsPerSample;
            header.channels = sound->frame.channels;
        }
        if (picture != early_.end()) {
            header.videoEncodeType = picture->frame.encodeType;
            header.width = picture->frame.width;
            header.height = picture->frame.height;
            header.frameRate = picture->frame.frameRate;
        }
        isWritten = SG_CreateHeader(muxer_.get(), &header) == SGResult::Ok;
        // Silence has to follow the header and come before the frames that waited, so it is
        // written between the two.
        if (sound != early_.end() && picture != early_.end())
            isWritten = PutSilence(picture->frame, sound->frame) && isWritten;
    }
    isOpen_ = true;
    for (bool isFirst = true; !early_.empty(); isFirst = false) {
        const auto sound = std::ranges::find_if(early_, isSound);
        const auto picture = std::ranges::find_if_not(early_, isSound);
        // Merges by stamp, pictures first where they are equal; sound and pictures each keep their
        // own order. With sound at 0 and 40 and a picture at 40, a transport stream gets sound,
        // picture, sound. Other formats get the picture first, whatever its stamp, then both
        // sounds.
        const bool isPictureNext =
            picture != early_.end() && (sound == early_.end() || (isFirst && !NamesSound()) ||
                                        Passed(sound->frame, picture->frame) <= 0);
        const auto next = isPictureNext ? picture : sound;
        // Input runs before the flag is looked at, so one lost frame doesn't hold back those
        // behind it.
        isWritten = Input(next->frame) && isWritten;
        early_.erase(next);
    }
    return isWritten;
}

}  // namespace qzplay
