#include "desktop/map/WebView.h"

#include <stdlib.h>
#include <unistd.h>

#include <utility>

#include "desktop/map/engine/WebEngineView.h"
#include "platform/library.h"

void PrepareWebViews() {
    ::setenv("QT_QUICK_BACKEND", "software", 0);
    if (::geteuid() == 0) ::setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
}

IWebView* CreateWebView(QWidget* parent, std::function<void()> whenLoaded) {
    static void* const library = platform::loadLibrary(platform::moduleFolder(nullptr) + "libVaultineWeb.so");
    const auto create = reinterpret_cast<decltype(&CreateWebEngineView)>(
        platform::findFunction(library, "CreateWebEngineView"));
    return create ? create(parent, std::move(whenLoaded)) : nullptr;
}
