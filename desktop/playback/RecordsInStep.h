#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "desktop/playback/PlaybackPart.h"
#include "desktop/playback/RecordChoice.h"
#include "desktop/playback/StepPlan.h"
#include "desktop/records/ClockChanges.h"

class CAppConfig;

// The records that play in step: those of all cameras to which the settings give a window, at the moment that
// they have in common. A StepPlan tells when which of them has its turn; this finds them in the list, and
// keeps the moment.
class CRecordsInStep final : private CPlaybackPart {
public:
    // The play logic isn't asked for anything.
    CRecordsInStep(std::weak_ptr<IPlaybackSurroundings> surroundings, const CAppConfig& settings);

    // From the beginning of this record on, or from its startAt. A stream filter other than 0 takes only
    // records of that StreamKind. When no camera has a window it says so, answers false, and leaves alone
    // what plays.
    bool Begin(const ChosenRecord& first, int streamFilter);
    // Nothing follows any more.
    void End();
    bool IsOn() const { return !plan_.IsEmpty(); }
    // Of the settings as they were at the beginning.
    int GetWindowCount() const { return windowCount_; }

    // All records of the cameras that have a window, without their paths.
    const std::vector<ChosenRecord>& GetAll() const { return records_; }

    // What the clock showed, as all times that players and users tell.
    std::uint32_t GetTime() const { return time_; }
    // Players tell this time, now and at this speed. Answers false for one that can't be: they tell late
    // where they are.
    bool Follow(std::uint32_t time, int second, float speed);
    // All have come to this time, whatever they told.
    void Pass(std::uint32_t time) { Move(moment_ + time - time_, time); }
    // A camera has several records of this time, and the user may want to see another one than that which
    // plays.
    bool IsDoubtful() const { return IsOn() && plan_.IsDoubtful(moment_); }

    // These choose another moment. They answer false, and stay, where nothing more was recorded.
    bool GoTo(std::uint32_t time);  // or to what was recorded next
    bool GoOn(bool isBackward);     // to what comes next, or was before
    bool GoToGroup(int step);       // where the next group of the list begins (1), or the one before (-1)

    // What windows show now or within so many seconds, without records that were left out. Backward these are
    // less than 0.
    PlayChoice GetRecords(int ahead = 0) const;
    // It was closed, or can't be played: until another moment is chosen.
    void LeaveOut(const ChosenRecord& record);
    // It was played to its end at this speed, or backward to its beginning. It is left out until play turns
    // round, and with it what is over by then.
    void LeaveEnded(int window, const ChosenRecord& record, float speed);
    void Turn() { ended_.clear(); }

private:
    std::map<int, int> LoadSynLayout();
    void Choose(std::uint32_t moment);
    void Move(std::uint32_t moment, std::uint32_t time) { moment_ = moment, time_ = time; }
    std::optional<std::size_t> GetPlace(const ChosenRecord& record) const;
    StepPlan::Ids GetLeftOut() const;
    PlayChoice Find(std::uint32_t moment, const StepPlan::Ids& leftOut) const;

    const CAppConfig& settings_;
    int windowCount_ = 0;
    std::vector<ChosenRecord> records_;  // without their paths; the plan knows them by their places here
    std::optional<std::size_t> first_;   // the one that the user chose: it is shown wherever it can be
    StepPlan plan_;
    RecorderClock clock_;
    std::uint32_t moment_ = 0, time_ = 0;  // in real time, and what the clock showed then
    std::optional<int> chosen_;            // the second in which players told any time first since then
    bool isReached_ = false;               // they told one near it
    float speed_ = 1;                      // of play, and since which second
    int speedSince_ = 0;
    StepPlan::Ids leftOut_, ended_;
};
