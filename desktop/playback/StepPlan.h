#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

// Cameras that play in step follow one clock, that of their recorder. This tells which record each window
// shows at a moment, and where time goes on. Cameras change files when they like, and some record only now
// and then.
//
// Time runs forward. Only where the recorder's clock was set back does it show an hour twice, and both are
// played: a moment is a time in one of the stretches between two such changes. They are told by records of
// one camera that lie at the same time. A camera that has records of one of both hours alone shows them in
// both.
//
// Times are seconds since 1970. It plays nothing and asks nobody.
class StepPlan {
public:
    struct Record {
        int window = 0;
        std::uint32_t start = 0, end = 0;
    };
    struct Moment {
        std::size_t stretch = 0;
        std::uint32_t time = 0;
        auto operator<=>(const Moment&) const = default;
    };
    using Places = std::map<int, std::size_t>;  // of records, by their windows

    StepPlan() = default;
    // In any order; they are known by their places from then on.
    explicit StepPlan(const std::vector<Record>& records);

    bool IsEmpty() const { return windows_.empty(); }

    // What each window shows, without those that show nothing. Where a camera changes files it is the new
    // one. Some records may have to be left out: they ended before their time.
    Places GetRecords(const Moment& moment, const std::set<std::size_t>& leftOut = {}) const;
    const Moment& GetStart(std::size_t record) const { return starts_.at(record); }
    // With this time, in the stretch of `near` where that has it.
    Moment GetMoment(std::uint32_t time, const Moment& near) const;
    // With this time after the clock was set back, which may have happened inside of records.
    Moment GetMomentAgain(std::uint32_t time, const Moment& before) const;
    // The first one behind this at which a record begins; none behind the last.
    std::optional<Moment> GetNext(const Moment& moment) const;
    // Whether the clock was set back by then: nothing more of this stretch is to come.
    bool IsOver(const Moment& moment) const { return moment.time >= stretches_.at(moment.stretch).end; }

private:
    struct Entry {
        std::size_t place = 0;
        std::uint32_t start = 0, end = 0;
        int round = 0;            // how often the clock had shown this time to its camera before
        std::uint32_t reach = 0;  // the latest end up to here
    };
    using Entries = std::vector<Entry>;  // of one window, in the order of their starts
    // A time that the clock showed more than once.
    struct Repeated {
        std::uint32_t begin = 0, end = 0;
        int rounds = 1;
        std::size_t firstStretch = 0;
    };
    struct Stretch {
        std::uint32_t begin = 0, end = UINT32_MAX;
        bool Has(std::uint32_t time) const { return begin <= time && time < end; }
    };

    static std::vector<Repeated> CountRounds(Entries& entries, std::uint32_t overlap);
    void Divide(std::vector<Repeated> repeated);
    const Repeated* FindRepeated(const Moment& moment) const;
    bool IsMeant(const Entries& entries, const Entry& entry, const Moment& moment) const;
    Moment FindStart(const Entries& entries, const Entry& entry) const;

    std::map<int, Entries> windows_;
    std::vector<Moment> starts_;  // of the records, by their places
    std::vector<Repeated> repeated_;
    std::vector<Stretch> stretches_{Stretch{}};
};
