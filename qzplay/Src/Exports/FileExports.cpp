// Exported functions that play files and control what a port plays.

#include "qzplay/Src/Exports/GraphCall.h"

using namespace qzplay;
using namespace Quzon::Infra;

// ---- Files ----

int VEXO_OpenFile(int port, const char* path) {
    // The text of loggedPath is a temporary that lives to the end of this whole statement, so its
    // c_str() is still valid when enter formats the line. Only the log gets that text: the graph
    // opens the path exactly as the caller gave it.
    return Call(port)
        .enter(".port:%d,file:%s", port, loggedPath(path).c_str())
        .rule(PortRules::OpenFile)
        .forward(&CPlayGraph::OpenFile, path);
}

// A null start is accepted and sets the first date to 0. A lambda is used instead of a plain
// member because the time has to be converted and checked first. It runs before forward returns,
// so the caller's VEXO_TIME is needed only during the call.
int VEXO_SetFileStart(int port, const VEXO_TIME* start) {
    return Call(port).enter().forward([start](CPlayGraph& graph) {
        const std::uint32_t date = start ? SecondsOf(*start) : 0;
        // 0 already stands for "no start given", so a given time that converts to 0 is refused.
        // Without this line it would be taken for a null start.
        if (start && date == 0) return failWith(VEXO_ERROR_ARGUMENT);
        graph.Get<CFileStreamSource>().SetFirstDate(date);
        return 1;
    });
}

// PortCall::close does this in a fixed order within one turn of the port: it stops the graph if
// the port is playing, calls VEXO_StopSoundShare if no port has the sound alone but some share it,
// and then calls CloseFile. The result is 1 once these steps have run, whatever CloseFile itself
// returns.
int VEXO_CloseFile(int port) {
    return Call(port).enter().rule(PortRules::CloseFile).close(&CPlayGraph::CloseFile, VEXO_StopSoundShare);
}

// Joins VEXO_GetFreePort and VEXO_OpenFile and returns the port number instead of 1. Both print
// their own entry lines after this one, and a failure in either gives 0 here. This function stores
// no error of its own for them, so the code to look at is the one the inner call left.
int VEXO_CreateFile(const char* path) {
    return ExportCall().enter(".filename:%s", loggedPath(path).c_str()).run([path] {
        int port = 0;
        if (!VEXO_GetFreePort(&port)) {
            QZ_LOG(kExportLog, LogLevel::Error, "no free port.\n");
        } else if (VEXO_OpenFile(port, path)) {
            return port;
        } else {
            QZ_LOG(kExportLog, LogLevel::Error, "open file failed.\n");
        }
        return 0;
    });
}

// There is no entry line under this name, since VEXO_CloseFile prints its own. On failure only a
// log line is added and no new error code is set. The logging goes through run so that an
// exception from it cannot reach the caller.
int VEXO_DestroyFile(int port) {
    if (VEXO_CloseFile(port)) return 1;
    return ExportCall().run([] {
        QZ_LOG(kExportLog, LogLevel::Error, "close file failed.\n");
        return 0;
    });
}

// ---- Control ----

int VEXO_Play(int port, uintptr_t window) {
    return Call(port)
        .enter(".port:%d, hwnd:%p", port, reinterpret_cast<void*>(window))
        .rule(PortRules::Play)
        .forward(&CPlayGraph::Play, window);
}

int VEXO_Stop(int port) { return Call(port).enter().rule(PortRules::Stop).forward(&CPlayGraph::Stop); }

// The helper of() fetches CPlayPosition from the graph only when the operation runs. By then the
// port has been checked and has a graph, so no pointer to the part is held between calls.
int VEXO_Pause(int port, int pause) {
    return Call(port).enter(".port:%d, pause:%d", port, pause).forward(of(&CPlayPosition::Pause), pause);
}

int VEXO_Fast(int port) { return Call(port).enter().forward(&CPlayGraph::Fast); }
int VEXO_Slow(int port) { return Call(port).enter().forward(&CPlayGraph::Slow); }

// A float passed through the variable arguments of enter becomes a double anyway. The cast says so
// openly, while the graph still gets the original float.
int VEXO_SetPlaySpeed(int port, float speed) {
    return Call(port)
        .enter(".port:%d, speed:%f", port, static_cast<double>(speed))
        .forward(&CPlayGraph::SetPlaySpeed, speed);
}

int VEXO_ChangeRate(int port, int rate) {
    return Call(port).enter(".port:%d, rate:%d", port, rate).forward(&CPlayGraph::ChangeRate, rate);
}

int VEXO_OneByOne(int port) { return Call(port).enter().forward(of(&CPlayPosition::OneByOne)); }
int VEXO_OneByOneBack(int port) { return Call(port).enter().forward(of(&CPlayPosition::OneByOneBack)); }

// ExportCall is enough here because it only prints the line under this name. The port is checked
// in VEXO_OneByOneBack, which prints a second entry line and supplies the result.
int VEXO_BackOne(int port) {
    ExportCall().enter(".port:%d", port);
    return VEXO_OneByOneBack(port);
}

// The port is only printed, never looked up, so the answer is VEXO_ERROR_NOT_SUPPORTED even for a
// number that is no port.
int VEXO_Back(int port) {
    return ExportCall().enter("(no available).port:%d", port).run([] {
        return failWith(VEXO_ERROR_NOT_SUPPORTED);
    });
}

// The direction is checked before the port, so direction 2 on port -1 is reported as a wrong
// argument and not as a wrong port. The text of the check needs exactly two %d, first for the
// thread and then for the port.
int VEXO_SetPlayDirection(int port, int direction) {
    return Call(port)
        .enter(".port:%d, direction:%d", port, direction)
        .check(direction == 0 || direction == 1, VEXO_ERROR_ARGUMENT,
               " tid:%d, invalid direction param.port:%d\n")
        .forward(of(&CPlayPosition::SetPlayDirection), direction);
}

// ---- Position ----

int VEXO_SetPlayPos(int port, float position) {
    return Call(port)
        .enter(".port:%d, pos:%f", port, static_cast<double>(position))
        .rule(PortRules::SetPlayPos)
        .forward(of(&CPlayPosition::SetPlayPos), position);
}

// Only the entry line shows the time as unsigned: -1 is printed as 4294967295, but the graph's
// part receives -1.
int VEXO_SetPlayedTimeEx(int port, int time) {
    return Call(port)
        .enter(" %d %u", port, static_cast<unsigned>(time))
        .forward(of(&CPlayPosition::SetPlayedTimeEx), time);
}

int VEXO_SetCurrentFrameNum(int port, int number) {
    return Call(port)
        .enter(".port:%d, frame:%d", port, number)
        .forward(of(&CPlayPosition::SetCurrentFrameNum), number);
}

// Prints no entry line of its own, unlike most of its neighbours, but waits for its turn like any
// other forward.
int VEXO_SetPlayedAbsTime(int port, const VEXO_TIME* time) {
    return Call(port).forward(of(&CPlayPosition::SetPlayedAbsTime), time);
}

int VEXO_SeekToShown(int port, int on) {
    return Call(port).enter().forward(of(&CPlayPosition::SeekToShown), on);
}

int VEXO_SetPlayPosByFileOffset(int port, int64_t offset) {
    return Call(port).forward(of(&CPlayPosition::SetPlayPosByFileOffset), offset);
}

// These may be asked about a file whose index has just been finished, while somebody closes it.
int VEXO_GetKeyFramePos(int port, int value, int kind, VEXO_FRAME_POSITION* position) {
    return Call(port).enter().ask(of(&CFileIndex::GetKeyFramePos), value, kind, position);
}

int VEXO_GetNextKeyFramePos(int port, int value, int kind, VEXO_FRAME_POSITION* position) {
    return Call(port).enter().ask(of(&CFileIndex::GetNextKeyFramePos), value, kind, position);
}

int VEXO_GetKeyFramePosByAbsTime(int port, VEXO_TIME* time, VEXO_FRAME_POSITION* position) {
    return Call(port).enter().ask(of(&CFileIndex::GetKeyFramePosByAbsTime), time, position);
}

int VEXO_GetNextKeyFramePosByAbsTime(int port, VEXO_TIME* time, VEXO_FRAME_POSITION* position) {
    return Call(port).enter().ask(of(&CFileIndex::GetNextKeyFramePosByAbsTime), time, position);
}

// This and the next two wait for the port's turn, unlike the key frame questions above, which use
// ask.
int VEXO_GetRefValue(int port, void* buffer, int* size) {
    return Call(port).enter().forward(of(&CFileIndex::GetRefValue), buffer, size);
}

int VEXO_GetShortRefValue(int port, void* buffer, int* size) {
    return Call(port).enter().forward(of(&CFileIndex::GetShortRefValue), buffer, size);
}

int VEXO_GetIRefValue(int port, void* buffer, int* size) {
    return Call(port).enter().forward(of(&CFileIndex::GetIRefValue), buffer, size);
}

// The index is read through CFileIndex but set through CFileStreamSource.
int VEXO_SetRefValue(int port, const void* buffer, int size) {
    return Call(port)
        .enter(".port:%d, size:%d", port, size)
        .forward(of(&CFileStreamSource::SetIndexData), buffer, size);
}

// The second argument is accepted and ignored, so what is passed there has no effect on the
// detection.
int VEXO_StartFileFrameDetect(int port, const void* /*search*/) {
    return Call(port).enter().forward(of(&CFileIndex::StartFileFrameDetect));
}

// Detection is started on CFileIndex but stopped on CFileStreamSource, so a change to one has to
// be checked against the other.
int VEXO_StopFileFrameDetect(int port) {
    return Call(port).enter().forward(of(&CFileStreamSource::StopFrameDetect));
}

// ---- Questions ----

float VEXO_GetPlayPos(int port) { return Call(port).ask(of(&CPlayPosition::GetPlayPos)); }
// The result starts at 0 and stays so if the call is refused, so 0 alone does not tell a refused
// call from an answer of 0. The same holds for the other numeric questions here.
int VEXO_GetFileTime(int port) { return Call(port).ask(of(&CFileIndex::GetFileTime)); }
int VEXO_GetFrameDate(int port, int number, VEXO_TIME* time) {
    return Call(port).ask(of(&CFileIndex::GetFrameDate), number, time);
}
int VEXO_HasPictureAt(int port, const VEXO_TIME* time) {
    // The null check is part of the operation, so it comes after the checks of the port: with both
    // a bad port and a null time, the port is what counts.
    return Call(port).ask([time](CPlayGraph& graph) {
        return time ? graph.Get<CFileStreamSource>().HasPictureAt(SecondsOf(*time))
                    : failWith(VEXO_ERROR_ARGUMENT);
    });
}
int VEXO_IsSeeking(int port) { return Call(port).ask(of(&CPlayPosition::IsSeeking)); }
int VEXO_GetPlayedTime(int port) { return Call(port).ask(of(&CPlayPosition::GetPlayedTime)); }
int VEXO_GetPlayedTimeEx(int port) { return Call(port).ask(of(&CPlayPosition::GetPlayedTimeEx)); }
int VEXO_GetPlayedFrames(int port) { return Call(port).ask(of(&CPlayPosition::GetPlayedFrames)); }
int VEXO_GetFileTotalFrames(int port) { return Call(port).ask(of(&CFileIndex::GetFileTotalFrames)); }
int VEXO_GetCurrentFrameNum(int port) { return Call(port).ask(of(&CPlayPosition::GetCurrentFrameNum)); }
int VEXO_GetCurrentFrameRate(int port) { return Call(port).ask(of(&CPlayInfo::GetCurrentFrameRate)); }
// The return type follows that of the member, so the fraction is kept and a refused call gives
// 0.0.
float VEXO_GetCurrentFrameRateEx(int port) { return Call(port).ask(of(&CPlayInfo::GetCurrentFrameRateEx)); }

int VEXO_GetRealFrameBitRate(int port, double* bitRate) {
    return Call(port).ask(of(&CPlayInfo::GetRealFrameBitRate), bitRate);
}

int VEXO_GetPictureSize(int port, int* width, int* height) {
    return Call(port).ask(of(&CPlayInfo::GetPictureSize), width, height);
}

int VEXO_QueryInfo(int port, int type, void* buffer, int size, int* returned) {
    return Call(port).ask(of(&CPlayInfo::QueryInfo), type, buffer, size, returned);
}
