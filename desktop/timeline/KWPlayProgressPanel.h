#pragma once

#include <string>
#include <vector>

#include "desktop/uiframework/types.h"

struct PlayProgressPanelSkin;
struct PlayProgressPanelStyle;

// The time line: a row for each channel with its records of a day as bars, a handle where its play stands,
// and two marks that choose what to cut out. All times are those of CKWDateTime, in seconds.
//
// The panel is placed by Create and dies with its parent. Like every control it belongs to the GUI thread,
// and its sink may replace or remove rows, or the panel itself, in any handler.

struct PlayProgressSegment {
    int type = 0;  // the caller's own number for the record, 0 or above: reports name it
    int start = 0;
    int end = 0;
    int kind = 0;  // 2 for a normal record; 4, 8 and 16 for those that an event began
};

struct PlayProgressChannel {
    int channel = 0;  // there is one row for each
    std::wstring name;
    std::vector<PlayProgressSegment> segments;
    std::vector<int> marks;  // kept for the caller
    bool hasDate = true;     // false: its times are right, but their day means nothing
};

// What a reported time is.
enum VIDEOCUT_TYPE {
    VIDEOCUT_LEFT = 0,
    VIDEOCUT_RIGHT = 1,
    VIDEOCUT_NONE = 2,  // a place to play from
};

class KW_UI_API IPlayProgressEvent {
public:
    virtual ~IPlayProgressEvent() = default;
    // The user moved the handle of a channel or a cut mark; `moving` until the button is released. The
    // segment is -1 where there is no record, and for cut marks: nothing is to be played from there.
    virtual void OnPositionChanged(unsigned /*id*/, int /*channel*/, int /*segment*/, int /*position*/,
                                   VIDEOCUT_TYPE /*cut*/, bool /*moving*/) {}
    virtual void OnSetHighlight(unsigned /*id*/, int /*channel*/) {}
    // The point is on the screen, the time in seconds of the day.
    virtual void OnMouseOverChannel(unsigned /*id*/, int /*channel*/, tagPOINT /*point*/, int /*time*/) {}
    virtual void PPP_OnMouseLeave(unsigned /*id*/) {}
};

class KW_UI_API CKWPlayProgressPanel {
public:
    explicit CKWPlayProgressPanel(IPlayProgressEvent* sink_) : sink(sink_) {}
    virtual ~CKWPlayProgressPanel() = default;

    // A row that is replaced keeps its position, its day and its highlight as far as the new records hold
    // them.
    virtual void AddChannel(const PlayProgressChannel* /*row*/) {}
    virtual void RemoveAllChannels() {}
    virtual void RemoveChannel(int /*channel*/) {}
    virtual const PlayProgressChannel* GetChannel(int /*channel*/) { return nullptr; }
    virtual void SetBkImage(const wchar_t* /*file*/) {}
    virtual void SetZoom(int /*value*/) {}           // 1 shows the whole day, 100 a quarter of an hour
    virtual void SetRecordTypeMask(int /*mask*/) {}  // the kinds of record to show
    virtual int Create(int, const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT* /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(const tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}

    // Where a channel plays; -1 is the common time of all that play in step. Nothing is taken while the user
    // holds a handle or a mark, nor a time more than 10 seconds beside the channel's records. `center`
    // scrolls to the common time: not for reports that come again and again, or nobody else can scroll.
    virtual void SetPosition(int /*channel*/, int /*time*/, bool /*center*/) {}
    virtual int GetPosition(int /*channel*/) { return 0; }  // 0 for none
    // The same, counted from the channel's first record.
    virtual int SetPositionOffset(int /*channel*/, int /*offset*/) { return 0; }
    virtual void SetHighlightChannel(int /*channel*/) {}
    // Shows the time of one channel's records in place of the day; positions are reported in percent of it.
    virtual void SetSingleRecordMode(int /*channel*/, bool /*on*/) {}
    virtual void ScrollRowDown() {}
    virtual void ScrollRowUp() {}

    virtual void SetStyle(const PlayProgressPanelStyle* /*style*/, int) {}
    virtual void SetSkin(const PlayProgressPanelSkin* /*skin*/) {}

    virtual void SetShowFlag(bool /*on*/) {}  // one handle for all rows, at the common time
    virtual void EnableCut(bool /*on*/) {}    // shows the cut marks, which the mouse moves from then on
    virtual void ScrollToTime(int /*time*/) {}
    virtual void ShowTime(int /*channel*/, int /*time*/) {}              // scrolls only when it isn't seen
    virtual void SetCutPosition(unsigned /*index*/, double /*time*/) {}  // 0 left, 1 right
    virtual void SetDisplayMode(int /*mode*/) {}  // frames the highlighted row until the next press

protected:
    IPlayProgressEvent* sink;
};

CKWPlayProgressPanel* CreateKWPlayProgressPanel(IPlayProgressEvent* sink);
