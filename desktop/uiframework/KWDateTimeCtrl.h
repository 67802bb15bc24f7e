#pragma once

#include "desktop/uiframework/types.h"

struct ImageDateTimeStyle;

// A date or a time of day with buttons to step it.

class KW_UI_API IKWDateTimeCtrlEvent {
public:
    virtual ~IKWDateTimeCtrlEvent() = default;
    virtual void DTN_DropDownMonthCal(unsigned /*id*/) {}
    virtual void DTN_DateTimeChange(unsigned /*id*/, _SYSTEMTIME /*time*/) {}
};

class KW_UI_API CKWDateTimeCtrl {
public:
    explicit CKWDateTimeCtrl(IKWDateTimeCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWDateTimeCtrl() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageDateTimeStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void EnableWindow(int /*enable*/) {}
    virtual void GetWindowRect(tagRECT* /*rect*/) {}
    virtual int GetTime(_SYSTEMTIME* /*time*/) const { return 0; }
    virtual int GetDate(_SYSTEMTIME* /*date*/) const { return 0; }
    virtual int SetTime(_SYSTEMTIME* /*time*/) { return 0; }
    virtual int SetDate(_SYSTEMTIME* /*date*/) { return 0; }
    virtual void SetOriginStyle(int /*on*/) {}
    virtual int HasFocus() { return 0; }

protected:
    IKWDateTimeCtrlEvent* sink;
};

// A date editor, or a time editor when `dateMode` is 0.
CKWDateTimeCtrl* CreateKWDateTimeCtrl(IKWDateTimeCtrlEvent* sink, int dateMode);
