/*
 * Runs the settings dialog: three tabs share one scroll area, and a click on a tab shows its page,
 * hides the others and fits the scrolled height to it. Dlg_OnInitDialog builds tabs and area, then
 * plays a click on the first tab, so that there is one path for choosing a page. Dlg_Close takes
 * over what the window page holds back and then saves the settings. A page that was not opened
 * doesn't exist, and its pointer is null.
 */
#include "desktop/main/settings/SetDlg.h"

#include <QApplication>
#include <QWidget>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/main/settings/SettingsLook.h"

namespace {

enum : int { kCommon = 720, kWindow = 721, kMap = 776 };
constexpr int kWidth = 900, kHeight = 640, kTop = 80;  // of the pages, below the tabs

// Shows the page or hides it. It is made when it is shown for the first time.
template <class Page, class... Arguments>
void show(std::unique_ptr<Page>& page, bool shown, Arguments&&... arguments) {
    // The arguments matter for the first showing alone; later calls pass them for nothing. Hiding
    // a page that was not made yet does nothing.
    if (shown && !page) page = std::make_unique<Page>(arguments...);
    if (page) page->GetView()->ShowWindow(shown);
}

}  // namespace

CSetDlgEventImp::CSetDlgEventImp(void* parent, CMapDlgEventImp& map)
    : mapDlg_(map), dialog_(CreateKWDialog(this, parent, 0)) {
    SetUpDialog(*dialog_, DialogFrame::tallWithClose, GetLangText(L"Config"), kWidth,
                FitDialogHeight(parent, kHeight));
}

CSetDlgEventImp::~CSetDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

// The window above may have gone to another screen.
void CSetDlgEventImp::DoModal() {
    dialog_->MoveWindow(0, 0, kWidth, FitDialogHeight(GetUIWnd(), kHeight));
    dialog_->CenterWindow();
    dialog_->DoModalDlg();
}

int CSetDlgEventImp::Dlg_OnInitDialog(bool created) {
    constexpr ImageRadioBox kTab{L"tabAll_Check.png",   L"tabAll_Check.png",   L"tabAll_Check.png",
                                 L"tabAll_unCheck.png", L"tabAll_unCheck.png", L"tabAll_unCheck.png",
                                 L"tabAll_Check.png",   L"tabAll_unCheck.png"};
    using Self = CSetDlgEventImp;
    static constexpr KWControlRow tabs[] = {
        KWRow<&Self::commonTab_>(kCommon, {1, 44, 101, 80}, KW_STYLE_VISIBLE, L"Common", kTab),
        KWRow<&Self::windowTab_>(kWindow, {101, 44, 201, 80}, KW_STYLE_VISIBLE, L"Window", kTab),
        KWRow<&Self::mapTab_>(kMap, {201, 44, 301, 80}, KW_STYLE_VISIBLE, L"Map", kTab)};
    // Without `created` nothing is built, so the controls and the chosen tab stay as they were
    // left.
    if (!created) return 1;
    CreateKWControls(*this, GetUIWnd(), tabs);
    pages_ = CreateKWScrollArea(nullptr);
    // From 1 to kWidth - 1 there are 898 pixels, exactly kPageWidth, so a page fits without
    // scrolling sideways.
    pages_->Create(KW_STYLE_VISIBLE, {1, kTop, kWidth - 1, kHeight - 2}, kPageWidth, 1, GetUIWnd(), 0);
    for (CKWRadioBox* tab : {commonTab_, windowTab_, mapTab_}) tab->SetTextOffset(-100);  // on the picture
    mapTab_->ShowWindow(CAppConfig::GetInstance()->softwareuse == L"0");
    // Must come after the area is created, since the handler asks it for the window that the pages
    // are put in.
    RADIO_OnClicked(1, kCommon, {});
    return 1;
}

void CSetDlgEventImp::OnDlgSize(unsigned, int& width, int& height) {
    // The area is null until Dlg_OnInitDialog has made it. At the full height of 640 this leaves
    // 640 - 2 - 80 = 558 pixels, just the height of the window page; a lower dialog has to scroll
    // it.
    if (pages_) pages_->MoveWindow(1, kTop, width - 2, height - 2 - kTop);
}

void CSetDlgEventImp::RADIO_OnClicked(int, int id, tagPOINT) {
    commonTab_->SetCheck(id == kCommon);
    windowTab_->SetCheck(id == kWindow);
    mapTab_->SetCheck(id == kMap);
    void* const parent = pages_->GetUIWnd();
    show(common_, id == kCommon, parent);
    show(window_, id == kWindow, parent);
    show(map_, id == kMap, parent, mapDlg_);
    pages_->ResizeScrollArea(kPageWidth, id == kCommon   ? CCommonPage::kHeight
                                         : id == kWindow ? CWindowPage::kHeight
                                                         : CMapPage::kHeight);
    pages_->SrollToTop(0);
}

int CSetDlgEventImp::Dlg_Close() {
    if (QWidget* const field = QApplication::focusWidget())
        field->clearFocus();  // what was typed there counts
    // Comes after the focus is cleared, so that a channel still being typed is in its box when
    // Apply reads it. If Apply refuses, nothing is saved. If the page was not opened, the stored
    // layout stays untouched.
    if (window_ && !window_->Apply()) return 1;
    if (!CAppConfig::GetInstance()->Save())
        TellAboutSetting(LangKey(L"The settings could not be saved."), GetUIWnd());
    // A failed save is reported, but gives the same result as a good one.
    return 0;
}
