#pragma once

#include "desktop/uiframework/types.h"

// A pop-up menu. It reports its own actions, not those of the menus below it.

class KW_UI_API IKWMenuEvent {
public:
    virtual ~IKWMenuEvent() = default;
    virtual void Menu_OnAction(int /*id*/) {}
    virtual void Menu_OnCancel() {}  // the user has closed it without a choice
};

class KW_UI_API CKWMenu {
public:
    explicit CKWMenu(IKWMenuEvent* sink_) : sink(sink_) {}
    virtual ~CKWMenu() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual int SetSkin() { return 0; }
    virtual void* AddMenu(const wchar_t* /*text*/) { return nullptr; }
    virtual void Popup(int /*x*/, int /*y*/) {}
    virtual void* AddAction(const wchar_t* /*text*/, int /*id*/) { return nullptr; }
    virtual void AddSeparator() {}
    virtual void Close() {}  // what it was opened for is gone; nothing is told

protected:
    IKWMenuEvent* sink;
};

CKWMenu* CreateKWMenu(IKWMenuEvent* sink);
