#include "desktop/uiframework/qt/KWLook.h"

#include <QApplication>
#include <QFont>
#include <QPalette>
#include <QStyle>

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

}  // namespace

KWLook::KWLook(QObject* application) : QObject(application) {
    takeStyle();
    // These come while Qt is at it, before any widget has seen the others.
    connect(qApp, &QGuiApplication::paletteChanged, this, [] { QApplication::setPalette(palette()); });
    connect(qApp, &QGuiApplication::fontChanged, this, [] { QApplication::setFont(font()); });
}

void KWLook::takeStyle() {
    const QStyle* const style = QApplication::setStyle("Fusion");
    QApplication::setPalette(palette());
    QApplication::setFont(font());  // last: each new style brings the desktop's fonts back
    // Another one takes its place, which Qt hasn't finished yet.
    connect(style, &QObject::destroyed, this, &KWLook::takeStyle, Qt::QueuedConnection);
}
