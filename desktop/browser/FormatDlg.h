#pragma once

#include <vector>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/vexomodule/FileSystemModule.h"

class CKWButton;
class CKWComboBox;
class CRecorderDisks;

// Lets the user choose the recorder disk to erase, and asks once more, with the disk's name. Return never
// leads towards erasing.
class CFormatDlgEventImp final : public IKWDialogEvent {
public:
    // The disks are those of the last count.
    CFormatDlgEventImp(void* parent, CRecorderDisks& recorderDisks,
                       std::vector<VEXO_MODULE::EXTERN_DISK> disks);
    ~CFormatDlgEventImp() override;

    void DoModal() { dialog_->DoModalDlg(); }

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;
    void OnBtnOK();

    CRecorderDisks& recorderDisks_;
    const std::vector<VEXO_MODULE::EXTERN_DISK> disks_;
    CKWComboBox* disk_ = nullptr;
    CKWButton* ok_ = nullptr;
    CKWDialog* const dialog_;
};
