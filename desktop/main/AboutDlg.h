#pragma once

#include "desktop/uiframework/KWDialog.h"

// The product, its version and whose it is.
class CAboutDlgEventImp final : public IKWDialogEvent {
public:
    explicit CAboutDlgEventImp(void* parent);
    ~CAboutDlgEventImp() override;

    void DoModal() { dialog_->DoModalDlg(); }

private:
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;

    CKWDialog* const dialog_;
};
