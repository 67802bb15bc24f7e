#pragma once

#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWRadioBox.h"

// What the bar asks of the window at whose top it stands.
class ITopPopParent {
public:
    virtual ~ITopPopParent() = default;
    virtual void LeaveFullScreen() = 0;  // if it fills the screen
    virtual void OnKeyDown(unsigned modifiers, unsigned key) = 0;
};

// A small bar at the top of the videos, with what a drag in a picture does and the way out of full screen. It
// hides but for a narrow strip while the pointer is elsewhere. Its owner shows it.
class CTopPopDlgEventImp final : public IKWDialogEvent, public IKWRadioBoxEvent {
public:
    // `window` is the GetUIWnd() of the parent, which must live longer.
    CTopPopDlgEventImp(void* window, ITopPopParent& parent);
    ~CTopPopDlgEventImp() override;

    CKWDialog* GetDialog() const { return dialog_; }

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override { parent_.OnKeyDown(modifiers, key); }
    void OnDlgMouseHover() override;
    void OnDlgMouseLeave() override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;
    void OnFullScreen() { parent_.LeaveFullScreen(); }

    void MoveTop(int top);

    ITopPopParent& parent_;
    CKWDialog* const dialog_;
    CKWRadioBox* zoom_ = nullptr;
    CKWRadioBox* drag_ = nullptr;
};
