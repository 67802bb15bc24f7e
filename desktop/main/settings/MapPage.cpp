/*
 * Runs the settings page for the kind of map, the GPS switch and the folder of the map. OnCreate
 * fills the controls from CAppConfig; from then on each change goes into CAppConfig and to the map
 * dialog in the same handler, so nothing is left to collect when the settings close. The three
 * boxes share one click handler that tells them apart by their id.
 */
#include "desktop/main/settings/MapPage.h"

#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/main/settings/SettingsLook.h"
#include "desktop/map/MapDlg.h"
#include "desktop/map/MapHtmlView.h"

namespace {

enum : int { kGps = 777, kOffline = 778, kThird = 780, kFolder = 785, kBrowseFolder = 786 };

constexpr ImageRadioBox kChoice{L"radio_check.png",   L"radio_check.png",   L"radio_check.png",
                                L"radio_uncheck.png", L"radio_uncheck.png", L"radio_uncheck.png",
                                L"radio_check.png",   L"radio_uncheck.png"};

}  // namespace

CMapPage::CMapPage(void* parent, CMapDlgEventImp& map) : map_(map), view_(CreateKWView(this)) {
    view_->Create(nullptr, L"Map", 0, {0, 0, kPageWidth, kHeight}, parent, 0);
}

int CMapPage::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    using Self = CMapPage;
    static constexpr KWControlRow controls[] = {
        SettingsHeader(LangKey(L"        Map Select"), 44),
        KWRow<&Self::offline_>(kOffline, {60, 104, 200, 120}, shown, L"GoogleOffLineMap", kChoice,
                               kBesideBox),
        KWRow<&Self::third_>(kThird, {680, 104, 820, 120}, shown, L"BaiduMap", kChoice, kBesideBox),
        SettingsHeader(LangKey(L"        GPS Switch"), 144),
        KWRow<&Self::gps_>(kGps, {60, 204, 180, 219}, shown, L"GPS Switch", kSwitch, kBesideBox),
        SettingsHeader(LangKey(L"        Map Path"), 239),
        KWRow<&Self::folder_>(kFolder, {60, 299, 410, 323}, shown, L"", L"bg_edit.png"),
        KWRow<&Self::browse_>(kBrowseFolder, {420, 297, 490, 325}, shown, L"Browse", kBrowse,
                              {.textColour = 0xFFFFFF})};
    CreateKWControls(*this, GetUIWnd(), controls);

    const CAppConfig& config = *CAppConfig::GetInstance();
    // A stored type that is neither of the two leaves both boxes unchecked until the user picks
    // one.
    offline_->SetCheck(config.MapType == MAP_OFFLINE);
    third_->SetCheck(config.MapType == MAP_SERVICE);
    gps_->SetCheck(config.ShowGPS);
    folder_->SetWindowTextW(config.MapPath.c_str());
    folder_->EnableWindow(0);  // it changes by Browse alone
    return 1;
}

void CMapPage::RADIO_OnClicked(int checked, int id, tagPOINT) {
    CAppConfig& config = *CAppConfig::GetInstance();
    // The switch must be dealt with and left first: the lines below take an id other than kOffline
    // for the third-party map.
    if (id == kGps) {
        config.ShowGPS = checked != 0;
        return map_.ShowHint();
    }
    // One of them stays chosen.
    offline_->SetCheck(id == kOffline);
    third_->SetCheck(id == kThird);
    const int type = id == kOffline ? MAP_OFFLINE : MAP_SERVICE;
    // The exchange stores the new type and gives back the old one. A click on the map that is
    // already chosen sets the checks again but doesn't make the map switch.
    if (std::exchange(config.MapType, type) != type) map_.SetMapType(type);
}

void CMapPage::BTN_OnClicked(int) {
    const std::wstring chosen = BrowseForFolder(*folder_, GetUIWnd(), L'#');
    // Empty stands for a cancelled choice as well as for a path with a '#', which the user has
    // been told of by then. Either way the setting, the map and the field keep the old folder.
    if (chosen.empty()) return;
    CAppConfig::GetInstance()->MapPath = chosen;
    map_.SetMapPath(chosen);
    folder_->SetWindowTextW(chosen.c_str());
}
