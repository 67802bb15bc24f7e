#include "desktop/uiframework/qt/KWLook.h"

#include <QApplication>
#include <QEvent>
#include <QFont>
#include <QIcon>
#include <QImage>
#include <QPalette>
#include <QStyle>
#include <algorithm>

#include "desktop/uiframework/qt/KWTheme.h"

namespace {

// The pictures of the skin are made for dark text on light ground, whatever the user's desktop looks like.
QPalette palette() {
    QPalette colours(theme::kGround, theme::kGround);
    colours.setColor(QPalette::Base, theme::kPaper);
    colours.setColor(QPalette::AlternateBase, theme::kGround);
    colours.setColor(QPalette::ToolTipBase, theme::kNight);
    colours.setColor(QPalette::ToolTipText, theme::kNightInk);
    colours.setColor(QPalette::Highlight, theme::kDeep);
    colours.setColor(QPalette::HighlightedText, theme::kPaper);
    colours.setColor(QPalette::Link, theme::kDeep);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        colours.setColor(role, theme::kText);
        colours.setColor(QPalette::Disabled, role, theme::kFaintText);
    }
    return colours;
}

QFont font() {
    QFont font(theme::kFont);
    font.setPixelSize(theme::kFontPixels);
    return font;
}

// Such icons are of one light grey, whose distance from white is 32 of 255 at most. All others have something
// that is 100 or more away.
bool isForDarkGround(const QIcon& icon) {
    constexpr int kSize = 16, kSeen = 64;
    const QImage image = icon.pixmap(kSize).toImage().convertToFormat(QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < image.height(); ++y) {
        const auto* const line = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        const auto isSeen = [](QRgb dot) {
            return qAlpha(dot) - std::min({qRed(dot), qGreen(dot), qBlue(dot)}) >= kSeen;
        };
        if (std::any_of(line, line + image.width(), isSeen)) return false;
    }
    return !image.isNull();
}

}  // namespace

KWLook::KWLook(QObject* application) : QObject(application) {
    takeStyle();
    // These come while Qt is at it, before any widget has seen the others.
    connect(qApp, &QGuiApplication::paletteChanged, this, [] { QApplication::setPalette(palette()); });
    connect(qApp, &QGuiApplication::fontChanged, this, [] { QApplication::setFont(font()); });
    application->installEventFilter(this);
}

// The menu of a field has icons, too.
bool KWLook::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::ContextMenu) takeVisibleIcons();
    return false;
}

void KWLook::takeStyle() {
    const QStyle* const style = QApplication::setStyle("Fusion");
    QApplication::setPalette(palette());
    QApplication::setFont(font());  // last: each new style brings the desktop's fonts back
    // Another one takes its place, which Qt hasn't finished yet.
    connect(style, &QObject::destroyed, this, &KWLook::takeStyle, Qt::QueuedConnection);
}

// This theme has none for dialogs, and Qt takes its own.
void KWLook::takeVisibleIcons() {
    constexpr char kEmpty[] = "hicolor";
    if (!isForDarkGround(QIcon::fromTheme("go-up"))) return;
    QIcon::setThemeName(kEmpty);
    QIcon::setFallbackThemeName(kEmpty);
}
