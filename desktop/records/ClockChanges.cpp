#include "desktop/records/ClockChanges.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>
#include <ranges>
#include <set>
#include <span>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "desktop/records/CameraPlan.h"

namespace {

constexpr std::uint32_t kHour = 3600;

// How far the clock had come in a record. Where it was set back before the end nobody noted that: on autumn
// nights it was the full hour.
std::uint32_t GetLastShown(const RecordRow& row) {
    return row.isEndKnown ? row.end.ToTime() : (row.start.ToTime() / kHour + 1) * kHour;
}

struct Entry {
    std::int64_t start, end;
    bool isEndKnown;
    std::int64_t kind;  // its camera and type: a recorder writes one record of each at a time
    std::size_t row;

    bool HasEnd() const { return end - start <= kDay; }
};
using Entries = std::vector<Entry>;

Entries GetEntries(std::span<const RecordRow> rows) {
    Entries entries;
    entries.reserve(rows.size());
    for (const RecordRow& row : rows)
        if (row.isStartKnown)
            entries.push_back({row.start.ToTime(), std::min(row.end.ToTime(), GetLastShown(row)),
                               row.isEndKnown, (std::int64_t{row.channel} << 32) + row.diskType,
                               static_cast<std::size_t>(&row - rows.data())});
    return entries;
}

// Two records of one kind with the same time.
struct Twins {
    std::size_t one = 0, other = 0;  // their rows
    std::int64_t start = 0;          // of the time that both have
    bool isLong = false;             // events don't overlap for so long
};

std::vector<Twins> FindTwins(const Entries& byTime) {
    std::vector<Twins> twins;
    std::unordered_map<std::int64_t, const Entry*> latest;  // of each kind, by their ends
    for (const Entry& entry : byTime) {
        if (!entry.HasEnd()) continue;
        const Entry*& before = latest.try_emplace(entry.kind, &entry).first->second;
        // Some write a file a minute: most of it counts as well.
        const std::int64_t both = std::min(before->end, entry.end) - entry.start;
        const bool isLong = both > kMostOverlap;
        if (before != &entry && (isLong || both * 4 > (entry.end - entry.start) * 3))
            twins.push_back({before->row, entry.row, entry.start, isLong});
        if (entry.end >= before->end) before = &entry;
    }
    return twins;
}

// As they lie on the disk: partitions one after another, each from its oldest record on. A full one goes on
// from its front.
void SortByPlace(Entries& entries, std::span<const RecordRow> rows) {
    std::map<const std::wstring*, std::size_t> newest;  // rows of the partitions
    for (const Entry& entry : entries) newest[rows[entry.row].location.get()] = entry.row;
    const auto partitionOf = [&](const Entry& entry) { return newest.at(rows[entry.row].location.get()); };
    std::vector<std::tuple<std::size_t, std::uint32_t, std::size_t>> places;
    for (const Entry& entry : entries)
        places.emplace_back(partitionOf(entry), rows[entry.row].firstCluster, places.size());
    std::ranges::sort(places);
    Entries sorted;
    for (const auto& place : places) sorted.push_back(entries[std::get<2>(place)]);
    for (auto first = sorted.begin(); first != sorted.end();) {
        const auto last = std::find_if(
            first, sorted.end(), [&](const Entry& each) { return partitionOf(each) != partitionOf(*first); });
        const std::int64_t passed = first->start - std::prev(last)->start;
        if (passed > kMostOverlap && passed <= kDay)
            std::rotate(first,
                        std::min_element(first, last,
                                         [](const Entry& a, const Entry& b) { return a.start < b.start; }),
                        last);
        first = last;
    }
    entries = std::move(sorted);
}

// The clock may have been set back before this record, from `end` to `begin`: by a day at most.
struct Change {
    std::size_t record = 0;  // the place among all on the disk
    std::int64_t begin = 0, end = 0;
    std::uint32_t setBack = 0;  // in all, from here on
};

// Where a record began before one in front of it, or in the same minute as another one of its kind that goes
// on.
std::vector<Change> FindPossible(const Entries& onDisk) {
    std::vector<Change> changes;
    std::int64_t latest = onDisk.front().start, end = 0;  // of those in front
    std::int64_t minute = latest;
    std::set<std::int64_t> begun;  // the kinds of which a record began in that minute
    for (const Entry& entry : onDisk) {
        // No clock is set back so far: that of a recorder without a battery began anew.
        const bool isElsewhere = std::max(entry.start, latest) - std::min(entry.start, latest) > kDay;
        const bool isBack = entry.start + kMostOverlap < latest;
        if (isElsewhere) end = 0;
        if (isElsewhere || isBack || entry.start > minute + kMostOverlap) {
            minute = entry.start;
            begun.clear();
        }
        const bool isAgain = entry.end > entry.start + kMostOverlap && !begun.insert(entry.kind).second;
        if (!isElsewhere && (isBack || (isAgain && end <= entry.end + kMostOverlap))) {
            changes.push_back({static_cast<std::size_t>(&entry - onDisk.data()), entry.start,
                               std::min(std::max(end, latest + 1), entry.start + kDay)});
            begun = {entry.kind};
        }
        latest = isElsewhere || isBack ? entry.start : std::max(latest, entry.start);
        if (entry.HasEnd()) end = std::max(end, entry.end);
    }
    return changes;
}

// Late footage hardly ever reaches up to what was recorded when it was fetched.
bool PassesAgain(const Change& change, const Entries& onDisk) {
    constexpr std::int64_t kMostGap = 900;
    constexpr std::size_t kMostRecords = 10'000;  // that begin in this time
    const std::int64_t gap = std::min((change.end - change.begin) / 4, kMostGap);
    // Of these the last record has no end: it went on until the next one, which fills the gap.
    std::set<std::int64_t> open, seen;
    const std::span all(onDisk);
    const std::size_t before = std::min(kMostRecords, change.record);
    for (const Entry& entry : all.subspan(change.record - before, before) | std::views::reverse)
        if (seen.insert(entry.kind).second && !entry.isEndKnown) open.insert(entry.kind);
    std::int64_t time = change.begin;
    for (const Entry& entry :
         all.subspan(change.record, std::min(kMostRecords, all.size() - change.record))) {
        const bool wentOn = open.erase(entry.kind) > 0;
        if (entry.start > time + gap && !wentOn) continue;
        if (entry.HasEnd()) time = std::max(time, entry.end);
        if (time + gap >= change.end) return true;
    }
    return false;
}

std::vector<Change> FindChanges(const Entries& onDisk, const std::vector<Twins>& twins, std::size_t rows) {
    std::vector<Change> possible = FindPossible(onDisk);
    // An order in which times go back all the time isn't that of a recorder.
    if (possible.size() > 1 && possible.size() * 10 > onDisk.size()) return {};
    std::vector<std::size_t> places(rows);
    for (std::size_t place = 0; place < onDisk.size(); ++place) places[onDisk[place].row] = place;
    std::set<std::size_t> shown;  // by twins
    std::size_t unexplained = 0;
    for (const auto& [one, other, start, isLong] : twins) {
        const auto [before, behind] = std::minmax(places[one], places[other]);
        const auto first = std::ranges::upper_bound(possible, before, {}, &Change::record);
        if (first != possible.end() && first->record <= behind && first->begin <= start + kMostOverlap &&
            start < first->end)
            shown.insert(first->record);
        else
            unexplained += isLong;
    }
    // A recorder that writes two streams of a camera has long ones all the time.
    if (unexplained * 2 > twins.size()) return {};
    std::erase_if(possible, [&](const Change& change) {
        return !shown.contains(change.record) || !PassesAgain(change, onDisk);
    });
    // Nor is a clock set back twice a day: this recorder writes two files at once.
    std::ranges::sort(possible, {}, &Change::begin);
    std::vector<Change> changes;
    for (auto each = possible.begin(); each != possible.end(); ++each) {
        const bool isNearLast = each != possible.begin() && each->begin - std::prev(each)->begin < kDay;
        const bool isNearNext =
            std::next(each) != possible.end() && std::next(each)->begin - each->begin < kDay;
        if (isNearLast || isNearNext) continue;
        // Seldom by less than an hour, and more than it was does no harm: nothing was recorded in between.
        const auto by = static_cast<std::uint32_t>(std::max<std::int64_t>(each->end - each->begin, kHour));
        each->setBack = by + (changes.empty() ? 0 : changes.back().setBack);
        changes.push_back(*each);
    }
    return changes;
}

}  // namespace

void FindClockChanges(std::vector<RecordRow>& rows) {
    if (rows.empty() || !rows.front().IsOnRecorderDisk()) return;
    Entries entries = GetEntries(rows);
    const std::vector<Twins> twins = FindTwins(entries);
    if (twins.empty()) return;
    SortByPlace(entries, rows);
    const std::vector<Change> changes = FindChanges(entries, twins, rows.size());
    if (changes.empty()) return;
    std::unordered_map<std::int64_t, RecordRow*> latest;  // of each kind
    for (std::size_t place = 0; place < entries.size(); ++place) {
        const Entry& entry = entries[place];
        RecordRow& row = rows[entry.row];
        auto next = std::ranges::upper_bound(changes, entry.start + kMostOverlap, {}, &Change::begin);
        // That time passed twice, and this record is of the first.
        if (next != changes.begin() && entry.start < std::prev(next)->end && place < std::prev(next)->record)
            --next;
        if (next != changes.begin()) row.setBack = std::prev(next)->setBack;
        RecordRow& before = *std::exchange(latest.try_emplace(entry.kind, &row).first->second, &row);
        // That one ended by the new time, at which this one begins.
        if (row.setBack > before.setBack && IsNear(row.start.ToTime(), before.end.ToTime()))
            before.setBackMeanwhile = row.setBack - before.setBack;
    }
}

RecorderClock::RecorderClock(std::span<const RecordRow> rows) {
    std::map<std::uint32_t, std::pair<std::uint32_t, std::uint32_t>> recorded;  // from when to when
    for (const RecordRow& row : rows) {
        if (!row.isStartKnown) continue;
        const std::uint32_t start = row.GetRealStart();
        auto& [first, last] = recorded.try_emplace(row.setBack, start, start).first->second;
        first = std::min(first, start);
        if (row.setBackMeanwhile == 0) last = std::max(last, GetLastShown(row) + row.setBack);
    }
    std::uint32_t end = 0;
    for (const auto& [setBack, times] : recorded) {
        changes_.push_back({std::min(end, times.first), setBack});
        end = times.second;
    }
    if (changes_.empty()) changes_.push_back({});
}

std::uint32_t RecorderClock::GetShown(std::uint32_t real) const {
    return real - std::prev(std::ranges::upper_bound(changes_, real, {}, &Change::time))->setBack;
}

std::vector<std::uint32_t> RecorderClock::Find(std::uint32_t shown, std::uint32_t near) const {
    std::vector<std::uint32_t> found;
    for (auto change = changes_.begin(); change != changes_.end(); ++change) {
        const std::uint32_t real = shown + change->setBack;
        const auto next = std::next(change);
        if (real >= change->time && (next == changes_.end() || real < next->time))
            found.insert(near >= change->time ? found.begin() : found.end(), real);
    }
    return found;
}
