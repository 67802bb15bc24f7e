#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>

#include "desktop/base/RenderVideoInfo.h"
#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/records/ChosenRecord.h"

// What the playback controller knows of each window that isn't empty.

// Something that was asked of the play logic. Nobody waits for its answer for ever: a disk may hang.
class PendingAnswer {
public:
    void Ask(int second) { asked_ = second; }
    void Clear() { asked_.reset(); }
    bool IsDue(int second) const { return asked_ && second - *asked_ < kPatience; }

private:
    static constexpr int kPatience = 30;  // seconds
    std::optional<int> asked_;
};

// Where a window, or all that play in step, were told to go on from.
struct PlaySeek {
    std::optional<std::uint32_t> wanted;  // the newest that wasn't asked for yet
    PendingAnswer answer;
    std::uint32_t target = 0;

    // What players tell is from before it.
    bool IsAsked(int second) const { return wanted || answer.IsDue(second); }
    // False while there is nothing to ask for, or an answer is still to come.
    bool Begin(int second) {
        if (!wanted || answer.IsDue(second)) return false;
        target = *wanted;
        wanted.reset();
        answer.Ask(second);
        return true;
    }
};

// What a window shows of its player. While another picture is awaited the last one stays for a second at
// most, be it that of the record before.
struct PlayView {
    enum Kind { empty, loading, live };

    Kind kind = empty;
    int since = 0;             // quarters of a second: when that was right last
    bool isOthers = false;     // the picture is of the record before
    RENDER_VIDEOINFO newest;   // of this player, seen or not
    bool isElsewhere = false;  // that isn't of the moment of all that play in step
    bool isEarly = false;      // nor is that one yet: the one before it stays
};

struct PlayWindow {
    enum class State { opening, playing, closing };

    ChosenRecord chosen;
    int request = 0;  // of its play: its answer brings this number
    // Players up to this one are older than the request. One whose disk hangs can still be in the window.
    PlayHandle olderPlayers = 0;
    State state = State::opening;
    PendingAnswer answer;       // to the play or the stop
    bool isUsersChoice = true;  // or it went on by itself
    std::set<int> before;       // rows that it came from then: none comes again
    bool hasEnded = false;      // and waits for the end of a cut or a pause, or for the next record
    int ended = 0;              // quarters of a second: when it did
    bool lasts = false;         // in step its last picture counts for longer: others are still to come there
    PlayView view;
    bool isIndexed = false;
    bool hasRow = false;      // on the time line; that of the record before stays until then
    std::uint32_t start = 0;  // the record's times, both 0 until the player tells them
    std::uint32_t end = 0;
    std::uint32_t begin = 0;  // of its first picture: where the clock was set back, behind the start
    bool hasPlayed = false;   // something of it was seen or heard
    int moved = 0;            // quarters of a second: when its newest picture came, or it was opened
    PlaySeek seek;

    bool HasTimes() const { return state == State::playing && end != 0; }
    bool Covers(std::uint32_t time) const { return HasTimes() && time >= start && time <= end; }
    // Who is to go back may come to the end of the record before it can turn round.
    bool IsNearerToEnd() const {
        const std::uint32_t shown = view.newest.time;
        // What is earlier than the first picture comes behind it, where the clock was set back.
        constexpr std::uint32_t kCorrected = 60;  // s: by less all clocks are, now and then
        if (begin > start + kCorrected) return shown != 0 && shown < begin;
        return shown > start && shown <= end && shown - start > end - shown;
    }
};

using PlayWindows = std::map<int, PlayWindow>;  // by their ids, without the empty ones
