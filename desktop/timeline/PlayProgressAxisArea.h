#pragma once

#include <QWidget>
#include <optional>

#include "desktop/timeline/PlayProgressPainter.h"

// The painted middle of the time line: names, hours, rows and arrows. The mouse drags handles and cut marks,
// clicks names and arrows, and its wheel zooms.
class KWQtPlayProgressPanel final : public QWidget {
    Q_OBJECT
public:
    KWQtPlayProgressPanel(PlayProgressAxisModel& model, QWidget* parent);

    void setArrows(const QRect& backward, const QRect& forward);
    void setPictures(const PlayProgressPictures& pictures);

    // Whether the user holds a handle or a mark. The release is lost when a notice opens meanwhile, so this
    // looks at the mouse itself.
    bool isHeld();

signals:
    // Whoever hears of these may destroy the widget.
    void PropertyChanged();  // zoom or scrolling
    void HighlightChannelChanged(int channel);
    void MouseOver(int channel, QPoint onScreen, int time);
    void PositionChanged(int channel, int segment, int position, VIDEOCUT_TYPE cut, bool moving);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    enum class Part { None, Axis, Names, Backward, Forward };
    using Row = PlayProgressAxisModel::Row;

    Part partAt(QPoint at) const;
    int placeOf(QPoint at) const;  // kept on the axis
    const Row* rowAt(int y) const;
    void letGo();

    void hover(QPoint at);
    void click(Part part, QPoint at);
    void hold(QPoint at);
    void moveHandle(int x, bool moving);
    void moveMark(int x, bool moving);

    PlayProgressAxisModel& model_;
    PlayProgressPictures pictures_;
    QRect backward_, forward_;
    Part pressed_ = Part::None;
    std::optional<QPoint> pointer_;  // over the axis, with no button held
    int wheel_ = 0;                  // turned so far, less than a step
};
