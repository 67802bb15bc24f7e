/*
 * Splits a list of texts into calls going in and mouse events coming out through a sink. The
 * list's base methods do nothing or return 0, so the behaviour has to come from overrides in a
 * derived class.
 */
#pragma once

#include "desktop/uiframework/types.h"

// A plain list of texts.

class KW_UI_API IKWListBoxEvent {
public:
    virtual ~IKWListBoxEvent() = default;
    // These handlers are pure, so a sink has to implement them. They carry no arguments: neither
    // the list nor the row is named.
    virtual void LISTBOX_OnLButtonDown() = 0;
    virtual void LISTBOX_OnLButtonUp() = 0;
    virtual void LISTBOX_OnMouseMove() = 0;
};

class KW_UI_API CKWListBox {
public:
    explicit CKWListBox(IKWListBoxEvent* sink_) : sink(sink_) {}
    virtual ~CKWListBox() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin() { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int GetCount() const { return 0; }
    virtual int GetText(int /*index*/, wchar_t* /*buffer*/) const { return 0; }
    virtual int GetCurSel() const { return 0; }
    virtual int SetCurSel(int /*index*/) { return 0; }
    virtual int AddString(const wchar_t* /*text*/) { return 0; }
    virtual int DeleteString(unsigned /*index*/) { return 0; }

protected:
    // Borrowed: the base destructor does not delete it.
    IKWListBoxEvent* sink;
};

CKWListBox* CreateKWListBox(IKWListBoxEvent* sink);
