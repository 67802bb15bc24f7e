#include "desktop/playback/StepPlan.h"

#include <algorithm>
#include <iterator>
#include <tuple>

namespace {

// Recorders write the seconds before an event into its record, too, although the record before still holds
// them. What lies at the same time for longer was recorded by a clock that was set back.
constexpr std::uint32_t kOverlap = 60;
// Once it is known that it was, that holds for shorter records, too. This much both files of a change may
// hold.
constexpr std::uint32_t kChange = 2;
// By more than this no clock is set back: the end of such a record is wrong.
constexpr std::uint32_t kMostSetBack = 86'400;
// Nor does it show a time so often. The lists of damaged and of made-up disks can say so of all their
// records.
constexpr std::size_t kMostRounds = 1000;

}  // namespace

StepPlan::StepPlan(const std::vector<Record>& records) {
    for (std::size_t i = 0; i < records.size(); ++i)
        windows_[records[i].window].push_back(
            {.place = i, .start = records[i].start, .end = std::max(records[i].start, records[i].end)});
    std::vector<Repeated> repeated;
    for (auto& [window, entries] : windows_) {
        // Where two begin together, the one that ends first is the one after which the clock was set back.
        std::ranges::sort(entries, {},
                          [](const Entry& each) { return std::tuple(each.start, each.end, each.place); });
        std::ranges::copy(CountRounds(entries, kOverlap), std::back_inserter(repeated));
    }
    Divide(std::move(repeated));
    starts_.resize(records.size());
    for (auto& [window, entries] : windows_) {
        if (!repeated_.empty()) CountRounds(entries, kChange);
        for (const Entry& entry : entries) starts_[entry.place] = FindStart(entries, entry);
    }
}

// Tells what lies at the same time for longer than `overlap`.
std::vector<StepPlan::Repeated> StepPlan::CountRounds(Entries& entries, std::uint32_t overlap) {
    std::vector<Repeated> repeated;
    std::vector<std::uint32_t> ends;  // of the last record of each round
    std::uint32_t reach = 0;
    for (Entry& entry : entries) {
        const auto isBeside = [&](std::uint32_t end) {
            return std::min(entry.end, end) <= std::uint64_t{entry.start} + overlap ||
                   end > std::uint64_t{entry.start} + kMostSetBack;
        };
        if (std::ranges::all_of(ends, isBeside)) ends.clear();
        auto round = std::ranges::find_if(ends, isBeside);
        if (round == ends.end() && ends.size() == kMostRounds) --round;
        entry.round = static_cast<int>(round - ends.begin());
        if (entry.round > 0)
            repeated.push_back(
                {entry.start, std::min(entry.end, std::ranges::max(ends)), entry.round + 1, 0});
        if (round == ends.end())
            ends.push_back(entry.end);
        else
            *round = std::max(*round, entry.end);
        entry.reach = reach = std::max(reach, entry.end);
    }
    return repeated;
}

void StepPlan::Divide(std::vector<Repeated> repeated) {
    std::ranges::sort(repeated, {}, &Repeated::begin);
    for (const Repeated& each : repeated) {
        if (repeated_.empty() || each.begin > repeated_.back().end + kOverlap) {
            repeated_.push_back(each);
            continue;
        }
        Repeated& last = repeated_.back();
        last.end = std::max(last.end, each.end);
        last.rounds = std::max(last.rounds, each.rounds);
    }
    for (Repeated& each : repeated_) {
        each.firstStretch = stretches_.size() - 1;
        for (int round = 1; round < each.rounds; ++round) {
            stretches_.back().end = each.end;
            stretches_.push_back({.begin = each.begin});
        }
    }
}

// The end still belongs to it, unless time goes on there.
const StepPlan::Repeated* StepPlan::FindRepeated(const Moment& moment) const {
    for (const Repeated& each : repeated_) {
        const std::size_t last = each.firstStretch + static_cast<std::size_t>(each.rounds) - 1;
        if (moment.stretch < each.firstStretch || moment.stretch > last || moment.time < each.begin) continue;
        if (moment.time < each.end || moment.stretch < last) return &each;
    }
    return nullptr;
}

bool StepPlan::IsMeant(const Entries& entries, const Entry& entry, const Moment& moment) const {
    const Repeated* const repeated = FindRepeated(moment);
    if (!repeated) return true;
    const auto isOfLaterRound = [&](const Entry& each) {
        return each.round > 0 && each.start >= repeated->begin && each.start < repeated->end;
    };
    return std::ranges::none_of(entries, isOfLaterRound) ||
           std::min(entry.round, repeated->rounds - 1) ==
               static_cast<int>(moment.stretch - repeated->firstStretch);
}

StepPlan::Places StepPlan::GetRecords(const Moment& moment, const std::set<std::size_t>& leftOut) const {
    Places places;
    const std::uint32_t limit = stretches_.at(moment.stretch).end;
    for (const auto& [window, entries] : windows_) {
        auto entry = std::ranges::upper_bound(entries, moment.time, {}, &Entry::start);
        while (entry != entries.begin() && (--entry)->reach >= moment.time) {
            const bool isPast = entry->end <= moment.time && entry->start < moment.time;
            if (isPast || entry->start >= limit || leftOut.contains(entry->place) ||
                !IsMeant(entries, *entry, moment))
                continue;
            places.emplace(window, entry->place);
            break;
        }
    }
    return places;
}

StepPlan::Moment StepPlan::FindStart(const Entries& entries, const Entry& entry) const {
    Moment start{0, entry.start};
    while (start.stretch + 1 < stretches_.size() &&
           !(stretches_[start.stretch].Has(start.time) && IsMeant(entries, entry, start)))
        ++start.stretch;
    return start;
}

StepPlan::Moment StepPlan::GetMoment(std::uint32_t time, const Moment& near) const {
    if (stretches_.at(near.stretch).Has(time)) return {near.stretch, time};
    std::size_t stretch = 0;
    while (stretch + 1 < stretches_.size() && !stretches_[stretch].Has(time)) ++stretch;
    return {stretch, time};
}

StepPlan::Moment StepPlan::GetMomentAgain(std::uint32_t time, const Moment& before) const {
    const std::size_t next = std::min(before.stretch + 1, stretches_.size() - 1);
    return GetMoment(time, {stretches_[next].Has(time) ? next : before.stretch, time});
}

std::optional<StepPlan::Moment> StepPlan::GetNext(const Moment& moment) const {
    std::optional<Moment> next;
    const std::uint32_t limit = stretches_.at(moment.stretch).end;
    for (const auto& [window, entries] : windows_) {
        auto entry = std::ranges::upper_bound(entries, moment.time, {}, &Entry::start);
        for (; entry != entries.end() && entry->start < limit; ++entry) {
            const Moment start{moment.stretch, entry->start};
            if (!IsMeant(entries, *entry, start)) continue;
            if (!next || start < *next) next = start;
            break;
        }
    }
    if (next || moment.stretch + 1 == stretches_.size()) return next;
    const Moment again{moment.stretch + 1, stretches_[moment.stretch + 1].begin};
    return GetRecords(again).empty() ? GetNext(again) : again;
}
