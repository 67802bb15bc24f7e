/*
 * Runs one recording at a time and spreads it over files. CRecorder locks and passes frames or
 * bytes to its Recording, which owns a File: an IDataRecorder that makes the format, and a
 * CRecordFile that stores it and reports what was written to the listener. At a key frame a
 * Recording may change files, because the segment is full or the listener names another path. The
 * file before can then stay open for late sound, while the events of the new one are held back.
 * Failures gather in flags that End turns into one error code.
 */
#include "qzplay/Src/MediaTool/Recorder.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <iterator>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/MediaTool/AVIRecorder.h"
#include "qzplay/Src/MediaTool/LeadIn.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\MediaTool"};
constexpr std::int64_t kMegabyte = 1 << 20;
constexpr std::int64_t kUsualSegment = 1760 * kMegabyte;

// Frames with their headers, one behind the other. Each file plays without those before it.
class CDataRecorder final : public IDataRecorder {
public:
    CDataRecorder(const PackageOrder&, CRecordFile& file) : file_(file) {}
    Result Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput*, const AudioDecodeOutput*) override {
        if (!frame.frame || frame.frameLength <= 0) return LeftOut;
        // BeginFile creates a new recorder for each file, so hasKey_ starts as false there and the
        // lead-in is written again before the first key frame of a new segment.
        if (isKeyFrame(frame) && !std::exchange(hasKey_, true) && !Put(LeadInOf(frame))) return Lost;
        return Put({frame.frame, static_cast<std::size_t>(frame.frameLength)}) ? Written : Lost;
    }

private:
    bool Put(std::span<const std::uint8_t> bytes) { return file_.Write(bytes) == bytes.size(); }

    CRecordFile& file_;
    bool hasKey_ = false;
};

template <typename Recorder>
std::unique_ptr<IDataRecorder> Create(const PackageOrder& order, CRecordFile& file) {
    return std::make_unique<Recorder>(order, file);
}

// All formats: a new one is a row here, and a muxer behind it.
constexpr struct RecordFormat {
    int recordType;
    std::unique_ptr<IDataRecorder> (*create)(const PackageOrder& order, CRecordFile& file);
    PackageOrder order = {};
} kFormats[] = {
    {RecordType::Stream, Create<CDataRecorder>},
    {RecordType::Frames, Create<CDataRecorder>},
    {RecordType::AVI, Create<CAVIRecorder>, {.container = SGContainer::AVI}},
    {RecordType::AVIEncoded, Create<CAVIRecorder>, {.container = SGContainer::AVI, .encodesAll = true}},
    {RecordType::ASF, Create<CSamplesRecorder>, {.container = SGContainer::ASF}},
    {RecordType::MP4, Create<CPackageRecorder>, {.container = SGContainer::MP4}},
    {RecordType::MP4Encoded, Create<CPackageRecorder>, {.container = SGContainer::MP4, .encodesAll = true}},
    {RecordType::MP4Split, Create<CPackageRecorder>, {.container = SGContainer::MP4Split}},
    {RecordType::MP4SplitEncoded,
     Create<CPackageRecorder>,
     {.container = SGContainer::MP4Split, .encodesAll = true}},
    {RecordType::TS, Create<CPackageRecorder>, {.container = SGContainer::TS}},
    {RecordType::PS, Create<CPackageRecorder>, {.container = SGContainer::PS}},
    {RecordType::ZAV, Create<CPackageRecorder>, {.container = SGContainer::ZAV}},
    {RecordType::ZAVEncoded,
     Create<CPackageRecorder>,
     {.container = SGContainer::ZAV, .encodesAll = true, .keepsSound = true}},
};

// Null for a type without a row: IsType then says no, and BeginFile fails because CreateRecorder
// has nothing to return.
const RecordFormat* FormatOf(int recordType) {
    const auto* const found = std::ranges::find(kFormats, recordType, &RecordFormat::recordType);
    return found == std::end(kFormats) ? nullptr : found;
}

// Tells what is written to one file. Where the file before it isn't complete yet, that has to be told first.
class CFileEvents final : public IWrittenData {
public:
    CFileEvents(IWrittenData& listener, bool waits) : listener_(listener), waits_(waits) {}
    void GoOn() {
        waits_ = false;
        for (const auto& [position, data] : std::exchange(held_, {}))
            listener_.OnDataWritten(data.data(), static_cast<int>(data.size()), position);
    }

    void OnDataWritten(const std::uint8_t* data, int length, std::int64_t position) override {
        // The bytes belong to the caller, so they have to be copied if they are told later. Until
        // GoOn, held_ grows with all that the new file is given.
        if (waits_)
            held_.emplace_back(position, std::vector(data, data + length));
        else
            listener_.OnDataWritten(data, length, position);
    }

private:
    IWrittenData& listener_;
    bool waits_;
    std::vector<std::pair<std::int64_t, std::vector<std::uint8_t>>> held_;
};

}  // namespace

// Marks the thread that holds mutex_, so that IsCalling can tell a listener that it is already
// inside. The mutex isn't recursive and must not be locked again from there. The destructor's body
// clears the mark before lock_ lets go; the other way round it could wipe out the mark of the next
// holder.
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

// One of them. Its recorder guards it.
class CRecorder::Recording {
public:
    // `segment` is the number that the last file got.
    Recording(const RecordOrder& order, std::shared_ptr<IRecordEventListener> listener,
              std::int64_t segmentSize, int& segment)
        : order_(order),
          segmentSize_(order.type == RecordType::Frames ? kUsualSegment : segmentSize),
          segment_(segment),
          listener_(std::move(listener)) {}

    // With a segment size even the first file is numbered, so "door.zav" itself isn't created.
    bool Begin() { return BeginFile(segmentSize_ > 0 ? SegmentName() : order_.path); }
    // 0 when all that came is recorded, else a VEXO_ERROR_….
    int End();

    RecordInput Input() const;
    // Whether it grows in the file of this name.
    bool IsIn(const std::string& path) const {
        // Compares the files, not their names, so another spelling of the same path is found too.
        // A path where nothing exists is no match.
        const auto isThis = [&](const std::unique_ptr<File>& file) {
            std::error_code missing;
            return file && std::filesystem::equivalent(path, file->out.Path(), missing);
        };
        return isThis(file_) || isThis(before_);
    }

    // Before the bytes of a stream.
    void WriteLeadIn(std::span<const std::uint8_t> leadIn) {
        if (Input() == RecordInput::Bytes) file_->out.Write(leadIn);
    }
    int WriteData(std::span<const std::uint8_t> data);
    int Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture, const AudioDecodeOutput* sound);
    bool NeedsPicture(const SP_FRAME_INFO& frame) const {
        return file_ && file_->recorder->NeedsPicture(frame);
    }
    void Miss() {
        if (file_) isWhole_ = false;
    }

private:
    struct Format {
        int width = 0;
        int height = 0;
        int frameRate = 0;
        bool operator==(const Format&) const = default;
    };

    // The order of the members matters: out reports to events, and recorder writes to out. Each is
    // built after what it uses and destroyed before it.
    struct File {
        File(IWrittenData& listener, bool waits) : events(listener, waits) {}

        CFileEvents events;
        CRecordFile out{&events};
        std::unique_ptr<IDataRecorder> recorder;
    };

    std::unique_ptr<IDataRecorder> CreateRecorder(CRecordFile& file) const;
    bool BeginFile(const std::string& path);
    bool GoOnIn(const std::string& path);
    void EndFile(std::unique_ptr<File>& file);
    bool FollowStream(const SP_FRAME_INFO& key);
    std::optional<std::string> AskForNext(const SP_FRAME_INFO& key);
    bool HasTimeJump(const SP_FRAME_INFO& key) const;
    std::string SegmentName();

    RecordOrder order_;
    const std::int64_t segmentSize_;  // 0: it isn't cut
    int& segment_;
    const std::shared_ptr<IRecordEventListener> listener_;
    std::unique_ptr<File> file_;
    std::unique_ptr<File> before_;  // waits for the last of its sound
    Format format_;
    SP_FRAME_INFO last_;    // picture, without its bytes
    bool isWhole_ = true;   // every frame could be recorded
    bool isStored_ = true;  // the files took all that they were given
    bool isEmpty_ = true;
    bool hasSound_ = false;
};

// ---- One recording ----

int CRecorder::Recording::End() {
    EndFile(before_);
    EndFile(file_);
    if (!isStored_) return VEXO_ERROR_WRITE;
    if (isEmpty_) return VEXO_ERROR_NO_FRAME;
    return isWhole_ ? 0 : VEXO_ERROR_FAILED;
}

RecordInput CRecorder::Recording::Input() const {
    const bool isPushed = order_.source.empty();
    // Bytes can be taken as they come only where no file has to be cut, since a cut needs to know
    // the key frames.
    if (order_.type == RecordType::Stream && segmentSize_ == 0 && isPushed) return RecordInput::Bytes;
    const bool isRaw = order_.type == RecordType::Stream || order_.type == RecordType::Frames;
    return isRaw ? RecordInput::Frames : RecordInput::Payloads;
}

std::unique_ptr<IDataRecorder> CRecorder::Recording::CreateRecorder(CRecordFile& file) const {
    const RecordFormat* const format = FormatOf(order_.type);
    if (!format) return nullptr;
    PackageOrder order = format->order;
    order.size = order_.size;
    return format->create(order, file);
}

bool CRecorder::Recording::BeginFile(const std::string& path) {
    std::error_code missing;
    if (std::filesystem::equivalent(path, order_.source, missing)) return false;
    // The new file replaces file_ only when every step has worked. Its events wait if an older
    // file is still open at this moment.
    auto next = std::make_unique<File>(*listener_, before_ != nullptr);
    next->recorder = CreateRecorder(next->out);
    if (!next->recorder || !next->out.Open(path, !order_.source.empty()) || !next->recorder->Begin())
        return false;
    file_ = std::move(next);
    return true;
}

// Sound comes later than its pictures. The file before stays open until it has all of its own.
bool CRecorder::Recording::GoOnIn(const std::string& path) {
    EndFile(before_);
    // The current file ends right away if there is no sound to wait for, or if its own path is
    // opened again: Open would empty it while it is in use. Otherwise it moves to before_, which
    // holds one file at most. If BeginFile then fails, file_ is left null and Write returns Lost
    // from there on.
    if (!hasSound_ || IsIn(path)) EndFile(file_);
    before_ = std::move(file_);
    const bool goesOn = BeginFile(path);
    if (goesOn && before_) file_->recorder->SetBefore(before_->recorder.get());
    if (!goesOn || !file_->recorder->NeedsBefore()) EndFile(before_);
    return goesOn;
}

void CRecorder::Recording::EndFile(std::unique_ptr<File>& file) {
    if (!file) return;
    const bool isBefore = &file == &before_;
    // The recorder ends while its file is still open, so that it can write what its format needs
    // at the end.
    const bool hasEnd = file->recorder->End();
    // Some formats have no end where nothing came.
    const bool isUnused = isEmpty_ && file->out.Size() == 0;
    if (!file->out.Close() || (!hasEnd && !isUnused)) isStored_ = false;
    listener_->OnFileDone(file->out.Path(), file->out.Size());
    file = nullptr;
    // The older recorder is destroyed by now, so the current one must let go of it. Its held
    // events may go out, since OnFileDone has been told for the older file.
    if (!isBefore || !file_) return;
    file_->recorder->SetBefore(nullptr);
    file_->events.GoOn();
}

// The file to go on in, where the listener wants another one.
std::optional<std::string> CRecorder::Recording::AskForNext(const SP_FRAME_INFO& key) {
    // A rate of 0 means that it isn't known, and a rate with isRateNew is treated the same way:
    // the last known one stands in. After 25, a key frame with 0 still counts as 25 and is no
    // change.
    Format format{key.width, key.height, key.isRateNew ? 0 : key.frameRate};
    if (format.frameRate == 0) format.frameRate = format_.frameRate;
    Format before = std::exchange(format_, format);
    // Other inputs keep format_ up to date but never ask. The first key frame has nothing to be
    // compared with.
    if (Input() != RecordInput::Payloads || before == Format()) return std::nullopt;
    if (before.frameRate == 0) before.frameRate = format.frameRate;
    // One question at most is asked for a key frame, and the rate comes first: if size and rate
    // change together, only OnFrameRateChange is called.
    if (before.frameRate != format.frameRate) return listener_->OnFrameRateChange();
    if (before != format || !file_->recorder->Holds(key)) return listener_->OnPictureSizeChange();
    return HasTimeJump(key) ? listener_->OnTimeJump() : std::nullopt;
}

// Whether files without dates tell another time from here on.
bool CRecorder::Recording::HasTimeJump(const SP_FRAME_INFO& key) const {
    constexpr double kMostFilled = 60;  // seconds: shorter pauses take their time in the file
    constexpr double kCoarse = 10;      // some recorders date key frames alone
    const auto dated = secondsBetween(last_.time, key.time);
    if (!dated) return false;
    const auto passed = static_cast<double>(*dated);
    // Dates that lie 70 s apart are a jump in any case, forwards or backwards. At 30 s it depends
    // on what the stamps say: 5 s there leaves a difference of 25 and is a jump, 24 s leaves 6 and
    // isn't.
    return std::abs(passed) > kMostFilled || std::abs(passed - shownAfter(last_, key) / 1000) > kCoarse;
}

// Whether this key frame can be recorded, perhaps in another file.
bool CRecorder::Recording::FollowStream(const SP_FRAME_INFO& key) {
    if (const auto next = AskForNext(key); next && *next != order_.path) {
        order_.path = *next;
        // A path that can't be opened counts as a failed write; the assignment yields the false
        // that is returned. An empty path ends both files without an error, and later frames are
        // Lost because file_ is null.
        if (!order_.path.empty()) return GoOnIn(order_.path) || (isStored_ = false);
        EndFile(before_);
        EndFile(file_);
        return false;
    }
    // This is checked at key frames alone, so a file can outgrow the limit by the rest of a group
    // of pictures. With a limit of 100 MB, 99 MB written and 2 MB waiting in the recorder lead to
    // the next file.
    if (segmentSize_ == 0 || file_->out.Size() + file_->recorder->WaitingBytes() <= segmentSize_) return true;
    if (GoOnIn(SegmentName())) return true;
    QZ_LOG(kLog, LogLevel::Error, "ReOpenByPath error\n");
    return isStored_ = false;
}

// "door.zav" becomes "door_1.zav".
std::string CRecorder::Recording::SegmentName() {
    const std::string& path = order_.path;
    const std::size_t name = path.find_last_of("/\\") + 1;  // 0 when it is all there is
    const std::size_t dot = path.find_last_of('.');
    // A dot in front of the name belongs to a folder: "/rec.d/door" becomes "/rec.d/door_1".
    const std::size_t end = dot == std::string::npos || dot < name ? path.size() : dot;
    return path.substr(0, end) + "_" + std::to_string(++segment_) + path.substr(end);
}

int CRecorder::Recording::WriteData(std::span<const std::uint8_t> data) {
    if (!file_ || Input() == RecordInput::Payloads) return -1;
    isEmpty_ = false;
    if (file_->out.Write(data) == data.size()) return static_cast<int>(data.size());
    isWhole_ = false;
    return -1;
}

int CRecorder::Recording::Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                                const AudioDecodeOutput* sound) {
    // FollowStream has to run before last_ is replaced, since HasTimeJump compares the key frame
    // with the picture before it.
    if (!file_ || (isKeyFrame(frame) && !FollowStream(frame))) return IDataRecorder::Lost;
    if (frame.type == FrameType::Video) {
        last_ = frame;
        forgetInput(last_);
    }
    hasSound_ = hasSound_ || frame.type == FrameType::Audio;
    const IDataRecorder::Result result = file_->recorder->Write(frame, picture, sound);
    // This write may have been the one after which the file before is no longer needed. Ending it
    // here also lets the held events out.
    if (before_ && !file_->recorder->NeedsBefore()) EndFile(before_);
    if (result == IDataRecorder::Lost) isWhole_ = false;
    if (result == IDataRecorder::Written) isEmpty_ = false;
    return result;
}

// ---- All of them ----

bool CRecorder::IsType(int recordType) { return FormatOf(recordType) != nullptr; }

// Defined here, where Recording is a complete type: the unique_ptr needs that to destroy it.
CRecorder::CRecorder() = default;
CRecorder::~CRecorder() { Close(); }

int CRecorder::SetSegmentSize(unsigned megabytes) {
    const Lock lock(*this);
    if (recording_) return 0;
    // The product has 64 bits, so 4,096 gives 4,294,967,296 and doesn't overflow. 0 turns cutting
    // off.
    segmentSize_ = megabytes * kMegabyte;
    return 1;
}

int CRecorder::Open(const RecordOrder& order, std::shared_ptr<IRecordEventListener> listener) {
    const Lock lock(*this);
    auto next = std::make_unique<Recording>(order, std::move(listener), segmentSize_, segment_);
    // What is written over has to be complete before.
    if (recording_ && recording_->IsIn(order.path)) recording_->End();
    // The new recording begins before the old one ends, so one that grows in another file isn't
    // touched by a failure here.
    if (!next->Begin()) return failWith(VEXO_ERROR_RECORD_OPEN);
    // The lock is still held, so no bytes of the stream can get in front of the lead-in.
    next->WriteLeadIn(LeadIn());
    // If it was ended above, its files are gone already and this call has nothing left to close.
    if (recording_) recording_->End();
    recording_ = std::move(next);
    input_ = recording_->Input();
    return 1;
}

int CRecorder::Close() {
    const Lock lock(*this);
    if (!recording_) return 1;
    // Input is read without the lock, so it is reset first: other threads and the listener see
    // Nothing while the files are still being finished.
    input_ = RecordInput::Nothing;
    const int error = recording_->End();
    recording_ = nullptr;
    return error ? failWith(error) : 1;
}

int CRecorder::WriteData(std::span<const std::uint8_t> data) {
    const Lock lock(*this);
    return recording_ ? recording_->WriteData(data) : -1;
}

int CRecorder::Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                     const AudioDecodeOutput* sound) {
    const Lock lock(*this);
    return recording_ ? recording_->Write(frame, picture, sound) : int{IDataRecorder::Lost};
}

bool CRecorder::NeedsPicture(const SP_FRAME_INFO& frame) {
    const Lock lock(*this);
    return recording_ && recording_->NeedsPicture(frame);
}

void CRecorder::Miss() {
    const Lock lock(*this);
    if (recording_) recording_->Miss();
}

std::vector<std::uint8_t> CRecorder::LeadIn() const {
    const std::lock_guard lock(leadInMutex_);
    return leadIn_;
}

void CRecorder::NoteKeyFrame(const SP_FRAME_INFO& key) {
    // Built before the lock is taken, which is then held for the move alone. As mutex_ isn't used,
    // a key frame can be noted even while a listener is being called.
    auto leadIn = LeadInOf(key, false);
    const std::lock_guard lock(leadInMutex_);
    leadIn_ = std::move(leadIn);
}

}  // namespace qzplay
