#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"

class CAppConfig;

using PlayChoice = std::map<int, ChosenRecord>;  // by their windows

// Which records are meant, and which come next. Nobody else behind the playback page knows the rows of the
// browser by their numbers.
class CRecordChoice final : private CPlaybackPart {
public:
    // What plays is the controller's. The play logic isn't asked for anything.
    CRecordChoice(std::weak_ptr<IPlaybackSurroundings> surroundings, const CAppConfig& settings,
                  const PlayWindows& windows);

    bool IsRecordPlaying(int row) const;
    // False when the browser has something else there now.
    bool IsListed(const ChosenRecord& chosen) const { return GetRow(chosen) >= 0; }

    // Several channels in lock step, each in the window that the settings give it. A stream filter other than
    // 0 takes only records of that StreamKind.
    PlayChoice ChooseInStep(const std::vector<ChosenRecord>& records, int streamFilter);
    // Of the settings as they were at the last choice.
    int GetSynWindowCount() const { return synWindowCount_; }

    // The record after (1) or before this one (-1), or all of the next group; none behind the last one.
    std::vector<ChosenRecord> FindAdjacent(const ChosenRecord& playing, bool isGroup, int step) const;

    using Ended = std::vector<std::pair<int, ChosenRecord>>;  // with their windows
    // What follows in the windows of records that have ended.
    PlayChoice FindNext(Ended ended, bool isInStep) const;
    // The user has chosen several records to watch at once, or one.
    void SetSideBySide(bool on) { isSideBySide_ = on; }

private:
    int GetRow(const ChosenRecord& chosen) const;
    std::set<int> GetPlayedRows() const;
    // In this direction, of the same kind of stream, without those that play; -1 behind the last one.
    int FindFreeRow(const ChosenRecord& from, int step, const std::set<int>& played) const;
    // The nearest group in this direction that has records of this one's kind of stream.
    std::vector<int> FindNextGroup(const RecordRow& row, int step) const;
    int FindNextRow(const ChosenRecord& ended, const std::set<int>& played) const;

    void LoadSynLayout();
    PlayChoice PlaceInStep(const std::vector<ChosenRecord>& records, int streamFilter) const;

    const CAppConfig& settings_;
    const PlayWindows& windows_;
    bool isSideBySide_ = false;
    int synWindowCount_ = 0;
    std::map<int, int> synWindows_;  // by channels
};
