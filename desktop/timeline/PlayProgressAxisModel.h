#pragma once

#include <QRect>
#include <array>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "desktop/timeline/KWPlayProgressPanel.h"
#include "desktop/timeline/PlayProgressAxis.h"
#include "desktop/timeline/PlayProgressSpan.h"

// All that the time line shows, and where: the panel fills it, the painted widget draws it and lets the mouse
// change it. Each row shows a day of its own; one axis with the hours serves all of them. A place on it is
// counted in pixels from its left edge.
class PlayProgressAxisModel {
public:
    static constexpr int kShownRows = 4;

    struct Row {
        PlayProgressChannel channel;
        PlayProgressSpan day;
        int position = 0;  // 0: it never played
    };

    // Rows, by channel.
    void add(const PlayProgressChannel& channel);
    void remove(int channel);
    const std::map<int, Row>& rows() const { return rows_; }
    const Row* row(int channel) const;
    const Row* shownRow(int slot) const;  // from the top; null where there is none
    void scrollRows(int by);

    // -1 for none. Highlighting can also bring the row into view, and all rows to the day on which it plays.
    int highlighted() const { return highlighted_; }
    void markHighlighted(int channel) { highlighted_ = channel; }
    void highlight(int channel);

    // Every row goes on to its next day with records, and shows where that begins; or back to the end of the
    // one before.
    bool canStepDays(bool forward) const;
    void stepDays(bool forward);

    // Where the play stands. Rows that show its day follow it over midnight.
    void setPosition(int channel, int time);  // refused far from the records
    void setCommonTime(int time);             // in step, it is the time of each channel
    int commonTime() const { return commonTime_; }
    // The time from a row's first to its last record.
    static std::pair<int, int> timeOf(const PlayProgressChannel& channel);

    // In place of days, the time of one channel's records.
    void setRecordMode(int channel, bool on);
    const Row* recordRow() const;  // null while days are shown

    PlayProgressAxis& axis() { return recordRow() ? recordAxis_ : dayAxis_; }
    const PlayProgressAxis& axis() const { return recordRow() ? recordAxis_ : dayAxis_; }
    PlayProgressSpan span(const Row& row) const;
    void setRegions(const QRect& axis, const QRect& names);
    const QRect& axisRegion() const { return axisRegion_; }
    // Two pixels between rows belong to none of them.
    QRect rowArea(int slot) const;
    QRect nameArea(int slot) const;
    int slotAt(int y) const;  // -1 for none

    // Where a time lies; nothing when the row doesn't show it.
    std::optional<double> placeOf(const Row& row, int time) const;
    // The handle stands here: where the channel plays, or where the user holds it.
    int handleTime(const Row& row) const;
    // What stays in its place when the zoom changes without the mouse.
    double zoomAnchor() const;
    void scrollTo(int time);
    void centre(int time);
    void show(int channel, int time);  // scrolls only when that isn't in view

    // A record as it is drawn: wide enough to be seen and hit.
    struct Bar {
        int left = 0;
        int right = 0;  // the first pixel beside it
        const PlayProgressSegment* segment = nullptr;
    };
    std::vector<Bar> bars(const Row& row) const;
    // What a place means: the nearest second of the record drawn there, or a time without a record.
    struct Place {
        int segment = -1;
        int time = 0;
    };
    Place placeAt(const Row& row, int x) const;

    // What the user holds: the handle of a row, or from a row one of the cut marks.
    struct HeldHandle {
        int channel = 0;
        int time = 0;
        int told = 0;  // the last time that was reported
    };
    struct HeldMark {
        int channel = 0;
        int mark = -1;  // open while both stand under the pointer
    };
    std::optional<HeldHandle> heldHandle;
    std::optional<HeldMark> heldMark;
    // Over a record the channel plays from there; beside them only the handle moves.
    Place dragHandle(int x);
    // Marks out of sight wait at the edge behind which they are.
    int placeOfMark(const Row& row, int mark) const;
    // The nearer mark; where both stand at the same place, the one on the pointer's side, or -1 for none yet.
    int markAt(const Row& row, int x) const;
    // The mark stays among the row's records and stops at the other one. Answers whether it moved.
    bool dragMark(int x);

    int typeMask = ~0;
    bool inStep = false;  // one handle for all rows, at the common time
    bool framed = false;  // the highlighted row
    bool cutting = false;
    std::array<int, 2> cutMarks{};

private:
    // A time on the next day with records, or on the one before.
    static std::optional<std::int64_t> nextDay(const Row& row, bool forward);
    void follow(Row& row, int before, int now);
    bool isInView(const Row& row, int time) const;
    void showRows(int first);
    void placeRows();
    void keepChosen();
    bool isShown(int channel) const;

    std::map<int, Row> rows_;
    std::set<int> watched_;  // channels whose handle was in view when their row went: another may follow
    int firstRow_ = 0;       // its rank
    int firstChannel_ = 0;   // that shall be there: its row may be gone for a moment
    int highlighted_ = -1;
    int kept_ = -1;  // the chosen channel stays in sight, unless the user scrolls away from it
    int commonTime_ = 0;

    bool recordMode_ = false;
    int recordChannel_ = -1;
    PlayProgressAxis dayAxis_, recordAxis_;
    QRect axisRegion_, names_;
};
