#pragma once

#include "desktop/uiframework/types.h"

struct ImageButtonStyle;

// Push buttons drawn from pictures. A click also sends the button's id as a command to its parent, where ids
// 1 and 2 accept and reject a dialog.

class KW_UI_API IKWButtonEvent {
public:
    virtual ~IKWButtonEvent() = default;
    virtual void BTN_OnLButtonDown(int /*id*/, unsigned /*flags*/, tagPOINT /*at*/) {}
    virtual void BTN_OnLButtonUp(int /*id*/, unsigned /*flags*/, tagPOINT /*at*/) {}
    virtual void BTN_OnMouseMove(int /*id*/, unsigned /*flags*/, tagPOINT /*at*/) {}
    virtual void BTN_OnMouseLeave(int /*id*/, unsigned /*flags*/, long) {}
    virtual void BTN_OnClicked(int /*id*/) {}
    virtual void BTN_OnCustomerClicked() {}
};

class KW_UI_API CKWButton {
public:
    explicit CKWButton(IKWButtonEvent* sink_ = nullptr) : sink(sink_) {}
    virtual ~CKWButton() = default;
    virtual int Create(const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageButtonStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void EnableWindow(int /*enable*/) {}
    virtual void SetTextColor(unsigned long /*colour*/) {}
    virtual void SetTextOffset(int /*dx*/, int /*dy*/) {}
    virtual void SetTextAlign(unsigned /*flags*/) {}
    virtual void SetTooltipEnable(int /*enable*/) {}
    virtual void SetToolTipText(const wchar_t* /*text*/) {}
    virtual int GetWindowTextW(wchar_t* /*buffer*/, int /*size*/) const { return 0; }
    virtual void SetWindowTextW(const wchar_t* /*text*/) {}
    virtual void GetBTNWindowRect(tagRECT* /*rect*/) {}
    virtual void EnableAnimation(int /*enable*/) {}

protected:
    IKWButtonEvent* sink;
};

CKWButton* CreateKWButton(IKWButtonEvent* sink);
void DestroyKWButton(CKWButton* button);
