#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "infra/Records/BurstTime.h"
#include "infra/Records/FrameNode.h"
#include "qzplay/Src/FileSource/FileTime.h"
#include "qzplay/Src/FileSource/FrameQueue.h"
#include "qzplay/Src/FileSource/HeaderSearch.h"
#include "qzplay/Src/FileSource/RecordFrames.h"

namespace qzplay {

// The frames of a record from a moment on which its index doesn't reach yet: play goes on there at once, and
// with the index as soon as that has come so far. Only for records of QZAV frames, whose dates lead there.
//
// An entry has the place of its frame, by which both indexes know it. Its number and, where the stamps of the
// recorder began anew, its time are what they are by the stream's own count: the index may tell others.
//
// The read thread alone uses it.
class CIndexAhead {
public:
    using GoesOn = CRecordFrames::GoesOn;
    CIndexAhead(const CKeyRing& keys, GoesOn goesOn) : keys_(keys), goesOn_(std::move(goesOn)) {}

    // What must be known of the record: its first key frame, as it was read back, and its last date.
    struct Ends {
        const std::string& path;
        FrameNode first;
        std::uint32_t lastDate;
        bool isRising;  // no date so far is earlier than one before it
    };
    // Begins at the key frame from which the picture decodes that was sought, by any SeekKind but Frame, or
    // before. False where only the whole index can tell which one that is, and after a stop.
    bool Find(const Ends& ends, std::int64_t target, int kind);
    void Clear();
    void Close();  // another record follows
    bool IsInUse() const { return frames_ != nullptr; }

    CFrameQueue& Frames() { return queue_; }
    // As CFrameQueue::Next; false at the end of the record, too.
    bool Next(FrameNode& entry, int& mode);
    bool HasEnded() const { return IsInUse() && frames_->HasEnded(); }
    std::int64_t RecordSize() const { return size_; }
    bool HasGap() const { return IsInUse() && frames_->HasGap(); }

    // Frames that bring keys for those behind them. Play may begin behind some.
    const std::vector<FrameIndex>& KeyFrames() const { return keyFrames_; }
    // Looks for them farther back, for a frame at this place that needs one.
    void FindKeyFrames(std::int64_t before);
    // Headers for a key frame that lacks them; null when only the whole index leads to them.
    const KeyHeaders* FindHeaders(const KeyHeaders& key) const {
        return first_.isWhole && first_.HasFormatOf(key) ? &first_ : nullptr;
    }

private:
    enum class Found { yes, tooLate, no };

    void Begin(std::int64_t position);
    Found ReadTo(std::int64_t target, int kind);
    void Forget(std::size_t count);
    std::optional<FrameIndex> Read();
    FrameIndex EntryOf(const SP_FRAME_INFO& frame);
    void BeginTime(const SP_FRAME_INFO& key);
    bool IsSettled(std::int64_t target, int kind, const FrameIndex& entry);

    const CKeyRing& keys_;
    const GoesOn goesOn_;

    CFileAccessor record_;  // its own: play reads behind it, each in a row
    FrameNode begin_;       // of the record
    bool isRising_ = true;
    KeyHeaders first_;  // of the record
    std::int64_t size_ = 0;

    std::unique_ptr<CRecordFrames> frames_;
    std::vector<FrameIndex> found_;  // not in the queue yet
    bool hasGroupBefore_ = false;    // that with the sought picture
    std::vector<FrameIndex> keyFrames_;
    CFrameQueue queue_;
    CDateReader dates_;
    std::optional<SP_FRAME_INFO> picture_;  // the last one, without its bytes
    CBurstTime bursts_;
    double time_ = 0;           // at which that is shown
    bool isTimeKnown_ = false;  // and so the index has it, too
    int number_ = 0;            // of the first picture
    int passed_ = 0;            // see IsSettled
};

}  // namespace qzplay
