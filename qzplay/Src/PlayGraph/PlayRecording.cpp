#include "qzplay/Src/PlayGraph/PlayRecording.h"

#include <filesystem>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/KW_Platform/KWFile.h"
#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayGraph/FramePath.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};
}

std::optional<std::string> CRecordEvents::OnFrameRateChange() {
    return callBacks_.OnConvertChange(VEXO_CONVERT_FRAME_RATE);
}

std::optional<std::string> CRecordEvents::OnPictureSizeChange() {
    return callBacks_.OnConvertChange(VEXO_CONVERT_PICTURE_SIZE);
}

void CRecordEvents::OnDataWritten(const std::uint8_t* data, int length, std::int64_t position) {
    callBacks_.Call(CallBack::RecordData, data, length, position);
}

void CRecordEvents::OnFileDone(const std::string& path, std::int64_t size) {
    callBacks_.Call(CallBack::SegmentRecord, path.c_str(), size);
}

int CPlayRecording::SetSegmentSize(unsigned megabytes) {
    return !recorder_.IsCalling() && recorder_.SetSegmentSize(megabytes) ? 1 : failWith(VEXO_ERROR_STATE);
}

int CPlayRecording::Open(const char* file, int recordType, PictureSize size) {
    if (recordType < 0 || recordType > RecordType::Last) {
        QZ_LOG(kLog, LogLevel::Error, "StartDataRecord failed, error data type: %d\n", recordType);
        return failWith(VEXO_ERROR_RECORD_TYPE);
    }
    if (!file || *file == '\0') return failWith(VEXO_ERROR_ARGUMENT);
    if (recorder_.IsCalling()) return failWith(VEXO_ERROR_STATE);
    CreateMultiDirectory(file);
    return recorder_.Open(recordType, file, source_.SourcePath(), size);
}

int CPlayRecording::StartResized(const char* file, int width, int height) {
    if (width <= 0 || height <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    return Open(file, RecordType::AVIEncoded, {width, height});
}

int CPlayRecording::WriteData(const void* data, int length) {
    if (!data || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    if (recorder_.IsCalling()) return failWith(VEXO_ERROR_STATE);
    if (recorder_.Input() != RecordInput::Bytes && recorder_.Input() != RecordInput::Frames)
        return failWith(VEXO_ERROR_NOT_RECORDING);
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    return recorder_.WriteData({bytes, static_cast<std::size_t>(length)}) >= 0 ? 1
                                                                               : failWith(VEXO_ERROR_WRITE);
}

int CPlayRecording::Stop() {
    if (recorder_.IsCalling()) return failWith(VEXO_ERROR_STATE);
    frames_.AwaitTaken();
    return recorder_.Close();
}

int CPlayRecording::SetupPrepareTime(int seconds, const char* folder) {
    return preRecord_.Keep(seconds, folder ? folder : "");
}

int CPlayRecording::StartPrepareRecord(const char* file) {
    if (!file || *file == '\0') return failWith(VEXO_ERROR_ARGUMENT);
    std::error_code missing;
    if (std::filesystem::equivalent(file, source_.SourcePath(), missing)) return failWith(VEXO_ERROR_WRITE);
    CreateMultiDirectory(file);
    return preRecord_.Begin(file);
}

int CPlayRecording::StopPrepareRecord() {
    frames_.AwaitTaken();
    return preRecord_.End();
}

}  // namespace qzplay
