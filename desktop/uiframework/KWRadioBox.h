#pragma once

#include "desktop/uiframework/types.h"

struct ImageRadioBox;

// A picture with a caption that is on or off; every click toggles it and sends its id as a command to its
// parent.

class KW_UI_API IKWRadioBoxEvent {
public:
    virtual ~IKWRadioBoxEvent() = default;
    virtual void RADIO_OnClicked(int /*checked*/, int /*id*/, tagPOINT /*at*/) {}
    virtual void RADIO_OnShowWindow(int, unsigned, int) {}
};

class KW_UI_API CKWRadioBox {
public:
    explicit CKWRadioBox(IKWRadioBoxEvent* sink_) : sink(sink_) {}
    virtual ~CKWRadioBox() = default;
    virtual int Create(const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageRadioBox* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void SetCheck(int /*check*/) {}
    virtual int GetCheck() const { return 0; }
    virtual int GetWindowTextW(wchar_t* /*buffer*/, int /*size*/) const { return 0; }
    virtual void SetWindowTextW(const wchar_t* /*text*/) {}
    virtual void SetBoldHeavy(int /*bold*/) {}
    virtual void SetTextColor(unsigned long /*colour*/) {}
    virtual void SetTextOffset(int /*pixels*/) {}
    virtual void SetTextAlign(unsigned long /*flags*/) {}
    virtual void GetRadioClientRect(tagRECT* /*rect*/) {}
    virtual void GetRadioWindowRect(tagRECT* /*rect*/) {}
    virtual void SetImageInfo(void*, void*) {}
    virtual void SetBkColor(unsigned long /*colour*/) {}
    virtual void SetBkRect(bool /*whole*/) {}
    virtual void SetTooltipEnable(int /*enable*/) {}
    virtual void SetToolTipText(const wchar_t* /*text*/) {}
    virtual int IsWindowVisible() { return 0; }
    virtual int IsWindow() { return 0; }
    virtual void Invalidate(int) {}
    virtual void SetEnabled(int /*enable*/) {}
    virtual void EnableAnimation(int /*enable*/) {}
    virtual void SetExpendBGImge(int /*tile*/) {}
    virtual void EnableWindow(int /*enable*/) {}

protected:
    IKWRadioBoxEvent* sink;
};

CKWRadioBox* CreateKWRadioBox(IKWRadioBoxEvent* sink);
// Does nothing: the box dies with its parent.
void DestroyKWRadioBox(CKWRadioBox* box);
