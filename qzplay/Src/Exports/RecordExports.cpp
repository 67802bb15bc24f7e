// Exported functions that record what a port plays, and what helps those who copy records themselves.

#include "qzplay/Src/Exports/GraphCall.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "qzplay/Src/MediaTool/LeadIn.h"

using namespace qzplay;
using namespace Quzon::Infra;

int VEXO_StartDataRecord(int port, const char* file, int type) {
    // The string from loggedPath is a temporary that lives until the end of the whole return
    // expression, so the pointer from c_str() is valid while enter uses it. Splitting the chain
    // into statements would need a named string.
    return Call(port)
        .enter(".port:%d, file:%s, type:%d", port, loggedPath(file).c_str(), type)
        .forward(of(&CPlayRecording::Start), file, type, RecordFunctions());
}

int VEXO_StartDataRecordEx(int port, const char* file, int type, VEXO_RecordDataCallBack function,
                           intptr_t user) {
    // Fills only the data function and leaves the convert function empty; VEXO_StartAVIConvert
    // does the opposite. All three go through the same CPlayRecording::Start.
    return Call(port)
        .enter(".port:%d, file:%s, type:%d", port, loggedPath(file).c_str(), type)
        .forward(of(&CPlayRecording::Start), file, type,
                 RecordFunctions{.convert = {}, .data = {function, user}});
}

int VEXO_SetSegmentRecordData(int port, unsigned size, VEXO_SegmentRecordCallBack function, intptr_t user) {
    return Call(port).enter(".port:%d, size:%u", port, size).forward([=](CPlayGraph& graph) {
        // Size 0 is turned down before the recording is touched. This path returns 0 without
        // failWith, so it stores no error of its own and leaves only the log line.
        if (size == 0) {
            QZ_LOG(kExportLog, LogLevel::Error, "uiSegmentSize is 0\n");
            return 0;
        }
        return graph.Get<CPlayRecording>().SetSegments(size, function, user);
    });
}

int VEXO_StartAVIConvert(int port, const char* file, VEXO_ConvertCallBack function, intptr_t user) {
    // The record type is fixed to AVI. The braces turn the enumerator into the int that
    // VEXO_StartDataRecord passes in the same place.
    return Call(port)
        .enter(".port:%d, file:%s", port, loggedPath(file).c_str())
        .forward(of(&CPlayRecording::Start), file, int{RecordType::AVI},
                 RecordFunctions{.convert = {function, user}, .data = {}});
}

int VEXO_StartAVIResizeConvert(int port, const char* file, int width, int height) {
    return Call(port)
        .enter(".port:%d, file:%s, width:%d, height:%d", port, loggedPath(file).c_str(), width, height)
        .forward(of(&CPlayRecording::StartResized), file, width, height);
}

int VEXO_WriteData(int port, const void* data, int size) {
    return Call(port).forward(of(&CPlayRecording::WriteData), data, size);
}

// The three stop functions make the same call, so what ends does not depend on which of them is
// used: stopping a conversion also stops a plain record on that port.
int VEXO_StopDataRecord(int port) { return Call(port).enter().forward(of(&CPlayRecording::Stop)); }
int VEXO_StopAVIResizeConvert(int port) { return Call(port).enter().forward(of(&CPlayRecording::Stop)); }
int VEXO_StopAVIConvert(int port) { return Call(port).enter().forward(of(&CPlayRecording::Stop)); }

int VEXO_SetupPrepareTime(int port, int seconds, const char* folder) {
    return Call(port)
        .enter(".port:%d, time:%d, folder:%s", port, seconds, loggedPath(folder).c_str())
        .forward(of(&CPlayRecording::SetupPrepareTime), seconds, folder);
}

int VEXO_StartPrepareRecord(int port, const char* file) {
    return Call(port)
        .enter(".port:%d, file:%s", port, loggedPath(file).c_str())
        .forward(of(&CPlayRecording::StartPrepareRecord), file);
}

// Prepared recording has its own stop method, which the three stop functions above do not call.
int VEXO_StopPrepareRecord(int port) {
    return Call(port).enter().forward(of(&CPlayRecording::StopPrepareRecord));
}

int VEXO_FindLeadIn(const char* path, int64_t position, VEXO_LeadInCallBack function, intptr_t user) {
    // Works on a file and not on a port, so it runs under ExportCall without a graph, state or
    // rule.
    return ExportCall().enter(".file:%s", loggedPath(path).c_str()).run([=] {
        if (!path || position < 0 || !function) return failWith(VEXO_ERROR_ARGUMENT);
        // The parser must be started before the file is searched; if that fails, the callback is
        // never called.
        if (!CKWStreamParser::Startup()) return failWith(VEXO_ERROR_FAILED);
        // During the search the function is called with nullptr and 0, and its nonzero answer
        // reaches FindLeadIn as true. A callback must therefore accept a call that brings no data.
        const LeadIn found = FindLeadIn(path, position, [=] { return function(nullptr, 0, user) != 0; });
        // The bytes belong to found and are gone when the lambda returns, so the callback must
        // copy what it wants to keep. Frames are delivered even if the lead-in is not whole; only
        // the result tells the two cases apart.
        if (!found.frames.empty()) function(found.frames.data(), static_cast<int>(found.frames.size()), user);
        return found.isWhole ? 1 : failWith(VEXO_ERROR_FAILED);
    });
}

int VEXO_FindGroupEnd(const char* path, int64_t position, int64_t* end) {
    return ExportCall().enter(".file:%s", loggedPath(path).c_str()).run([=] {
        if (!path || position < 0 || !end) return failWith(VEXO_ERROR_ARGUMENT);
        if (!CKWStreamParser::Startup()) return failWith(VEXO_ERROR_FAILED);
        *end = FindGroupEnd(path, position);
        // Past the checks the result is 1 whatever was found, so the answer has to be read from
        // *end. On the failing paths *end is not written.
        return 1;
    });
}
