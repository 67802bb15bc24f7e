/*
 * Declares the password prompt, which owns its dialog and keeps a pointer to the field the text is
 * read from.
 */
#pragma once

#include <string>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWEditCtrl.h"

// Asks for the password of an encrypted record.
class CVerifierPasswordDlgEventImp final : public IKWDialogEvent {
public:
    explicit CVerifierPasswordDlgEventImp(void* parent);
    ~CVerifierPasswordDlgEventImp() override;

    CKWDialog* GetDialog() const { return dialog_; }
    // At most 99 characters.
    std::wstring GetPassword() const;
    // Like GetPassword, this needs the field, so the dialog must have been initialised first.
    void ClearPassword() { password_->SetWindowTextW(L""); }

private:
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;

    CKWDialog* const dialog_;
    // Null until Dlg_OnInitDialog has made the controls.
    CKWEditCtrl* password_ = nullptr;
};
