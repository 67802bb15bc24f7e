#include "desktop/playback/TopPopDlg.h"

#include <QWidget>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

constexpr int kDrag = 108, kZoom = 109, kFullScreen = 110;
constexpr int kWidth = 179, kHeight = 64;
constexpr int kStrip = 5;  // that stays in sight

constexpr ImageRadioBox kZoomLook{L"btn_frameselectdown.png", L"btn_frameselectover.png",
                                  L"btn_frameselectdown.png", L"btn_frameselectnor.png",
                                  L"btn_frameselectover.png", L"btn_frameselectnor.png",
                                  L"btn_frameselectdis.png",  L"btn_frameselectdis.png"};
constexpr ImageRadioBox kDragLook{L"btn_selectnor.png", L"btn_selectover.png", L"btn_selectdown.png",
                                  L"btn_dragnor.png",   L"btn_dragover.png",   L"btn_dragdown.png",
                                  L"btn_selectdis.png", L"btn_dragdis.png"};
constexpr ImageButtonStyle kFullScreenLook{L"btn_fullscreennor.png", L"btn_fullscreenover.png",
                                           L"btn_fullscreendown.png", L"btn_fullscreendis.png"};

}  // namespace

CTopPopDlgEventImp::CTopPopDlgEventImp(void* window, ITopPopParent& parent)
    : parent_(parent), dialog_(CreateKWDialog(this, window, 0)) {
    DialogStyle style = DialogFrame::flat(L"bg_toolbar.png");
    dialog_->SetSkin(&style);
    dialog_->Create(L"", window);
    dialog_->ShowWindow(0);
    dialog_->MoveWindow((static_cast<QWidget*>(window)->width() - kWidth) / 2, 0, kWidth, kHeight);
}

CTopPopDlgEventImp::~CTopPopDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

const KW_MSGMAP* CTopPopDlgEventImp::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CTopPopDlgEventImp::OnFullScreen>(kFullScreen), {}};
    return map;
}

int CTopPopDlgEventImp::Dlg_OnInitDialog(bool created) {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    using Self = CTopPopDlgEventImp;
    static constexpr KWControlRow controls[] = {
        KWRow<&Self::zoom_>(kZoom, {8, 0, 57, 62}, shown, L"", kZoomLook, {.toolTip = L"Digital Zoom"}),
        KWRow<&Self::drag_>(kDrag, {65, 0, 114, 62}, shown, L"", kDragLook, {.toolTip = L"Drag"}),
        KWRow<CKWButton>(kFullScreen, {122, 0, 171, 62}, shown, L"", kFullScreenLook,
                         {.toolTip = L"Full Screen"}),
    };
    if (created) CreateKWControls(*this, GetUIWnd(), controls);
    return 1;
}

// At most one of the two is on.
void CTopPopDlgEventImp::RADIO_OnClicked(int checked, int id, tagPOINT) {
    if (checked) (id == kDrag ? zoom_ : drag_)->SetCheck(0);
    drag_->SetToolTipText(drag_->GetCheck() ? GetLangText(L"Child-window Switch") : GetLangText(L"Drag"));
}

void CTopPopDlgEventImp::OnDlgMouseHover() { MoveTop(0); }
void CTopPopDlgEventImp::OnDlgMouseLeave() { MoveTop(kStrip - kHeight); }

void CTopPopDlgEventImp::MoveTop(int top) {
    QWidget& bar = *static_cast<QWidget*>(GetUIWnd());
    if (dialog_->IsDlgVisible()) bar.move(bar.x(), top);
}
