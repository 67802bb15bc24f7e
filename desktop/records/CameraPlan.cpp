#include "desktop/records/CameraPlan.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <tuple>
#include <utility>

namespace {

ClockMoment Behind(const ClockMoment& moment, std::uint32_t seconds) {
    return {moment.changes, moment.time + seconds};
}

}  // namespace

TimedRecord GetTimes(const RecordRow& row, std::size_t id) {
    return {.id = id,
            .start = {row.clockChanges, row.start.ToTime()},
            .end = row.end.ToTime(),
            .isEndKnown = row.isEndKnown,
            .type = row.diskType};
}

CameraPlan::CameraPlan(std::vector<TimedRecord> records) {
    std::ranges::sort(records, {}, [](const TimedRecord& each) { return std::tuple(each.start, each.id); });
    std::map<int, ClockMoment> next;  // beginnings, by types: a recorder writes one record of each at a time
    for (const TimedRecord& record : records | std::views::reverse) {
        Entry entry{.from = record.start, .id = record.id, .type = record.type};
        entry.hasEnd = record.end <= std::uint64_t{record.start.time} + kDay;
        entry.to =
            Behind(record.start,
                   entry.hasEnd ? std::max(record.end, record.start.time + 1) - record.start.time : kDay);
        const auto found = next.try_emplace(record.type, record.start).first;
        const ClockMoment following = std::exchange(found->second, record.start);
        if (following.changes > record.start.changes && following.time <= record.start.time + kDay) {
            // The clock was set back before the next one. This one went on meanwhile if that began at its
            // end, and it may have if nobody noted one.
            entry.hasEnd = entry.hasEnd && record.isEndKnown;
            if (!entry.hasEnd || IsNear(following.time, record.end)) entry.to = following;
        } else if (!entry.hasEnd && following > record.start) {
            entry.to = std::min(entry.to, following);
        }
        entries_.push_back(entry);
    }
    std::ranges::reverse(entries_);
    ClockMoment reach;
    for (Entry& entry : entries_) entry.reach = reach = std::max(reach, entry.to);
    FindRows();
}

void CameraPlan::FindRows() {
    std::map<std::pair<int, ClockMoment>, std::size_t> ending;  // rows, by types and by ends of their records
    for (Entry& entry : entries_) {
        entry.row = rows_.size();
        const ClockMoment near{entry.from.changes, entry.from.time - std::min(entry.from.time, kChange)};
        for (auto end = ending.lower_bound({entry.type, near});
             end != ending.end() && end->first <= std::pair(entry.type, Behind(entry.from, kChange)); ++end)
            entry.row = std::min(entry.row, end->second);
        if (entry.row == rows_.size()) rows_.emplace_back(entry.from, entry.to);
        ClockMoment& to = rows_[entry.row].second;
        to = std::max(to, entry.to);
        std::size_t& first = ending.try_emplace({entry.type, entry.to}, entry.row).first->second;
        first = std::min(first, entry.row);
    }
}

template <typename Use>
void CameraPlan::ForEachAt(const ClockMoment& moment, Use use) const {
    auto entry = std::ranges::upper_bound(entries_, moment, {}, &Entry::from);
    while (entry != entries_.begin() && (--entry)->reach >= moment)
        if (entry->to >= moment && !use(*entry)) return;
}

std::optional<std::size_t> CameraPlan::GetRecord(const ClockMoment& moment, const Ids& leftOut,
                                                 std::optional<std::size_t> chosen) const {
    const Entry* best = nullptr;
    ForEachAt(moment, [&](const Entry& entry) {
        if (entry.to == moment || leftOut.contains(entry.id)) return true;
        const bool isChosen = entry.id == chosen;
        const auto goesOn = [](const Entry& each) { return each.hasEnd ? each.to : each.from; };
        // Of those that end together it is the longest.
        if (isChosen || !best || Behind(goesOn(entry), kChange) >= goesOn(*best)) best = &entry;
        return !isChosen;
    });
    return best ? std::optional(best->id) : std::nullopt;
}

std::pair<ClockMoment, ClockMoment> CameraPlan::GetSpan(std::size_t record) const {
    const auto found = std::ranges::find(entries_, record, &Entry::id);
    return found == entries_.end() ? std::pair<ClockMoment, ClockMoment>()
                                   : std::pair(found->from, found->to);
}

std::optional<std::size_t> CameraPlan::GetNext(std::size_t record, const Ids& leftOut) const {
    const auto found = std::ranges::find(entries_, record, &Entry::id);
    if (found == entries_.end()) return {};
    const auto [from, to] = std::pair(found->from, found->to);
    for (auto same = std::next(found); same != entries_.end() && same->from <= Behind(from, kChange); ++same)
        if (IsNear(same->to.time, to.time) && same->to.changes == to.changes && !leftOut.contains(same->id))
            return same->id;
    Ids passed = GetPassed(from, to);
    passed.insert(leftOut.begin(), leftOut.end());
    passed.insert(record);
    // The next file may begin a second later, while an event beside both goes on.
    for (const std::uint32_t second : {1, 0})
        if (const auto next = GetRecord(Behind(to, second), passed)) return next;
    const auto start = GetNextStart(to, passed);
    return start ? GetRecord(*start, passed) : std::nullopt;
}

CameraPlan::Ids CameraPlan::GetPassed(const ClockMoment& first, const ClockMoment& last,
                                      bool isBackward) const {
    Ids passed;
    auto entry = std::ranges::upper_bound(entries_, last, {}, &Entry::from);
    while (entry != entries_.begin() && (--entry)->reach > first) {
        const bool isOver = isBackward
                                ? Behind(entry->from, kChange) >= first && entry->to > Behind(first, kChange)
                                : entry->to <= Behind(last, kChange) && Behind(entry->from, kChange) < last;
        if (isOver) passed.insert(entry->id);
    }
    return passed;
}

std::optional<ClockMoment> CameraPlan::GetNextStart(const ClockMoment& moment, const Ids& leftOut) const {
    auto entry = std::ranges::upper_bound(entries_, moment, {}, &Entry::from);
    while (entry != entries_.end() && leftOut.contains(entry->id)) ++entry;
    return entry == entries_.end() ? std::nullopt : std::optional(entry->from);
}

std::optional<ClockMoment> CameraPlan::GetLastEnd(const ClockMoment& moment, const Ids& leftOut) const {
    std::optional<ClockMoment> last;
    auto entry = std::ranges::upper_bound(entries_, moment, {}, &Entry::from);
    while (entry != entries_.begin()) {
        --entry;
        if (last && entry->reach <= *last) break;
        if (entry->to <= moment && !leftOut.contains(entry->id))
            last = std::max(last.value_or(entry->to), entry->to);
    }
    return last;
}

CameraPlan::Ids CameraPlan::GetAll(const ClockMoment& moment) const {
    std::vector<const Entry*> found;
    ForEachAt(moment, [&](const Entry& entry) { return found.push_back(&entry), true; });
    Ids all;
    for (const Entry* const entry : found) {
        const ClockMoment& newest = found.front()->from;
        if (entry->from == newest || entry->to > Behind(newest, kMostOverlap)) all.insert(entry->id);
    }
    return all;
}

bool CameraPlan::IsDoubtful(const ClockMoment& moment) const {
    const auto isInside = [](const Span& inner, const Span& outer) {
        return outer.first <= Behind(inner.first, kChange) && inner.second <= Behind(outer.second, kChange);
    };
    const auto areBeside = [&](const Span& a, const Span& b) { return !isInside(a, b) && !isInside(b, a); };
    std::map<int, const Entry*> longest;  // of each type
    bool isDoubtful = false;
    ForEachAt(moment, [&](const Entry& entry) {
        const Entry*& other = longest.try_emplace(entry.type, &entry).first->second;
        const Span times(entry.from, entry.to), others(other->from, other->to);
        const bool isSame = isInside(times, others) && isInside(others, times);
        const bool isBeside = areBeside(times, others) && areBeside(rows_[entry.row], rows_[other->row]) &&
                              Behind(other->from, kMostOverlap) < entry.to;
        isDoubtful = &entry != other && (isSame || isBeside);
        if (entry.to > other->to) other = &entry;
        return !isDoubtful;
    });
    return isDoubtful;
}
