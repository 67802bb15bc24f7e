#pragma once

#include "desktop/uiframework/types.h"

// Month calendars: one that pops up and reports the chosen day, and one behind a date field.

class KW_UI_API IKWCalendarCtrlEvent {
public:
    virtual ~IKWCalendarCtrlEvent() = default;
    virtual void SelectionChanged(int /*year*/, int /*month*/, int /*day*/) {}
};

class KW_UI_API CKWCalendarCtrl {
public:
    explicit CKWCalendarCtrl(IKWCalendarCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWCalendarCtrl() = default;
    virtual void SetDate(unsigned /*year*/, unsigned /*month*/, unsigned /*day*/, int /*mark*/) {}
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void ClearSelData(unsigned /*year*/, unsigned /*month*/, unsigned /*day*/) {}
    virtual void GetDate(unsigned& /*year*/, unsigned& /*month*/, unsigned& /*day*/) {}
    virtual void SetEditDate(unsigned /*year*/, unsigned /*month*/, unsigned /*day*/) {}
    virtual void ShowWindow(int /*show*/) {}

protected:
    IKWCalendarCtrlEvent* sink;
};

class KW_UI_API IKWEditCalendarCtrlEvent {};

class KW_UI_API CKWEditCalendarCtrl {
public:
    explicit CKWEditCalendarCtrl(IKWEditCalendarCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWEditCalendarCtrl() = default;
    virtual void SetDate(unsigned /*year*/, unsigned /*month*/, unsigned /*day*/, int /*mark*/) {}
    virtual int Create(unsigned long /*style*/, const tagRECT& /*edit*/, const tagRECT& /*calendar*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void ClearSelData(unsigned /*year*/, unsigned /*month*/, unsigned /*day*/) {}
    virtual void GetDate(unsigned& /*year*/, unsigned& /*month*/, unsigned& /*day*/) {}
    virtual void SetEditDate(unsigned /*year*/, unsigned /*month*/, unsigned /*day*/) {}
    virtual void ShowWindow(int /*show*/) {}

protected:
    IKWEditCalendarCtrlEvent* sink;
};

CKWCalendarCtrl* CreateKWCalendarCtrl(IKWCalendarCtrlEvent* sink);
CKWEditCalendarCtrl* CreateKWEditCalendarCtrl(IKWEditCalendarCtrlEvent* sink);
