#pragma once

#include <set>
#include <vector>

#include "desktop/uiframework/KWEditCtrl.h"
#include "desktop/uiframework/KWListCtrl.h"
#include "desktop/uiframework/KWView.h"

class CFileListEventImp;
class CKWButton;
class CKWStatic;

// The browser's rows, 32 to a page: only those of the page are ever looked at. What is ticked stays ticked on
// the other pages.
class CRecordPages final : public IKWViewEvent, public IKWEditCtrlEvent, public IKWListCtrlEvent {
public:
    CRecordPages(void* parent, CFileListEventImp& browser);

    CKWView* GetView() const { return view_; }

    // The rows are others now: shows the first of them, none ticked.
    void ShowRows();
    // The row plays, or no longer.
    void SetHighlight(int row, bool on);
    std::vector<int> GetCheckedRows() const { return {checked_.begin(), checked_.end()}; }

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void edit_FocusOutEvent(unsigned id, wchar_t* text) override;
    void ListMenu_OnAction(int action, int line) override;

    void OnListItemDblClick(tagNMHDR* header, long* result);
    void OnListItemCheck(tagNMHDR* header, long* result);
    void OnListCheckAll(tagNMHDR* header, long* result);
    void OnBtnDownload();
    void OnBtnPrevPage();
    void OnBtnNextPage();

    int GetLastPage() const;
    int GetLineCount() const;
    void ShowPage(int page);
    void FillLine(int line);
    void PaintLine(int line, bool plays);

    CFileListEventImp& browser_;
    int page_ = 0;
    std::set<int> checked_;  // rows

    CKWListCtrl* list_ = nullptr;
    CKWStatic* bar_ = nullptr;
    CKWEditCtrl* number_ = nullptr;
    CKWStatic* count_ = nullptr;
    CKWButton* download_ = nullptr;
    CKWButton* previous_ = nullptr;
    CKWButton* next_ = nullptr;
    CKWView* const view_;
};
