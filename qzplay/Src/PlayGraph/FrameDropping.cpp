/*
 * Decides which frames of fast play needn't be decoded, and which decoded pictures needn't be
 * shown. The adaptive modes compare, group by group, the play time delivered with the time that
 * passed, and cut a growing tail off the groups while decoding lags. Skips leaves this state in
 * adaption_, and ThrowDeepAdaption reads it for the pictures. Public methods lock the mutex, which
 * isn't recursive; private ones count on it being held.
 */
#include "qzplay/Src/PlayGraph/FrameDropping.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kMeasured = 200 * kMillisecond;  // before that a true speed means nothing
constexpr std::int64_t kLongestGap = 30 * kMillisecond;

std::int64_t pixelsOf(const SP_FRAME_INFO& frame) { return std::int64_t{frame.width} * frame.height; }

// How much of the wanted speed is good enough.
double neededSpeed(const CFrameDropping::Play& play) {
    // At 8 times speed 6 are enough without hardware; with it 16 times needs 15.
    return play.speed * (play.hasHardware ? 0.9375 : 0.75);
}
// Where a stream's buffer is at most half full its delivery may be the brake, and leaving out
// frames wouldn't help.
bool isSourceFull(const CFrameDropping::Play& play) {
    return play.isFile || play.sourceBytes > play.mostSourceBytes / 2;
}

}  // namespace

int CFrameDropping::Mode() const {
    const std::lock_guard lock(mutex_);
    return mode_;
}

void CFrameDropping::SetMode(int mode) {
    const std::lock_guard lock(mutex_);
    mode_ = mode;
}

void CFrameDropping::Reset() {
    const std::lock_guard lock(mutex_);
    adaption_ = {};
    keyFramesOnly_ = wereKeyFramesOnly_ = false;
}

bool CFrameDropping::KeyFramesOnly() const {
    const std::lock_guard lock(mutex_);
    return keyFramesOnly_;
}

bool CFrameDropping::EndsKeyFramesOnly(float speed) {
    const std::lock_guard lock(mutex_);
    if (DecodesKeyFramesOnly(speed * frameRate_)) return false;
    keyFramesOnly_ = false;
    // The exchange tells the end once; until Skips meets key frames alone again the answer is
    // false.
    return std::exchange(wereKeyFramesOnly_, false);
}

// 25 frames per second at 8 times speed make 200: KeyFramesWhenFast then keeps only the key frames
// of 1920 x 1080, but all frames of smaller pictures.
bool CFrameDropping::DecodesKeyFramesOnly(double rate) const {
    return mode_ == DecodeMode::KeyFrames ||
           (mode_ == DecodeMode::KeyFramesWhenFast && rate > (pixels_ < 1920 * 1080 ? 485 : 125));
}

bool CFrameDropping::Skips(const SP_FRAME_INFO& frame, int lastDecoded, const Play& play) {
    const std::lock_guard lock(mutex_);
    pixels_ = pixelsOf(frame);
    frameRate_ = play.frameRate;
    keyFramesOnly_ = DecodesKeyFramesOnly(play.speed * play.frameRate);
    wereKeyFramesOnly_ = wereKeyFramesOnly_ || keyFramesOnly_;
    if (keyFramesOnly_) return SkipsAllButKeys(frame, lastDecoded, play);
    if (mode_ != DecodeMode::Adaptive && mode_ != DecodeMode::AdaptiveToo) return false;
    if (TooFastForAll(frame, play)) return ThrowFrameDetailAdaption(frame, play);
    adaption_.dropping = false;
    return false;
}

bool CFrameDropping::TooFastForAll(const SP_FRAME_INFO& frame, const Play& play) const {
    const double rate = play.speed * play.frameRate;
    if (play.hasHardware) return play.speed > 8.9 && rate > 250 && play.speed < 20 && rate < 600;
    return pixelsOf(frame) < 921'600 ? play.speed > 4.01 && rate > 120 : play.speed > 2.01 && rate > 60;
}

bool CFrameDropping::SkipsAllButKeys(const SP_FRAME_INFO& frame, int lastDecoded, const Play& play) {
    if (frame.subType != VideoSubType::KeyJpeg) return !beginsGroup(frame.subType);
    // 25 frames per second at 4 times speed give 100 / 50 + 1 = 3: numbers divisible by 3 are
    // decoded, and so is one that lies more than 3 past the last decoded.
    const int every = static_cast<int>(play.frameRate * play.speed / 50) + 1;
    return frame.number % every != 0 && std::int64_t{frame.number} - lastDecoded <= every;
}

bool CFrameDropping::ThrowFrameDetailAdaption(const SP_FRAME_INFO& frame, const Play& play) {
    Adaption& a = adaption_;
    if (std::abs(play.speed - a.speed) > 0.1) {
        a = {.speed = play.speed, .start = play.now};
    }
    // Frames that are left out count, too: at 25 per second each adds 40,000.
    a.stampTime += 1e6 / play.frameRate;
    if (frame.subType == VideoSubType::KeyJpeg) return SkipsSingle(play);
    if (!beginsGroup(frame.subType)) return SkipsInGroup(frame, play.speed);
    BeginGroup(play);
    return false;
}

void CFrameDropping::Measure(std::int64_t now) {
    adaption_.start = now;
    adaption_.stampTime = 0;
}

void CFrameDropping::BeginGroup(const Play& play) {
    Adaption& a = adaption_;
    // The group just ended stands for the size of the coming one, whose first frame has place 0
    // and is counted already.
    a.groupSize = a.count;
    a.count = 1;
    const std::int64_t elapsed = play.now - a.start;
    if (elapsed < kMeasured) return;
    const double trueSpeed = a.stampTime / static_cast<double>(elapsed);
    if (!isSourceFull(play)) {
        QZ_LOG(kLog, LogLevel::Debug,
               "stop drop frame, source speed is low, low buffer size %lld, nMaxBufferSize %d, true speed %f "
               "\n",
               static_cast<long long>(play.sourceBytes), static_cast<int>(play.mostSourceBytes), trueSpeed);
        DropLess();
    } else if (trueSpeed < neededSpeed(play)) {
        QZ_LOG(kLog, LogLevel::Debug, "drop frame, true speed %f, need speed %f\n", trueSpeed,
               neededSpeed(play));
        DropMore(play);
        // The new budget is judged only by what follows it. DropLess lets the measurement run on.
        Measure(play.now);
    } else {
        QZ_LOG(kLog, LogLevel::Debug, "stop drop frame, true speed %f, need speed %f\n", trueSpeed,
               neededSpeed(play));
        DropLess();
    }
}

void CFrameDropping::DropMore(const Play& play) {
    Adaption& a = adaption_;
    const auto isAbout = [&](float speed) { return std::abs(play.speed - speed) < 0.1; };
    // Begins with 3 frames at about 4 times speed, 6 at about 8 and 12 otherwise, then adds one
    // per slow measurement, up to the group's size.
    const int first = isAbout(4) ? 3 : isAbout(8) ? 6 : 12;
    a.budget = std::min(a.dropping ? a.budget + 1 : first, a.groupSize);
    a.dropping = true;
}

void CFrameDropping::DropLess() {
    if (--adaption_.budget > 0) return;
    adaption_.budget = 0;
    adaption_.dropping = false;
}

// Pictures that stand alone have no group to end: each of them can go.
bool CFrameDropping::SkipsSingle(const Play& play) const {
    const std::int64_t elapsed = play.now - adaption_.start;
    // At 4 times speed 100 frames of 40 ms may take 4,000,000 / 3 + 200,000 µs, about 1.53 s,
    // before any is skipped.
    const double needed = adaption_.stampTime / (play.speed * 0.75) + kMeasured;
    return isSourceFull(play) && static_cast<double>(elapsed) > needed;
}

bool CFrameDropping::SkipsInGroup(const SP_FRAME_INFO& frame, float speed) {
    Adaption& a = adaption_;
    const int place = a.count++;
    if (!a.dropping || a.groupSize == 0) return false;
    // With 25 frames and a budget of 6, places 19 to 24 go. Place 18 is the last one decoded, and
    // its number is kept along with the one noted before it.
    const int firstDropped = a.groupSize - a.budget;
    if (place == firstDropped - 1) a.mustShow = {a.mustShow[1], frame.number};
    if (place < firstDropped) return false;
    if (place == firstDropped) {
        QZ_LOG(kLog, LogLevel::Debug,
               "begin drop frame nFrameID:%d speed %f m_stAdaption.nGopFrameCount %d "
               ",m_stAdaption.nGopSize=%d\n",
               frame.number, speed, place, a.groupSize);
    }
    return true;
}

int CFrameDropping::ThrowDeepAdaption(const SP_FRAME_INFO& frame, std::int64_t now, int& thrown) {
    const std::lock_guard lock(mutex_);
    Adaption& a = adaption_;
    if (!a.dropping) return 0;
    const bool mustShow = std::ranges::find(a.mustShow, frame.number) != a.mustShow.end();
    // lastShown moves only with pictures that stay, so after more than 30 ms the next one is kept
    // whatever it is.
    thrown = !isKeySubType(frame.subType) && !mustShow && now - a.lastShown <= kLongestGap;
    if (mustShow) QZ_LOG(kLog, LogLevel::Debug, "frame id %d is must show frame\n", frame.number);
    if (!thrown) a.lastShown = now;
    return 1;
}

}  // namespace qzplay
