/*
 * Puts the frames of an interleaved file into an order that can be read straight through, before
 * the base class takes them into its index. AddFrame copies what comes in; while the time of a
 * picture is in doubt, it and what follows stay in doubted_, then go through Sort into waiting_,
 * whose front PassOn hands to the base class. Times are judged and mended by the stamps in
 * rising_, so a doubt has to be settled before the next picture is judged. FindFrames empties both
 * lists when the reading ends.
 */
#include "streamparser/Src/FileAnalzyer/MultiplexFile.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::int64_t kMostApart = 1500;  // ms
constexpr std::size_t kMostWaiting = 512;
constexpr std::int64_t kUndoubted = 500;      // ms between pictures
constexpr std::int64_t kNeighbours = 10'000;  // beyond that another recording begins

// The difference is taken modulo 2^32 and read as signed, so it holds where the stamps wrap
// around: from 0xFFFFFF00 to 0x100 it is 512, and the other way -512.
std::int64_t Passed(std::uint32_t from, std::uint32_t to) { return static_cast<std::int32_t>(to - from); }

bool IsSound(const SP_FRAME_INFO& frame) { return frame.type == FrameType::Audio; }

class FirstPictures final : public IFrameCallBack {
public:
    int OnFrame(SP_FRAME_INFO& frame) override {
        if (frame.type != FrameType::Video) return ParserResult::Ok;
        if (!first_) first_ = frame.timeStamp;
        areEnough_ = areEnough_ || Passed(*first_, frame.timeStamp) >= kLongEnough;
        return ParserResult::Ok;
    }
    bool AreEnough() const { return areEnough_; }

private:
    static constexpr std::int64_t kLongEnough = 4000;  // ms
    std::optional<std::uint32_t> first_;
    bool areEnough_ = false;
};

}  // namespace

void CMultiplexFile::LookAhead(IFileManipulate& file, std::int64_t start, std::int64_t end,
                               IStreamAnalzyer& analyser) const {
    constexpr std::int64_t kPiece = 256 * 1024, kFarthest = 16 * 1024 * 1024;
    FirstPictures pictures;
    CLogicData input;
    end = std::min({end, start + kFarthest, file.GetLength()});
    for (std::int64_t at = start; at < end && !pictures.AreEnough() && !IsStopped();) {
        const auto room = input.Prepare(static_cast<std::size_t>(kPiece));
        const std::int64_t read =
            room.empty() ? 0 : file.Read(room.first(static_cast<std::size_t>(std::min(kPiece, end - at))));
        if (read <= 0) break;
        input.Commit(static_cast<std::size_t>(read));
        analyser.ParseData(input, pictures);
        at += read;
    }
    // The pieces read above moved the file's place, so it goes back to the start.
    file.Seek(start, 0);
}

int CMultiplexFile::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    const int result = CFileParseBase::FindFrames(file, start, end);
    // What is still in doubt has no successor to be mended by and goes on as it is. This comes
    // first, as it fills waiting_, which is emptied next.
    Settle(nullptr);
    while (!waiting_.empty()) PassOn();
    return result;
}

CMultiplexFile::Waiting CMultiplexFile::Keep(const SP_FRAME_INFO& frame) const {
    Waiting kept{frame, {}};
    // The frame outlasts the call that brought it, so its payload pointer can't be kept: either
    // the bytes are copied or the pointer is cleared.
    if (needsBytes_)
        kept.own = OwnBytes(kept.info);
    else
        kept.info.payload = nullptr;
    return kept;
}

int CMultiplexFile::GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) {
    const int result = CFileParseBase::GetFrameByIndex(entry, index, frame);
    if (result != ParserResult::Ok || !isKeyFrame(frame)) return result;
    const std::lock_guard lock(tables_.mutex);
    const auto found = tables_.bytes.find(frame.programNumber);
    if (found == tables_.bytes.end()) return result;
    // The pointer stays good after the lock is gone: a map doesn't move its entries when others
    // are added, and AddFrame fills one only while it is empty.
    frame.tables = found->second.data();
    frame.tablesLength = static_cast<int>(found->second.size());
    return result;
}

int CMultiplexFile::AddFrame(SP_FRAME_INFO& frame) {
    if (frame.tablesLength > 0) {
        const std::lock_guard lock(tables_.mutex);
        auto& bytes = tables_.bytes[frame.programNumber];
        if (bytes.empty()) bytes.assign(frame.tables, frame.tables + frame.tablesLength);
    }
    const bool rises = times_ == Times::told && frame.type == FrameType::Video &&
                       frame.subType != VideoSubType::Bidirectional;
    // Settle needs rising_ as the doubted picture left it, and Doubts overwrites it, hence this
    // order. With rising times 1000, 1040, 90000, 1120 the third waits; the fourth makes it 1080,
    // and is then itself only 40 ms further on. Without a rising picture a full list goes on
    // unmended.
    if (!doubted_.empty() && (rises || doubted_.size() >= kMostWaiting)) Settle(rises ? &frame : nullptr);
    if (!doubted_.empty() || (rises && Doubts(frame)))
        doubted_.push_back(Keep(frame));
    else
        Sort(Keep(frame));
    return ParserResult::Ok;
}

// Whether the time of a picture jumps. It counts in any case, as long as the next one says nothing else.
bool CMultiplexFile::Doubts(const SP_FRAME_INFO& frame) {
    rising_.before = std::exchange(rising_.last, frame.timeStamp);
    return rising_.count++ > 0 && std::abs(Passed(rising_.before, rising_.last)) > kUndoubted;
}

void CMultiplexFile::Settle(const SP_FRAME_INFO* next) {
    if (doubted_.empty()) return;
    if (next) rising_.last = Mend(doubted_.front().info.timeStamp, next->timeStamp);
    for (; !doubted_.empty(); doubted_.pop_front()) Sort(std::move(doubted_.front()));
}

// A damaged time stamp lies far outside of those between which its picture is shown, the last rising one but
// one and this. They are neighbours then.
std::uint32_t CMultiplexFile::Mend(std::uint32_t& stamp, std::uint32_t next) const {
    // A real jump is left alone: after 1040 and 90000, a next stamp of 90040 lies 89000 ms from
    // 1040, which is more than neighbours can be apart.
    const std::int64_t between = Passed(rising_.before, next), passed = Passed(rising_.before, stamp);
    const bool isOutside = passed < -kUndoubted || passed > between + kUndoubted;
    if (between > 0 && between <= kNeighbours && isOutside)
        stamp = rising_.before + static_cast<std::uint32_t>(between / 2);
    return stamp;
}

void CMultiplexFile::Sort(Waiting added) {
    SP_FRAME_INFO& frame = added.info;
    const bool isB = frame.type == FrameType::Video && frame.subType == VideoSubType::Bidirectional;
    // A bidirectional picture comes behind the later of the two between which it is shown, so both
    // bounds are known here. Between 1000 and 1120, a stamp of 700000 becomes 1060.
    if (isB && rising_.count > 1) Mend(frame.timeStamp, rising_.last);
    // Times further apart are no longer of one stream, and tell no order. But a packet can hold seconds of
    // small pictures.
    if (IsSound(frame) || !frame.sharesPacket) packetTime_ = frame.timeStamp;
    while (!waiting_.empty() && (waiting_.size() >= kMostWaiting || ownBytes_ > kLargestFrame ||
                                 std::abs(Passed(waiting_.front().info.timeStamp, packetTime_)) > kMostApart))
        PassOn();
    // Pictures keep their order, which isn't that of their times. At the same time sound comes last.
    const auto isBefore = [&](const Waiting& other) {
        // The search runs from the back and inserts behind the first match. Sound at 1020 lands
        // between pictures at 1000 and 1040; a picture at 1000 goes ahead of sound at 1000.
        return IsSound(other.info) == IsSound(frame) ||
               Passed(other.info.timeStamp, frame.timeStamp) >= (IsSound(other.info) ? 1 : 0);
    };
    const bool isPicture = !IsSound(frame);
    // The size has to be taken before the insertion moves the bytes away.
    ownBytes_ += added.own.size();
    waiting_.insert(std::find_if(waiting_.rbegin(), waiting_.rend(), isBefore).base(), std::move(added));
    // The index begins with the first picture.
    if (!hasPictures_ && isPicture) {
        // The frame just inserted isn't sound, so the loop below finds an end.
        hasPictures_ = true;
        while (IsSound(waiting_.front().info)) PassOn();
        PassOn();
    }
}

void CMultiplexFile::PassOn() {
    // The call names the base class, since AddFrame of this one would sort the frame again. After
    // a negative result Keep copies no more bytes.
    if (CFileParseBase::AddFrame(waiting_.front().info) < 0) needsBytes_ = false;
    ownBytes_ -= waiting_.front().own.size();
    waiting_.pop_front();
}

}  // namespace Quzon::StreamParser
