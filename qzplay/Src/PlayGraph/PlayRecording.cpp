/*
 * Checks each request to record before it reaches the recorder or the pre-recorder, and answers a
 * refusal with 0 and a last error. Start and StartResized both end in Open, which makes the
 * folders, starts the recorder and hands it a listener; through that listener the recorder's
 * events and questions get to the caller's functions. WriteData and Stop then work on the same
 * recorder. While the recorder reports that it is calling, SetSegments, Open, WriteData and Stop
 * refuse.
 */
#include "qzplay/Src/PlayGraph/PlayRecording.h"

#include <cstring>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/KW_Platform/KWFile.h"
#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayGraph/FramePath.h"
#include "qzplay/Src/VideoEncode/MPEG4Encoder.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

// Tells the caller's functions what becomes of a recording.
class RecordEvents final : public IRecordEventListener {
public:
    // The functions are copied and so live as long as the listener; the callback manager is only
    // referenced and must outlive it.
    RecordEvents(int port, const CCallBackManager& callBacks, const RecordFunctions& functions)
        : port_(port), callBacks_(callBacks), functions_(functions) {}

    std::optional<std::string> OnFrameRateChange() override { return AskFor(VEXO_CONVERT_FRAME_RATE); }
    std::optional<std::string> OnPictureSizeChange() override { return AskFor(VEXO_CONVERT_PICTURE_SIZE); }
    // An empty answer counts as none here: a function that names no file has the same effect as no
    // function. The two changes above pass an empty answer on.
    std::optional<std::string> OnTimeJump() override {
        const auto next = AskFor(VEXO_CONVERT_TIME);
        return next && !next->empty() ? next : std::nullopt;
    }
    void OnDataWritten(const std::uint8_t* data, int length, std::int64_t position) override {
        if (const auto& set = functions_.data) set.call(port_, data, length, position, set.user);
    }
    void OnFileDone(const std::string& path, std::int64_t size) override {
        callBacks_.Call(CallBack::SegmentRecord, path.c_str(), size);
    }

private:
    // There are three answers: nothing without a function, an empty string if the function leaves
    // newFile at 0, else the name it wrote. strnlen keeps the read within the 512 bytes even
    // without a terminator.
    std::optional<std::string> AskFor(int change) const {
        const auto& set = functions_.convert;
        if (!set) return std::nullopt;
        int newFile = 0;
        char name[512] = {};
        set.call(port_, change, set.user, &newFile, name);
        return newFile != 0 ? std::string(name, ::strnlen(name, sizeof name)) : std::string();
    }

    const int port_;
    const CCallBackManager& callBacks_;
    const RecordFunctions functions_;
};

}  // namespace

int CPlayRecording::SetSegments(unsigned megabytes, VEXO_SegmentRecordCallBack function, std::intptr_t user) {
    // While the recorder is calling, the size isn't even tried. If the size is refused, the
    // function isn't registered either.
    if (stages_.recorder.IsCalling() || !stages_.recorder.SetSegmentSize(megabytes))
        return failWith(VEXO_ERROR_STATE);
    return stages_.callBacks.SetCallBack(CallBack::SegmentRecord.number,
                                         reinterpret_cast<AnyFunction>(function), user);
}

int CPlayRecording::Open(const char* file, int recordType, PictureSize size,
                         const RecordFunctions& functions) {
    if (!CRecorder::IsType(recordType)) {
        QZ_LOG(kLog, LogLevel::Error, "StartDataRecord failed, error data type: %d\n", recordType);
        return failWith(VEXO_ERROR_RECORD_TYPE);
    }
    if (!file || *file == '\0') return failWith(VEXO_ERROR_ARGUMENT);
    if (stages_.recorder.IsCalling()) return failWith(VEXO_ERROR_STATE);
    // Comes after the checks, so that a refused request leaves no folders behind.
    CreateMultiDirectory(file);
    // What waits for play is recorded, too, unless the stream goes on elsewhere behind it.
    if (recordType != RecordType::Stream && recordType != RecordType::Frames) stages_.frames.ForgetTorn();
    const int result = stages_.recorder.Open(
        {recordType, file, stages_.source.SourcePath(), size},
        std::make_shared<RecordEvents>(stages_.state.port, stages_.callBacks, functions));
    if (result > 0) stages_.frames.MakeWayToRecord();
    return result;
}

int CPlayRecording::StartResized(const char* file, int width, int height) {
    // Checked before Open makes folders. No functions go along, so the listener has nobody to ask
    // and tells nobody of written data; complete files are still told through the callback
    // manager.
    if (!CMPEG4Encoder::CanEncode(width, height)) return failWith(VEXO_ERROR_ARGUMENT);
    return Open(file, RecordType::AVIEncoded, {width, height}, {});
}

int CPlayRecording::WriteData(const void* data, int length) {
    if (!data || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    CRecorder& recorder = stages_.recorder;
    if (recorder.IsCalling()) return failWith(VEXO_ERROR_STATE);
    // Only recordings whose input is bytes or frames take data here; for others, and when none
    // runs, it is an error of its own.
    if (recorder.Input() != RecordInput::Bytes && recorder.Input() != RecordInput::Frames)
        return failWith(VEXO_ERROR_NOT_RECORDING);
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    return recorder.WriteData({bytes, static_cast<std::size_t>(length)}) >= 0 ? 1
                                                                              : failWith(VEXO_ERROR_WRITE);
}

int CPlayRecording::Stop() {
    if (stages_.recorder.IsCalling()) return failWith(VEXO_ERROR_STATE);
    // What the frame path still has under way is awaited before the recorder closes, and not
    // after.
    stages_.frames.AwaitTaken();
    return stages_.recorder.Close();
}

int CPlayRecording::SetupPrepareTime(int seconds, const char* folder) {
    return stages_.preRecord.Keep(seconds, folder ? folder : "");
}

int CPlayRecording::StartPrepareRecord(const char* file) {
    if (!file || *file == '\0') return failWith(VEXO_ERROR_ARGUMENT);
    std::error_code missing;
    // This compares the files themselves and not their spelling, so another path to the source is
    // refused, too. Given an error code, it returns false instead of throwing when it can't
    // compare, and the start goes on.
    if (std::filesystem::equivalent(file, stages_.source.SourcePath(), missing))
        return failWith(VEXO_ERROR_WRITE);
    CreateMultiDirectory(file);
    return stages_.preRecord.Begin(file);
}

int CPlayRecording::StopPrepareRecord() {
    stages_.frames.AwaitTaken();
    return stages_.preRecord.End();
}

}  // namespace qzplay
