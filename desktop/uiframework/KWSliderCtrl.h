#pragma once

#include "desktop/uiframework/types.h"

struct ImageSliderStyle;

// A horizontal slider that jumps to the click and follows the pointer.

enum SLIDER_RESPONSE_MODE {
    SLIDER_REPORTS_EVERY_MOVE = 0,
    SLIDER_REPORTS_RELEASE = 1,
};

class KW_UI_API IKWSliderCtrlEvent {
public:
    virtual ~IKWSliderCtrlEvent() = default;
    virtual void KW_OnSliderPos(int /*id*/, int /*position*/) {}
};

class KW_UI_API CKWSliderCtrl {
public:
    explicit CKWSliderCtrl(IKWSliderCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWSliderCtrl() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/,
                       SLIDER_RESPONSE_MODE /*mode*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageSliderStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int GetPos() const { return 0; }
    virtual void GetRange(int& /*min*/, int& /*max*/) const {}
    virtual void SetPos(int /*position*/) {}
    virtual void SetRange(int /*min*/, int /*max*/, int) {}
    virtual void SetToolTipText(const wchar_t* /*text*/) {}
    virtual void SetTooltipEnable(int /*enable*/) {}  // while it is dragged: how far it is, in percent
    virtual void SetOriginStyle(int /*on*/) {}

protected:
    IKWSliderCtrlEvent* sink;
};

CKWSliderCtrl* CreateKWSliderCtrl(IKWSliderCtrlEvent* sink);
