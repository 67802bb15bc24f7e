#pragma once

#include <vector>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/watermark/WatermarkFinding.h"

class CKWListCtrl;

// What was found in one record, and when the recorder wrote it.
class CWatermarkDetailDlg final : public IKWDialogEvent {
public:
    CWatermarkDetailDlg(void* parent, const std::vector<WatermarkFinding>& findings);
    ~CWatermarkDetailDlg() override;

    void DoModal() { dialog_->DoModalDlg(); }

private:
    int Dlg_OnInitDialog(bool) override { return 1; }
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;

    CKWDialog* const dialog_;
};
