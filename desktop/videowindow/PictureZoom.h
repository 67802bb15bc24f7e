#pragma once

#include <QPointF>
#include <QRect>
#include <QRectF>
#include <QSize>

// Which part of a picture a window shows. The part always has the picture's own shape, so enlarging distorts
// nothing. Places in the window are given as parts of 1, whatever its size.
class PictureZoom {
public:
    // A picture of another size is shown whole.
    void SetPicture(QSize size);
    void ShowWhole() { part_ = {{0, 0}, picture_}; }
    bool IsZoomed() const { return part_.size() != QSizeF(picture_); }

    // Enlarges what lies in this rectangle of the window. Too small a selection changes nothing.
    void Select(const QRectF& selection);
    // Enlarges for positive steps; what is under the pointer stays there.
    void Turn(double steps, QPointF pointer);
    void Move(QPointF distance);

    QSize Picture() const { return picture_; }
    // In pixels of the picture. Its corner is even, as pictures have one colour for 2 x 2 pixels.
    QRect Part() const;

private:
    void Show(QSizeF size, QPointF corner);

    QSize picture_{0, 0};
    QRectF part_{0, 0, 0, 0};
};
