#include "desktop/playback/StepPlan.h"

#include <algorithm>
#include <utility>

StepPlan::StepPlan(std::map<int, std::vector<TimedRecord>> records) {
    for (auto& [window, each] : records) cameras_.emplace(window, std::move(each));
}

std::map<int, std::size_t> StepPlan::GetRecords(std::uint32_t time, const Ids& leftOut,
                                                std::optional<std::size_t> chosen) const {
    std::map<int, std::size_t> records;
    for (const auto& [window, camera] : cameras_)
        if (const auto record = camera.GetRecord(time, leftOut, chosen)) records.emplace(window, *record);
    return records;
}

std::optional<std::uint32_t> StepPlan::GetNext(std::uint32_t time, const Ids& leftOut) const {
    std::optional<std::uint32_t> next;
    for (const auto& [window, camera] : cameras_)
        if (const auto start = camera.GetNextStart(time, leftOut))
            next = std::min(next.value_or(*start), *start);
    return next;
}

std::optional<std::uint32_t> StepPlan::GetPrevious(std::uint32_t time, const Ids& leftOut) const {
    std::optional<std::uint32_t> previous;
    for (const auto& [window, camera] : cameras_)
        if (const auto end = camera.GetLastEnd(time, leftOut)) previous = std::max(previous, end);
    if (previous) --*previous;
    return previous;
}

StepPlan::Ids StepPlan::GetPassed(int window, std::size_t record, std::uint32_t time, std::uint32_t slack,
                                  bool isBackward) const {
    const auto found = cameras_.find(window);
    if (found == cameras_.end()) return {};
    const CameraPlan& camera = found->second;
    const auto [from, to] = camera.GetSpan(record);
    if (isBackward) {
        const std::uint32_t begun = std::max(from, time - std::min(time, slack));
        return camera.GetPassed(begun, std::max(begun, time), true);
    }
    const std::uint32_t over = std::min(to, time + slack);
    return camera.GetPassed(std::min(over, time), over);
}

bool StepPlan::IsDoubtful(std::uint32_t time) const {
    return std::ranges::any_of(cameras_, [&](const auto& each) { return each.second.IsDoubtful(time); });
}
