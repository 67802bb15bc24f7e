#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "qzplay/Src/Common/FrameIndex.h"
#include "qzplay/Src/FileSource/ReadingOrder.h"
#include "qzplay/Src/FileSource/SeekKind.h"

namespace qzplay {

// Part of a file: whole seconds, the last one included, by AbsTime or, with Time, from the beginning of the
// file. 0 and 0 are all of it.
struct FilePart {
    std::uint32_t from, to;
    int kind;  // a SeekKind

    bool isAll() const { return from == 0 && to == 0; }
};

// The index of a file that has pictures, and the order in which play goes through it. The indexing thread
// adds entries while the read thread takes them and exported functions look things up: any thread may call.
//
// Pictures are numbered here, so that a number always is a place.
class CFrameQueue {
public:
    // Play begins at a key frame: sound and pictures before the first one are left out.
    void PushBack(FrameIndex entry);
    // The last entry holds pictures up to that time, in ms.
    void SetLastTime(int time);
    void Clear();
    // The first picture gets this number; before any entry.
    void BeginAt(int number);

    std::size_t Count() const;
    bool Get(std::size_t place, FrameIndex& entry) const;
    int FrameCount() const;  // pictures
    int LastTime() const;    // of the picture that is shown last, in ms
    // Whether pictures found so far are shown in another order than they have in the file.
    bool Reorders() const { return reorders_; }

    // The next frame to read, with its FrameMode. False when there is none, or none yet.
    bool Next(FrameNode& entry, int& mode);
    // Forward: decoding begins at the key frame before the target and takes the shortest way from there.
    // Backward: the group of the target is read up to it, then the groups before it, each with the pictures
    // that are shown before the next key frame although they follow it. Targets outside the file mean its
    // first or last picture. False without pictures, or without dates for an AbsTime.
    bool Seek(int direction, std::int64_t target, int kind);
    // Whether a forward seek leads to a moment with sound, but without pictures. Play then goes on there
    // behind the last picture before it.
    bool HasSoundAlone(std::int64_t target, int kind) const;
    // The number of the picture that a forward seek would find, when it belongs to the group that is being
    // read forward. GoOnTo then reads on from here, as Seek would from the key frame.
    std::optional<int> FindInGroup(std::int64_t target, int kind) const;
    void GoOnTo(int number);
    // Whether backward play has come to the end of a group since it was asked last.
    bool HasReadGroup();
    // There was no room for what is shown before this picture of the group: it comes again. `isEntry`: the
    // picture and those before it are in one entry.
    void ReadGroupAgain(int number, bool isEntry);
    // Whether the entries reach so far already; else more of them may still lead to a better place.
    // `lastDate`: of the file, 0 as long as nobody knows it.
    bool Reaches(std::int64_t target, int kind, std::uint32_t lastDate = 0) const;
    // No date so far is earlier than one before it.
    bool IsRising() const;
    // The earliest and the latest date so far, where these aren't those of both ends.
    std::optional<std::pair<std::uint32_t, std::uint32_t>> GetSetBackDates() const;
    // Forward from the group that begins at this position. False where none does, and as long as no other one
    // follows it: whoever reads ahead of the index would only wait for that here.
    bool GoOnFrom(std::int64_t position);
    // The picture that begins at this position; false when there is none, or none yet.
    bool GetAt(std::int64_t position, FrameNode& entry) const;
    // Forward from the beginning to the end.
    void Rewind();

    struct Range {
        std::int64_t begin, end;  // bytes in the file
    };
    // Forward play ends with that part, until EndRange, Rewind or a seek behind it. Nothing when there is no
    // picture in it.
    std::optional<Range> SetRange(const FilePart& part);
    void EndRange();
    // Whether a picture of that second lies behind the part: entries can hold many pictures.
    bool IsBehindRange(std::uint32_t absoluteTime) const;
    // Whether SetRange would give something.
    bool HasPictures(const FilePart& part) const;
    // Whether that AbsTime lies between the first picture and the last one, and in no pause of the recording.
    bool Covers(std::uint32_t absoluteTime) const;
    // The AbsTime of the picture that a slow camera had at that one: a picture counts until the next one is
    // due. The same AbsTime where pictures follow each other at once. Nothing where the recording paused, and
    // where entries don't tell: those of groups, and behind a clock that was set back. Behind the last one
    // nothing follows.
    std::optional<std::uint32_t> GetShownAt(std::uint32_t absoluteTime) const;

    // The number of the picture that is shown at this time, in ms; -1 when there is none.
    int FrameAt(int time) const;
    // The key frame from which a picture decodes; with `next` the one that follows, if there is one. By Frame
    // or Time.
    bool GetKeyFrame(std::int64_t value, int kind, bool next, FrameNode& entry) const;
    // The same for an AbsTime. False before the first key frame.
    bool GetKeyFrameByAbsTime(std::uint32_t time, bool next, FrameNode& entry) const;
    // The AbsTime of a picture, 0 for none.
    std::uint32_t GetFrameDate(int number) const;

private:
    using Place = CReadingOrder::Place;  // in entries_
    static constexpr Place kNone = CReadingOrder::kNone;

    const std::deque<Place>& Keys() const { return order_.Keys(); }
    // The second of a picture, as a FilePart counts them.
    std::int64_t SecondOf(Place place, int kind) const;
    std::uint32_t TimeOf(std::size_t group) const { return entries_[Keys()[group]].absoluteTime; }
    std::size_t FindGroup(std::int64_t target, int kind) const;
    Place Find(std::int64_t target, int kind) const;
    Place FindSecond(std::int64_t second, int kind) const;
    Place FindSoundAlone(std::int64_t target, int kind) const;
    Place FindSoundAlone(std::int64_t second) const;
    Place FindPart(const FilePart& part) const;
    Place NextPicture(Place place, int step) const;
    bool IsPause(Place before, Place behind, std::int64_t seconds) const;
    bool IsBehindPause(Place picture) const;
    bool CopyKey(std::size_t group, bool next, FrameNode& entry) const;

    mutable std::mutex mutex_;
    std::deque<FrameIndex> entries_;
    CReadingOrder order_;
    std::uint32_t rangeEnd_ = 0;  // the last second of the range
    std::uint32_t lastAbsTime_ = 0;
    std::pair<std::uint32_t, std::uint32_t> dates_{UINT32_MAX, 0};
    bool isRising_ = true;
    int frames_ = 0;
    int lastTime_ = 0;
    Place newest_ = kNone;  // the last picture that isn't shown before another one in front of it
    std::atomic<bool> reorders_ = false;
};

}  // namespace qzplay
