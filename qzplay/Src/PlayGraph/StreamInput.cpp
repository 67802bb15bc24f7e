/*
 * Takes the data that a caller pushes into a port and decides by open mode, by delay and by
 * whether a record is being made if it goes to the source or is refused. For a real-time stream
 * the limit comes from the pace object, which is set here in ms and kept in µs, and is compared
 * with the delay that the presentation reports. A change of pace goes on to the source as well,
 * which needs the start time.
 */
#include "qzplay/Src/PlayGraph/StreamInput.h"

#include <algorithm>

#include "infra/Infra3/PrintLog.h"
#include "platform/clock.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"
#include "qzplay/Src/PlayGraph/FramePath.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

namespace Buffer {
// The numbers that callers pass as a type. Nothing resets nothing, yet its value reads like that
// of Source.
enum : int { Source = 1, Nothing = 2, Pictures = 3, Sound = 4 };
}

// The product is made in 64 bits, for an int overflows above 2,147,483 ms: 3,000,000 ms gives
// INT32_MAX. Negative times become 0, which for the failed time means no limit.
int toMicroseconds(int milliseconds) {
    return static_cast<int>(std::clamp<std::int64_t>(std::int64_t{milliseconds} * 1000, 0, INT32_MAX));
}

}  // namespace

// Only references are kept: the stages must outlive this object, the struct that lists them
// needn't.
CStreamInput::CStreamInput(const Stages& stages)
    : state_(stages.state),
      seeks_(stages.seeks),
      frames_(stages.frames),
      playMethod_(stages.playMethod),
      audioRender_(stages.audioRender),
      presentation_(stages.presentation),
      pace_(stages.pace),
      source_(stages.source) {}

int CStreamInput::SetOpenMode(int mode) {
    if (state_.isFile() || (mode != OpenMode::RealTimeStream && mode != OpenMode::FileStream))
        return failWith(VEXO_ERROR_STREAM_MODE);
    // InputData goes by the mode in the state, and the source has its own, so both change
    // together.
    state_.openMode = mode;
    source_.SetOpenMode(mode);
    return 1;
}

int CStreamInput::GetOpenMode() const {
    return state_.isFile() ? failWith(VEXO_ERROR_STREAM_MODE, -1) : state_.openMode.load();
}

int CStreamInput::InputData(const void* data, int length) {
    if (!data || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    const std::int64_t now = platform::microseconds();
    // The first call finds 0 and reports nothing. Refused data counts too, for the time is taken
    // before the checks below.
    if (const std::int64_t last = lastInput_.exchange(now))
        MessageDispatcher::GetInstance().Report(state_.port, StatisticKind::InputInterval,
                                                static_cast<int>(now - last));
    if (state_.openMode == OpenMode::FileStream && source_.IsFull()) {
        QZ_LOG(kLog, LogLevel::Warn, "inputdata failed. port:%d, buffersize:%d, maxbuffersize:%d\n",
               state_.port, source_.GetBufferSize(), source_.GetMaxBufferSize());
        return failWith(VEXO_ERROR_BUFFER_FULL);
    }
    if (state_.openMode != OpenMode::RealTimeStream) return source_.InputData(data, length);
    const int failed = pace_.GetTimes().failed;
    // With a limit of 1,920,000 µs a delay of 2,000,000 is behind; a limit of 0 never is.
    const bool isBehind = failed > 0 && failed < presentation_.GetDelay();
    const bool isRecording = frames_.IsRecording();
    // While a record is made nothing is refused for delay, or the record would have a hole where
    // only play is late.
    if (isBehind && !isRecording) {
        QZ_LOG(kLog, LogLevel::Warn,
               "inputdata failed. port:%d, nStreamDelayTime:%d, nPlayDelayTime:%d, m_nFailedTime:%d\n",
               state_.port, source_.GetDelayTime(), playMethod_.GetQueuedVideoDuration(), failed);
        return source_.Refuse();
    }
    using Use = CNetStreamSource::Use;
    if (!isRecording || frames_.ShowsNothing()) return source_.InputData(data, length);
    return source_.InputData(data, length, isBehind ? Use::Record : Use::PlayAndRecord);
}

int CStreamInput::SetPlayMethod(int start, int slow, int fast, int failed) {
    const CStreamPace::Times times{toMicroseconds(start), toMicroseconds(slow), toMicroseconds(fast),
                                   toMicroseconds(failed)};
    const bool isRealTime = state_.openMode == OpenMode::RealTimeStream;
    // Outside real-time mode the error is that of the mode, even when the times are wrong as well.
    if (!isRealTime || !CStreamPace::IsValid(times))
        return failWith(isRealTime ? VEXO_ERROR_ARGUMENT : VEXO_ERROR_STREAM_MODE);
    return SetPace(times);
}

int CStreamInput::AdjustFluency(int level) { return SetPace(CStreamPace::ForLevel(level)); }

int CStreamInput::SetPace(const CStreamPace::Times& times) {
    pace_.SetTimes(times);
    source_.SetStartTime(times.start);
    return 1;
}

int CStreamInput::ResetBuffer(int type) {
    switch (type) {
        case Buffer::Source:
            return source_.ClearBuffer();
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

int CStreamInput::GetBufferValue(int type) const {
    switch (type) {
        case Buffer::Source:
        case Buffer::Nothing:
            return source_.GetBufferSize();
        case Buffer::Pictures:
            return playMethod_.GetQueuedVideoCount();
        case Buffer::Sound:
            return playMethod_.GetQueuedAudioCount();
        default:
            return failWith(VEXO_ERROR_ARGUMENT);
    }
}

// The queue is dropped first, for the source may wait for room behind what is queued.
int CStreamInput::Drop() {
    // Handed over as a function, so that Jump can flush the source at its own moment, after the
    // queue is dropped. Before play has started the source is flushed directly.
    const auto drop = [this] { return source_.SetInt32(PropertyId::Flush, 1); };
    return state_.isFile() || !playMethod_.IsStarted() ? drop() : seeks_.Jump({}, drop);
}

}  // namespace qzplay
