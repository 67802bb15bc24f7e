#pragma once

#include <map>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"
#include "desktop/records/CameraPlan.h"

using PlayChoice = std::map<int, ChosenRecord>;  // by their windows

// Which records are meant, and which come next in windows that play by themselves. Each stays with its camera
// as long as the list has more of it, and its CameraPlan tells what follows: the user can go to each of its
// records, but none plays by itself that was over with the one before. What plays in step is chosen by
// CRecordsInStep.
class CRecordChoice final : private CPlaybackPart {
public:
    // What plays is the controller's. The play logic isn't asked for anything.
    CRecordChoice(std::weak_ptr<IPlaybackSurroundings> surroundings, const PlayWindows& windows);

    bool IsRecordPlaying(int row) const;
    // False when the browser has something else there now.
    bool IsListed(const ChosenRecord& chosen) const { return GetRow(chosen) >= 0; }

    // The record after (1) or before this one (-1): of its camera, or behind the last of that the next one in
    // the list. Without a path behind the last of all.
    ChosenRecord FindAdjacent(const ChosenRecord& playing, int step) const;

    using Ended = std::vector<std::pair<int, ChosenRecord>>;  // with their windows
    // What follows in the windows of records that have ended. A window beside others only follows its camera.
    PlayChoice FindNext(Ended ended) const;
    // The user has chosen several records to watch at once, or one.
    void SetSideBySide(bool on) { isSideBySide_ = on; }

private:
    // The list as cameras recorded it.
    struct Order {
        std::span<const RecordRow> rows;
        std::vector<int> originals;  // see FindOriginals
        std::set<int> played;        // originals that play now
    };
    Order GetOrder() const;

    int GetRow(const ChosenRecord& chosen) const;
    // In this direction, the nearest first and without those that play.
    static std::vector<int> GetRows(const Order& order, const ChosenRecord& from, int step);

    static std::vector<TimedRecord> GetCamera(const Order& order, int row);
    // What the window has come from.
    static CameraPlan::Ids GetBefore(const Order& order, const PlayWindow& window);
    static CameraPlan GetPlan(const Order& order, const PlayWindow& ended);
    // Whether the next record was on before the end of this one and goes on behind it.
    static bool IsBeside(const CameraPlan& camera, const RecordRow& next, std::size_t nextRow,
                         const ChosenRecord& ended);
    // By themselves, when a record has ended: of its camera, and else of another one.
    static ChosenRecord FindFollowing(const Order& order, const PlayWindow& window);
    static ChosenRecord FindOther(const Order& order, const PlayWindow& window);

    const PlayWindows& windows_;
    bool isSideBySide_ = false;
};
