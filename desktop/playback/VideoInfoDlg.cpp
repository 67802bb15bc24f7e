#include "desktop/playback/VideoInfoDlg.h"

#include <QWidget>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

constexpr int kShow = 1001;

constexpr KWControlLook look(unsigned align) { return {.textColour = 0xFFFFFF, .textAlign = align}; }

}  // namespace

CVideoInfoDlgEventImp::CVideoInfoDlgEventImp(void* parent) : dialog_(CreateKWDialog(this, parent, 0)) {
    SetUpDialog(*dialog_, DialogFrame::info, GetLangText(L"Property"), 280, 110);
}

CVideoInfoDlgEventImp::~CVideoInfoDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

const KW_MSGMAP* CVideoInfoDlgEventImp::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnPosted<&CVideoInfoDlgEventImp::OnShow>(kShow), {}};
    return map;
}

int CVideoInfoDlgEventImp::Dlg_OnInitDialog(bool created) {
    constexpr unsigned long shown = KW_STYLE_VISIBLE, hidden = 0;
    constexpr KWControlLook label = look(0x26), value = look(0x25);
    using Self = CVideoInfoDlgEventImp;
    static constexpr KWControlRow controls[] = {
        KWRow<CKWStatic>(-1, {0, 37, 80, 57}, shown, L"Resolution:", {}, label),
        KWRow<CKWStatic>(-1, {0, 67, 80, 87}, shown, L"Frame Rate:", {}, label),
        KWRow<CKWStatic>(-1, {0, 97, 80, 117}, hidden, L"Time:", {}, label),
        KWRow<CKWStatic>(-1, {0, 127, 80, 147}, hidden, L"Size:", {}, label),
        KWRow<CKWStatic>(-1, {0, 157, 80, 177}, hidden, L"Path:", {}, label),
        KWRow<&Self::resolution_>(-1, {80, 37, 280, 57}, shown, L"", {}, value),
        KWRow<&Self::frameRate_>(-1, {80, 67, 280, 87}, shown, L"", {}, value),
        KWRow<&Self::time_>(-1, {80, 97, 280, 117}, hidden, L"", {}, value),
        KWRow<&Self::size_>(-1, {80, 127, 280, 147}, hidden, L"", {}, value),
        KWRow<&Self::path_>(-1, {85, 162, 285, 182}, hidden, L"", {},
                            {.toolTip = L"File Path", .textAlign = 0x8025})};
    if (created) CreateKWControls(*this, GetUIWnd(), controls);
    return 1;
}

void CVideoInfoDlgEventImp::SetVideoInfo(const wchar_t* resolution, const wchar_t* frameRate,
                                         const wchar_t* time, const wchar_t* size, const wchar_t* path) {
    resolution_->SetStaticText(resolution);
    frameRate_->SetStaticText(frameRate);
    time_->SetStaticText(time);
    size_->SetStaticText(size);
    path_->SetWindowTextW(path);
    path_->SetToolTipText(path);
    KWPostUIMessage(static_cast<QWidget*>(GetUIWnd()), kShow, nullptr);
}
