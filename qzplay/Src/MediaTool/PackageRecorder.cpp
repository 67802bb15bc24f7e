#include "qzplay/Src/MediaTool/PackageRecorder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/MediaTool/RecordFile.h"
#include "streampackage/Src/Package.h"
#include "streampackage/Src/tool/SoundFrames.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace qzplay {

using namespace Quzon::StreamPackage;

namespace {

constexpr std::size_t kMostHeld = 64;     // frames, for sound that doesn't come
constexpr std::size_t kMostEarly = 1000;  // for a picture that doesn't
constexpr int kMostUnheard = 2'000;       // ms: streams keep sound and pictures closer together

// Both take as much from the beginning as begins within these ms, and tell how long it lasts.
double TakeFrames(SP_FRAME_INFO& sound, double time) {
    const SGFrameInfo whole{sound};
    const auto format = ReadSoundFormat(whole);
    double taken = 0;
    std::span<const std::uint8_t> rest = payloadOf(sound), frame;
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
    const int taken =
        std::min(static_cast<int>(std::ceil(time * sound.sampleRate / 1000)), sound.length / block);
    sound.pcm += taken * block;
    sound.length -= taken * block;
    return taken * 1000.0 / sound.sampleRate;
}

}  // namespace

SGFrameInfo CPackageRecorder::Describe(const SP_FRAME_INFO& frame) {
    SGFrameInfo info{frame};
    info.isStamped = true;
    if (frame.time.year > 0) info.wallClock = Quzon::Infra::toSeconds(frame.time);
    if (frame.type == FrameType::Audio) info.bytes96 = {};  // of two tracks one is recorded
    return info;
}

bool CPackageRecorder::Begin() {
    SGCallbacks callbacks;
    callbacks.user = &file_;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        const std::size_t written = static_cast<CRecordFile*>(user)->Write(
            {output->data, output->length}, output->position, static_cast<platform::From>(output->seekMode));
        output->length = static_cast<std::uint32_t>(written);
    };
    muxer_.reset(SG_CreateHandle(order_.container, &callbacks));
    return muxer_ && SG_CreateHeader(muxer_.get(), nullptr) == SGResult::Ok;
}

bool CPackageRecorder::End() {
    const bool hasSound = encodedSound_.Finish();
    const bool hasRest = PackHeld([](const SGFrameInfo&) { return true; }) == Written;
    return SG_CreateTailer(muxer_.get()) == SGResult::Ok && hasSound && hasRest;
}

// Other programs don't play pictures of SVAC and H.26L.
bool CPackageRecorder::NeedsPicture(const SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || !CanBegin(frame)) return false;
    constexpr std::array<int, 3> kWithoutPlayers{VideoCodec::SVAC, VideoCodec::SVAC2, VideoCodec::H26L};
    const bool isNeeded = order_.encodesAll || IsEncoding() ||
                          std::ranges::count(kWithoutPlayers, frame.encodeType) > 0 ||
                          !muxer_->IsFrameSupported(SGFrameInfo{frame});
    if (isNeeded && order_.container == SGContainer::ZAV) {
        if (heads_.size() == kMostHeld) heads_.pop_front();
        heads_.emplace_back(frame.number, headOf(frame));
    }
    return isNeeded;
}

FrameHead CPackageRecorder::TakeHead(int number) {
    const auto found = std::ranges::find(heads_, number, &std::pair<int, FrameHead>::first);
    if (found == heads_.end()) return {};
    FrameHead head = std::move(found->second);
    heads_.erase(found);
    return head;
}

IDataRecorder::Result CPackageRecorder::Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                                              const AudioDecodeOutput* sound) {
    if (!picture && (!frame.payload || frame.payloadLength <= 0)) return LeftOut;
    if (frame.type == FrameType::Audio) {
        if (IsOtherTrack(frame)) return LeftOut;
        return BeginsWithPicture() && hasKey_ && unheard_ != 0 ? BeginSound(frame, sound)
                                                               : WriteSound(frame, sound);
    }
    if (frame.type == FrameType::Data && order_.container == SGContainer::ZAV) return Put(Describe(frame));
    if (frame.type != FrameType::Video) return LeftOut;
    if (!CanBegin(frame)) return LeftOut;
    if (StampDifference(frame, start_) > kMostUnheard) before_ = nullptr;
    return picture ? Encode(frame, *picture) : WritePicture(frame, Describe(frame));
}

IDataRecorder::Result CPackageRecorder::Encode(const SP_FRAME_INFO& frame, const VideoDecodeOutput& picture) {
    if (!IsEncoding()) {
        encoding_.width = order_.size.width > 0 ? order_.size.width : picture.widths[0];
        encoding_.height = order_.size.height > 0 ? order_.size.height : picture.heights[0];
        encoding_.frameRate = std::max(static_cast<int>(std::lround(frameRateOf(frame))), 1);
    }
    const CMPEG4Encoder::Frame coded = encoder_.Encode(picture, encoding_, isKeyFrame(frame));
    SGFrameInfo info = Describe(frame);
    const FrameHead head = TakeHead(frame.number);
    forgetInput(info);
    setHead(info, head);
    info.codedWidth = info.codedHeight = 0;
    info.ext.referenceNumber = 0;
    info.payload = coded.data.data();
    info.payloadLength = static_cast<int>(coded.data.size());
    info.encodeType = VideoCodec::MPEG4;
    info.subType = coded.isKey ? VideoSubType::Key : VideoSubType::Predicted;
    info.interlace = ScanMode::Progressive;
    info.width = encoding_.width;
    info.height = encoding_.height;
    info.number = 0;  // pictures can come in another order than their frames
    return coded.data.empty() ? Lost : WritePicture(frame, info);
}

// Nothing could decode what comes before the first key frame.
bool CPackageRecorder::CanBegin(const SP_FRAME_INFO& picture) {
    if (hasKey_ || !isKeyFrame(picture)) return hasKey_;
    start_ = picture;
    forgetInput(start_);
    return hasKey_ = true;
}

bool CPackageRecorder::IsOtherTrack(const SP_FRAME_INFO& frame) {
    const auto [tracks, track] = frame.bytes96;
    if (tracks == 2 && !track_) track_ = track;
    return track_ && *track_ != track;
}

IDataRecorder::Result CPackageRecorder::WritePicture(const SP_FRAME_INFO&, const SGFrameInfo& picture) {
    return Put(picture);
}

// Records hold what comes, and program and transport streams tell when it was.
bool CPackageRecorder::BeginsWithPicture() const {
    return order_.container != SGContainer::ZAV && order_.container != SGContainer::TS &&
           order_.container != SGContainer::PS;
}

// Sound that follows the first picture in a stream can be of the time before it, which this file doesn't
// have: all that comes behind would be late.
IDataRecorder::Result CPackageRecorder::BeginSound(SP_FRAME_INFO frame, const AudioDecodeOutput* sound) {
    if (!unheard_) {
        const int early = StampDifference(start_, frame);
        unheard_ = early <= kMostUnheard ? std::max(early, 0) : 0;
    }
    SP_FRAME_INFO early = frame;
    AudioDecodeOutput samples = sound ? *sound : AudioDecodeOutput(), earlySamples = samples;
    const double taken = Keeps(frame) ? TakeFrames(frame, *unheard_) : TakeSamples(samples, *unheard_);
    unheard_ = std::max(*unheard_ - taken, 0.0);
    if (before_ && taken > 0) {
        if (Keeps(frame)) early.payloadLength -= frame.payloadLength;
        earlySamples.length -= samples.length;
        before_->Write(early, nullptr, sound ? &earlySamples : nullptr);
    }
    if (unheard_ == 0) before_ = nullptr;
    frame.timeStamp += static_cast<std::uint32_t>(std::lround(taken));
    if (frame.payloadLength == 0) return LeftOut;
    return WriteSound(frame, sound ? &samples : nullptr);
}

bool CPackageRecorder::Keeps(const SP_FRAME_INFO& sound) const {
    return order_.keepsSound || sound.encodeType == AudioCodec::AAC || sound.encodeType == AudioCodec::MP2;
}

IDataRecorder::Result CPackageRecorder::WriteSound(const SP_FRAME_INFO& frame,
                                                   const AudioDecodeOutput* sound) {
    if (Keeps(frame)) return Put(Describe(frame));
    if (!sound) return Lost;
    // All files but records begin with a picture.
    if (sound->length <= 0 || (!hasKey_ && order_.container != SGContainer::ZAV)) return LeftOut;
    return encodedSound_.Write(Describe(frame), *sound) ? Written : Lost;
}

// The encoder gives sound back late, and players stop for sound that stands far behind its pictures: these
// wait for it.
IDataRecorder::Result CPackageRecorder::Put(const SGFrameInfo& frame) {
    if (!encodedSound_.HasBegun()) return Pack(frame);
    held_.push_back(Keep(frame));
    return PackHeld([this](const SGFrameInfo&) { return held_.size() > kMostHeld; });
}

IDataRecorder::Result CPackageRecorder::PutEncodedSound(const SGFrameInfo& frame) {
    // Other formats can't tell that it isn't heard.
    const bool isMp4 = order_.container == SGContainer::MP4 || order_.container == SGContainer::MP4Split;
    if (frame.isUnheard && !isMp4) return Written;
    const Result before = PackHeld(
        [&](const SGFrameInfo& held) { return StampDifference(held.timeStamp, frame.timeStamp) <= 0; });
    return Pack(frame) == Written ? before : Lost;
}

template <typename IsDue>
IDataRecorder::Result CPackageRecorder::PackHeld(IsDue isDue) {
    Result result = Written;
    for (; !held_.empty() && isDue(held_.front().frame); held_.pop_front())
        if (Pack(held_.front().frame) == Lost) result = Lost;
    return result;
}

CPackageRecorder::Held CPackageRecorder::Keep(const SGFrameInfo& frame) {
    Held held{frame, {}};
    held.bytes = Quzon::StreamParser::OwnBytes(held.frame);
    return held;
}

// Most files begin with a picture, and the muxers leave out what comes before it. But the decoder gives it
// late, when its sound has come.
IDataRecorder::Result CPackageRecorder::Pack(const SGFrameInfo& frame) {
    if (frame.type == FrameType::Audio && hasKey_ && !hasPicture_ && order_.container != SGContainer::ZAV) {
        if (early_.size() == kMostEarly) early_.pop_front();
        early_.push_back(Keep(frame));
        return Written;
    }
    Result result = Input(frame);
    if (frame.type != FrameType::Video || std::exchange(hasPicture_, true)) return result;
    for (; !early_.empty(); early_.pop_front())
        if (Input(early_.front().frame) == Lost) result = Lost;
    return result;
}

IDataRecorder::Result CPackageRecorder::Input(const SGFrameInfo& frame) {
    return SG_InputFrame(muxer_.get(), &frame) == SGResult::Ok && file_.IsWhole() ? Written : Lost;
}

}  // namespace qzplay
