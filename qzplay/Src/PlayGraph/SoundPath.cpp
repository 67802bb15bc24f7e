#include "qzplay/Src/PlayGraph/SoundPath.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameTime.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayGraph/JumpAgreement.h"
#include "qzplay/Src/PlayGraph/PlayState.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

constexpr int kLongestGap = 1000;    // ms between pictures that come with sound
constexpr int kNextToPicture = 250;  // ms from sound to pictures that stand with it in the file

}  // namespace

void CSoundPath::BeginStream() {
    isAlone_ = true;
    keyFits_ = false;
}

void CSoundPath::BeginJump(std::int64_t frame) {
    stamp_.reset();
    began_.reset();
    waiting_.Begin(frame);
}

void CSoundPath::OnFrame(const SP_FRAME_INFO& frame) {
    const auto before = std::exchange(stamp_, frame.timeStamp);
    if (before && std::abs(StampDifference(frame.timeStamp, *before)) > kNextToPicture) began_ = stamp_;
}

bool CSoundPath::StandsBeside(const SP_FRAME_INFO& picture) {
    constexpr int kGap = 1'000;  // ms
    if (began_ && StampDifference(picture.timeStamp, *began_) >= kGap) began_.reset();
    return stamp_ && !began_ && std::abs(StampDifference(picture.timeStamp, *stamp_)) <= kNextToPicture;
}

int CSoundPath::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& sound) {
    if (frame.status != FrameStatus::Ok) {
        QZ_LOG(kLog, LogLevel::Error, "DecodeAudio failed. Error nFrameValid:%d\n", frame.status);
        return kNoSound;
    }
    if (frame.sampleRate <= 0 || frame.bitsPerSample <= 0 || frame.channels <= 0) {
        QZ_LOG(kLog, LogLevel::Error, "DecodeAudio failed. encode param is invalid.\n");
        return kNoSound;
    }
    state_.audioChannels = frame.channels;
    const int result = decoder_.Decode(frame, sound);
    if (result >= 0) callBacks_.OnAudioDecoded(sound, frame);
    return result;
}

bool CSoundPath::Play(const FrameNode& node, const AudioDecodeOutput& sound, std::int64_t after) {
    // It would break off before the pictures come out that are still in the decoder.
    if (waiting_.IsAwaited(after) && playMethod_.IsSoundShort()) Release(after);
    if (!waiting_.IsAwaited(after)) {
        Queue(node, sound);
        return true;
    }
    waiting_.Add(after, node, sound);
    return StampDifference(node.frame.timeStamp, waiting_.Oldest().frame.timeStamp) <= kLongestGap;
}

void CSoundPath::Release(std::int64_t frame) {
    waiting_.Release(frame, [this](const FrameNode& node, const AudioDecodeOutput& sound) {
        if (!jumps_.IsExpected()) Queue(node, sound);
    });
}

// Live sound that waited for pictures which never came isn't late: it belongs before the next one.
void CSoundPath::OnPicture(const SP_FRAME_INFO& picture, std::int64_t frame) {
    const int apart = StampDifference(picture.timeStamp, std::exchange(pictureStamp_, picture.timeStamp));
    if (state_.openMode == OpenMode::RealTimeStream && apart > kNextToPicture) Release(frame - 1);
}

// A wrong key makes loud noise of sound, and the frames needn't tell that it is wrong. Pictures can: sound is
// silent until one of them was decoded without a fault. Records of sound alone have none, and where key
// frames aren't encrypted pictures tell nothing.
void CSoundPath::Queue(const FrameNode& node, const AudioDecodeOutput& sound) {
    const bool hasPictures = !isAlone_ || (state_.isFile() && fileSource_->GetFrameCount() > 0);
    if (node.frame.encryption.method != 0 && hasPictures && !keyFits_)
        std::memset(sound.pcm, 0, static_cast<std::size_t>(sound.length));
    playMethod_.AddAudioFrame(PlayDirection::Forward, node, &sound, 0);
}

}  // namespace qzplay
