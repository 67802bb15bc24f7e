#pragma once

#include "desktop/uiframework/types.h"

class KW_UI_API IKWChildWndEvent {
public:
    virtual ~IKWChildWndEvent() = default;
    virtual void OnSize(unsigned /*type*/, int /*width*/, int /*height*/) {}

    void* GetUIWnd() const { return uiWnd; }

    void* uiWnd = nullptr;  // the front of the window, which is no parent for controls
};

// A plain window inside another one.
class KW_UI_API CKWChildWnd {
public:
    explicit CKWChildWnd(IKWChildWndEvent* sink_) : sink(sink_) {}
    virtual ~CKWChildWnd() = default;

    virtual int Create(const wchar_t* /*title*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}

    void* GetUIWnd() const { return sink ? sink->GetUIWnd() : nullptr; }

protected:
    IKWChildWndEvent* sink;
};

CKWChildWnd* CreateKWChildWnd(IKWChildWndEvent* sink);
