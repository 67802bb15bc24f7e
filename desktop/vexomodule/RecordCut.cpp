#include "desktop/vexomodule/RecordCut.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "desktop/vexomodule/LibraryTime.h"

namespace VEXO_MODULE {
namespace {

constexpr int kByNumber = 1;

// A record on a port that doesn't play, for the sake of its index.
class CIndexedRecord {
public:
    explicit CIndexedRecord(const ExportOrder& order) {
        if (!VEXO_GetFreePort(&port_)) return;
        if (!order.refValue.empty())
            VEXO_SetRefValue(port_, order.refValue.data(), static_cast<int>(order.refValue.size()));
        VEXO_SetFileRefCallBackEx(port_, OnFileRef, reinterpret_cast<std::intptr_t>(this));
        isOpen_ = VEXO_OpenFile(port_, order.source.c_str()) != 0;
    }
    CIndexedRecord(const CIndexedRecord&) = delete;
    CIndexedRecord& operator=(const CIndexedRecord&) = delete;
    // Waits until the library has done with the file. A port that isn't open may be somebody else's by now.
    ~CIndexedRecord() {
        if (isOpen_) VEXO_CloseFile(port_);
    }

    // False when there is none, and after a stop.
    bool WaitForIndex(const std::stop_token& stop) {
        std::unique_lock lock(mutex_);
        return isOpen_ && changed_.wait(lock, stop, [this] { return isDone_; }) && isThere_;
    }

    // Chooses what would be played between the two: nothing is refused.
    bool HasPictures(std::uint32_t start, std::uint32_t end) const {
        const VEXO_TIME from = LibraryTime(start), to = LibraryTime(end);
        return VEXO_SetPlayRange(port_, &from, &to) != 0;
    }

    // The first key frame of the record where none was there before.
    std::int64_t KeyFrameBefore(std::uint32_t time) const {
        VEXO_TIME date = LibraryTime(time);
        VEXO_FRAME_POSITION found{};
        return VEXO_GetKeyFramePosByAbsTime(port_, &date, &found) ? found.position : FirstKeyFrame();
    }
    std::int64_t FirstKeyFrame() const {
        VEXO_FRAME_POSITION found{};
        VEXO_GetKeyFramePos(port_, 0, kByNumber, &found);
        return found.position;
    }
    // A second can have several key frames, of which a search by time finds the first: it begins in the
    // second behind.
    std::int64_t KeyFrameBehind(std::uint32_t time) const {
        VEXO_TIME date = LibraryTime(std::max(time, time + 1));
        VEXO_FRAME_POSITION key{}, next{};
        if (!VEXO_GetKeyFramePosByAbsTime(port_, &date, &key)) return kEnd;
        for (; FromLibraryTime(date) <= time; key = next) {
            if (!VEXO_GetNextKeyFramePos(port_, key.number, kByNumber, &next)) return kEnd;
            if (next.position <= key.position) return kEnd;  // behind the last one it comes again
            VEXO_GetFrameDate(port_, next.number, &date);
        }
        return key.position;
    }

private:
    static constexpr std::int64_t kEnd = INT64_MAX;

    static void OnFileRef(int, int result, std::intptr_t user) {
        auto& self = *reinterpret_cast<CIndexedRecord*>(user);
        const std::lock_guard lock(self.mutex_);
        self.isDone_ = true;
        self.isThere_ = result != 0;
        self.changed_.notify_all();
    }

    int port_ = 0;
    bool isOpen_ = false;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    bool isDone_ = false, isThere_ = false;
};

}  // namespace

std::optional<RecordPiece> FindRecordCut(const ExportOrder& order, const std::stop_token& stop) {
    CIndexedRecord record(order);
    if (!record.WaitForIndex(stop) || !record.HasPictures(order.start, order.end)) return std::nullopt;
    RecordPiece piece{record.KeyFrameBefore(order.start), record.KeyFrameBehind(order.end)};
    // The recorder's clock was set back in between.
    if (piece.end <= piece.begin) piece.begin = record.FirstKeyFrame();
    return piece;
}

}  // namespace VEXO_MODULE
