#pragma once

#include "desktop/map/WebView.h"

// The one function of the library that holds the web engine.
extern "C" __attribute__((visibility("default"))) IWebView* CreateWebEngineView(
    QWidget* parent, std::function<void()> whenLoaded);
