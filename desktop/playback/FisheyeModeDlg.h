#pragma once

#include <map>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWRadioBox.h"

class CFisheyeControl;

// Where the user tells how a fisheye camera hangs, and picks the flat views to see. A small box above the
// play bar's button; Escape and moving the mouse out of both hide it.
class CFisheyeModeDlgEventImp final : public IKWDialogEvent, public IKWRadioBoxEvent {
public:
    // `window` is the GetUIWnd() of its parent, which must live longer, as `fisheye` must.
    CFisheyeModeDlgEventImp(void* window, CFisheyeControl& fisheye);
    ~CFisheyeModeDlgEventImp() override;

    // Shows it above its button, whose place on the screen this is, or hides it.
    void Toggle(const tagRECT& button);
    void Hide();

    // Sends a mode, by the id of its box; 0 is the one chosen. The size is that of a window; 0
    // when it stays.
    void ApplyMode(int mode, int width, int height);

private:
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;
    void OnDlgMouseLeave() override;
    void OnDlgMouseHover() override;
    void OnDlgTimer(unsigned id) override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;

    void AddBox(int id, const tagRECT& place, const std::wstring& picture, const wchar_t* toolTip);
    void LayoutModes(int mount);
    void ChooseMode(int mode);

    CFisheyeControl& fisheye_;
    std::map<int, CKWRadioBox*> boxes_;  // by their ids
    int mount_;
    int mode_;
    tagRECT button_{};
    CKWDialog* const dialog_;
};
