#pragma once

#include "desktop/uiframework/types.h"

// A titled frame around other controls. It reports nothing.

class KW_UI_API IKWGroupBoxEvent {
public:
    virtual ~IKWGroupBoxEvent() = default;
};

class KW_UI_API CKWGroupBox {
public:
    explicit CKWGroupBox(IKWGroupBoxEvent* sink_) : sink(sink_) {}
    virtual ~CKWGroupBox() = default;
    virtual int Create(const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin() { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void SetWindowTextW(const wchar_t* /*text*/) {}
    virtual int GetWindowTextW(wchar_t* /*buffer*/, int /*size*/) const { return 0; }

protected:
    IKWGroupBoxEvent* sink;
};

CKWGroupBox* CreateKWGroupBox(IKWGroupBoxEvent* sink);
