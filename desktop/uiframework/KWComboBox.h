#pragma once

#include "desktop/uiframework/types.h"

struct ImageComboBoxStyle;

// A choice out of a list that drops down; it may take typed text as well.

class KW_UI_API IKWComboBoxEvent {
public:
    virtual ~IKWComboBoxEvent() = default;
    virtual void SelectChanged(int /*id*/, int /*index*/) {}
    virtual void SelectActivated(int /*id*/, int /*index*/) {}
    virtual void edit_FocusOutEvent(unsigned /*id*/, wchar_t* /*text*/) {}
};

class KW_UI_API CKWComboBox {
public:
    explicit CKWComboBox(IKWComboBoxEvent* sink_) : sink(sink_) {}
    virtual ~CKWComboBox() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ImageComboBoxStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int AddString(const wchar_t* /*text*/) { return 0; }
    virtual int DeleteString(unsigned /*index*/) { return 0; }
    virtual int GetLBText(int /*index*/, wchar_t* /*buffer*/) const { return 0; }
    virtual int GetCurSel() const { return -1; }
    virtual int SetCurSel(int /*index*/) { return 0; }
    virtual int GetCount() const { return 0; }
    virtual void EnableWindow(int /*enable*/) {}
    virtual void SetComboxEditable(bool /*editable*/) {}
    virtual void InputNumberOnly() {}
    virtual int GetWindowTextW(wchar_t* /*buffer*/, int /*size*/) const { return 0; }
    virtual void SetOriginStyle(int /*on*/) {}
    virtual void Clear() {}

protected:
    IKWComboBoxEvent* sink;
};

CKWComboBox* CreateKWComboBox(IKWComboBoxEvent* sink);
