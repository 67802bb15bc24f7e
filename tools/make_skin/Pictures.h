#pragma once

#include <QImage>
#include <QSize>
#include <QString>
#include <vector>

#include "tools/make_skin/Painters.h"

// Every picture of the skin. Sizes are those that the program shows them at.
struct Picture {
    QString name;  // below the skin folder, with its ending
    QSize size;
    Painter paint;
    Look look;

    QImage draw() const;
};
const std::vector<Picture>& pictures();
