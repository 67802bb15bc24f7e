#pragma once

#include <QColor>
#include <QPixmap>
#include <QSize>
#include <QString>

// What holds for all windows of a video window. It belongs to the video window; the others read it.
struct VideoWindowSettings {
    // The skin.
    QPixmap noVideo;
    struct Button {
        QPixmap normal, hover, pressed;
    } close, snapshot;
    QPixmap dragOn, dragOff;
    QSize buttonSize;
    QColor windowColour{54, 62, 77};
    QColor background{53, 59, 72};
    QColor hoverColour{250, 0, 0};
    QColor joinedColour{88, 111, 27};
    QColor joinedHoverColour{0, 250, 0};
    QColor focusColour{70, 152, 237};
    int splitterWidth = 2;
    int splitterDash = 4;
    QString loading = "Loading...";

    // What a drag in a picture does.
    bool movesPicture = false;
    bool selectsPart = false;
    bool checksActively = false;
    bool exchangesWindows = true;

    bool showsButtons = true;
    bool framesFocus = true;
    bool doubleClickEnlarges = true;
};
