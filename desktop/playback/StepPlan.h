#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "desktop/records/RecordHours.h"

// Cameras that play in step follow one clock, that of their recorder. This tells which record each window
// shows at a moment, and where time goes on. Cameras change files when they like, and some record only now
// and then.
//
// Time runs forward. Only where the recorder's clock was set back does it show an hour twice, and both are
// played: a moment is a time in one of the stretches between two such changes, as FindRecordHours tells them.
//
// It plays nothing and asks nobody.
class StepPlan {
public:
    using Record = TimedRecord;  // its camera is its window; those below 0 have none, but tell of the clock
    using Moment = ClockMoment;
    using Places = std::map<int, std::size_t>;  // of records, by their windows

    StepPlan() = default;
    // In any order; they are known by their places from then on.
    explicit StepPlan(const std::vector<Record>& records);

    bool IsEmpty() const { return windows_.empty(); }

    // What each window shows, without those that show nothing. Where a camera changes files it is the new
    // one, unless the `chosen` one holds the moment, too. Some records may have to be left out: they ended
    // before their time.
    static constexpr std::size_t kNone = SIZE_MAX;
    Places GetRecords(const Moment& moment, const std::set<std::size_t>& leftOut = {},
                      std::size_t chosen = kNone) const;
    const Moment& GetStart(std::size_t record) const { return starts_.at(record); }
    // With this time, in the stretch of `near` where that has it.
    Moment GetMoment(std::uint32_t time, const Moment& near) const;
    // With this time after the clock was set back, or before that, which may have happened inside of records.
    Moment GetMomentAgain(std::uint32_t time, const Moment& before) const;
    Moment GetMomentBefore(std::uint32_t time, const Moment& again) const;
    // The first one behind this at which a record begins; none behind the last.
    std::optional<Moment> GetNext(const Moment& moment) const;
    // The last one before this at which a record ends: there it begins for who goes back.
    std::optional<Moment> GetPrevious(const Moment& moment) const;
    // Whether the clock was set back by then: nothing more of this stretch is to come.
    bool IsOver(const Moment& moment) const;
    // The same for who goes back.
    bool IsBegun(const Moment& moment) const {
        return moment.stretch > 0 && moment.time <= hours_.stretches.at(moment.stretch).begin;
    }
    // Whether windows may show different hours then: nothing told them apart.
    bool IsDoubtful(const Moment& moment) const;

private:
    struct Entry {
        Moment from, to;
        std::size_t place = 0;
        Moment reach;  // the latest end up to here
    };
    using Entries = std::vector<Entry>;  // of one window, in the order of their beginnings

    RecordHours hours_;  // without its spans
    std::map<int, Entries> windows_;
    std::vector<Moment> starts_;  // of the records, by their places
    std::vector<Moment> ends_;    // of those that have a window, in their order
};
