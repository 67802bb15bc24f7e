#include "desktop/vexomodule/RecordCut.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "desktop/vexomodule/LibraryTime.h"

namespace VEXO_MODULE {
namespace {

constexpr int kByNumber = 1;
constexpr std::int64_t kEnd = INT64_MAX;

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

    // Around all pictures between the two. Where the recorder's clock was set back there are seconds that
    // come twice, and nobody knows which of them was meant: what lies between them comes along.
    RecordPiece FindPictures(std::uint32_t start, std::uint32_t end) const {
        if (VEXO_GetFileTotalFrames(port_) == 0) return {.hasPictures = false, .isOfSound = true};
        const std::vector<Key> keys = FindKeyFrames();
        RecordPiece piece{kEnd, 0};
        bool isSure = HasPictures(start, end);
        for (std::size_t i = 0; i + 1 < keys.size(); ++i) {
            const Key &key = keys[i], &next = keys[i + 1];
            const bool isInside = key.second >= start;
            if (key.second > end || (!isInside && next.second <= start)) continue;
            if (piece.end == 0) piece.begin = key.position;
            piece.end = next.position;
            isSure = isSure || isInside;
        }
        piece.isBeginning = piece.begin == keys.front().position && start <= keys.front().second;
        return isSure && piece.end > 0 ? piece : FindGap(keys, start, end);
    }

private:
    struct Key {
        std::int64_t position;
        std::uint32_t second;  // when it was recorded
    };
    // Where they were recorded, if they were.
    static RecordPiece FindGap(const std::vector<Key>& keys, std::uint32_t start, std::uint32_t end) {
        RecordPiece gap{.hasPictures = false};
        for (const Key& key : keys) {
            if (key.second < start && key.position != kEnd) gap.begin = key.position;
            if (key.second > end) gap.end = std::min(gap.end, key.position);
        }
        return gap;
    }
    // The last one stands for the end of the record.
    std::vector<Key> FindKeyFrames() const {
        std::vector<Key> keys;
        VEXO_FRAME_POSITION key{};
        bool isThere = VEXO_GetKeyFramePos(port_, 0, kByNumber, &key) != 0;
        while (isThere) {
            keys.push_back({key.position, SecondOf(key.number)});
            const std::int64_t before = key.position;  // behind the last one it comes again
            isThere = VEXO_GetNextKeyFramePos(port_, key.number, kByNumber, &key) && key.position > before;
        }
        // An index of groups doesn't tell how long the last one is: as long as the one before.
        std::uint32_t end = SecondOf(VEXO_GetFileTotalFrames(port_) - 1) + 1;
        if (keys.size() > 1) end += keys.back().second - std::min(keys.back().second, keys.end()[-2].second);
        keys.push_back({kEnd, end});
        return keys;
    }
    std::uint32_t SecondOf(int number) const {
        VEXO_TIME date{};
        VEXO_GetFrameDate(port_, number, &date);
        return FromLibraryTime(date);
    }
    // The library knows pauses.
    bool HasPictures(std::uint32_t start, std::uint32_t end) const {
        const VEXO_TIME from = LibraryTime(start), to = LibraryTime(end);
        return VEXO_SetPlayRange(port_, &from, &to) != 0;
    }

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

std::optional<RecordPiece> FindPiece(const ExportOrder& order, const std::stop_token& stop) {
    CIndexedRecord record(order);
    return record.WaitForIndex(stop) ? std::optional(record.FindPictures(order.start, order.end))
                                     : std::nullopt;
}

}  // namespace

void FindRecordLeadIn(const std::string& path, const std::stop_token& stop, RecordPiece& piece) {
    struct Search {
        const std::stop_token& stop;
        std::vector<std::uint8_t>& found;
    } search{stop, piece.leadIn};
    const auto take = [](const unsigned char* frames, int length, std::intptr_t user) {
        auto& [stopped, found] = *reinterpret_cast<Search*>(user);
        found.insert(found.end(), frames, frames + length);
        return int{!stopped.stop_requested()};
    };
    piece.hasLeadIn =
        VEXO_FindLeadIn(path.c_str(), piece.begin, take, reinterpret_cast<std::intptr_t>(&search)) != 0;
}

std::optional<RecordPiece> FindRecordCut(const ExportOrder& order, const std::stop_token& stop) {
    auto piece = FindPiece(order, stop);
    if (!piece || !piece->hasPictures) return piece;
    FindRecordLeadIn(order.source, stop, *piece);
    if (piece->end != kEnd) VEXO_FindGroupEnd(order.source.c_str(), piece->end, &piece->end);
    return piece;
}

}  // namespace VEXO_MODULE
