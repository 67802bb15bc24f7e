/*
 * Shows a small window with a masked password field and the buttons OK and Cancel. The constructor
 * makes the dialog, its controls follow in Dlg_OnInitDialog, and the owner reads the text through
 * GetPassword while this object lives.
 */
#include "desktop/main/PasswordDlg.h"

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/uiframework/KWControlTable.h"

CVerifierPasswordDlgEventImp::CVerifierPasswordDlgEventImp(void* parent)
    : dialog_(CreateKWDialog(this, parent, 0)) {
    SetUpDialog(*dialog_, DialogFrame::white, GetLangText(L"Password"), 250, 170);
}

// The dialog is destroyed only while it still has a window.
CVerifierPasswordDlgEventImp::~CVerifierPasswordDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

int CVerifierPasswordDlgEventImp::Dlg_OnInitDialog(bool created) {
    static constexpr ImageButtonStyle kButton{L"Btn_70_28_normal.png", L"Btn_70_28_hover.png",
                                              L"Btn_70_28_down.png", L"Btn_70_28_normal.png"};
    static constexpr KWControlRow controls[] = {
        KWRow<CKWStatic>(0, {25, 35, 225, 55}, KW_STYLE_VISIBLE, L"Please Enter Password:"),
        KWRow<&CVerifierPasswordDlgEventImp::password_>(329, {25, 75, 225, 99}, KW_STYLE_VISIBLE, L"",
                                                        L"Btn/Edt_Browser_125_24.png"),
        KWRow<CKWButton>(1, {40, 117, 110, 145}, KW_STYLE_VISIBLE, L"OK", kButton, {.toolTip = L"OK"}),
        KWRow<CKWButton>(2, {145, 117, 215, 145}, KW_STYLE_VISIBLE, L"Cancel", kButton,
                         {.toolTip = L"Cancel"})};
    // Controls are made only when the call says the window was created.
    if (!created) return 1;
    CreateKWControls(*this, GetUIWnd(), controls);
    password_->SetObjectName1(L"psw");  // shows no characters
    return 1;
}

void CVerifierPasswordDlgEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_ESCAPE || key == KW_KEY_RETURN) dialog_->MFCCancel();
}

std::wstring CVerifierPasswordDlgEventImp::GetPassword() const {
    // One of the 100 places is for the closing zero. Zeroing them all gives an empty result if
    // nothing is written.
    wchar_t text[100] = {};
    password_->GetWindowTextW(text, 100);
    return text;
}
