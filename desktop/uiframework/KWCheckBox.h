#pragma once

#include "desktop/uiframework/types.h"

struct ImageCheckBox;

// A box to tick.

class KW_UI_API IKWCheckBoxEvent {
public:
    virtual ~IKWCheckBoxEvent() = default;
    virtual void Check_OnCheckStateChanged(int /*id*/, int /*checked*/) {}
};

class KW_UI_API CKWCheckBox {
public:
    explicit CKWCheckBox(IKWCheckBoxEvent* sink_) : sink(sink_) {}
    virtual ~CKWCheckBox() = default;
    virtual int Create(const wchar_t* /*text*/, unsigned long /*style*/, const tagRECT& /*rect*/,
                       void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageCheckBox* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void SetCheck(int /*check*/) {}
    virtual int GetCheck(int* /*checked*/) const { return 0; }
    virtual void SetToolTipText(const wchar_t* /*text*/) {}
    virtual void EnableWindow(int /*enable*/) {}

protected:
    IKWCheckBoxEvent* sink;
};

CKWCheckBox* CreateKWCheckBox(IKWCheckBoxEvent* sink);
