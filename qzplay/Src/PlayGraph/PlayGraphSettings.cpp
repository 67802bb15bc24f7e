// What can be set on a port and asked of it besides its place in the file: streams, keys, sound, functions.

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "platform/clock.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
// Settings and queries for one port, most of them checked here and then handed on to whichever of
// the sources, frames_, playMethod_, audioRender_ or callBacks_ does the work. Stream data enters
// through InputData, which turns it away when the port is too far behind; the limit it uses in
// real-time mode is the one that SetPlayMethod or AdjustFluency left in pace_. Questions about the
// current picture are answered from the playing frame record of playMethod_. Failures found here
// mostly go through failWith, which leaves an error code and gives the value to return.
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

// Widened before multiplying, since 3,000,000 ms would be 3,000,000,000 µs and overflow an int.
// Results above INT32_MAX stay there, and negative times become 0.
int toMicroseconds(int milliseconds) {
    return static_cast<int>(std::clamp<std::int64_t>(std::int64_t{milliseconds} * 1000, 0, INT32_MAX));
}

// Copies a record out if there is room for it.
template <typename Record>
int answer(const Record& record, void* buffer, int size, int* returned) {
    // The cast keeps the comparison signed: a size of -1 is refused instead of turning into a huge
    // unsigned number. On refusal neither the buffer nor returned is touched.
    if (!buffer || size < static_cast<int>(sizeof record)) return failWith(VEXO_ERROR_ARGUMENT);
    std::memcpy(buffer, &record, sizeof record);
    if (returned) *returned = static_cast<int>(sizeof record);
    return 1;
}

}  // namespace

int CPlayGraph::QueryInfo(int type, void* buffer, int size, int* returned) const {
    // Read once, so that the fields of an answer belong to the same picture even if play moves on
    // meanwhile. Only the count of played frames reads the record afresh.
    const FrameNode playing = playMethod_.GetPlayingFrameRecord();
    const SP_FRAME_INFO& frame = playing.frame;
    const SP_TIME& time = frame.time;
    const int stamp = static_cast<int>(frame.timeStamp);
    switch (type) {
        case VEXO_QUERY_TIME:
            // The array takes its type from the fields, six ints, so with 4-byte ints the caller
            // needs room for 24 bytes.
            return answer(std::array{time.year, time.month, time.day, time.hour, time.minute, time.second},
                          buffer, size, returned);
        case VEXO_QUERY_FRAME_RATE:
            return answer(frame.frameRate, buffer, size, returned);
        case VEXO_QUERY_FRAME:
            return answer(VEXO_FRAME_STATE{stamp, frame.number, frame.width, frame.height, frame.frameRate,
                                           frame.encodeType},
                          buffer, size, returned);
        case VEXO_QUERY_FRAME_NUMBER:
            return answer(frame.number, buffer, size, returned);
        case VEXO_QUERY_TIME_EX:
            return answer(VEXO_TIME_STATE{{time.year, time.month, time.day, time.hour, time.minute,
                                           time.second, time.millisecond},
                                          stamp,
                                          frame.number},
                          buffer, size, returned);
        // 2037 is the last full year that a signed 32-bit count of seconds from 1970 can hold. A
        // picture from May 2040 is answered as May 2037.
        case VEXO_QUERY_SECONDS:
            return answer(MakeTime(std::min(time.year, 2037), time.month, time.day, time.hour, time.minute,
                                   time.second),
                          buffer, size, returned);
        // A count, not a number: in a file the picture with number 0 gives 1, and number -1,
        // before the first picture, gives 0.
        case VEXO_QUERY_PLAYED_FRAMES:
            return answer(GetPlayedFrames(), buffer, size, returned);
        case VEXO_QUERY_TIME_STAMP:
            return answer(stamp, buffer, size, returned);
        default:
            return failWith(VEXO_ERROR_ARGUMENT);
    }
}

int CPlayGraph::GetRealFrameBitRate(double* bitRate) const {
    if (!bitRate) return failWith(VEXO_ERROR_ARGUMENT);
    *bitRate = playMethod_.GetBitRate();
    return 1;
}

int CPlayGraph::GetPictureSize(int* width, int* height) const {
    if (!width || !height) return failWith(VEXO_ERROR_ARGUMENT);
    const auto shown = playMethod_.GetLastFrame();
    // No picture yet is answered with 0, but no error code is set here.
    if (!shown) return 0;
    *width = shown->picture().widths[0];
    *height = shown->picture().heights[0];
    return 1;
}

// ---- Streams ----

int CPlayGraph::SetStreamOpenMode(int mode) {
    // A port that plays a file can't become a stream this way, and other modes are refused before
    // anything changes.
    if (state_.isFile() || (mode != OpenMode::RealTimeStream && mode != OpenMode::FileStream))
        return failWith(VEXO_ERROR_STREAM_MODE);
    // The mode is held twice: the checks here go by state_, while netSource_ has its own. Both
    // must change together.
    state_.openMode = mode;
    netSource_.SetOpenMode(mode);
    return 1;
}

int CPlayGraph::GetStreamOpenMode() const {
    // Fails with -1, where most functions here fail with 0.
    return state_.isFile() ? failWith(VEXO_ERROR_STREAM_MODE, -1) : state_.openMode.load();
}

int CPlayGraph::InputData(const void* data, int length) {
    if (!data || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    const std::int64_t now = platform::microseconds();
    // The exchange stores this call's time and yields the previous one. 0 means there was none, so
    // the first call reports nothing. Refused data counts as well, because this comes before the
    // checks for room.
    if (const std::int64_t last = lastInput_.exchange(now))
        MessageDispatcher::GetInstance().Report(state_.port, StatisticKind::InputInterval,
                                                static_cast<int>(now - last));
    // Nothing has been handed to netSource_ at this point, so the caller can offer the same data
    // again later.
    if (state_.openMode == OpenMode::FileStream && netSource_.IsFull()) {
        QZ_LOG(kLog, LogLevel::Warn, "inputdata failed. port:%d, buffersize:%d, maxbuffersize:%d\n",
               state_.port, netSource_.GetBufferSize(), netSource_.GetMaxBufferSize());
        return failWith(VEXO_ERROR_BUFFER_FULL);
    }
    // In microseconds; 0 switches the check off. With a limit of 1,000,000 a delay of exactly
    // 1,000,000 still lets data in, and 1,000,001 refuses it.
    const int failed = pace_.GetTimes().failed;
    if (state_.openMode == OpenMode::RealTimeStream && failed > 0 && failed < presentation_.GetDelay()) {
        QZ_LOG(kLog, LogLevel::Warn,
               "inputdata failed. port:%d, nStreamDelayTime:%d, nPlayDelayTime:%d, m_nFailedTime:%d\n",
               state_.port, netSource_.GetDelayTime(), playMethod_.GetQueuedVideoDuration(), failed);
        return failWith(VEXO_ERROR_BUFFER_FULL);
    }
    return netSource_.InputData(data, length);
}

// Takes milliseconds, while pace_ keeps microseconds. Negative times are already 0 when IsValid
// sees them.
int CPlayGraph::SetPlayMethod(int start, int slow, int fast, int failed) {
    const CStreamPace::Times times{toMicroseconds(start), toMicroseconds(slow), toMicroseconds(fast),
                                   toMicroseconds(failed)};
    const bool isRealTime = state_.openMode == OpenMode::RealTimeStream;
    // The wrong mode is reported first, even if the times are invalid too. Either way the old
    // times stay.
    if (!isRealTime || !CStreamPace::IsValid(times))
        return failWith(isRealTime ? VEXO_ERROR_ARGUMENT : VEXO_ERROR_STREAM_MODE);
    pace_.SetTimes(times);
    netSource_.SetStartTime(times.start);
    return 1;
}

// Sets the same times in the same two places as SetPlayMethod, so the later of the two calls wins.
// It doesn't ask for the open mode.
int CPlayGraph::AdjustFluency(int level) {
    const CStreamPace::Times times = CStreamPace::ForLevel(level);
    pace_.SetTimes(times);
    netSource_.SetStartTime(times.start);
    return 1;
}

namespace {
namespace Buffer {
// Callers pass these as plain ints to ResetBuffer and GetBufferValue, so the values must not
// change. Nothing is only empty for ResetBuffer; GetBufferValue treats it like Source.
enum : int { Source = 1, Nothing = 2, Pictures = 3, Sound = 4 };
}
}  // namespace

// At once, for the source may wait for room behind what is queued.
int CPlayGraph::DropStream() {
    const auto drop = [this] { return netSource_.SetInt32(PropertyId::Flush, 1); };
    if (state_.isFile() || !playMethod_.IsStarted()) return drop();
    // A seek still under way would otherwise count as such after its data is dropped, and new
    // seeks would queue up behind it until kPatience is over.
    ForgetSeeks();
    // The same order as in CarryOut: announce the jump, empty the queue, then ask the source.
    // BeginSeek is left out, so no step waits for a sought picture.
    frames_.ExpectJump({});
    playMethod_.ClearQueue();
    return frames_.AskForJump(drop);
}

int CPlayGraph::ResetBuffer(int type) {
    switch (type) {
        case Buffer::Source:
            return netSource_.ClearBuffer();
        case Buffer::Nothing:
            return 1;
        case Buffer::Pictures:
            frames_.Reset();
            return 1;
        case Buffer::Sound:
            return audioRender_.ClearBuffer();
        default:
            return failWith(VEXO_ERROR_ARGUMENT);
    }
}

// The units differ: the source gives a size, pictures and sound give numbers of queued entries.
// For sound this looks at the queue of playMethod_, whereas ResetBuffer clears the buffer of
// audioRender_.
int CPlayGraph::GetBufferValue(int type) const {
    switch (type) {
        case Buffer::Source:
        case Buffer::Nothing:
            return netSource_.GetBufferSize();
        case Buffer::Pictures:
            return playMethod_.GetQueuedVideoCount();
        case Buffer::Sound:
            return playMethod_.GetQueuedAudioCount();
        default:
            return failWith(VEXO_ERROR_ARGUMENT);
    }
}

int CPlayGraph::SetDisplayBuf(int count) {
    playMethod_.SetDisplayBufferCount(count);
    return 1;
}

int CPlayGraph::SetAudioPlayMethod(int clearTime) {
    playMethod_.SetAudioClearTime(clearTime);
    return 1;
}

// ---- Decoding ----

int CPlayGraph::EnableLargePicAdjustment(int mode) {
    dropping_.SetMode(mode);
    return 1;
}

// This key goes to the decoder alone, unlike the one of SetSecurityKey, and is passed on without a
// check here.
int CPlayGraph::SetDecodeKey(const void* key, int length) {
    return frames_.Decoder().SetDecodeKey(static_cast<const std::uint8_t*>(key), length);
}

int CPlayGraph::SetSecurityKey(const void* key, int length) {
    if (!key || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    fileSource_.SetDecryptKey(key, length);
    netSource_.SetDecryptKey(key, length);
    // Only this result counts. If it fails, both sources have already been given the key.
    return frames_.Key().Set(key, length) || failWith(VEXO_ERROR_KEY);
}

int CPlayGraph::SetSecurityKeyEx(int type, const VEXO_DECRYPT_PARAM* param, int length) {
    // The length is that of the parameter record, not of the key, and must match exactly.
    if (!param || length != VEXO_DECRYPT_PARAM_LENGTH) return failWith(VEXO_ERROR_ARGUMENT);
    // The block is gone when this function returns.
    const SP_KEY_BLOCK key{param->key, param->keyLength, param->vector, param->vectorLength,
                           param->publicKey};
    fileSource_.SetKeyRecord(type, &key, length);
    netSource_.SetKeyRecord(type, &key, length);
    return 1;
}

// ---- The caller's functions and windows ----

int CPlayGraph::SetFileEndMsg(platform::WindowHandle window, unsigned message) {
    callBacks_.SetFileEndMsg(window, message);
    return 1;
}

int CPlayGraph::SetEncChangeMsg(platform::WindowHandle window, unsigned message) {
    callBacks_.SetEncChangeMsg(window, message);
    return 1;
}

int CPlayGraph::RigisterDrawFun(VEXO_DrawCallBack function, std::intptr_t user) {
    // Stored under its number as AnyFunction; whoever calls it must cast it back to the exact type
    // first.
    return callBacks_.SetCallBack(CallBack::Draw.number, reinterpret_cast<AnyFunction>(function), user);
}

int CPlayGraph::RigisterDrawFunEx(int region, VEXO_DrawCallBackEx function, std::intptr_t user) {
    if (region < 0 || region >= CVideoRender::kRegions) return failWith(VEXO_ERROR_ARGUMENT);
    // Each region has its own switch, but the function and user value are shared: a function given
    // for region 1 also replaces the one given for region 0.
    callBacks_.SetDrawRegion(region, function != nullptr);
    // One function serves all regions: taking one away leaves it to the others.
    if (!function) return 1;
    return callBacks_.SetCallBack(CallBack::DrawEx.number, reinterpret_cast<AnyFunction>(function), user);
}

int CPlayGraph::SetDecodeDataProcessCallBack(int type, VEXO_DecodeDataProcessCallBack function,
                                             std::intptr_t user) {
    // Sound is processed only for type 1 with a function. A later call with another type, or with
    // null, switches that off again.
    presentation_.SetProcessesSound(type == 1 && function);
    return callBacks_.SetCallBack(CallBack::DecodeDataProcess.number, reinterpret_cast<AnyFunction>(function),
                                  user);
}

int CPlayGraph::StartFileFrameDetect() {
    return state_.isFile() ? fileSource_.StartFrameDetect() : failWith(VEXO_ERROR_NO_FILE);
}

// ---- Sound ----

int CPlayGraph::PlaySound() {
    if (audioRender_.Open() < 0) return failWith(VEXO_ERROR_FAILED);
    // Sound switched on during a pause has to stay paused like the picture.
    audioRender_.Pause(state_.paused);
    playMethod_.SetAudioClockOff(0);
    return 1;
}

int CPlayGraph::StopSound() {
    // The reverse order of PlaySound: playMethod_ is told before the sound output closes, and
    // stays told even if closing fails.
    playMethod_.SetAudioClockOff(1);
    return audioRender_.Close() >= 0 || failWith(VEXO_ERROR_FAILED);
}

int CPlayGraph::SetVolume(int volume) {
    return audioRender_.SetAudioVolume(volume) >= 0 || failWith(VEXO_ERROR_STATE);
}

int CPlayGraph::ChooseAudio(int channel, int chosen) {
    // A negative channel arrives as a huge one, -1 as 4,294,967,295 with 32-bit ints.
    return audioRender_.ChooseAudio(static_cast<unsigned>(channel), chosen);
}

int CPlayGraph::GetAudioChooseState(int channel, int* chosen) {
    return audioRender_.GetAudioChooseState(static_cast<unsigned>(channel), chosen);
}

int CPlayGraph::GetAudioChannels(int* count) const {
    if (!count) return failWith(VEXO_ERROR_ARGUMENT);
    *count = state_.audioChannels;
    return 1;
}

int CPlayGraph::EnableAudioChannel(int side, int enabled) {
    return audioRender_.EnableAudioChannel(static_cast<unsigned>(side), enabled);
}

}  // namespace qzplay
