#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"

// Seconds since 1970, both included.
struct CutSpan {
    std::uint32_t start = 0, end = 0;
};

// The two marks on the time line, and what lies between them.
//
// They stand around the record that plays in the chosen window until the user drags one. From then on both
// stay while play goes on by itself, and the records that he had before him then are known: what was marked
// is what is cut out. When he chooses other records the marks follow him again.
class CCutMarks final : private CPlaybackPart {
public:
    // What plays is the controller's. The play logic isn't asked for anything.
    CCutMarks(std::weak_ptr<IPlaybackSurroundings> surroundings, const PlayWindows& windows);

    // Whether a record plays that they can stand around.
    bool HasRecord() const { return FindPlaying() != nullptr; }
    // The user has moved the left (0) or the right one (1).
    void Drag(std::uint32_t time, int which);
    // They were shown, records play that didn't before, or another window was chosen: puts them around its
    // record where they may not stay.
    void Place();

    // The user has chosen other records, or closed this window.
    void Release() { marked_.clear(); }
    void Release(int window) { marked_.erase(window); }

    // What is cut out of the record of a window: of the one that plays, or of the one that played there when
    // the marks were set, where that has all that there is between them.
    struct Cut {
        int window = 0;
        ChosenRecord record{};
        CutSpan marks;  // on the day of this record
        CutSpan piece;
    };
    // By their windows.
    std::vector<Cut> GetCuts() const;

private:
    struct Record {
        ChosenRecord chosen;
        CutSpan times;
    };
    using Records = std::map<int, Record>;  // by their windows

    const PlayWindow* FindPlaying() const;
    Records FindRecords(bool isDragging = false) const;
    bool MayStay() const;

    const PlayWindows& windows_;
    CutSpan marks_;
    Records marked_;    // when the user dragged a mark last; empty: he hasn't
    int markedIn_ = 0;  // the window that was chosen then
};

// What the cameras of these cuts recorded between the marks and isn't cut out: the first record of each.
std::vector<ChosenRecord> FindUncut(std::span<const RecordRow> rows, std::span<const CCutMarks::Cut> cuts);
