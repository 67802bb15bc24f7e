#pragma once

#include <QColor>
#include <QPixmap>
#include <QPoint>
#include <QRect>
#include <QRegion>
#include <QSize>
#include <array>

class QPainter;
struct DialogStyle;

// The frame that dialogs and the main window draw themselves: border, background and up to four buttons in
// the caption. It knows pictures and places; the window asks it from its own event handlers.
class KWSkinFrame {
public:
    enum Button { None, Close, Maximize, Minimize, Fourth };
    enum State { Normal, Hover, Pressed };

    void SetSkin(const DialogStyle& style);
    // Without a frame picture the window is a plain widget and nothing below does anything.
    bool exists() const { return !frame_.isNull(); }

    // Lays everything out for this size of the window.
    void resize(QSize size);
    bool isComposed() const { return !background_.isNull(); }
    void paint(QPainter& painter) const;

    // The button at this point gets this state and all others become normal. Answers what has to be painted.
    QRegion touch(QPoint at, State state);
    Button hotButton() const { return hotButton_; }
    bool inCaption(QPoint at) const { return caption_.contains(at); }

    int captionHeight() const { return top_[0].height(); }
    QSize pictureSize() const { return frame_.size(); }

private:
    struct CaptionButton {
        QRect place;
        std::array<QRect, 3> pieces;    // of the frame picture, by state
        std::array<QPixmap, 3> images;  // its own, by state
    };
    using Pieces = std::array<QRect, 3>;

    QPixmap compose(QSize size) const;
    void composeRow(QPainter& painter, const Pieces& pieces, int y, int width) const;
    void composeSide(QPainter& painter, const Pieces& pieces, bool right, QSize size) const;

    QPixmap frame_;
    QPixmap backgroundImage_;
    QColor backgroundColour_;
    // Of the frame picture, from left to right or from top to bottom; the middle one is repeated.
    Pieces top_, left_, right_, bottom_;
    QRect caption_;
    std::array<CaptionButton, 4> buttons_;  // by Button - 1
    QSize size_;
    QPixmap background_;  // composed for this size
    Button hotButton_ = None;
    State hotState_ = Normal;
};

// Where a window that was dragged to `position` has to be, so that its caption can be reached again.
// `available` is the screen without the panels of the desktop.
QPoint reachablePosition(QPoint position, QSize window, const QRect& available);
