#pragma once

#include <QStringList>
#include <QWidget>
#include <string>

#include "desktop/map/WebView.h"

// MapType of the settings. The third map is that of a service, with pictures of its own.
enum MAP_TYPE : int { MAP_OFFLINE = 0, MAP_ONLINE = 1, MAP_SERVICE = 2 };

// The map: a page that stands beside the program and draws what its functions are told. Each type of map has
// its own page; where that is missing the offline map takes its place. GUI thread only.
//
// What a page is told before it has been loaded waits until then. Another page begins without a track.
class QMapHtmlView final : public QWidget {
public:
    QMapHtmlView(QWidget* parent, int mapType, const WebViewCreator& create);

    void SetMapType(int type);
    // The map that is shown: another one where its page is missing.
    int GetMapType() const { return mapType_; }
    // The folder with the pictures of the offline map.
    void SetMapPath(const std::wstring& folder);
    // 0: the map stays where it is until the newest point leaves it, 1: that point stays in the middle.
    void SetMode(int mode);

    void Clear();
    // Degrees, here and below.
    void AddPoint(double longitude, double latitude);
    void ShowPosition(double longitude, double latitude);

private:
    void OnFinishedLoad();
    void Run(const QString& script);

    IWebView* view_ = nullptr;   // null without a web engine
    int mapType_ = MAP_OFFLINE;  // of the page
    int mode_ = 0;
    bool isLoaded_ = false;
    QStringList waiting_;
};
