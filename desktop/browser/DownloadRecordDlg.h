#pragma once

#include <string>
#include <vector>

#include "desktop/uiframework/KWDialog.h"

class CKWButton;
class CKWListCtrl;
class CKWStatic;
class CTakeAlong;

// Shows how far each record is that becomes a file, and how many have become a whole one. Closing it, in
// whatever way, stops those that are left.
class CDownloadRecordEventImp final : public IKWDialogEvent {
public:
    // Both must outlive it.
    CDownloadRecordEventImp(void* parent, CTakeAlong& takeAlong) : parent_(parent), takeAlong_(takeAlong) {}

    // So many others of the list that they come from are neither ticked nor saved there.
    void SetFileNames(std::vector<std::wstring> names, std::size_t left = 0) {
        names_ = std::move(names);
        left_ = left;
    }
    // Returns when the user has closed it.
    void Show(const wchar_t* title);
    // A percentage or a DOWNLOAD_RESULT. Nothing happens while it isn't shown.
    void SetDownloadPercent(int row, int value);
    // The file that this record has become, in place of the record's own name.
    void SetFileName(int row, const std::wstring& path);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    int Dlg_MyRelease() override;
    void OnBtnClose();
    void ShowWhole();

    void* const parent_;
    CTakeAlong& takeAlong_;
    std::vector<std::wstring> names_;
    std::size_t left_ = 0;
    int whole_ = 0;                // files so far
    int firstLost_ = 0;            // the first row without one; the number of rows where none is lost
    int last_ = 0;                 // row that becomes a file; behind it stand those that are left out
    CKWDialog* dialog_ = nullptr;  // while it is shown
    CKWListCtrl* list_ = nullptr;
    CKWStatic* count_ = nullptr;
    CKWButton* button_ = nullptr;
};
