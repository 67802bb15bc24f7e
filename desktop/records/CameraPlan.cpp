#include "desktop/records/CameraPlan.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <tuple>
#include <utility>

TimedRecord GetTimes(const RecordRow& row, std::size_t id) {
    return {.id = id,
            .start = row.GetRealStart(),
            .end = row.GetRealEnd(),
            .isEndKnown = row.isEndKnown,
            .type = row.diskType};
}

CameraPlan::CameraPlan(std::vector<TimedRecord> records) {
    std::ranges::sort(records, {}, [](const TimedRecord& each) { return std::tuple(each.start, each.id); });
    std::map<int, std::vector<std::uint32_t>> starts;  // by types
    for (const TimedRecord& record : records) starts[record.type].push_back(record.start);
    const auto getNextStart = [&](int type, std::uint32_t time) {
        const std::vector<std::uint32_t>& all = starts[type];
        const auto next = std::ranges::upper_bound(all, time);
        return next == all.end() ? time + kDay : std::min(*next, time + kDay);
    };
    std::uint32_t reach = 0;
    for (const auto& [id, start, end, isEndKnown, type] : records) {
        // Nobody noted an end where the power went or the clock was set back. A recorder writes one record of
        // a type at a time, and a continuous one as soon as it is on again.
        constexpr int kContinuous = 0;
        const bool hasEnd = isEndKnown && end <= start + kDay;
        const std::uint32_t to = hasEnd
                                     ? std::max(end, start + 1)
                                     : std::min(getNextStart(type, start), getNextStart(kContinuous, start));
        reach = std::max(reach, to);
        entries_.push_back(
            {.from = start, .to = to, .reach = reach, .id = id, .type = type, .hasEnd = hasEnd});
    }
    FindRows();
}

void CameraPlan::FindRows() {
    std::map<std::pair<int, std::uint32_t>, std::size_t>
        ending;  // rows, by types and by ends of their records
    for (Entry& entry : entries_) {
        entry.row = rows_.size();
        for (auto end = ending.lower_bound({entry.type, entry.from - std::min(entry.from, kChange)});
             end != ending.end() && end->first <= std::pair(entry.type, entry.from + kChange); ++end)
            entry.row = std::min(entry.row, end->second);
        if (entry.row == rows_.size()) rows_.emplace_back(entry.from, entry.to);
        std::uint32_t& to = rows_[entry.row].second;
        to = std::max(to, entry.to);
        std::size_t& first = ending.try_emplace({entry.type, entry.to}, entry.row).first->second;
        first = std::min(first, entry.row);
    }
}

template <typename Use>
void CameraPlan::ForEachAt(std::uint32_t time, Use use) const {
    auto entry = std::ranges::upper_bound(entries_, time, {}, &Entry::from);
    while (entry != entries_.begin() && (--entry)->reach >= time)
        if (entry->to >= time && !use(*entry)) return;
}

std::optional<std::size_t> CameraPlan::GetRecord(std::uint32_t time, const Ids& leftOut,
                                                 std::optional<std::size_t> chosen) const {
    const Entry* best = nullptr;
    ForEachAt(time, [&](const Entry& entry) {
        if (entry.to == time || leftOut.contains(entry.id)) return true;
        const bool isChosen = entry.id == chosen;
        const auto goesOn = [](const Entry& each) { return each.hasEnd ? each.to : each.from; };
        // Of those that end together it is the longest.
        if (isChosen || !best || goesOn(entry) + kChange >= goesOn(*best)) best = &entry;
        return !isChosen;
    });
    return best ? std::optional(best->id) : std::nullopt;
}

std::pair<std::uint32_t, std::uint32_t> CameraPlan::GetSpan(std::size_t record) const {
    const auto found = std::ranges::find(entries_, record, &Entry::id);
    return found == entries_.end() ? std::pair<std::uint32_t, std::uint32_t>()
                                   : std::pair(found->from, found->to);
}

std::optional<std::size_t> CameraPlan::GetNext(std::size_t record, const Ids& leftOut) const {
    const auto found = std::ranges::find(entries_, record, &Entry::id);
    if (found == entries_.end()) return {};
    const auto [from, to] = std::pair(found->from, found->to);
    for (auto same = std::next(found); same != entries_.end() && same->from <= from + kChange; ++same)
        if (IsNear(same->to, to) && !leftOut.contains(same->id)) return same->id;
    Ids passed = GetPassed(from, to);
    passed.insert(leftOut.begin(), leftOut.end());
    passed.insert(record);
    // The next file may begin a second later, while an event beside both goes on.
    for (const std::uint32_t second : {1, 0})
        if (const auto next = GetRecord(to + second, passed)) return next;
    const auto start = GetNextStart(to, passed);
    return start ? GetRecord(*start, passed) : std::nullopt;
}

CameraPlan::Ids CameraPlan::GetPassed(std::uint32_t first, std::uint32_t last, bool isBackward) const {
    Ids passed;
    auto entry = std::ranges::upper_bound(entries_, last, {}, &Entry::from);
    while (entry != entries_.begin() && (--entry)->reach > first) {
        const bool isOver = isBackward ? entry->from + kChange >= first && entry->to > first + kChange
                                       : entry->to <= last + kChange && entry->from + kChange < last;
        if (isOver) passed.insert(entry->id);
    }
    return passed;
}

std::optional<std::uint32_t> CameraPlan::GetNextStart(std::uint32_t time, const Ids& leftOut) const {
    auto entry = std::ranges::upper_bound(entries_, time, {}, &Entry::from);
    while (entry != entries_.end() && leftOut.contains(entry->id)) ++entry;
    return entry == entries_.end() ? std::nullopt : std::optional(entry->from);
}

std::optional<std::uint32_t> CameraPlan::GetLastEnd(std::uint32_t time, const Ids& leftOut) const {
    std::optional<std::uint32_t> last;
    auto entry = std::ranges::upper_bound(entries_, time, {}, &Entry::from);
    while (entry != entries_.begin()) {
        --entry;
        if (last && entry->reach <= *last) break;
        if (entry->to <= time && !leftOut.contains(entry->id))
            last = std::max(last.value_or(entry->to), entry->to);
    }
    return last;
}

CameraPlan::Ids CameraPlan::GetAll(std::uint32_t time) const {
    std::vector<const Entry*> found;
    ForEachAt(time, [&](const Entry& entry) { return found.push_back(&entry), true; });
    Ids all;
    for (const Entry* const entry : found) {
        const std::uint32_t newest = found.front()->from;
        if (entry->from == newest || entry->to > newest + kMostOverlap) all.insert(entry->id);
    }
    return all;
}

bool CameraPlan::IsDoubtful(std::uint32_t time) const {
    const auto isInside = [](const Span& inner, const Span& outer) {
        return outer.first <= inner.first + kChange && inner.second <= outer.second + kChange;
    };
    const auto areBeside = [&](const Span& a, const Span& b) { return !isInside(a, b) && !isInside(b, a); };
    std::map<int, const Entry*> longest;  // of each type
    bool isDoubtful = false;
    ForEachAt(time, [&](const Entry& entry) {
        const Entry*& other = longest.try_emplace(entry.type, &entry).first->second;
        const Span times(entry.from, entry.to), others(other->from, other->to);
        const bool isSame = isInside(times, others) && isInside(others, times);
        const bool isBeside = areBeside(times, others) && areBeside(rows_[entry.row], rows_[other->row]) &&
                              other->from + kMostOverlap < entry.to;
        isDoubtful = &entry != other && (isSame || isBeside);
        if (entry.to > other->to) other = &entry;
        return !isDoubtful;
    });
    return isDoubtful;
}
