#pragma once

#include <optional>

#include "desktop/map/CityTable.h"
#include "desktop/map/MapPoint.h"
#include "desktop/map/WebView.h"
#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWRadioBox.h"

class CKWButton;
class CKWStatic;
class QMapHtmlView;

// The map in a window of its own: the way that the recorder takes while its record plays, or the place where
// a record begins. The page that draws it is loaded when the window first comes up; everything may be called
// before. GUI thread only, but for AddTrackPoint.
class CMapDlgEventImp final : public IKWDialogEvent, public IKWRadioBoxEvent {
public:
    explicit CMapDlgEventImp(void* parent, WebViewCreator create = CreateWebView);
    ~CMapDlgEventImp() override;

    // Makes the page, which holds up the GUI thread for a moment. The first opening does it otherwise, while
    // people watch their records.
    void Prepare();
    // Brings the window up. It shows the track from now on, until it is closed.
    void Show();

    // What the settings have changed.
    void SetMapType(int type);
    void SetMapPath(const std::wstring& folder);
    // Says so when the settings leave out the way, so that nobody waits for it.
    void ShowHint();

    // Any thread.
    void AddTrackPoint(const VEXO_MODULE::VideoGPS& gps);
    void ClearTrack();
    // The track has ended, and another one may begin. A map service still shows it.
    void EndTrack();

    // While a start position is expected the map leaves out the track.
    void ExpectStartPosition(bool on) {
        expectsStart_ = on;
        ShowHint();
    }
    // Brings the window up with it, unless nobody expects it any more.
    void ShowStartPosition(const VEXO_MODULE::VideoGPS& gps);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgSize(unsigned type, int& width, int& height) override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;

    void PlaceView(int width, int height);
    void Open();
    MapPoint Correct(const MapPoint& point) const;

    const WebViewCreator create_;
    const CCityTable cities_;
    std::optional<MapPoint> last_;  // the newest of the track, as the recorder has it
    bool expectsStart_ = false;

    CKWButton* close_ = nullptr;
    CKWButton* clear_ = nullptr;
    CKWRadioBox* carMoves_ = nullptr;
    CKWRadioBox* mapMoves_ = nullptr;
    CKWStatic* hint_ = nullptr;
    QMapHtmlView* view_ = nullptr;
    CKWDialog* const dialog_;
};
