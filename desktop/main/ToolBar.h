#pragma once

#include "desktop/uiframework/KWButton.h"
#include "desktop/uiframework/KWView.h"

class CMainFrameEventImp;

// The strip at the top of the main window, with the buttons of the program and those of the window. A double
// click on it fills the screen.
class CToolBarEventImp final : public IKWViewEvent {
public:
    explicit CToolBarEventImp(CMainFrameEventImp& frame);

    CKWView* GetView() const { return view_; }
    // Fills the screen with the main window, or gives it back its size.
    void ToggleMaximized();
    // It does, or no longer: the button offers the other.
    void ShowMaximized(bool on);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void OnLButtonDblClk(unsigned, tagPOINT) override { ToggleMaximized(); }

    void OnCommand(std::intptr_t, int id);

    CMainFrameEventImp& frame_;
    CKWView* const view_;
    CKWButton* about_ = nullptr;
    CKWButton* min_ = nullptr;
    CKWButton* max_ = nullptr;
    CKWButton* close_ = nullptr;
    bool isMaximized_ = false;
};
