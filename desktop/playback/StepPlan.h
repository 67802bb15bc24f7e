#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "desktop/records/CameraPlan.h"

// What all cameras that play in step have at a moment, each by its CameraPlan, and where time goes on. All
// times are real.
//
// It plays nothing and asks nobody.
class StepPlan {
public:
    using Ids = CameraPlan::Ids;

    StepPlan() = default;
    // Records by their windows. Their ids tell them apart in all of these.
    explicit StepPlan(std::map<int, std::vector<TimedRecord>> records);

    bool IsEmpty() const { return cameras_.empty(); }

    // What each window shows, without those that show nothing.
    std::map<int, std::size_t> GetRecords(std::uint32_t time, const Ids& leftOut = {},
                                          std::optional<std::size_t> chosen = {}) const;
    // The first moment behind this one at which a record begins; none behind the last.
    std::optional<std::uint32_t> GetNext(std::uint32_t time, const Ids& leftOut = {}) const;
    // The last one before this at which a record ends: there it begins for who goes back.
    std::optional<std::uint32_t> GetPrevious(std::uint32_t time, const Ids& leftOut = {}) const;
    // What is over with the record that a window has played up to this moment, or back to it.
    Ids GetPassed(int window, std::size_t record, std::uint32_t time, std::uint32_t slack,
                  bool isBackward) const;
    bool IsDoubtful(std::uint32_t time) const;

private:
    std::map<int, CameraPlan> cameras_;  // by their windows
};
