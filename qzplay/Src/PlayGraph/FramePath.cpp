#include "qzplay/Src/PlayGraph/FramePath.h"

#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameTime.h"
#include "platform/clock.h"
#include "platform/thread.h"
#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/MediaTool/PreRecord.h"
#include "qzplay/Src/MediaTool/Recorder.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

constexpr int kMostThreads = 8;
constexpr int kThreadsForLargePictures = 4;  // one thread alone may be too slow for them
constexpr std::int64_t kLargePicture = 1920 * 1088;
constexpr float kFastestRemembered = 2;
constexpr int kPosition = 10;  // sub type of data: where the recorder was

void report(const PlayState& state, int kind, std::int64_t value) {
    MessageDispatcher::GetInstance().Report(state.port, kind, static_cast<int>(value));
}

}  // namespace

CFramePath::CFramePath(const Stages& stages)
    : state_(stages.state),
      jumps_(stages.jumps),
      callBacks_(stages.callBacks),
      playMethod_(stages.playMethod),
      audioRender_(stages.audioRender),
      cache_(stages.cache),
      dropping_(stages.dropping),
      pipeline_(stages.pipeline),
      recorder_(stages.recorder),
      preRecord_(stages.preRecord),
      decoder_(playMethod_, this),
      sound_(state_, jumps_, callBacks_, playMethod_) {}

void CFramePath::OnRawData(const std::uint8_t* data, int length) {
    if (recorder_.Input() == RecordInput::Bytes && length > 0)
        recorder_.WriteData({data, static_cast<std::size_t>(length)});
}

bool CFramePath::ShowsNothing() const {
    return recorder_.Input() == RecordInput::Payloads || callBacks_.HasWaterMark();
}

void CFramePath::OnFrameCame(const SP_FRAME_INFO& frame) {
    if (isKeyFrame(frame)) recorder_.NoteKeyFrame(frame);
    if (state_.openMode == OpenMode::RealTimeStream) Record(frame);
}

void CFramePath::Record(const SP_FRAME_INFO& frame) {
    if (preRecord_.IsActive()) preRecord_.Write(frame);
    if (recorder_.Input() == RecordInput::Frames) recorder_.Write(frame);
}

bool CFramePath::IsRecording() const {
    return recorder_.Input() != RecordInput::Nothing || preRecord_.IsActive();
}

void CFramePath::ForgetTorn() {
    if (state_.openMode == OpenMode::RealTimeStream) netSource_->ForgetTorn();
}

void CFramePath::MakeWayToRecord() {
    if (state_.openMode == OpenMode::RealTimeStream && recorder_.Input() == RecordInput::Payloads)
        playMethod_.ClearQueue();
}

void CFramePath::AwaitTaken() const {
    if (state_.isFile() || !playMethod_.IsStarted() || netSource_->WaitsForThisThread()) return;
    const auto hasTaken = [this] {
        if (state_.openMode == OpenMode::RealTimeStream)
            return recorder_.Input() == RecordInput::Payloads ? !netSource_->HasMore()
                                                              : !netSource_->IsParsing();
        // A port that pauses may not take the next frame before it plays on.
        return state_.paused || netSource_->HasPassedOn(dealt_);
    };
    while (!hasTaken()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

int CFramePath::DealFrame(int direction, FrameNode& node, int mode) {
    if (state_.isFile()) node.frame.lacksCheck = true;  // only pushed streams are held against theirs
    if (callBacks_.OnWaterMark(node.frame)) {
        OpenGap();
        ++dealt_;
        return 0;
    }
    // Live streams show what comes: whoever watches knows that some of it can be missing.
    if (state_.openMode == OpenMode::RealTimeStream) node.frame.hasHole = node.frame.isDamaged = false;
    if (state_.openMode != OpenMode::RealTimeStream) Record(node.frame);
    const bool converts = recorder_.Input() == RecordInput::Payloads;
    SetConverting(converts);
    if (converts) {
        const int result = Convert(direction, node, mode);
        ++dealt_;
        return result;
    }
    ++dealt_;  // from here on this thread may wait for room
    return PlayFrame(direction, node, mode);
}

// What the decoder still holds belongs to frames from before the change. The decoder goes on with a key
// frame.
void CFramePath::SetConverting(bool converts) {
    if (std::exchange(isConverting_, converts) == converts) return;
    decoder_.Flush();
    awaited_.Clear();
    OpenGap();
    if (converts) MakeWayToRecord();  // something may have been queued since the recording began
}

// Play leaves out frames: it goes on with one that needs none of them.
void CFramePath::OpenGap() {
    isWhole_ = false;
    gap_.Open();
}

void CFramePath::HeedHole(const FrameNode& node) {
    const SP_FRAME_INFO& frame = node.frame;
    const bool isNotice = frame.status == FrameStatus::NumberGap && frame.type == FrameType::Video;
    if (node.isBehindHole || (isNotice && frame.hasHole)) gap_.LoseFrames();
}

// From here on hasHole tells that the frame's picture isn't whole, whether it is the frame itself or one
// before.
CFrameGap::Use CFramePath::UseOf(SP_FRAME_INFO& frame, bool isCopied) {
    const auto use = gap_.UseOf(frame, isCopied);
    frame.hasHole = frame.hasHole || use == CFrameGap::Use::Decode ||
                    (use == CFrameGap::Use::LeaveOut && gap_.IsDamage());
    isWhole_ = isWhole_ && !gap_.IsDamage();
    return use;
}

// Frames go into a file instead of onto the screen, as fast as they come.
int CFramePath::Convert(int direction, FrameNode& node, int mode) {
    SP_FRAME_INFO& frame = node.frame;
    lacksFrames_ = frame.status == FrameStatus::NumberGap;
    if (frame.hasHole || frame.isDamaged || node.isBehindHole) recorder_.Miss();
    HeedHole(node);
    if (lacksFrames_) return 0;
    if (callBacks_.OnDemux(frame)) return 0;
    if (frame.type == FrameType::Video) {
        callBacks_.OnVideoFrame(frame);
        NoteFrame(frame);
    }
    if (!Decrypt(frame)) {
        recorder_.Miss();
        return -1;
    }
    const bool needsPicture = recorder_.NeedsPicture(frame);
    const bool isDamaged = frame.type == FrameType::Video && (frame.hasHole || gap_.IsDamage());
    if (isDamaged && UseOf(frame, !needsPicture) == CFrameGap::Use::LeaveOut) return 0;
    if (needsPicture) {
        if (isKeyFrame(frame)) OnKeyFrame(frame);
        const int result = DecodeFrame(direction, node, mode);
        // Nobody can tell where a pushed stream ends: no picture stays in the decoder until another frame
        // comes.
        while (!state_.isFile() && TakeEarly()) {
        }
        return result;
    }
    AudioDecodeOutput sound;
    const bool isDecoded =
        frame.type == FrameType::Audio && sound_.Decode(frame, sound) != CSoundPath::kNoCodec;
    return recorder_.Write(frame, nullptr, isDecoded ? &sound : nullptr);
}

int CFramePath::PlayFrame(int direction, FrameNode& node, int mode) {
    SP_FRAME_INFO& frame = node.frame;
    if (callBacks_.OnDemux(frame)) return 0;
    if (frame.type == FrameType::Video) callBacks_.OnVideoFrame(frame);
    if (!Decrypt(frame)) {
        if (frame.type == FrameType::Video) {
            if (frame.hasHole) UseOf(frame);
            NoteFrame(frame);
            QueueNothing(direction, node, mode);
        }
        return -1;
    }
    switch (frame.type) {
        case FrameType::Video:
            return DecodeVideo(direction, node, mode);
        case FrameType::Audio:
            return DecodeAudio(direction, node, mode);
        case FrameType::Data:
            if (frame.dataKind == 0) TellData(direction, node, mode);
            return 1;
        default:
            return -1;
    }
}

void CFramePath::TellData(int direction, const FrameNode& node, int mode) {
    const SP_FRAME_INFO& frame = node.frame;
    if (direction == PlayDirection::Forward || frame.subType != kPosition)
        return callBacks_.OnPrivateData(frame);
    if (mode == FrameMode::Decode) return;  // its picture has been shown, or comes with the next group
    positions_.push_back({lastPicture_, frame, {frame.payload, frame.payload + frame.payloadLength}});
}

// Positions that lie before the oldest picture kept of the group come again with the pictures there.
void CFramePath::TellPositions(const std::optional<FrameNode>& oldest) {
    for (; !positions_.empty(); positions_.pop_back()) {
        HeldPosition& last = positions_.back();
        if (oldest && last.before < idOf(*oldest)) continue;
        last.frame.payload = last.payload.data();
        callBacks_.OnPrivateData(last.frame);
    }
}

// False for a frame that must go no further.
bool CFramePath::Decrypt(SP_FRAME_INFO& frame) {
    const SP_ENCRYPTION& encryption = frame.encryption;
    if (encryption.method == 0 || encryption.decrypted || frame.dataKind != 0) return true;
    const bool isSecondKind = encryption.method == 9;
    if (encryption.method == 1 || encryption.method == 8 || isSecondKind) {
        // Frames of methods 8 and 9 are decrypted with the stream or not at all.
        if (encryption.method == 1 && key_.Decrypt(frame) >= 0) return true;
        QZ_LOG(kLog, LogLevel::Info, "%s decrypt failed.\n", isSecondKind ? "aes256_gdpr2" : "aes256");
        callBacks_.Call(CallBack::DigitalSign, frame.number, isSecondKind ? -1 : 0);
        return false;
    }
    if (encryption.method < 4 || hooks_.Decrypt(frame) > 0) return true;
    QZ_LOG(kLog, LogLevel::Info, "decrypt hook failed. type:%d\n", encryption.method);
    return false;
}

int CFramePath::DecodeVideo(int direction, FrameNode& node, int mode) {
    SP_FRAME_INFO& frame = node.frame;
    QZ_LOG(kLog, LogLevel::Trace, "DecodeVideo port:%d, [IN]nFrameID:%d\n", state_.port, frame.number);
    HeedHole(node);
    if (frame.status == FrameStatus::NumberGap) return -1;  // the next picture takes that time, too
    NoteFrame(frame);
    bool isTried = false;
    // While paused every picture that can be decoded counts.
    const bool isStepped = state_.paused && isWhole_;
    if (mode == FrameMode::Play && choice_.IsPlaying() && !isStepped) {
        const bool isSkipped = IsSkipped(frame);
        if (beginsGroup(frame.subType)) {
            const bool keysAlone = dropping_.KeyFramesOnly() && direction_ == PlayDirection::Forward;
            possibleSpeed_.BeginGroup(keysAlone, platform::microseconds());
        }
        if (isSkipped && possibleSpeed_.IsTrying()) {
            isTried = leavesOut_ = true;
        } else if (isSkipped || GivesWayToSound(node)) {
            possibleSpeed_.Break();
            OpenGap();
            leavesOut_ = true;
            return -1;
        }
    }
    if (UseOf(frame) == CFrameGap::Use::LeaveOut) {
        if (frame.hasHole) QueueNothing(direction, node, mode);
        return -1;
    }
    if (HasLeftGroup(direction, mode)) return 0;
    if (CCheckFrame::CheckFrame(&frame) < 0) {
        QueueNothing(direction, node, mode);
        return -1;
    }
    if (choice_.IsPlaying() && direction == PlayDirection::Forward) Rest();
    if (!jumps_.IsExpected()) DecodeHeld();
    if (isKeyFrame(frame)) OnKeyFrame(frame);
    const int result = DecodeFrame(direction, node, mode, isTried);
    QZ_LOG(kLog, LogLevel::Debug, "DecodeFrame port:%d, [OUT]FrameID:%d, nRet:%d\n", state_.port,
           frame.number, result);
    if (result < 0 && playMethod_.IsStarted())
        QZ_LOG(kLog, LogLevel::Error, "video decode failed. ret:%d, FrameID:%d\n", result, frame.number);
    if (choice_.IsPlaying() && !jumps_.IsExpected())
        possibleSpeed_.OnDecoded(frame, platform::microseconds(), playMethod_.GetWaited());
    return result;
}

void CFramePath::NoteFrame(const SP_FRAME_INFO& frame) {
    const int interval = StampDifference(frame.timeStamp, std::exchange(lastStamp_, frame.timeStamp));
    if (interval > 0) {
        report(state_, StatisticKind::StampInterval, std::int64_t{interval} * 1000);
        QZ_LOG(kLog, LogLevel::Debug,
               "[VexoSDK statistic] DecodeVideo, port: %d frame id: %d, pts interval: %d\n", state_.port,
               frame.number, interval);
    }
    state_.exactRate = frameRateOf(frame);
    state_.frameRate = static_cast<int>(std::lround(state_.exactRate));
    state_.encodeType = frame.encodeType;
    sound_.OnVideoFrame();
    awaited_.OnFrame(frame, interval, isWhole_);
    if (!jumps_.IsExpected())
        ++framesSinceJump_;  // while a jump is awaited the source reads on, and nothing is decoded
}

void CFramePath::OnKeyFrame(const SP_FRAME_INFO& frame) {
    callBacks_.OnKeyFrame(frame);
    pipeline_.OnKeyFrame();
    // For fewer threads another decoder begins, which lacks what pictures of an open group need from the
    // group before. And backward play has to decode whole groups in time.
    const bool keepsThreads = (choice_.IsPlaying() || isWhole_) &&
                              (awaited_.AreReordered() || direction_ == PlayDirection::Backward);
    threads_ = std::max(WantedThreads(frame), keepsThreads ? threads_ : 0);
    decoder_.SetLeastThreads(threads_);
    decoder_.SetLive(state_.openMode == OpenMode::RealTimeStream);
    decoder_.CheckSwitchSW(frame);
}

int CFramePath::WantedThreads(const SP_FRAME_INFO& frame) const {
    const int all = std::min(platform::processorCount(), kMostThreads);
    const int mode = dropping_.Mode();
    const float speed = state_.speed;
    if (state_.openMode != OpenMode::RealTimeStream) {
        // Ports that play side by side share the processors: more threads would leave nothing to those that
        // show the pictures.
        const int ports = ShowsNothing() ? 1 : std::max(CPlayMethod::Playing(), 1);
        const int share = std::max(all / ports, 1);
        if (framesSinceJump_ < kFramesInHurry) return share;
        if ((mode == DecodeMode::Everything || possibleSpeed_.IsTrying()) && speed > 4.01) return share;
        if (mode == DecodeMode::Adaptive && speed > 2.01) return share;
        if (mode == DecodeMode::AdaptiveToo && speed > 2.01) return std::max(share - 1, 1);
    }
    const bool isLarge = std::int64_t{frame.width} * frame.height > kLargePicture;
    return isLarge ? std::min(all, kThreadsForLargePictures) : 1;
}

bool CFramePath::IsSkipped(const SP_FRAME_INFO& frame) {
    if (state_.openMode == OpenMode::RealTimeStream) return false;
    CFrameDropping::Play play;
    play.speed = state_.speed;
    play.frameRate = state_.exactRate;
    play.hasHardware = decoder_.DecoderTypeInUse() != DecoderType::Software;
    play.isFile = state_.isFile();
    if (netSource_) {
        play.sourceBytes = netSource_->GetBufferSize();
        play.mostSourceBytes = netSource_->GetMaxBufferSize();
    }
    play.now = platform::microseconds();
    const bool skipped = dropping_.Skips(frame, lastDecoded_, play);
    playMethod_.SetKeyFrameOnly(dropping_.KeyFramesOnly());
    return skipped;
}

// The sound of a file stands behind the pictures of its time, and is heard with them: where these are late
// the rest of their group is left out. That is for the sound that comes with them, and not for one that
// breaks off or stands further behind. Where the picture would stand still for too long, sound gathers again
// instead.
bool CFramePath::GivesWayToSound(const FrameNode& node) {
    constexpr int kMostLeftOut = 3'800;  // ms
    const bool hasSound = sound_.StandsBeside(node.frame);
    if (gap_.IsOpen() || beginsGroup(node.frame.subType) || !state_.isFile() || !hasSound) return false;
    if (!playMethod_.IsSoundShort()) return false;
    FrameNode next;
    const bool isFound = fileSource_->GetNextKeyFramePos(node.number, SeekKind::Frame, &next);
    const bool isLast = isFound && next.number <= node.number;
    if (!isFound || (isLast && !fileSource_->IsIndexReady())) return false;
    if ((isLast ? fileSource_->GetFileTimeMs() : next.time) - node.time > kMostLeftOut) return false;
    if (!playMethod_.LeadBySound()) return false;
    // What waits for pictures that are in the decoder needs them no longer.
    sound_.Release(awaited_.Newest());
    return true;
}

int CFramePath::DecodeFrame(int direction, const FrameNode& node, int mode, bool isTried) {
    const SP_FRAME_INFO& frame = node.frame;
    VideoDecodeInput input;
    input.payload = frame.payload;
    input.payloadLength = frame.payloadLength;
    input.notH265 = frame.encodeType != VideoCodec::H265;
    input.options = std::abs(state_.speed - 1) < 1e-6F ? 0x80000000 : 0;
    if (decoder_.DecodeBegin(frame, input) <= 0) {
        QueueNothing(direction, node, mode);
        return -1;
    }
    if (jumps_.IsExpected()) {  // this thread waited for room that only the jump has made
        Hold(node, mode, isTried);
        return 0;
    }

    const int intervals = std::min(check_.GetFrameGap(frame.number), 25);
    Slot& slot =
        awaited_.Add({node, input.reference, direction, mode, intervals, gap_.LeftOutBefore(), isTried});
    check_.SetDecodedFrame(frame.number);
    lastDecoded_ = frame.number;
    lastNumber_ = node.number;
    lastPicture_ = idOf(node);
    if (isKeyFrame(frame)) lastKey_ = node.number;
    isWhole_ = isWhole_ || isKeyFrame(frame);
    if (!frame.hasHole) choice_.OnDecoding({slot.sequence, idOf(node), frame.subType, direction, mode});

    const std::int64_t start = platform::microseconds();
    VideoDecodeOutput picture;
    const int result = decoder_.Decode(frame, input, picture);
    const std::int64_t elapsed = platform::microseconds() - start;
    report(state_, StatisticKind::DecodeTime, elapsed);
    QZ_LOG(kLog, LogLevel::Debug, "[VexoSDK statistic] Decode video, port: %d, frame id: %d, time: %d\n",
           state_.port, frame.number, static_cast<int>(elapsed / 1000));
    for (int next = result; next != 0 || picture.error != 0; next = decoder_.GetFrameBeside(picture)) {
        if (next > 0) {
            OnPicture(picture);
            continue;
        }
        report(state_, StatisticKind::DecodeError, next < 0 ? next : picture.error);
        QueueLost(direction, next < 0 ? slot : awaited_.OfFailed(picture));
    }
    HurryFirstPicture();
    // A frame without a picture holds up the sound no longer than one with.
    sound_.Release(result < 0 ? awaited_.Newest() : awaited_.Overdue());
    return result;
}

// Somebody waits for the first picture, and shall not wait for frames that would only push it out of the
// decoder.
void CFramePath::HurryFirstPicture() {
    while (choice_.HasFirst() && !choice_.IsPlaying() && TakeEarly()) {
    }
}

// Pictures are taken early only where they come out as they went in, which the frame behind a key frame
// tells: else the decoder drops what should have come out before, or shows it broken.
bool CFramePath::TakeEarly() {
    if (fileSource_ && fileSource_->Reorders()) awaited_.Reorder();
    VideoDecodeOutput picture;
    if (!awaited_.AreInOrder() || decoder_.GetFrameEarly(picture) <= 0) return false;
    OnPicture(picture);
    return true;
}

void CFramePath::OnPicture(const VideoDecodeOutput& output) {
    Slot& slot = awaited_.Of(output);
    awaited_.OnPicture(slot, state_.openMode == OpenMode::RealTimeStream);
    if (slot.isTried) {
        newest_ = idOf(slot.node);
        cache_.Break();
        decoder_.ReleaseBuffer(output, false);
        return sound_.Release(std::exchange(slot.sequence, -1));
    }
    awaited_.TakeStamp(slot);
    DecodedPicture picture{slot.node, output, nullptr, IntervalOf(slot)};
    if (slot.frame) picture.bytes = slot.frame->borrowed.share();
    const std::int64_t sequence = std::exchange(slot.sequence, -1);
    newest_ = idOf(slot.node);
    if (output.error < 0) report(state_, StatisticKind::DecodeError, output.error);
    if (output.error >= 0 && (slot.node.frame.encryption.method != 0 || isKeyFrame(slot.node.frame)))
        sound_.OnKeyFits();
    if (slot.node.frame.hasHole) {
        decoder_.ReleaseBuffer(output, false);
        if (!jumps_.IsExpected()) QueueNothing(slot.direction, slot.node, slot.mode);
        return sound_.Release(sequence);
    }
    const bool isShown =
        choice_.IsShown({sequence, idOf(slot.node), slot.node.frame.subType, slot.direction, slot.mode});
    const bool neverShown = slot.node.frame.subType == VideoSubType::KeySmartLong;
    if (slot.isBehindGap) cache_.Break();
    if (!neverShown) Remember(picture, slot.direction);

    const void* const decoded = picture.bytes.get();
    if (!pipeline_.Process(picture)) {
        QZ_LOG(kLog, LogLevel::Error, "process yuv failed. FrameID:%d\n", slot.node.frame.number);
        decoder_.ReleaseBuffer(output, false);
        return;
    }
    // The pool frame stands for what became of its picture.
    if (slot.frame && picture.bytes.get() != decoded) {
        const std::uint8_t* luma = picture.picture.planes[0];
        slot.frame->borrowed =
            BorrowedPicture(picture.bytes, luma,
                            luma + std::ptrdiff_t{picture.picture.strides[0]} * picture.picture.heights[0]);
    }
    callBacks_.OnVideoDecoded(picture.picture, picture.node.frame);
    sound_.OnPicture(picture.node.frame, sequence);
    if (isConverting_) {
        recorder_.Write(picture.node.frame, &picture.picture);
        decoder_.ReleaseBuffer(picture.picture, false);
        return;
    }
    picture.node.isOnScreen = isShown && std::exchange(onScreen_, std::nullopt) == idOf(picture.node);
    if (isShown && !neverShown && !jumps_.IsExpected())
        Queue(slot.direction, picture);
    else
        decoder_.ReleaseBuffer(picture.picture, false);
    sound_.Release(sequence);
}

void CFramePath::Remember(const DecodedPicture& picture, int direction) {
    if (!state_.isFile() || direction != PlayDirection::Forward || !picture.bytes) return;
    // At high speeds the cache takes a lot of memory and time, and nobody steps back to one of its pictures.
    if (state_.paused || state_.speed <= kFastestRemembered)
        cache_.Add(std::make_shared<const DecodedPicture>(picture));
    else
        cache_.Break();
}

// Where pictures are missing the one after them stays for their time, too.
int CFramePath::IntervalOf(const Slot& slot) {
    const int number = slot.node.frame.number;
    // Pictures that were left out before the first one aren't missing.
    const int intervals = choice_.IsFirst(slot.sequence) ? 1
                          : awaited_.AreReordered()      ? slot.intervals
                                                         : check_.GetIntervalFactor(number);
    if (slot.node.frame.subType != VideoSubType::KeySmartLong) check_.SetShownFrame(number);
    const double interval = 1e6 / frameRateOf(slot.node.frame);
    const int mode = dropping_.Mode();
    const bool counts = state_.openMode != OpenMode::RealTimeStream && state_.intervalFactor == 1 &&
                        mode != DecodeMode::Adaptive && mode != DecodeMode::AdaptiveToo;
    return static_cast<int>(counts ? intervals * interval : interval);
}

bool CFramePath::HasLeftGroup(int direction, int mode) {
    return direction == PlayDirection::Backward && choice_.HasLeftGroup(mode, isWhole_);
}

std::optional<FrameNode> CFramePath::OnGroupEnd() {
    if (!jumps_.IsExpected()) DecodeHeld();
    OnDecoderClosing(0);
    choice_.BeginGroup();
    const auto oldest = playMethod_.EndGroup();
    TellPositions(oldest);
    if (choice_.IsPlaying()) Rest();
    return oldest;
}

void CFramePath::Queue(int direction, const DecodedPicture& picture) {
    const int interval = picture.node.hasPassed ? 0 : picture.interval;
    if (playMethod_.AddVideoFrame(direction, &picture.picture, picture.node, interval, 0) < 0)
        decoder_.ReleaseBuffer(picture.picture, false);
}

// The time of a frame without a picture passes all the same: who has no key for a record doesn't come to its
// end at once.
void CFramePath::QueueNothing(int direction, const FrameNode& node, int mode) {
    if (isConverting_) return recorder_.Miss();
    if (mode == FrameMode::Decode || node.frame.subType == VideoSubType::KeySmartLong) return;
    if (node.frame.hasHole && !choice_.IsPlaying()) return;  // nobody waits for what comes behind damage
    check_.SetShownFrame(node.frame.number);
    playMethod_.AddVideoFrame(direction, nullptr, node, state_.frameInterval(), 0);
}

void CFramePath::QueueLost(int direction, Slot& lost) {
    if (lost.sequence < 0) return;
    awaited_.TakeStamp(lost);
    lost.sequence = -1;
    QueueNothing(direction, lost.node, lost.mode);
}

int CFramePath::DecodeAudio(int direction, FrameNode& node, int mode) {
    AudioDecodeOutput sound;
    sound_.OnFrame(node.frame);
    if (sound_.Decode(node.frame, sound) < 0) return -1;
    const bool isHeard = mode != FrameMode::Decode && (choice_.HasFirst() || sound_.IsAlone());
    if (!isHeard || direction != PlayDirection::Forward || jumps_.IsExpected()) return 1;
    if (sound_.Play(node, sound, awaited_.Newest())) return 1;
    // Pictures are missing here: those before the gap come out now, and play goes on with the sound.
    while (TakeEarly()) {
    }
    sound_.Release(awaited_.Newest());
    return 1;
}

void CFramePath::OnFlush(int direction, FrameNode& end, int clear) {
    // Numbers jump where recordings are joined: a gap counts where nothing follows.
    if (std::exchange(lacksFrames_, false) && isConverting_) recorder_.Miss();
    if (!clear && !jumps_.IsExpected()) DecodeHeld();  // no frame follows that would have them decoded
    // Without the frames that are held the decoder would give out the pictures around them as if they were
    // neighbours.
    if (!clear && jumps_.IsExpected()) return;
    FlushFrame(direction, clear);
    if (clear || jumps_.IsExpected()) return;
    if (sound_.IsAlone())
        playMethod_.AddAudioFrame(direction, end, nullptr, 1);
    else
        playMethod_.AddVideoFrame(direction, nullptr, end, 0, 1);
    jumps_.End();
}

void CFramePath::Reset() {
    dropping_.Reset();
    playMethod_.ClearQueue();
}

void CFramePath::FlushDecoders() {
    sound_.CloseDecoder();
    decoder_.Flush();
}

void CFramePath::FlushFrame(int /*direction*/, int clear) {
    QZ_LOG(kLog, LogLevel::Trace, "Enter FlushFrame.bClear:%d\n", clear);
    if (clear) return BeginJump();
    OnDecoderClosing(0);
    isWhole_ = false;  // the decoder goes on with nothing but a key frame
}

void CFramePath::OnDecoderClosing(int /*failed*/) {
    VideoDecodeOutput picture;
    while (decoder_.GetFrame(picture) > 0) OnPicture(picture);
    sound_.Release(awaited_.Newest());
}

void CFramePath::OnLatePicture(const VideoDecodeOutput& picture) { OnPicture(picture); }

void CFramePath::OnDecoderInfo(int type, int value, const void* data) {
    callBacks_.OnDecInfo({type, value, data});
}

}  // namespace qzplay
