/*
 * Builds the stages of a port's playback, ties them together and takes them through opening,
 * playing, stopping and closing. A source is opened first; Play then starts the play method,
 * prepares renderers, callbacks and speed, and lets the source run last, when all that its frames
 * pass through is ready. Stop goes the other way, play method before source, and puts the shared
 * play state back to its defaults, so that the next Play begins afresh. Speed and decode mode may
 * change in between, and both can end a time in which key frames alone were decoded.
 */
#include "qzplay/Src/PlayGraph/PlayGraph.h"

#include <cmath>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

// A speed, not a frame rate: Begin passes it to SetPlaySpeed when there is no window and nobody
// has to watch in time.
constexpr float kWithoutScreen = 60;
// Sound is read with them: with fewer of them the output often runs dry.
constexpr int kPicturesAhead = 5;

}  // namespace

// Members are built in the order the header declares them, whatever the order here. Many take
// references to others in their constructors, and some, like frames_.Decoder(), are called on at
// once, so moving a declaration can hand out a member that doesn't exist yet.
CPlayGraph::CPlayGraph(int port, IPlayClock& clock, CAudioRender::CreateRender createSound)
    : state_(port),
      callBacks_(port),
      pictureEffects_(port, pipeline_),
      videoRender_(port),
      audioRender_(std::move(createSound)),
      presentation_({state_, callBacks_, pictureEffects_, videoRender_, audioRender_, dropping_, pace_}),
      playMethod_(port, &presentation_, clock),
      jumps_(state_, playMethod_),
      frames_({state_, jumps_, callBacks_, playMethod_, audioRender_, cache_, dropping_, pipeline_, recorder_,
               preRecord_}),
      fileEvents_(callBacks_, recorder_),
      fileSource_(frames_, fileEvents_),
      netSource_(port, frames_),
      seeks_(state_, playMethod_, jumps_, fileSource_),
      position_({state_, seeks_, jumps_, frames_, playMethod_, audioRender_, cache_, pipeline_, fileSource_,
                 netSource_}),
      info_(state_, playMethod_, position_, fileSource_),
      fileIndex_(state_, fileSource_),
      streamInput_({state_, seeks_, frames_, playMethod_, audioRender_, presentation_, pace_, netSource_}),
      sound_({state_, callBacks_, playMethod_, audioRender_, presentation_}),
      keys_(frames_, fileSource_, netSource_),
      display_({callBacks_, pipeline_, playMethod_, videoRender_}),
      effects_({state_, pipeline_, pictureEffects_, playMethod_, position_}),
      fisheye_(pictureEffects_, playMethod_, videoRender_, display_),
      pictures_(playMethod_, pipeline_),
      recording_({state_, callBacks_, recorder_, preRecord_, frames_, fileSource_}),
      properties_({.pushedStream = &netSource_,
                   .videoDecoder = &frames_.Decoder(),
                   .videoRender = &videoRender_,
                   .callbacks = &callBacks_,
                   .audioRender = &audioRender_,
                   .intervalFactor = &state_.intervalFactor,
                   .dropStream = [this] { return streamInput_.Drop(); }}) {
    // Closes the circles that constructors can't: the presentation is built before the play
    // method, the decoder, the pushed stream and the seeks that it needs.
    presentation_.Connect({&playMethod_, &frames_.Decoder(), &netSource_, [this] { seeks_.OnShowing(); },
                           [this] { seeks_.OnShown(); }});
    // The same circle again: both sources were given frames_ when they were built, so it learns of
    // them only now.
    frames_.SetSources(&netSource_, &fileSource_);
    videoRender_.SetDecodeRender(&frames_.Decoder());
    playMethod_.SetDisplayBufferCount(kPicturesAhead);
}

// Threads and calls have to end while all members still exist; their own destructors would come
// one by one.
CPlayGraph::~CPlayGraph() { EndAll(); }

// A port that was opened but never played skips Stop, yet its sources are closed all the same.
void CPlayGraph::EndAll() {
    if (playMethod_.IsStarted()) Stop();
    playMethod_.WaitForCalls();  // from one of them play may have been stopped
    fileSource_.Close();
    netSource_.Close();
}

void CPlayGraph::EndWithProcess() {
    EndAll();
    // Comes after the sources are closed, so that their last frames are no longer on the way.
    // While the recorder is in a call it is left open.
    if (!recorder_.IsCalling()) recorder_.Close();  // what was recorded up to here plays
}

void CPlayGraph::CloseRenders() {
    videoRender_.Close();
    audioRender_.Close();
}

int CPlayGraph::OpenFile(const char* path) {
    position_.Reset();
    // Stops at the first step that fails; the mode turns to File only once the path was accepted.
    if (!path || !CKWStreamParser::Startup() || !fileSource_.SetSourcePath(path)) return 0;
    state_.openMode = OpenMode::File;
    return fileSource_.Open() > 0;
}

int CPlayGraph::CloseFile() {
    fileSource_.Close();
    return 1;
}

int CPlayGraph::OpenStream(int bufferSize) {
    // Only a port left in file mode is switched to real time; another stream mode, chosen before
    // opening, is kept.
    if (state_.isFile()) state_.openMode = OpenMode::RealTimeStream;
    netSource_.SetOpenMode(state_.openMode);
    netSource_.SetStartTime(pace_.GetTimes().start);
    return CKWStreamParser::Startup() && netSource_.Open(bufferSize);
}

int CPlayGraph::CloseStream() {
    netSource_.Close();
    return 1;
}

int CPlayGraph::Play(platform::WindowHandle window) {
    if (window != kNoWindow && window != kNoWindowInTime && !platform::findWindow(window)) {
        QZ_LOG(kLog, LogLevel::Error, "invalid handle.\n");
        return failWith(VEXO_ERROR_WINDOW);
    }
    // Play on a port that plays already means going on: it ends a pause and returns to normal
    // speed. The window given is checked but not used.
    if (playMethod_.IsStarted()) {
        position_.Pause(0);
        return SetPlaySpeed(1);
    }
    return Begin(window);
}

bool CPlayGraph::Begin(platform::WindowHandle window) {
    playMethod_.SetOpenMode(state_.openMode);
    if (playMethod_.Start() < 0) {
        QZ_LOG(kLog, LogLevel::Error, "play method start failed.\n");
        // failWith gives 0, so this sets the last error and returns false.
        return failWith(VEXO_ERROR_PLAY) != 0;
    }
    state_.paused = false;
    audioRender_.Pause(false);
    const bool hasWindow = window != kNoWindow && window != kNoWindowInTime;
    if (hasWindow) videoRender_.SetDisplayRegion(window, 0, nullptr, nullptr);
    // A region that is let go forgets who draws on it; the functions themselves stay until the port is
    // closed.
    for (int region = 0; region < CVideoRender::kRegions; ++region)
        videoRender_.SetDrawCallback(&callBacks_, region);
    // The decoder gets 0 for either of the values that stand for no window.
    frames_.Decoder().SetWindow(hasWindow ? window : 0);
    callBacks_.ForgetPictureSize();
    dropping_.Reset();
    // Comes after Reset, which would otherwise undo it. Without a window every picture is wanted,
    // however fast play runs.
    if (window == kNoWindow) dropping_.SetMode(DecodeMode::Everything);
    // With a window, or with kNoWindowInTime, a speed that was set before Play holds.
    SetPlaySpeed(window == kNoWindow ? kWithoutScreen : state_.speed.load());
    // Before the source starts, since its thread brings frames as soon as it runs.
    frames_.Restart();
    if (StartSource()) return true;
    // The play method runs already, so a source that doesn't start needs the full Stop, not just a
    // return.
    Stop();
    return false;
}

bool CPlayGraph::StartSource() {
    if (!state_.isFile()) return netSource_.Start() > 0;
    // The right side is reached only on failure; it sets the last error and is false itself.
    return fileSource_.Start() > 0 || failWith(VEXO_ERROR_PLAY) != 0;
}

int CPlayGraph::Stop() {
    // Wakes whoever waits for a jump to be agreed on, so that stopping the stages below needn't
    // wait for them.
    jumps_.Wake();
    playMethod_.Stop();  // first: the source may wait for it
    if (state_.isFile())
        fileSource_.Stop();
    else
        netSource_.Stop();
    // From here on the threads no longer bring or take frames, and what they shared is put back:
    // speed 1 and 25 pictures a second hold until the next stream says otherwise.
    position_.Reset();
    state_.paused = false;
    state_.speed = 1;
    state_.intervalFactor = 1;
    state_.frameRate = 25;
    state_.exactRate = 25;
    dropping_.Reset();
    presentation_.SetProcessesSound(false);
    // Ends a mosaic, so the caller's function isn't called for pictures of a later play.
    effects_.Reset();
    cache_.Clear();
    audioRender_.ClearBuffer();
    audioRender_.Pause(false);
    videoRender_.Close();
    return 1;
}

// Tells whether stopping or closing from this thread would wait for itself. The play timer counts
// only for closing: EndAll waits for its calls to end, whereas play may be stopped from within
// one.
bool CPlayGraph::WaitsForThisThread(bool closes) const {
    return fileSource_.WaitsForThisThread(closes) || netSource_.WaitsForThisThread() ||
           (closes && CPlayTimer::IsTicking(playMethod_));
}

int CPlayGraph::SetPlaySpeed(float speed) {
    if (!PlaySpeed::IsPossible(speed)) return failWith(VEXO_ERROR_SPEED);
    // Has to be stored before EndKeyFramesOnly, which decides by it.
    state_.speed = speed;
    playMethod_.SetPlaySpeed(speed);
    // Sound still buffered for the old speed is dropped outside 0.8 to 1.5; at 1.25 it plays on. A
    // real-time stream keeps its sound at any speed.
    if (state_.openMode != OpenMode::RealTimeStream && (speed < 0.8F || speed > 1.5F))
        audioRender_.ClearBuffer();
    QZ_LOG(kLog, LogLevel::Debug, "SetPlaySpeed %f\n", static_cast<double>(speed));
    EndKeyFramesOnly();
    return 1;
}

int CPlayGraph::SetDecodeMode(int mode) {
    dropping_.SetMode(mode);
    EndKeyFramesOnly();
    return 1;
}

// While key frames alone were decoded, the queue got some that are far ahead, and each would stay for the
// time of its group. Now that all pictures are wanted again, play goes on behind the one that is shown.
void CPlayGraph::EndKeyFramesOnly() {
    if (!dropping_.EndsKeyFramesOnly(state_.speed)) return;
    playMethod_.SetKeyFrameOnly(0);
    const auto shown = playMethod_.GetLastFrame();
    // Going back makes sense only if a picture is shown and others were left out after it. It is
    // skipped while paused, while nothing is to be shown, and during a seek, which sets a position
    // of its own.
    if (!shown || !frames_.LeavesOut() || state_.paused || frames_.ShowsNothing() || seeks_.IsUnderWay())
        return;
    position_.GoBackTo(shown->node, false);
}

// Expresses a frame rate as a speed: 50 wanted from a stream of 25 gives 2. A rate of 0 or less
// can't be divided by and is an error.
int CPlayGraph::ChangeRate(int frameRate) {
    const double now = state_.exactRate;
    return now > 0 ? SetPlaySpeed(static_cast<float>(frameRate / now)) : failWith(VEXO_ERROR_FRAME_RATE);
}

// Callers may have set either function: the first only learns that the index is finished, the
// second also with what result.
void CPlayGraph::FileEvents::OnIndexFinished(int result) {
    callBacks_.Call(CallBack::FileRef);
    callBacks_.Call(CallBack::FileRefEx, result);
}
void CPlayGraph::FileEvents::OnFileTime(std::uint32_t start, std::uint32_t end) {
    // Without dates the end is a length.
    callBacks_.Call(CallBack::FileTimeDone, ToCallersSeconds(start),
                    start != 0 ? ToCallersSeconds(end) : end);
}
void CPlayGraph::FileEvents::OnFramePosition(const FrameNode& frame, bool isLast) {
    // Lives on the stack, so the pointer the caller's function gets is good only during the call.
    const VEXO_FRAME_POSITION position = CallersPosition(frame, isLast);
    callBacks_.Call(CallBack::AnalyzePosition, &position);
}
void CPlayGraph::FileEvents::OnIndexProgress(float progress) {
    callBacks_.Call(CallBack::FileIndexProgress, progress);
}
void CPlayGraph::FileEvents::OnPercent(int percent) {
    // A negative value stands for something the source lacks. The recorder notes the gap first,
    // and the caller gets the value unchanged.
    if (percent < 0) recorder_.Miss();
    callBacks_.Call(CallBack::Percent, percent);
}

}  // namespace qzplay
