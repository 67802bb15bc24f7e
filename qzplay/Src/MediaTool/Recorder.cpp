#include "qzplay/Src/MediaTool/Recorder.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/MediaTool/AVIRecorder.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\MediaTool"};
constexpr std::int64_t kMegabyte = 1 << 20;
constexpr std::int64_t kUsualSegment = 1760 * kMegabyte;

// What the muxers make without further help.
constexpr struct {
    int recordType;
    PackageOrder order;
} kPackages[] = {
    {RecordType::MP4, {.container = SGContainer::MP4}},
    {RecordType::MP4Encoded, {.container = SGContainer::MP4, .encodesAll = true}},
    {RecordType::MP4Split, {.container = SGContainer::MP4Split}},
    {RecordType::MP4SplitEncoded, {.container = SGContainer::MP4Split, .encodesAll = true}},
    {RecordType::TS, {.container = SGContainer::TS}},
    {RecordType::PS, {.container = SGContainer::PS}},
    {RecordType::ZAV, {.container = SGContainer::ZAV}},
    {RecordType::ZAVEncoded, {.container = SGContainer::ZAV, .encodesAll = true, .keepsEverything = true}},
};

// Frames with their headers, one behind the other.
class CDataRecorder final : public IDataRecorder {
public:
    explicit CDataRecorder(CRecordFile& file) : file_(file) {}
    Result Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput*, const AudioDecodeOutput*) override {
        if (!frame.frame || frame.frameLength <= 0) return LeftOut;
        const auto length = static_cast<std::size_t>(frame.frameLength);
        return file_.Write({frame.frame, length}) == length ? Written : Lost;
    }

private:
    CRecordFile& file_;
};

}  // namespace

class CRecorder::Lock {
public:
    explicit Lock(CRecorder& recorder) : recorder_(recorder), lock_(recorder.mutex_) {
        recorder_.holder_ = std::this_thread::get_id();
    }
    ~Lock() { recorder_.holder_ = std::thread::id(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    CRecorder& recorder_;
    std::lock_guard<std::mutex> lock_;
};

int CRecorder::SetSegmentSize(unsigned megabytes) {
    const Lock lock(*this);
    if (type_ != RecordType::None) return 0;
    chosenSize_ = megabytes * kMegabyte;
    return 1;
}

int CRecorder::Open(int recordType, const std::string& path, const std::string& source, PictureSize size) {
    Close();
    const Lock lock(*this);
    segmentSize_ = recordType == RecordType::Frames ? kUsualSegment : chosenSize_;
    path_ = path;
    source_ = source;
    size_ = size;
    format_ = {};
    isWhole_ = isStored_ = isEmpty_ = true;
    type_ = recordType;
    if (!BeginFile(segmentSize_ > 0 ? SegmentName() : path_)) {
        type_ = RecordType::None;
        return failWith(VEXO_ERROR_RECORD_OPEN);
    }
    input_ = InputOf(recordType);
    return 1;
}

int CRecorder::Close() {
    const Lock lock(*this);
    if (type_ == RecordType::None) return 1;
    input_ = RecordInput::Nothing;
    EndFile();
    type_ = RecordType::None;
    if (!isStored_) return failWith(VEXO_ERROR_WRITE);
    if (isEmpty_) return failWith(VEXO_ERROR_NO_FRAME);
    return isWhole_ ? 1 : failWith(VEXO_ERROR_FAILED);
}

RecordInput CRecorder::InputOf(int recordType) const {
    if (recordType == RecordType::Stream && segmentSize_ == 0) return RecordInput::Bytes;
    const bool isRaw = recordType == RecordType::Stream || recordType == RecordType::Frames;
    return isRaw ? RecordInput::Frames : RecordInput::Payloads;
}

std::unique_ptr<IDataRecorder> CRecorder::CreateRecorder(int recordType) {
    switch (recordType) {
        case RecordType::Stream:
        case RecordType::Frames:
            return std::make_unique<CDataRecorder>(file_);
        case RecordType::AVI:
        case RecordType::AVIEncoded:
            return std::make_unique<CAVIRecorder>(file_, recordType == RecordType::AVIEncoded, size_);
        case RecordType::ASF:
            return std::make_unique<CSamplesRecorder>(PackageOrder{.container = SGContainer::ASF}, file_);
        default:
            break;
    }
    const auto* const package =
        std::ranges::find(kPackages, recordType, [](const auto& row) { return row.recordType; });
    if (package == std::end(kPackages)) return nullptr;
    return std::make_unique<CPackageRecorder>(package->order, file_);
}

bool CRecorder::BeginFile(const std::string& path) {
    std::error_code missing;
    const bool isSource = std::filesystem::equivalent(path, source_, missing);
    recorder_ = CreateRecorder(type_);
    if (recorder_ && !isSource && file_.Open(path) && recorder_->Begin()) return true;
    recorder_ = nullptr;
    file_.Close();
    return false;
}

void CRecorder::EndFile() {
    if (!recorder_) return;
    const bool hasEnd = recorder_->End();
    recorder_ = nullptr;
    if (!file_.Close() || !hasEnd) isStored_ = false;
    listener_.OnFileDone(file_.Path(), file_.Size());
}

// Whether this key frame can be recorded, perhaps in another file.
bool CRecorder::FollowStream(const SP_FRAME_INFO& key) {
    const Format format{key.width, key.height, key.frameRate};
    const Format before = std::exchange(format_, format);
    if (input_ == RecordInput::Payloads && before != Format() && before != format) {
        const auto next = before.frameRate == format.frameRate ? listener_.OnPictureSizeChange()
                                                               : listener_.OnFrameRateChange();
        if (next && *next != path_) {
            EndFile();
            path_ = *next;
            return !path_.empty() && (BeginFile(path_) || (isStored_ = false));
        }
    }
    if (segmentSize_ == 0 || file_.Size() <= segmentSize_) return true;
    EndFile();
    if (BeginFile(SegmentName())) return true;
    QZ_LOG(kLog, LogLevel::Error, "ReOpenByPath error\n");
    return isStored_ = false;
}

// "door.zav" becomes "door_1.zav".
std::string CRecorder::SegmentName() {
    const std::size_t name = path_.find_last_of("/\\") + 1;  // 0 when it is all there is
    const std::size_t dot = path_.find_last_of('.');
    const std::size_t end = dot == std::string::npos || dot < name ? path_.size() : dot;
    return path_.substr(0, end) + "_" + std::to_string(++segment_) + path_.substr(end);
}

int CRecorder::WriteData(std::span<const std::uint8_t> data) {
    const Lock lock(*this);
    if (!recorder_ || InputOf(type_) == RecordInput::Payloads) return -1;
    isEmpty_ = false;
    if (file_.Write(data) == data.size()) return static_cast<int>(data.size());
    isWhole_ = false;
    return -1;
}

int CRecorder::Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                     const AudioDecodeOutput* sound) {
    const Lock lock(*this);
    if (!recorder_ || (isKeyFrame(frame) && !FollowStream(frame))) return IDataRecorder::Lost;
    const IDataRecorder::Result result = recorder_->Write(frame, picture, sound);
    if (result == IDataRecorder::Lost) isWhole_ = false;
    if (result == IDataRecorder::Written) isEmpty_ = false;
    return result;
}

bool CRecorder::NeedsPicture(const SP_FRAME_INFO& frame) {
    const Lock lock(*this);
    return recorder_ && recorder_->NeedsPicture(frame);
}

void CRecorder::Miss() {
    const Lock lock(*this);
    if (recorder_) isWhole_ = false;
}

}  // namespace qzplay
