#include "desktop/main/settings/SetDlg.h"

#include <QApplication>
#include <QWidget>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/main/settings/SettingsLook.h"

namespace {

enum : int { kCommon = 720, kWindow = 721, kMap = 776 };

// Shows the page or hides it. It is made when it is shown for the first time.
template <class Page, class... Arguments>
void show(std::unique_ptr<Page>& page, bool shown, Arguments&&... arguments) {
    if (shown && !page) page = std::make_unique<Page>(arguments...);
    if (page) page->GetView()->ShowWindow(shown);
}

}  // namespace

CSetDlgEventImp::CSetDlgEventImp(void* parent, CMapDlgEventImp& map)
    : mapDlg_(map), dialog_(CreateKWDialog(this, parent, 0)) {
    SetUpDialog(*dialog_, DialogFrame::tallWithClose, GetLangText(L"Config"), 900, 640);
}

CSetDlgEventImp::~CSetDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

void CSetDlgEventImp::DoModal() {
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
    if (!created) return 1;
    CreateKWControls(*this, GetUIWnd(), tabs);
    for (CKWRadioBox* tab : {commonTab_, windowTab_, mapTab_}) tab->SetTextOffset(-100);  // on the picture
    mapTab_->ShowWindow(CAppConfig::GetInstance()->softwareuse == L"0");
    RADIO_OnClicked(1, kCommon, {});
    return 1;
}

void CSetDlgEventImp::RADIO_OnClicked(int, int id, tagPOINT) {
    commonTab_->SetCheck(id == kCommon);
    windowTab_->SetCheck(id == kWindow);
    mapTab_->SetCheck(id == kMap);
    show(common_, id == kCommon, GetUIWnd());
    show(window_, id == kWindow, GetUIWnd());
    show(map_, id == kMap, GetUIWnd(), mapDlg_);
}

int CSetDlgEventImp::Dlg_Close() {
    if (QWidget* const field = QApplication::focusWidget())
        field->clearFocus();  // what was typed there counts
    if (window_ && !window_->Apply()) return 1;
    if (!CAppConfig::GetInstance()->Save())
        TellAboutSetting(LangKey(L"The settings could not be saved."), GetUIWnd());
    return 0;
}
