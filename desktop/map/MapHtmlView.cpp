#include "desktop/map/MapHtmlView.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLabel>
#include <QUrl>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/uiframework/KWFramework.h"

namespace {

QString PageOf(int mapType) {
    const wchar_t* const name = mapType == MAP_OFFLINE  ? L"/GoogleOffLine.html"
                                : mapType == MAP_ONLINE ? L"/GoogleOnlineMap.html"
                                                        : L"/Baidu.html";
    return QString::fromStdWString(GetAppPath() + name);
}

// As a script has it, in quotes.
QString Quote(const QString& text) {
    const QString array = QJsonDocument(QJsonArray{text}).toJson(QJsonDocument::Compact);
    return array.mid(1, array.size() - 2);
}

// The same in every locale.
QString Call(const char* function, double longitude, double latitude) {
    return QString("%1(%2, %3)")
        .arg(function, QString::number(longitude, 'f', 6), QString::number(latitude, 'f', 6));
}

}  // namespace

QMapHtmlView::QMapHtmlView(QWidget* parent, int mapType, const WebViewCreator& create) : QWidget(parent) {
    auto* const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    view_ = create(this, [this] { OnFinishedLoad(); });
    if (view_) {
        layout->addWidget(&view_->GetWidget());
        SetMapType(mapType);
    } else {
        const wchar_t* const text = GetLangText(L"The map can't be shown: Qt WebEngine is missing.");
        layout->addWidget(new QLabel(QString::fromWCharArray(text)), 0, Qt::AlignCenter);
    }
}

void QMapHtmlView::SetMapType(int type) {
    if (!view_) return;
    mapType_ = QFile::exists(PageOf(type)) ? std::min<int>(type, MAP_SERVICE) : MAP_OFFLINE;
    isLoaded_ = false;
    waiting_.clear();
    view_->Load(QUrl::fromLocalFile(PageOf(mapType_)));
}

void QMapHtmlView::OnFinishedLoad() {
    isLoaded_ = true;
    const CAppConfig& config = *CAppConfig::GetInstance();
    if (mapType_ == MAP_ONLINE) Run(QString("SetLangID(%1)").arg(config.isForeign ? 1 : 0));
    SetMapPath(config.MapPath);
    SetMode(mode_);
    for (const QString& script : std::exchange(waiting_, {})) Run(script);
}

void QMapHtmlView::SetMapPath(const std::wstring& folder) {
    if (!isLoaded_ || mapType_ == MAP_SERVICE) return;
    const QUrl address = QUrl::fromLocalFile(QString::fromStdWString(folder));
    Run(QString("SetMapPath(%1)").arg(Quote(address.toString(QUrl::FullyEncoded))));
}

void QMapHtmlView::SetMode(int mode) {
    mode_ = mode;
    if (isLoaded_) Run(QString("SetMode(%1)").arg(mode));
}

void QMapHtmlView::Clear() {
    waiting_.clear();
    if (isLoaded_) Run("Clear()");
}

void QMapHtmlView::AddPoint(double longitude, double latitude) { Run(Call("AddPoint", longitude, latitude)); }

void QMapHtmlView::ShowPosition(double longitude, double latitude) {
    Run(Call("Postion", longitude, latitude));  // the pages spell it so
}

void QMapHtmlView::Run(const QString& script) {
    if (!view_) return;
    if (isLoaded_)
        view_->Run(script);
    else
        waiting_ += script;
}
