#pragma once

#include <QObject>

// The program's own style, colours and font, and icons that can be seen with them. Desktops give every Qt
// program theirs, at its start and again when their user chooses others; but the pages and pictures of this
// one are made for these.
class KWLook : public QObject {
public:
    // Goes with the application.
    explicit KWLook(QObject* application);

    // Where the desktop's icons are for dark ground, Qt's own take their place in all dialogs that are made
    // from then on.
    static void takeVisibleIcons();

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void takeStyle();
};
