#include "desktop/playback/CutMarks.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/records/CameraRecords.h"

namespace {

bool Touch(const CutSpan& a, const CutSpan& b) { return a.start <= b.end && a.end >= b.start; }

CutSpan Clamp(const CutSpan& span, const CutSpan& to) {
    return {std::max(span.start, to.start), std::min(span.end, to.end)};
}

bool Holds(const CutSpan& outer, const CutSpan& inner, std::uint32_t slack = 0) {
    return outer.start <= inner.start + slack && inner.end <= outer.end + slack;
}

// What of the record lies between the marks. One that only ends where they begin has nothing there.
std::optional<CutSpan> FindBetween(const CutSpan& marks, const CutSpan& record) {
    const bool isBeside =
        marks.start != marks.end && (marks.end == record.start || marks.start == record.end);
    return isBeside || !Touch(marks, record) ? std::nullopt : std::optional(Clamp(record, marks));
}

// Marks beside a record mean the same time of its own day: the first on which there is something to cut.
// Where no day has any they stay as they are, and the export finds nothing between them.
CutSpan MoveToDayOf(const CutSpan& record, const CutSpan& marks) {
    constexpr std::uint32_t kDay = 86'400;
    CutSpan moved = marks;
    const std::uint32_t first = record.start / kDay - marks.end / kDay;  // going back wraps around
    for (const std::uint32_t days : {first, first + 1}) {
        if (Touch(moved, record)) break;
        moved = {marks.start + days * kDay, marks.end + days * kDay};
    }
    return Touch(moved, record) ? moved : marks;
}

}  // namespace

CCutMarks::CCutMarks(std::weak_ptr<IPlaybackSurroundings> surroundings, const PlayWindows& windows)
    : CPlaybackPart(std::move(surroundings), nullptr), windows_(windows) {}

// In the chosen window, or in the first one whose record has told its times; null when there is none.
const PlayWindow* CCutMarks::FindPlaying() const {
    const auto chosen = windows_.find(Windows().GetFocusWindow());
    if (chosen != windows_.end() && chosen->second.HasTimes()) return &chosen->second;
    const auto found =
        std::ranges::find_if(windows_, [](const auto& each) { return each.second.HasTimes(); });
    return found == windows_.end() ? nullptr : &found->second;
}

// Records of a camera may overlap by seconds, and those of an hour that its clock showed twice lie at the
// same time: one that follows counts only where it has something of its own. Of two hours the one counts that
// the user sees while he drags a mark.
CCutMarks::Records CCutMarks::FindRecords(bool isDragging) const {
    Records records = marked_;
    std::erase_if(records, [this](const auto& each) { return !FindBetween(marks_, each.second.times); });
    for (const auto& [id, window] : windows_) {
        if (!window.HasTimes()) continue;
        const CutSpan times{window.start, window.end};
        const auto marked = records.find(id), none = records.end();
        const auto between = FindBetween(marks_, times);
        const bool isOtherHour =
            marked != none && marked->second.chosen.record.setBack != window.chosen.record.setBack;
        const bool addsNothing =
            marked != none && marked->second.chosen.path != window.chosen.path &&
            (!between || (isOtherHour ? !isDragging : Holds(marked->second.times, *between)));
        if (!addsNothing) records.insert_or_assign(id, Record{window.chosen, times});
    }
    return records;
}

// A press that moves nothing doesn't count.
void CCutMarks::Drag(std::uint32_t time, int which) {
    if (std::exchange(which ? marks_.end : marks_.start, time) == time) return;
    marked_ = FindRecords(true);
    markedIn_ = Windows().GetFocusWindow();
}

// The user's stay in their window whatever plays there. Others do as long as the record of the chosen window
// has something between them, and records hold them.
bool CCutMarks::MayStay() const {
    const int focus = Windows().GetFocusWindow();
    if (!marked_.empty() && focus == markedIn_) return true;
    const Records records = FindRecords();
    const auto chosen = records.contains(focus) ? records.find(focus) : records.begin();
    return chosen != records.end() && FindBetween(marks_, chosen->second.times) &&
           std::ranges::all_of(std::array{marks_.start, marks_.end}, [&](std::uint32_t mark) {
               return std::ranges::any_of(records, [mark](const auto& each) {
                   return Holds(each.second.times, {mark, mark});
               });
           });
}

void CCutMarks::Place() {
    const PlayWindow* const playing = FindPlaying();
    if (playing && !MayStay()) {
        Release();
        marks_ = {playing->start, playing->end};
    }
    markedIn_ = Windows().GetFocusWindow();
    TimeLine().SetCutMark(0, marks_.start);
    TimeLine().SetCutMark(1, marks_.end);
}

std::vector<CCutMarks::Cut> CCutMarks::GetCuts() const {
    std::vector<Cut> cuts;
    for (const auto& [id, record] : FindRecords()) {
        const CutSpan marks = MoveToDayOf(record.times, marks_);
        cuts.push_back(
            {id, record.chosen, marks, Touch(marks, record.times) ? Clamp(marks, record.times) : marks});
    }
    return cuts;
}

std::vector<ChosenRecord> FindUncut(std::span<const RecordRow> rows, std::span<const CCutMarks::Cut> cuts) {
    constexpr std::uint32_t kOverlap = 3;  // seconds by which records of a camera overlap at most
    const auto timesOf = [](const RecordRow& row) { return CutSpan{row.start.ToTime(), row.end.ToTime()}; };
    // Names of files may follow another clock than their pictures, by which the marks go.
    const auto canTell = [&](const CCutMarks::Cut& cut) {
        return cut.record.record.channel >= 0 &&
               (cut.piece.end == 0 || Touch(timesOf(cut.record.record), cut.piece));
    };
    std::vector<ChosenRecord> uncut;
    const auto isNamed = [&uncut](const RecordRow& row) {
        return std::ranges::any_of(
            uncut, [&row](const ChosenRecord& other) { return row.IsOfCamera(other.record); });
    };
    std::vector<CCutMarks::Cut> known;
    std::ranges::copy_if(cuts, std::back_inserter(known), canTell);
    const std::vector<int> originals = FindOriginals(rows);  // a copy has nothing more
    for (int i = 0; i < std::ssize(rows); ++i) {
        const RecordRow& row = rows[static_cast<std::size_t>(i)];
        if (!row.isStartKnown || originals[static_cast<std::size_t>(i)] != i) continue;
        CutSpan times = timesOf(row);
        if (!row.isEndKnown) times.end = times.start;
        bool isWanted = false, isCut = false;
        for (const CCutMarks::Cut& cut : known) {
            const auto between = FindBetween(cut.marks, times);
            if (!between || !row.IsOfCamera(cut.record.record)) continue;
            isWanted = true;
            isCut = isCut || Holds(cut.piece, *between, kOverlap);
        }
        if (isWanted && !isCut && !isNamed(row)) uncut.push_back(ChooseRecord(rows, i));
    }
    return uncut;
}
