#pragma once

#include <QObject>

// The program's own style, colours and font. Desktops give every Qt program theirs, at its start and again
// when their user chooses others; but the pages and pictures of this one are made for these.
class KWLook : public QObject {
public:
    // Goes with the application.
    explicit KWLook(QObject* application);

private:
    void takeStyle();
};
