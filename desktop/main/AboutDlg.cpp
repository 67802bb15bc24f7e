#include "desktop/main/AboutDlg.h"

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/uiframework/KWControlTable.h"

CAboutDlgEventImp::CAboutDlgEventImp(void* parent) : dialog_(CreateKWDialog(this, parent, 0)) {
    SetUpDialog(*dialog_, DialogFrame::white, GetLangText(L"About"), 358, 250);
}

CAboutDlgEventImp::~CAboutDlgEventImp() {
    // Without a window there is nothing left to destroy.
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

int CAboutDlgEventImp::Dlg_OnInitDialog(bool created) {
    static constexpr KWControlRow controls[] = {
        KWRow<CKWPictureCtrl>(0, {1, 27, 357, 85}, KW_STYLE_VISIBLE, L"", L"AboutPic.png"),
        KWRow<CKWStatic>(0, {20, 105, 350, 125}, KW_STYLE_VISIBLE, L"ProductVer"),
        KWRow<CKWStatic>(0, {20, 135, 350, 155}, KW_STYLE_VISIBLE, L"CopyrightString"),
        KWRow<CKWButton>(2, {336, 2, 360, 26}, KW_STYLE_VISIBLE, L"", kCloseButton, {.toolTip = L"Close"})};
    // A call with false adds nothing, so the controls aren't made twice.
    if (created) CreateKWControls(*this, GetUIWnd(), controls);
    return 1;
}

void CAboutDlgEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    // There is nothing to confirm, so both keys just close.
    if (key == KW_KEY_ESCAPE || key == KW_KEY_RETURN) dialog_->MFCCancel();
}
