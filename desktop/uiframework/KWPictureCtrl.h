#pragma once

#include "desktop/uiframework/types.h"

// A picture of the skin, stretched, with a caption on top.

class KW_UI_API IKWPictureCtrlEvent {
public:
    virtual ~IKWPictureCtrlEvent() = default;
    virtual void PICTRL_OnLButtonDown(unsigned, unsigned, tagPOINT) {}
    virtual void PICTRL_OnLButtonUp(unsigned, unsigned, tagPOINT) {}
    virtual void PICTRL_OnMouseMove(unsigned, unsigned, tagPOINT) {}
};

class KW_UI_API CKWPictureCtrl {
public:
    explicit CKWPictureCtrl(IKWPictureCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWPictureCtrl() = default;
    virtual int Create(const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin() { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void SetImage(const wchar_t* /*name*/) {}
    virtual void SetDrawPicture(int) {}
    virtual void* GetHWnd() { return nullptr; }
    virtual void SetWindowTextW(const wchar_t* /*text*/) {}

protected:
    IKWPictureCtrlEvent* sink;
};

CKWPictureCtrl* CreateKWPictureCtrl(IKWPictureCtrlEvent* sink);
