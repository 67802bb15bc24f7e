/*
 * Builds the strip of buttons at the top of the main window and carries out their commands.
 * OnCreate makes the large buttons at fixed places on the left and the small window buttons, which
 * OnSize lines up from the right edge. Clicks arrive in OnCommand, which handles the window
 * buttons itself and hands the other ids to the main frame. The look of the maximize button
 * changes only through ShowMaximized, not through the click.
 */
#include "desktop/main/ToolBar.h"

#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/main/MainFrame.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

// The message map takes the whole range from kConfig to kSnapshots, so a new id must lie between
// 112 and 127 or its clicks won't reach OnCommand.
enum : int {
    kConfig = 112,
    kAbout = 113,
    kClose = 114,
    kMin = 115,
    kMax = 116,
    kMap = 120,
    kFormat = 121,
    kSnapshots = 127
};

struct LargeButton {
    unsigned id;
    const wchar_t* toolTip;
    ImageButtonStyle skin;
    // Such a button is left out, not just disabled, when the configuration has no maps.
    bool needsMaps = false;
};
// The order here is the order on screen, from left to right.
constexpr LargeButton kLargeButtons[] = {
    {kMap, LangKey(L"Map"), {L"map_nor.png", L"map_hover.png", L"map_down.png", L"map_dis.png"}, true},
    {kFormat,
     LangKey(L"Formatting"),
     {L"brush_nor.png", L"brush_hover.png", L"brush_down.png", L"brush_dis.png"},
     true},
    {kConfig,
     LangKey(L"Config"),
     {L"config_nor.png", L"config_hover.png", L"config_down.png", L"config_dis.png"}},
    {kSnapshots,
     LangKey(L"ScreenshotDownload"),
     {L"picDownload_nor.png", L"picDownload_hover.png", L"picDownload_down.png", L"picDownload_dis.png"}},
};

constexpr ImageButtonStyle kMaxButton{L"max-normal.png", L"max-hover.png", L"max-press.png", L"max-dis.png"};
constexpr ImageButtonStyle kRestoreButton{L"restore-nor.png", L"restore-hover.png", L"restore-press.png"};

}  // namespace

CToolBarEventImp::CToolBarEventImp(CMainFrameEventImp& frame) : frame_(frame), view_(CreateKWView(this)) {
    view_->SetBGClr(0xFA8A12);
    view_->Create(nullptr, L"ToolBar", KW_STYLE_VISIBLE, {0, 0, 1000, 62}, frame.GetUIWnd(), 101);
}

const KW_MSGMAP* CToolBarEventImp::GetKWMessageMap() const {
    // The empty entry ends the map.
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CToolBarEventImp::OnCommand>(kConfig, kSnapshots), {}};
    return map;
}

int CToolBarEventImp::OnCreate() {
    static constexpr tagRECT corner{920, 5, 933, 18};  // OnSize places them
    static constexpr unsigned long shown = KW_STYLE_VISIBLE;
    using Self = CToolBarEventImp;
    static constexpr KWControlRow controls[] = {
        KWRow<CKWPictureCtrl>(-1, {0, 0, 275, 59}, shown, L"", L"title.png"),
        KWRow<&Self::about_>(kAbout, corner, shown, L"",
                             ImageButtonStyle{L"about-normal.png", L"about-hover.png", L"about-pressed.png",
                                              L"about-disabled.png"},
                             {.toolTip = L"About"}),
        KWRow<&Self::min_>(
            kMin, corner, shown, L"",
            ImageButtonStyle{L"min-normal.png", L"min-hover.png", L"min-pressed.png", L"min-disabled.png"},
            {.toolTip = L"Min"}),
        KWRow<&Self::max_>(kMax, corner, shown, L"", kMaxButton, {.toolTip = L"Max"}),
        KWRow<&Self::close_>(kClose, corner, shown, L"", kCloseButton, {.toolTip = L"Close"})};
    CreateKWControls(*this, GetUIWnd(), controls);

    constexpr int kSize = 48, kStep = 53;
    // Compared as text: a value other than exactly "0" hides the buttons that need maps.
    const bool maps = CAppConfig::GetInstance()->softwareuse == L"0";
    int left = 353;
    for (const LargeButton& each : kLargeButtons) {
        if (each.needsMaps && !maps) continue;
        // SetSkin gets a pointer to a changeable style, and the table is constant, so it is given
        // a copy.
        ImageButtonStyle skin = each.skin;
        CKWButton* const button = CreateKWButton(nullptr);
        button->SetSkin(&skin);
        button->SetToolTipText(GetLangText(each.toolTip));
        button->Create(L"", shown, {left, 5, left + kSize, 5 + kSize}, GetUIWnd(), each.id);
        // Reached only for a button that was made, so a skipped one leaves no gap. With maps the
        // four stand at 353, 406, 459 and 512; without them Config is at 353 and the snapshots at
        // 406.
        left += kStep;
    }
    return 1;
}

void CToolBarEventImp::OnSize(unsigned, int width, int) {
    constexpr int kSize = 24, kStep = 30;
    // Places run from right to left. At a width of 1000, close stands at 964, max at 934, min at
    // 904 and about at 874, each 24 wide with 6 between them.
    int left = width - 36;
    for (CKWButton* button : {close_, max_, min_, about_}) {
        button->MoveWindow(left, 8, kSize, kSize);
        left -= kStep;
    }
}

void CToolBarEventImp::OnCommand(std::intptr_t, int id) {
    CKWDialog* const window = frame_.GetDialog();
    tagRECT about;
    switch (id) {
        case kClose:
            return window->SendDlgMessage(16, 0, 0);
        case kMin:
            return window->MacShowMinimize(true);
        case kMax:
            return ToggleMaximized();
        case kAbout:
            // The menu opens at the lower left corner of the button.
            about_->GetBTNWindowRect(&about);
            return frame_.PopupMenu(about.left, about.bottom);
        default:
            return frame_.OnToolBarCommand(id);
    }
}

void CToolBarEventImp::ToggleMaximized() {
    CKWDialog* const window = frame_.GetDialog();
    // Asks the window for its state instead of using isMaximized_, which only records what the
    // button shows.
    window->MacShowMaximize(!window->IsDlgZoomed());
}

void CToolBarEventImp::ShowMaximized(bool on) {
    // Stores the new state and stops if the button shows it already. The first state, false,
    // matches the kMaxButton skin set in OnCreate.
    if (std::exchange(isMaximized_, on) == on) return;
    ImageButtonStyle skin = on ? kRestoreButton : kMaxButton;
    max_->SetSkin(&skin);
    max_->SetToolTipText(GetLangText(on ? L"Restore" : L"Max"));
}
