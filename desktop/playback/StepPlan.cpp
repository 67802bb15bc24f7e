#include "desktop/playback/StepPlan.h"

#include <algorithm>
#include <utility>

StepPlan::StepPlan(std::map<int, std::vector<TimedRecord>> records) {
    for (auto& [window, each] : records) {
        for (const TimedRecord& record : each) changes_ = std::max(changes_, record.start.changes);
        cameras_.emplace(window, std::move(each));
    }
}

std::map<int, std::size_t> StepPlan::GetRecords(const Moment& moment, const Ids& leftOut,
                                                std::optional<std::size_t> chosen) const {
    std::map<int, std::size_t> records;
    for (const auto& [window, camera] : cameras_)
        if (const auto record = camera.GetRecord(moment, leftOut, chosen)) records.emplace(window, *record);
    return records;
}

std::optional<StepPlan::Moment> StepPlan::Find(std::uint32_t time, const Moment& near) const {
    if (!GetRecords({near.changes, time}).empty()) return Moment{near.changes, time};
    std::optional<Moment> next;
    for (std::size_t changes = 0; changes <= changes_; ++changes) {
        const Moment moment{changes, time};
        if (!GetRecords(moment).empty()) return moment;
        const auto start = GetNext(moment);
        if (start && start->changes == changes && (!next || start->time < next->time)) next = start;
    }
    return next;
}

std::optional<StepPlan::Moment> StepPlan::GetNext(const Moment& moment, const Ids& leftOut) const {
    std::optional<Moment> next;
    for (const auto& [window, camera] : cameras_)
        if (const auto start = camera.GetNextStart(moment, leftOut))
            next = std::min(next.value_or(*start), *start);
    return next;
}

std::optional<StepPlan::Moment> StepPlan::GetPrevious(const Moment& moment, const Ids& leftOut) const {
    std::optional<Moment> previous;
    for (const auto& [window, camera] : cameras_)
        if (const auto end = camera.GetLastEnd(moment, leftOut)) previous = std::max(previous, end);
    if (previous) --previous->time;
    return previous;
}

StepPlan::Ids StepPlan::GetPassed(int window, std::size_t record, const Moment& moment, std::uint32_t slack,
                                  bool isBackward) const {
    const auto found = cameras_.find(window);
    if (found == cameras_.end()) return {};
    const CameraPlan& camera = found->second;
    const auto [from, to] = camera.GetSpan(record);
    if (isBackward) {
        const Moment begun = std::max(from, {moment.changes, moment.time - std::min(moment.time, slack)});
        return camera.GetPassed(begun, std::max(begun, moment), true);
    }
    const Moment over = std::min(to, {moment.changes, moment.time + slack});
    return camera.GetPassed(std::min(over, moment), over);
}

bool StepPlan::IsDoubtful(const Moment& moment) const {
    return std::ranges::any_of(cameras_, [&](const auto& each) { return each.second.IsDoubtful(moment); });
}
