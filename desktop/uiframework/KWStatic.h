#pragma once

#include "desktop/uiframework/types.h"

// A text. It grows to fit and never shrinks.

class KW_UI_API IKWStaticEvent {
public:
    virtual ~IKWStaticEvent() = default;
    virtual void STATIC_OnLButtonDown(unsigned, unsigned, tagPOINT) {}
    virtual void STATIC_OnLButtonUp(unsigned, unsigned, tagPOINT) {}
    virtual void STATIC_OnMouseMove(unsigned, unsigned, tagPOINT) {}
};

class KW_UI_API CKWStatic {
public:
    explicit CKWStatic(IKWStaticEvent* sink_ = nullptr) : sink(sink_) {}
    virtual ~CKWStatic() = default;
    virtual int Create(const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin() { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int GetStaticText(wchar_t* /*buffer*/, int /*size*/) const { return 0; }
    virtual void SetStaticText(const wchar_t* /*text*/) {}
    virtual void SetTextAlignFlag(unsigned /*flags*/) {}
    virtual unsigned GetTextAlignFlag() { return 0; }
    virtual void SetTextColor(unsigned /*colour*/) {}
    virtual void SetTextBold(int /*bold*/) {}
    virtual void GetTextSize(int& /*width*/, int& /*height*/) {}
    virtual void SetBgColor(unsigned /*colour*/, int) {}

protected:
    IKWStaticEvent* sink;
};

CKWStatic* CreateKWStatic(IKWStaticEvent* sink);
// Does nothing: the text dies with its parent.
void DestroyKWStatic(CKWStatic* text);
