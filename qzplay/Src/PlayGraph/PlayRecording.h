#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "qzplay/Src/MediaTool/PreRecord.h"
#include "qzplay/Src/MediaTool/Recorder.h"

namespace qzplay {

class CCallBackManager;
class CFileStreamSource;
class CFramePath;

// Tells the caller's functions what becomes of a recording.
class CRecordEvents final : public IRecordEventListener {
public:
    explicit CRecordEvents(CCallBackManager& callBacks) : callBacks_(callBacks) {}

    std::optional<std::string> OnFrameRateChange() override;
    std::optional<std::string> OnPictureSizeChange() override;
    void OnDataWritten(const std::uint8_t* data, int length, std::int64_t position) override;
    void OnFileDone(const std::string& path, std::int64_t size) override;

private:
    CCallBackManager& callBacks_;
};

// What a port plays, as files of the caller's. Exported functions call under the port's mutex; results are
// theirs: 1, or 0 and a last error.
class CPlayRecording {
public:
    CPlayRecording(CRecorder& recorder, CPreRecord& preRecord, const CFramePath& frames,
                   const CFileStreamSource& source)
        : recorder_(recorder), preRecord_(preRecord), frames_(frames), source_(source) {}

    int SetSegmentSize(unsigned megabytes);
    int Start(const char* file, int recordType) { return Open(file, recordType, {}); }
    int StartResized(const char* file, int width, int height);
    int WriteData(const void* data, int length);
    int Stop();

    // With what was before the start.
    int SetupPrepareTime(int seconds, const char* folder);
    int StartPrepareRecord(const char* file);
    int StopPrepareRecord();

private:
    int Open(const char* file, int recordType, PictureSize size);

    CRecorder& recorder_;
    CPreRecord& preRecord_;
    const CFramePath& frames_;
    const CFileStreamSource& source_;
};

}  // namespace qzplay
