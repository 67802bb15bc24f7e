#pragma once

#include "desktop/uiframework/types.h"

class KW_UI_API IKWTreeCtrlEvent {
public:
    virtual ~IKWTreeCtrlEvent() = default;
    virtual int OnItemClick(void* /*item*/, unsigned /*id*/) { return 1; }
};

// A tree of texts. An item is known by the pointer that InsertItem returns, until it is deleted.
class KW_UI_API CKWTreeCtrl {
public:
    explicit CKWTreeCtrl(IKWTreeCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWTreeCtrl() = default;

    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void* InsertItem(const wchar_t* /*text*/, void* /*parentItem*/) { return nullptr; }
    virtual int DeleteItem(void* /*item*/) { return 0; }  // with everything below it
    virtual int DeleteAllItems() { return 0; }

protected:
    IKWTreeCtrlEvent* sink;
};

CKWTreeCtrl* CreateKWTreeCtrl(IKWTreeCtrlEvent* sink);
