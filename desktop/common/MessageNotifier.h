#pragma once

#include "desktop/uiframework/KWDialog.h"

class CKWStatic;

// The notification panel. There is one for each application object, and it goes with that.
class CMessageNotifier final : public IKWDialogEvent {
public:
    static CMessageNotifier& GetInstance();
    ~CMessageNotifier() override { DestroyKWDialog(dialog_); }

    // A modal call returns when the panel is closed, also when that shows a later text by then.
    void ShowMessage(const wchar_t* text, bool modal, int milliseconds);

    // After this nothing is shown, here or in message boxes.
    void End() { ended_ = true; }
    bool ended() const { return ended_; }

private:
    void CreateView();
    void SetText(const wchar_t* text);

    int Dlg_OnInitDialog(bool) override { return 1; }
    void Dlg_Destroy() override { dialog_ = nullptr; }  // also with the main window
    void OnDlgTimer(unsigned id) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;

    bool ended_ = false;
    CKWDialog* dialog_ = nullptr;  // made when there is something to show
    CKWStatic* text_ = nullptr;
};
