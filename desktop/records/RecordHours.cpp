/*
 * Works out in which pass of the clock each record began and ended, where setting it back made
 * times come more than once. Records become entries, ranked by their place on the disk if no
 * partition is negative, and the times that repeat are looked for among them. Times cuts the
 * clock's run into numbered stretches, one more for each extra round, and finds the stretch of an
 * entry. Where the order can be used, spans come from what each camera recorded next; otherwise
 * from times alone, and then a record may get several spans.
 */
#include "desktop/records/RecordHours.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <tuple>
#include <utility>

#include "desktop/records/RepeatedTimes.h"

namespace {

// Each partition from its oldest record on: a full one is written again from its front.
void Rank(std::vector<TimedEntry>& entries, std::span<const TimedRecord> records) {
    std::ranges::sort(entries, {}, [&](const TimedEntry& entry) {
        return std::tuple(entry.partition, records[entry.record].cluster, entry.start);
    });
    for (auto first = entries.begin(); first != entries.end();) {
        const auto last = std::find_if(
            first, entries.end(), [&](const TimedEntry& each) { return each.partition != first->partition; });
        // The largest drop between neighbouring starts marks the seam, if it exceeds kMostOverlap.
        // With a smaller kMostOverlap, starts of 500, 600, 100, 200 drop by 500, so the partition
        // is turned to 100, 200, 500, 600.
        auto oldest = first;
        std::int64_t most = kMostOverlap;
        for (auto each = std::next(first); each != last; ++each) {
            const std::int64_t drop = std::int64_t{std::prev(each)->start} - each->start;
            if (drop > most) most = drop, oldest = each;
        }
        // A last start clearly newer than the first means that the front wasn't written again, so
        // a drop in between is no seam and the order stays.
        if (std::prev(last)->start <= std::uint64_t{first->start} + kMostOverlap)
            std::rotate(first, oldest, last);
        first = last;
    }
    for (std::size_t rank = 0; rank < entries.size(); ++rank) entries[rank].rank = rank;
}

// Where in all stretches a time lies.
class Times {
public:
    Times(std::vector<RepeatedTime> repeated, std::vector<RecordHours::Stretch>& stretches)
        : repeated_(std::move(repeated)) {
        // Needs one stretch to be there already. Repeated times of 2 and 3 rounds then get the
        // first stretches 0 and 1, and make four stretches in all.
        for (RepeatedTime& each : repeated_) {
            each.firstStretch = stretches.size() - 1;
            for (std::size_t round = 1; round < each.rounds; ++round) {
                stretches.back().end = each.end;
                stretches.back().isEndKnown = each.isEndKnown;
                stretches.push_back({.begin = each.begin});
            }
        }
    }

    // The first repeated time that ends behind this one; null behind the last.
    const RepeatedTime* FindFrom(std::uint32_t time) const {
        // An end no longer belongs to its repeated time, so a time equal to it finds the following
        // one.
        const auto found = std::ranges::upper_bound(repeated_, time, {}, &RepeatedTime::end);
        return found == repeated_.end() ? nullptr : &*found;
    }
    // The last stretch in which the clock showed it.
    std::size_t GetLast(std::uint32_t time) const {
        const auto found = std::ranges::upper_bound(repeated_, time, {}, &RepeatedTime::begin);
        return found == repeated_.begin() ? 0 : std::prev(found)->firstStretch + std::prev(found)->rounds - 1;
    }
    std::size_t GetStretch(const TimedEntry& entry) const {
        const RepeatedTime* const next = FindFrom(entry.start);
        if (!next || entry.start < next->begin) return GetLast(entry.start);
        return next->firstStretch + next->CountChanges(entry);
    }

private:
    std::vector<RepeatedTime> repeated_;
};

// ---- On a disk ----

// What its camera recorded next, without the events beside it. Where nobody noted an end it is what came
// after the clock was set back, if that is near: this is why there is none.
const TimedEntry* FindNext(std::span<const TimedEntry> entries, std::size_t place, const Times& times) {
    constexpr std::size_t kMostEvents = 8;
    const TimedEntry& entry = entries[place];
    const TimedEntry* next = nullptr;
    for (const TimedEntry& later :
         entries.subspan(place + 1, std::min(kMostEvents, entries.size() - place - 1))) {
        if (later.camera != entry.camera) break;
        const bool isBeside = later.start > entry.start && later.end + kChange < entry.end;
        // With a known end, the first record that isn't beside this one is next. Without one, a
        // record from a later stretch is preferred, and the nearest follower serves if none of
        // those looked at is.
        if (entry.isEndKnown ? !isBeside : times.GetStretch(later) > times.GetStretch(entry)) return &later;
        if (!entry.isEndKnown && !next) next = &later;
    }
    return next;
}

// Each record in the stretch in which it began. One that was still recorded when the clock was set back ended
// in another, and its end is of the new time.
void PlaceByOrder(std::vector<TimedEntry>& entries, const Times& times, RecordHours& hours) {
    // A copy, because the loop moves the ends in hours.stretches while later entries must still be
    // compared with the limits as they were found.
    const std::vector<RecordHours::Stretch> stretches = hours.stretches;
    std::ranges::sort(entries, {}, [](const TimedEntry& each) { return std::tuple(each.camera, each.rank); });
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const TimedEntry& entry = entries[i];
        const TimedEntry* const next = FindNext(entries, i, times);
        const std::size_t first = times.GetStretch(entry);
        const std::size_t last = next ? times.GetStretch(*next) : times.GetLast(entry.end);
        ClockMoment end{first, entry.end};
        if (next && !entry.isEndKnown) {
            end = {last, next->start};
        } else if (last > first && entry.end > stretches[first + 1].begin) {
            // Say 2:00 to 3:00 came twice. A record from 1:30 to 2:40 whose follower begins at
            // 2:40 in the second round went on across the change, so its end is in that round. If
            // the follower begins at 2:00 instead, the record was over before the change and stays
            // in the first.
            const bool goesOn = next && IsNear(next->start, entry.end);
            const bool isOver = next && next->start < entry.end && !goesOn;
            const bool isLonger = entry.start < stretches[first + 1].begin &&
                                  entry.end > std::uint64_t{stretches[first].end} + kMostOverlap;
            if (goesOn || (isLonger && !isOver)) end.stretch = last;
        }
        hours.spans.push_back({{first, entry.start}, std::max(end, {first, entry.start}), entry.record});
        // The clock was set back after the end of what ended before.
        const bool isEnd = next && last > first && (end.stretch == first || !entry.isEndKnown);
        // Too long a record, or one whose assumed end is far off, says nothing about when the
        // clock was set back.
        if (!isEnd || entry.end > std::uint64_t{entry.start} + kMostSetBack) continue;
        RecordHours::Stretch& stretch = hours.stretches[first];
        stretch.end = std::max(stretch.end, entry.end);
        // The follower's earlier start shows the jump itself, so the end of this stretch counts as
        // known.
        stretch.isEndKnown |= next->start < entry.end && entry.isEndKnown;
    }
}

// ---- By times alone ----

// A camera that has records of one of both hours alone may have recorded them in either.
void PlaceByTimes(const std::vector<TimedEntry>& entries, const Times& times, RecordHours& hours) {
    for (auto first = entries.begin(); first != entries.end();) {
        const auto last = std::find_if(first, entries.end(),
                                       [&](const TimedEntry& each) { return each.camera != first->camera; });
        // Filled before any span is made, since a later entry may show that the camera has records
        // of several rounds.
        std::set<const RepeatedTime*> both;  // of which it has records of several hours
        for (auto entry = first; entry != last; ++entry)
            if (entry->round > 0) both.insert(times.FindFrom(entry->start));
        for (; first != last; ++first) {
            const std::size_t end = times.GetLast(first->end);
            const auto add = [&](std::size_t from, std::uint32_t start, std::size_t to) {
                hours.spans.push_back({{from, start}, {to, first->end}, first->record});
            };
            const RepeatedTime* const repeated = times.FindFrom(first->start);
            if (!repeated || repeated->begin >= first->end) {
                const std::size_t stretch = times.GetLast(first->start);
                add(stretch, first->start, stretch);
                continue;
            }
            const std::size_t stretch = repeated->firstStretch, rounds = repeated->rounds;
            if (both.contains(repeated)) {
                const bool isBefore = first->start < repeated->begin;
                const std::size_t own = isBefore ? stretch : stretch + std::min(first->round, rounds - 1);
                add(own, first->start, own);
                // What lies behind the repeated time gets a second span, in the last round: a
                // record of the first round from 2:30 to 3:30 also counts from 3:00 to 3:30 there,
                // if kMostOverlap is under half an hour.
                if (first->end > std::uint64_t{repeated->end} + kMostOverlap && end > own)
                    add(stretch + rounds - 1, repeated->end, end);
            } else if (first->start <= repeated->begin && first->end >= repeated->end) {
                // It covers the whole repeated time, so one span runs through all rounds.
                add(stretch, first->start, end);
            } else {
                // Any round is possible, so each gets a span. A record from 1:50 to 2:20 counts
                // from 1:50 in the first round, but from 2:00 in the second, which begins only
                // there.
                for (std::size_t round = 0; round < rounds; ++round)
                    add(stretch + round, round == 0 ? first->start : std::max(first->start, repeated->begin),
                        round + 1 < rounds ? stretch + round : std::max(end, stretch + round));
            }
        }
    }
}

}  // namespace

RecordHours FindRecordHours(std::span<const TimedRecord> records) {
    std::vector<TimedEntry> entries;
    entries.reserve(records.size());
    // An end before the start is raised to the start, and one more than kMostSetBack behind it
    // counts as not known. The sum is made in 64 bits, as it could overflow 32.
    for (const TimedRecord& record : records)
        entries.push_back(
            {.record = entries.size(),
             .partition = record.partition,
             .camera = record.camera,
             .start = record.start,
             .end = std::max(record.start, record.end),
             .isEndKnown = record.isEndKnown && record.end <= std::uint64_t{record.start} + kMostSetBack});
    // A single record without a partition takes the order from all of them.
    const bool hasOrder =
        std::ranges::none_of(records, [](const TimedRecord& each) { return each.partition < 0; });
    // Ranking sorts the entries its own way, so it must come before the sort by camera and time,
    // which also uses the ranks.
    if (hasOrder) Rank(entries, records);
    std::ranges::sort(entries, {}, [](const TimedEntry& each) {
        return std::tuple(each.camera, each.start, each.end, each.rank, each.record);
    });
    RecordHours hours;
    Repetitions repeated = FindRepeatedTimes(entries, hasOrder);
    // Must be asked before the repeated times are moved away below.
    hours.isGuess = !repeated.isOrder && !repeated.times.empty();
    const Times times(std::move(repeated.times), hours.stretches);
    repeated.isOrder ? PlaceByOrder(entries, times, hours) : PlaceByTimes(entries, times, hours);
    return hours;
}
