#include "desktop/map/MapDlg.h"

#include <QWidget>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/map/MapHtmlView.h"
#include "desktop/uiframework/KWControlTable.h"
#include "desktop/uiframework/KWFramework.h"

namespace {

enum : int { kClose = 2, kClear = 599, kCarMoves = 600, kMapMoves = 601 };

}  // namespace

CMapDlgEventImp::CMapDlgEventImp(void* parent, WebViewCreator create)
    : create_(std::move(create)),
      cities_(CCityTable::Read(GetAppPath() + L"/City.dat")),
      dialog_(CreateKWDialog(this, parent, 0)) {
    dialog_->VariableSize(true);
    dialog_->SetMinimumSize(300, 300);
    SetUpDialog(*dialog_, DialogFrame::tall, GetLangText(L"Map"), 800, FitDialogHeight(parent, 640));
}

CMapDlgEventImp::~CMapDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

const KW_MSGMAP* CMapDlgEventImp::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CMapDlgEventImp::ClearTrack>(kClear), {}};
    return map;
}

int CMapDlgEventImp::Dlg_OnInitDialog(bool created) {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr tagRECT anywhere{0, 0, 10, 10};  // OnDlgSize places them
    constexpr ImageRadioBox choice{L"radio_check.png",   L"radio_check.png",   L"radio_check.png",
                                   L"radio_uncheck.png", L"radio_uncheck.png", L"radio_uncheck.png",
                                   L"radio_check.png",   L"radio_uncheck.png"};
    using Self = CMapDlgEventImp;
    static constexpr KWControlRow controls[] = {
        KWRow<&Self::close_>(kClose, anywhere, shown, L"", kCloseButton, {.toolTip = L"Close"}),
        KWRow<&Self::clear_>(
            kClear, anywhere, shown, L"Clear",
            ImageButtonStyle{L"btn_commonnor.png", L"btn_commonnor.png", L"btn_commondown.png"},
            {.textColour = 0xFFFFFF}),
        KWRow<&Self::carMoves_>(kCarMoves, anywhere, shown, L"CarActive", choice),
        KWRow<&Self::mapMoves_>(kMapMoves, anywhere, shown, L"MapActive", choice),
        KWRow<&Self::hint_>(-1, anywhere, 0, L"The way is not shown: its switch in the settings is off.")};
    if (!created) return 1;
    CreateKWControls(*this, GetUIWnd(), controls);
    carMoves_->SetCheck(1);
    return 1;
}

void CMapDlgEventImp::OnDlgSize(unsigned, int& width, int& height) {
    if (!mapMoves_) return;
    close_->MoveWindow(width - 29, 2, 24, 24);
    clear_->MoveWindow(width - 80, height - 32, 60, 22);
    carMoves_->MoveWindow(15, height - 30, 100, 16);
    mapMoves_->MoveWindow(125, height - 30, 100, 16);
    hint_->MoveWindow(235, height - 32, width - 325, 22);
    if (view_) PlaceView(width, height);
}

void CMapDlgEventImp::PlaceView(int width, int height) { view_->setGeometry(1, 40, width - 2, height - 75); }

// One of them stays chosen.
void CMapDlgEventImp::RADIO_OnClicked(int, int id, tagPOINT) {
    carMoves_->SetCheck(id == kCarMoves);
    mapMoves_->SetCheck(id == kMapMoves);
    if (view_) view_->SetMode(mapMoves_->GetCheck());
}

void CMapDlgEventImp::Show() {
    dialog_->CenterWindow();
    Open();
}

void CMapDlgEventImp::Prepare() {
    if (view_) return;
    auto* const window = static_cast<QWidget*>(GetUIWnd());
    view_ = new QMapHtmlView(window, CAppConfig::GetInstance()->MapType, create_);
    view_->SetMode(mapMoves_->GetCheck());
    PlaceView(window->width(), window->height());
    view_->show();
}

void CMapDlgEventImp::Open() {
    dialog_->ShowWindow(1);
    dialog_->ActiveWindow();
    Prepare();
    ClearTrack();
    ShowHint();
}

// Only who has the switch that it names can turn it on.
void CMapDlgEventImp::ShowHint() {
    const CAppConfig& settings = *CAppConfig::GetInstance();
    if (hint_) hint_->ShowWindow(settings.softwareuse == L"0" && !settings.ShowGPS && !expectsStart_);
}

void CMapDlgEventImp::SetMapType(int type) {
    last_.reset();
    if (view_) view_->SetMapType(type);
}

void CMapDlgEventImp::SetMapPath(const std::wstring& folder) {
    if (view_) view_->SetMapPath(folder);
}

// ---- Positions ----

void CMapDlgEventImp::AddTrackPoint(const VEXO_MODULE::VideoGPS& gps) {
    QMetaObject::invokeMethod(static_cast<QWidget*>(GetUIWnd()), [this, gps] {
        const auto point = ToMapPoint(gps);
        if (!point || !dialog_->IsDlgVisible() || expectsStart_ || (last_ && point->IsAt(*last_))) return;
        last_ = point;
        const MapPoint shown = Correct(*point);
        view_->AddPoint(shown.longitude, shown.latitude);
    });
}

void CMapDlgEventImp::ClearTrack() {
    last_.reset();
    if (view_) view_->Clear();
}

void CMapDlgEventImp::EndTrack() {
    last_.reset();
    if (view_ && view_->GetMapType() != MAP_SERVICE) view_->Clear();
}

void CMapDlgEventImp::ShowStartPosition(const VEXO_MODULE::VideoGPS& gps) {
    const auto point = ToMapPoint(gps);
    if (!point || !expectsStart_) return;
    Open();
    const MapPoint shown = Correct(*point);
    view_->ShowPosition(shown.longitude, shown.latitude);
}

// A map service does that by itself.
MapPoint CMapDlgEventImp::Correct(const MapPoint& point) const {
    return view_->GetMapType() == MAP_SERVICE ? point : cities_.Correct(point);
}
