#pragma once

#include "desktop/uiframework/KWControlTable.h"

// All kinds of control side by side: normal, under the pointer, pressed and disabled. The first of each row
// and everything below the rows can be tried.
class ControlsPage : public IKWViewEvent {
public:
    explicit ControlsPage(void* window);
    void place(tagRECT rect) { view_->MoveWindow(&rect); }

private:
    int OnCreate() override;
    void fillLists();
    void fillPage();

    CKWView* view_;
    CKWListCtrl* records_ = nullptr;
    CKWListBox* names_ = nullptr;
    CKWTreeCtrl* disks_ = nullptr;
    CKWCalendarCtrl* calendar_ = nullptr;
    CKWImagePanel* pictures_ = nullptr;
    CKWScrollArea* page_ = nullptr;
    CKWEditCtrl* user_ = nullptr;
    CKWEditCtrl* password_ = nullptr;
    CKWComboBox* channel_ = nullptr;
};
