#include "desktop/records/RepeatedTimes.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <ranges>
#include <utility>

namespace {

// No clock shows a time so often. The lists of damaged and of made-up disks can say so of all their records.
constexpr std::size_t kMostRounds = 16;

std::uint64_t LengthOf(const TimedEntry& entry) { return entry.end - entry.start; }

// Whether both were recorded at once, or else by a clock that was set back in between. `later` didn't begin
// before the other one.
bool AreAtOnce(const TimedEntry& entry, const TimedEntry& later, std::uint32_t overlap) {
    if (entry.end > std::uint64_t{later.start} + kMostSetBack) return false;
    // Where nobody noted an end, it would be over at once.
    const bool isSame = IsNear(entry.end, later.end) || !entry.isEndKnown || !later.isEndKnown;
    return (isSame && IsNear(entry.start, later.start) && LengthOf(later) > 0) ||
           std::min(entry.end, later.end) > std::uint64_t{later.start} + overlap;
}

template <typename Entry, typename Use>
void ForEachCamera(std::span<Entry> entries, Use use) {
    for (auto first = entries.begin(); first != entries.end();) {
        const auto last = std::find_if(first, entries.end(),
                                       [&](const Entry& each) { return each.camera != first->camera; });
        use(std::span<Entry>(first, last));
        first = last;
    }
}

// ---- Events ----

// Events have records of their own, beside the continuous ones of their camera. They are no sign of a clock
// that was set back.
struct Beside {
    enum Kind { no, atEnd, yes };
    Kind kind = no;
    std::size_t longer = 0;  // the place of the record beside which it lies
};

std::vector<Beside> FindEvents(std::span<const TimedEntry> camera) {
    std::vector<Beside> found(camera.size());
    // Another one that begins at this time and ends no earlier than that.
    const auto begins = [&](std::size_t but, std::uint32_t start, std::uint32_t end) {
        constexpr int kMost = 8;  // are asked, or thousands in one second would take for ever
        auto each =
            std::ranges::lower_bound(camera, start - std::min(start, kChange), {}, &TimedEntry::start);
        for (int i = 0; i < kMost && each != camera.end() && IsNear(each->start, start); ++i, ++each)
            if (each - camera.begin() != std::ptrdiff_t(but) && each->end >= end) return true;
        return false;
    };
    const auto hasEnd = [](const TimedEntry& entry) { return LengthOf(entry) <= kMostSetBack; };
    std::size_t longest = 0, next = 0;  // the one that goes on longest of those that began before
    for (std::size_t i = 0; i < camera.size(); ++i) {
        const TimedEntry& entry = camera[i];
        for (; camera[next].start < entry.start; ++next)
            if (hasEnd(camera[next]) && (camera[next].end > camera[longest].end || !hasEnd(camera[longest])))
                longest = next;
        const TimedEntry& before = camera[longest];
        const bool isBehind = before.start < entry.start && hasEnd(before);
        if (isBehind && before.end > entry.end + kChange)
            found[i] = {Beside::yes, longest};
        else if (isBehind && IsNear(before.end, entry.end))
            found[i] = {IsNear(before.start, entry.start) ? Beside::no : Beside::atEnd, longest};
        else if (isBehind && before.end > entry.start && LengthOf(entry) < LengthOf(before) &&
                 begins(i, before.end, entry.end - std::min(entry.end, kChange)))
            found[i] = {Beside::yes, longest};  // over the change of two files
        else if (begins(i, entry.start, entry.end + kChange + 1))
            found[i] = {Beside::atEnd, i};
    }
    return found;
}

// The clock was set back after a record of this rank began, and before one of that.
struct Sign {
    std::size_t before = 0, behind = 0;
    std::uint32_t begin = 0, end = 0;  // the time that it showed again, or a part of that
    bool isEndKnown = true;
    int camera = 0;
};

// Records of one camera that lie at the same time. Where one is much shorter it may be that of an event, so
// that another camera must show the same, if there is one.
std::vector<Sign> FindAtOnce(std::span<const TimedEntry> entries) {
    std::vector<Sign> signs, doubtful;
    ForEachCamera(entries, [&](std::span<const TimedEntry> camera) {
        const std::vector<Beside> events = FindEvents(camera);
        std::size_t last = 0;
        for (std::size_t i = 1; i < camera.size(); ++i) {
            const TimedEntry &entry = camera[last], &later = camera[i];
            if (events[i].kind == Beside::yes) continue;
            if (AreAtOnce(entry, later, kMostOverlap)) {
                const auto [shorter, longer] = std::minmax({LengthOf(entry), LengthOf(later)});
                const bool isSure =
                    events[i].kind == Beside::no && events[last].kind == Beside::no && 2 * shorter >= longer;
                const auto [before, behind] = std::minmax({entry.rank, later.rank});
                (isSure ? signs : doubtful)
                    .push_back({.before = before,
                                .behind = behind,
                                .begin = later.start,
                                .end = std::min(entry.end, later.end),
                                .camera = entry.camera});
            }
            if (later.end >= entry.end || entry.end > std::uint64_t{later.start} + kMostSetBack) last = i;
        }
    });
    std::ranges::sort(doubtful, {}, &Sign::begin);
    const bool isOneCamera = entries.empty() || entries.front().camera == entries.back().camera;
    const auto isWith = [&](std::size_t i, std::size_t other) {
        return other < doubtful.size() && IsNear(doubtful[i].begin, doubtful[other].begin) &&
               doubtful[i].camera != doubtful[other].camera;
    };
    for (std::size_t i = 0; i < doubtful.size(); ++i)
        if (isOneCamera || isWith(i, i - 1) || isWith(i, i + 1)) signs.push_back(doubtful[i]);
    return signs;
}

// ---- By times alone ----

// How many of the camera had the same time before, for longer than `overlap`.
void CountRounds(std::span<TimedEntry> camera, std::uint32_t overlap) {
    const std::vector<Beside> events = FindEvents(camera);
    std::vector<TimedEntry> last;  // of each round
    for (std::size_t i = 0; i < camera.size(); ++i) {
        TimedEntry& entry = camera[i];
        if (events[i].kind == Beside::yes) {
            entry.round = camera[events[i].longer].round;
            continue;
        }
        const auto isOver = [&](const TimedEntry& each) { return !AreAtOnce(each, entry, overlap); };
        if (std::ranges::all_of(last, isOver)) last.clear();
        auto round = std::ranges::find_if(last, isOver);
        if (round == last.end() && last.size() == kMostRounds) --round;
        entry.round = static_cast<std::size_t>(round - last.begin());
        if (round == last.end())
            last.push_back(entry);
        else if (entry.end >= round->end)
            *round = entry;
    }
}

// ---- By the order on the disk ----

using Ranked = std::vector<const TimedEntry*>;  // by their ranks

// Records that begin before others that lie in front of them.
std::vector<Sign> FindDescents(const Ranked& ranked) {
    std::vector<Sign> signs;
    std::size_t latest = 0;
    for (std::size_t i = 1; i < ranked.size(); ++i) {
        const std::uint32_t before = ranked[latest]->start, now = ranked[i]->start;
        const bool isDescent =
            ranked[i]->partition == ranked[latest]->partition && now + kMostOverlap < before;
        if (isDescent && before - now <= kMostSetBack)
            signs.push_back(
                {.before = latest, .behind = i, .begin = now, .end = before, .isEndKnown = false});
        if (isDescent || now >= before || ranked[i]->partition != ranked[latest]->partition) latest = i;
    }
    return signs;
}

// The rank of the first record after a change that lies between these two: where times drop most.
std::size_t FindChange(const Ranked& ranked, std::size_t before, std::size_t behind) {
    const auto startOf = [&](std::size_t rank) { return ranked[rank]->start; };
    std::vector<std::uint32_t> earliest(behind - before + 1, startOf(behind));  // from there on
    for (std::size_t i = behind; --i > before;)
        earliest[i - before] = std::min(startOf(i), earliest[i - before + 1]);
    std::int64_t most = kChange;
    std::uint32_t latest = 0;
    std::size_t found = 0, last = 0;
    std::uint32_t from = 0, to = 0;
    for (std::size_t i = before + 1; i <= behind; ++i) {
        latest = std::max(latest, startOf(i - 1));
        const std::int64_t drop = std::int64_t{latest} - earliest[i - before];
        if (drop > most) most = drop, found = i, from = latest, to = earliest[i - before];
        if (drop == most) last = i;
    }
    // All cameras went on in the same second.
    if (found == 0) {
        for (found = behind; found > before + 1 && IsNear(startOf(found - 1), startOf(behind));) --found;
        return found;
    }
    while (found < last && startOf(found) > to && from - startOf(found) < startOf(found) - to) ++found;
    return found;
}

// As few changes as explain all signs, in the order of time.
std::vector<RepeatedTime> FindChanges(std::vector<Sign> signs, const Ranked& ranked) {
    std::ranges::sort(signs, {}, &Sign::behind);
    std::vector<RepeatedTime> found;
    for (auto sign = signs.begin(); sign != signs.end();) {
        Sign all = *sign;
        for (++sign; sign != signs.end() && sign->before < all.behind; ++sign) {
            all.before = std::max(all.before, sign->before);
            all.begin = std::min(all.begin, sign->begin);
            all.end = std::max(all.end, sign->end);
            all.isEndKnown = all.isEndKnown || sign->isEndKnown;
        }
        const std::size_t change = FindChange(ranked, all.before, all.behind);
        for (std::size_t rank = all.before; rank < change; ++rank)
            all.end = std::max(all.end, ranked[rank]->start + 1);
        for (std::size_t rank = change; rank <= all.behind; ++rank)
            all.begin = std::min(all.begin, ranked[rank]->start);
        found.push_back({.begin = all.begin,
                         .end = all.end,
                         .isEndKnown = all.isEndKnown,
                         .changes = {{change, ranked[change]->partition}}});
    }
    return found;
}

// Joins those that are no more than `gap` apart.
std::vector<RepeatedTime> Join(std::vector<RepeatedTime> parts, std::uint32_t gap) {
    std::ranges::sort(parts, {}, &RepeatedTime::begin);
    std::vector<RepeatedTime> joined;
    for (RepeatedTime& part : parts) {
        if (joined.empty() || part.begin > std::uint64_t{joined.back().end} + gap) {
            joined.push_back(std::move(part));
            continue;
        }
        RepeatedTime& last = joined.back();
        last.end = std::max(last.end, part.end);
        last.rounds = std::max(last.rounds, part.rounds);
        last.isEndKnown = last.isEndKnown && part.isEndKnown;
        last.changes.insert(last.changes.end(), part.changes.begin(), part.changes.end());
    }
    return joined;
}

std::vector<RepeatedTime> FindByTimes(std::span<TimedEntry> entries, const std::vector<Sign>& signs) {
    std::vector<RepeatedTime> repeated;
    for (const Sign& sign : signs) repeated.push_back({.begin = sign.begin, .end = sign.end});
    repeated = Join(std::move(repeated), kMostOverlap);
    if (repeated.empty()) return repeated;
    ForEachCamera(entries, [](std::span<TimedEntry> camera) { CountRounds(camera, kMostOverlap); });
    for (const TimedEntry& entry : entries) {
        const auto found = std::ranges::upper_bound(repeated, entry.start, {}, &RepeatedTime::end);
        if (found != repeated.end() && found->begin <= entry.start)
            found->rounds = std::max(found->rounds, entry.round + 1);
    }
    ForEachCamera(entries, [](std::span<TimedEntry> camera) { CountRounds(camera, kChange); });
    return repeated;
}

// Nothing where the order isn't that of a recorder: one in which cameras take turns, and times hardly ever go
// back. A camera that is alone takes turns with itself.
std::optional<std::vector<RepeatedTime>> FindByOrder(std::span<const TimedEntry> entries,
                                                     std::vector<Sign> signs) {
    Ranked ranked(entries.size());
    for (const TimedEntry& entry : entries) ranked[entry.rank] = &entry;
    const bool isOneCamera = entries.front().camera == entries.back().camera;
    std::size_t turns = 0;
    for (std::size_t i = 1; i < ranked.size(); ++i)
        turns += isOneCamera || ranked[i]->camera != ranked[i - 1]->camera;

    // Where no camera has two records of one time it takes more to believe in a change.
    const std::vector<Sign> descents = FindDescents(ranked);
    if (descents.size() * (signs.empty() ? 6 : 2) > turns) return std::nullopt;
    signs.insert(signs.end(), descents.begin(), descents.end());
    std::vector<RepeatedTime> repeated = Join(FindChanges(std::move(signs), ranked), 0);
    for (RepeatedTime& each : repeated) {
        if (each.changes.size() >= kMostRounds) return std::nullopt;
        std::map<int, std::size_t> changes;
        for (const RepeatedTime::Change& change : each.changes) ++changes[change.partition];
        each.rounds = 1 + std::ranges::max(changes | std::views::values);
    }
    return repeated;
}

}  // namespace

Repetitions FindRepeatedTimes(std::span<TimedEntry> entries, bool hasOrder) {
    std::vector<Sign> signs = FindAtOnce(entries);
    if (hasOrder && !entries.empty())
        if (auto found = FindByOrder(entries, signs)) return {std::move(*found), true};
    return {FindByTimes(entries, signs), false};
}

// Partitions that were written at the same time show the same change each.
std::size_t RepeatedTime::CountChanges(const TimedEntry& entry) const {
    std::size_t all = 0, own = 0, passed = 0, passedOwn = 0;
    for (const Change& change : changes) {
        const bool isOwn = change.partition == entry.partition, isPassed = change.rank <= entry.rank;
        ++all, own += isOwn, passed += isPassed, passedOwn += isOwn && isPassed;
    }
    return own > 0 ? passedOwn : std::min(passed, rounds - 1);
}
