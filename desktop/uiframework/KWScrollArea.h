#pragma once

#include "desktop/uiframework/types.h"

struct tagScrollAreaStyle;

// A part of a larger page. Controls are created on the page, whose window is GetUIWnd().

class KW_UI_API IKWScrollAreaEvent {
public:
    virtual ~IKWScrollAreaEvent() = default;
    virtual void OnChange(int /*id*/, unsigned /*position*/, unsigned /*maximum*/) {}
};

class KW_UI_API CKWScrollArea {
public:
    explicit CKWScrollArea(IKWScrollAreaEvent* sink_) : sink(sink_) {}
    virtual ~CKWScrollArea() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, unsigned /*pageWidth*/,
                       unsigned /*pageHeight*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void SetTooltipEnable(int) {}
    virtual void SetToolTipText(const wchar_t* /*text*/) {}
    virtual int IsWindowVisible() { return 0; }
    virtual int IsWindow() { return 0; }
    virtual void SetEnabled(int /*enable*/) {}
    virtual void* GetUIWnd() { return nullptr; }
    virtual void SetSkin(tagScrollAreaStyle* /*style*/) {}
    virtual void SetEnableScrollBar(int /*show*/) {}
    virtual void ResizeScrollArea(unsigned /*pageWidth*/, unsigned /*pageHeight*/) {}
    virtual void SetRange(int /*min*/, int /*max*/, int /*step*/) {}
    virtual void SetUPNextValue() {}
    virtual void SetDownNextValue() {}
    virtual void SrollToTop(int) {}
    virtual void SetValue(int /*value*/, bool /*animate*/) {}

protected:
    IKWScrollAreaEvent* sink;
};

CKWScrollArea* CreateKWScrollArea(IKWScrollAreaEvent* sink);
