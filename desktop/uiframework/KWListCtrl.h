#pragma once

#include "desktop/uiframework/types.h"

struct ImageRadioBox;
struct ListCtrlStyle;

// The table of records: rows with a check box, texts, buttons and a menu of their own. Clicks reach the
// parent as notifications. A check box is known by a number of its own, which is never reused and follows its
// row through every sort. So does an open menu, which closes when its rows are replaced.

// The codes of its notifications.
enum KWListNotification : std::uint32_t {
    KW_LIST_BUTTON = 2,        // a button in a cell was clicked; its own id follows as a command
    KW_LIST_DOUBLE_CLICK = 3,  // subItem is the row's check box, 0 without one
    KW_LIST_CHECK = 10,        // a row was ticked or not (item); subItem is the row
    KW_LIST_CHECK_ALL = 11,    // all rows were (item)
};

// The record of a notification: the handler gets the header and casts it.
struct KWListNotice {
    tagNMHDR header;
    std::int32_t item = 0;  // the row, unless the code says otherwise
    std::int32_t subItem = 0;
    std::intptr_t data = 0;  // what SetItemData gave the row
};

class KW_UI_API IKWListCtrlEvent {
public:
    virtual ~IKWListCtrlEvent() = default;
    virtual void ListMenu_OnAction(int /*actionId*/, int /*row*/) {}
};

class KW_UI_API CKWListCtrl {
public:
    explicit CKWListCtrl(IKWListCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWListCtrl() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/,
                       bool /*checkBoxes*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(ListCtrlStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int GetCheck(int /*row*/) const { return 0; }
    virtual int GetColumn(int, void*) const { return 0; }
    virtual int GetItemCount() const { return 0; }
    virtual unsigned long GetItemData(int /*row*/) const { return 0; }
    virtual int GetItemText(int /*row*/, int /*column*/, wchar_t* /*buffer*/, int /*size*/) const {
        return 0;
    }
    virtual void* GetFirstSelectedItemPosition() const { return nullptr; }
    virtual int GetNextSelectedItem(void*& /*position*/) const { return 0; }
    virtual unsigned long GetExtendedStyle() { return 0; }
    virtual int SetCheck(int /*row*/, int /*check*/) { return 0; }
    virtual int SetItemData(int /*row*/, unsigned long /*data*/) { return 0; }
    virtual int SetItemText(int /*row*/, int /*column*/, const wchar_t* /*text*/) { return 0; }
    virtual int SubItemHitTest(void*) { return 0; }
    virtual int InsertColumn(int /*column*/, const wchar_t* /*text*/, int, int, int) { return 0; }
    virtual int InsertColumnCheck(int /*column*/, ImageRadioBox& /*style*/) { return 0; }
    virtual int SetAllCheck() { return 0; }
    virtual int InsertItem(int /*row*/, const wchar_t* /*text*/, int /*image*/) { return 0; }
    virtual int InsertItem(int /*row*/, const wchar_t* /*text*/) { return 0; }
    virtual unsigned long SetExtendedStyle(unsigned long /*style*/) { return 0; }
    virtual int DeleteAllItems() { return 0; }
    virtual int SetColumnWidth(int /*column*/, int /*width*/) { return 0; }
    // Of texts that are longer than their column the end stays, not the beginning.
    virtual void KeepTextEnds() {}
    virtual void SetColumnTextAlign(int /*column*/, unsigned /*flags*/) {}
    virtual void SetItemWidget(int /*row*/, int /*column*/, void*) {}
    virtual void SetItemIcon(int /*row*/, int /*column*/, const wchar_t* /*path*/) {}
    virtual void SetObjectName(const wchar_t* /*name*/) {}
    virtual void SetHorizontalHeaderVisible(int /*show*/) {}
    virtual void ScrollToBottom() {}
    virtual void ShowRow(int /*row*/) {}  // scrolls only when it isn't seen
    virtual void SetToolTipText(int /*row*/, int /*column*/, const wchar_t* /*text*/) {}
    virtual void SetShowGrid(int /*show*/) {}
    virtual void SetColumnHeaderText(int /*column*/, const wchar_t* /*text*/) {}
    virtual void SetRowColor(int /*row*/, int /*red*/, int /*green*/, int /*blue*/) {}
    virtual void SetHighlight(int /*on*/, int /*row*/) {}
    virtual void SetCurWinlight(int /*on*/, int /*box*/) {}
    virtual void SetBeSortable(int /*on*/) {}
    virtual int InsertRow(int /*count*/) { return 0; }
    virtual int SetItemCheckBox(int /*row*/) { return 0; }
    virtual void SortColumn(int /*column*/, int /*ascending*/) {}
    virtual int GetSelRow(int /*box*/) { return 0; }
    virtual int IsCheck(int /*row*/) { return 0; }
    virtual int GetPreCheckBox(int /*box*/) { return 0; }
    virtual int GetNextCheckBox(int /*box*/) { return 0; }
    virtual int GetCurCheckBox(int /*row*/) { return 0; }
    virtual void AddMenuAction(const wchar_t* /*text*/, int /*id*/) {}

protected:
    IKWListCtrlEvent* sink;
};

CKWListCtrl* CreateKWListCtrl(IKWListCtrlEvent* sink);
// Does nothing: the list dies with its parent.
void DestroyKWListCtrl(CKWListCtrl* list);
