#pragma once

#include "desktop/uiframework/types.h"

class CKWChildWnd;
struct DialogStyle;

class KW_UI_API IKWFrameEvent {
public:
    virtual ~IKWFrameEvent() = default;
    virtual void OnFrame() = 0;
    virtual void OnDistroy() {}

    void* GetUIWnd() const { return uiWnd; }

    void* uiWnd = nullptr;  // the front of the frame, which is no parent for controls
};

// A titled frame. Child windows, docking and skins are accepted and ignored.
class KW_UI_API CKWFrameWnd {
public:
    explicit CKWFrameWnd(IKWFrameEvent* sink_) : sink(sink_) {}
    virtual ~CKWFrameWnd() = default;

    virtual int Create(const wchar_t* /*className*/, const wchar_t* /*title*/, unsigned long /*style*/,
                       const tagRECT& /*rect*/, void* /*parent*/, const wchar_t* /*menuName*/,
                       unsigned long /*exStyle*/, void* /*context*/) {
        return 0;
    }
    virtual CKWChildWnd* CreateChildWnd() { return nullptr; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void DockControlBar(void* /*bar*/, unsigned /*side*/, const tagRECT* /*rect*/) {}
    virtual void UIEnableDocking(unsigned long) {}
    virtual void SetSkin(DialogStyle* /*style*/) {}

    void* GetUIWnd() const { return sink ? sink->GetUIWnd() : nullptr; }

protected:
    IKWFrameEvent* sink;
};

CKWFrameWnd* CreateKWFrameWnd(IKWFrameEvent* sink);
