#pragma once

#include "desktop/uiframework/types.h"

struct ImageProgressCtrlStyle;

// A progress bar. It reports nothing.

class KW_UI_API IKWProgressCtrlEvent {
public:
    virtual ~IKWProgressCtrlEvent() = default;
};

class KW_UI_API CKWProgressCtrl {
public:
    explicit CKWProgressCtrl(IKWProgressCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWProgressCtrl() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageProgressCtrlStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int ModifyStyleEx(unsigned long /*remove*/, unsigned long /*add*/, unsigned) { return 0; }
    virtual int GetPos() { return 0; }
    virtual void GetRange(int& /*lower*/, int& /*upper*/) {}
    virtual void SetPos(int /*position*/) {}
    virtual void SetRange(int /*lower*/, int /*upper*/) {}
    virtual int SetStep(int) { return 0; }
    virtual int StepIt() { return 0; }
    virtual void SetTextVisible(int /*visible*/) {}

protected:
    IKWProgressCtrlEvent* sink;
};

CKWProgressCtrl* CreateKWProgressCtrl(IKWProgressCtrlEvent* sink);
