#pragma once

#include "qzplay/Src/MediaTool/PreRecord.h"
#include "qzplay/Src/MediaTool/Recorder.h"
#include "qzplay/Src/PlayGraph/CallBacks.h"

namespace qzplay {

class CCallBackManager;
class CFileStreamSource;
class CFramePath;
struct PlayState;

// The caller's functions for one recording. They go with it.
struct RecordFunctions {
    SetCall<VEXO_ConvertCallBack> convert;  // decides what to do when the pictures change
    SetCall<VEXO_RecordDataCallBack> data;
};

// What a port plays, as files of the caller's. Exported functions call under the port's mutex; results are
// theirs: 1, or 0 and a last error.
class CPlayRecording {
public:
    struct Stages {
        const PlayState& state;
        CCallBackManager& callBacks;
        CRecorder& recorder;
        CPreRecord& preRecord;
        CFramePath& frames;
        const CFileStreamSource& source;
    };
    explicit CPlayRecording(const Stages& stages) : stages_(stages) {}

    // Divides the recordings that begin from now on. The function hears of each file that is complete.
    int SetSegments(unsigned megabytes, VEXO_SegmentRecordCallBack function, std::intptr_t user);
    int Start(const char* file, int recordType, const RecordFunctions& functions) {
        return Open(file, recordType, {}, functions);
    }
    int StartResized(const char* file, int width, int height);
    int WriteData(const void* data, int length);
    int Stop();

    // Recordings that begin so many seconds before their start.
    int SetupPrepareTime(int seconds, const char* folder);
    int StartPrepareRecord(const char* file);
    int StopPrepareRecord();

private:
    int Open(const char* file, int recordType, PictureSize size, const RecordFunctions& functions);

    const Stages stages_;
};

}  // namespace qzplay
