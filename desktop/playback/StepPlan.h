#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "desktop/records/CameraPlan.h"

// Cameras that play in step follow one clock, that of their recorder. This tells what all of them have at a
// moment, each by its CameraPlan, and where time goes on.
//
// Time runs forward. Only where the recorder's clock was set back it shows an hour twice, and both are
// played.
//
// It plays nothing and asks nobody.
class StepPlan {
public:
    using Moment = ClockMoment;
    using Ids = CameraPlan::Ids;

    StepPlan() = default;
    // Records by their windows. Their ids tell them apart in all of these.
    explicit StepPlan(std::map<int, std::vector<TimedRecord>> records);

    bool IsEmpty() const { return cameras_.empty(); }

    // What each window shows, without those that show nothing.
    std::map<int, std::size_t> GetRecords(const Moment& moment, const Ids& leftOut = {},
                                          std::optional<std::size_t> chosen = {}) const;
    // Where the clock showed this time and something was recorded, the hour of `near` if that has it. Else
    // where the next record begins; none behind the last.
    std::optional<Moment> Find(std::uint32_t time, const Moment& near) const;
    // The first moment behind this one at which a record begins; none behind the last.
    std::optional<Moment> GetNext(const Moment& moment, const Ids& leftOut = {}) const;
    // The last one before this at which a record ends: there it begins for who goes back.
    std::optional<Moment> GetPrevious(const Moment& moment, const Ids& leftOut = {}) const;
    // What is over with the record that a window has played up to this moment, or back to it.
    Ids GetPassed(int window, std::size_t record, const Moment& moment, std::uint32_t slack,
                  bool isBackward) const;
    bool IsDoubtful(const Moment& moment) const;

private:
    std::map<int, CameraPlan> cameras_;  // by their windows
    std::size_t changes_ = 0;            // of the clock, in all
};
