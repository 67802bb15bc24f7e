#include "desktop/playback/StepPlan.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <tuple>
#include <utility>

StepPlan::StepPlan(const std::vector<Record>& records)
    : hours_(FindRecordHours(records)), starts_(records.size()) {
    std::vector<RecordHours::Span> spans = std::exchange(hours_.spans, {});
    // Where two begin together, the one that goes on longer is shown.
    std::ranges::sort(spans, {},
                      [](const auto& each) { return std::tuple(each.from, each.to, each.record); });
    // A record that may be of either hour begins in the first.
    for (const RecordHours::Span& span : spans | std::views::reverse) starts_[span.record] = span.from;
    for (const RecordHours::Span& span : spans) {
        const int window = records[span.record].camera;
        if (window < 0) continue;
        const Moment to = std::max(span.to, {span.from.stretch, span.from.time + 1});
        Entries& entries = windows_[window];
        const Moment reach = entries.empty() ? to : std::max(entries.back().reach, to);
        entries.push_back({span.from, to, span.record, reach});
        ends_.push_back(to);
    }
    std::ranges::sort(ends_);
}

StepPlan::Places StepPlan::GetRecords(const Moment& moment, const std::set<std::size_t>& leftOut,
                                      std::size_t chosen) const {
    Places places;
    for (const auto& [window, entries] : windows_) {
        auto entry = std::ranges::upper_bound(entries, moment, {}, &Entry::from);
        while (entry != entries.begin() && (--entry)->reach > moment) {
            if (entry->to <= moment || leftOut.contains(entry->place)) continue;
            if (entry->place == chosen)
                places[window] = chosen;
            else
                places.emplace(window, entry->place);
            if (chosen == kNone || entry->place == chosen) break;
        }
    }
    return places;
}

StepPlan::Moment StepPlan::GetMoment(std::uint32_t time, const Moment& near) const {
    const auto& stretches = hours_.stretches;
    if (stretches.at(near.stretch).Has(time)) return {near.stretch, time};
    const auto found = std::ranges::upper_bound(stretches, time, {}, &RecordHours::Stretch::end);
    return {static_cast<std::size_t>(std::min(found, std::prev(stretches.end())) - stretches.begin()), time};
}

StepPlan::Moment StepPlan::GetMomentAgain(std::uint32_t time, const Moment& before) const {
    const std::size_t next = std::min(before.stretch + 1, hours_.stretches.size() - 1);
    return GetMoment(time, {hours_.stretches[next].Has(time) ? next : before.stretch, time});
}

StepPlan::Moment StepPlan::GetMomentBefore(std::uint32_t time, const Moment& again) const {
    const std::size_t last = again.stretch - std::min<std::size_t>(again.stretch, 1);
    return GetMoment(time, {hours_.stretches[last].Has(time) ? last : again.stretch, time});
}

std::optional<StepPlan::Moment> StepPlan::GetNext(const Moment& moment) const {
    std::optional<Moment> next;
    for (const auto& [window, entries] : windows_) {
        const auto entry = std::ranges::upper_bound(entries, moment, {}, &Entry::from);
        if (entry != entries.end() && (!next || entry->from < *next)) next = entry->from;
    }
    // Some records go on while the clock is set back.
    if (moment.stretch + 1 == hours_.stretches.size()) return next;
    const Moment again{moment.stretch + 1, hours_.stretches[moment.stretch + 1].begin};
    return (!next || again < *next) && !GetRecords(again).empty() ? again : next;
}

std::optional<StepPlan::Moment> StepPlan::GetPrevious(const Moment& moment) const {
    const auto justBefore = [this](const Moment& end) {
        if (!IsBegun(end)) return Moment{end.stretch, end.time - 1};
        return Moment{end.stretch - 1, hours_.stretches[end.stretch - 1].end - 1};
    };
    std::optional<Moment> previous;
    const auto end = std::ranges::upper_bound(ends_, moment);
    if (end != ends_.begin()) previous = justBefore(*std::prev(end));
    // Some records had gone on while the clock was set back.
    if (moment.stretch == 0) return previous;
    const Moment before = justBefore({moment.stretch, hours_.stretches[moment.stretch].begin});
    return (!previous || before > *previous) && !GetRecords(before).empty() ? before : previous;
}

bool StepPlan::IsOver(const Moment& moment) const {
    const RecordHours::Stretch& stretch = hours_.stretches.at(moment.stretch);
    if (moment.time < stretch.end) return false;
    if (stretch.isEndKnown) return true;
    // What went on meanwhile tells when it was.
    const Moment again{moment.stretch + 1, hours_.stretches.at(moment.stretch + 1).begin};
    return std::ranges::none_of(GetRecords(again),
                                [&](const auto& each) { return starts_[each.second] < moment; });
}

bool StepPlan::IsDoubtful(const Moment& moment) const {
    const auto& stretches = hours_.stretches;
    const auto has = [&](std::size_t stretch) {
        return stretch < stretches.size() && stretches[stretch].Has(moment.time);
    };
    return hours_.isGuess && has(moment.stretch) && (has(moment.stretch - 1) || has(moment.stretch + 1));
}
