#include "desktop/map/engine/WebEngineView.h"

#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineView>

namespace {

class CWebEngineView final : public QWebEngineView, public IWebView {
public:
    CWebEngineView(QWidget* parent, std::function<void()> whenLoaded) : QWebEngineView(parent) {
        setContextMenuPolicy(Qt::NoContextMenu);
        setPage(&page_);
        connect(&page_, &QWebEnginePage::loadFinished, this,
                [whenLoaded = std::move(whenLoaded)](bool loaded) {
                    if (loaded) whenLoaded();
                });
    }

    QWidget& GetWidget() override { return *this; }
    void Load(const QUrl& page) override { page_.load(page); }
    void Run(const QString& script) override { page_.runJavaScript(script); }

private:
    QWebEngineProfile profile_;  // keeps nothing on the disk
    QWebEnginePage page_{&profile_};
};

}  // namespace

IWebView* CreateWebEngineView(QWidget* parent, std::function<void()> whenLoaded) {
    return new CWebEngineView(parent, std::move(whenLoaded));
}
