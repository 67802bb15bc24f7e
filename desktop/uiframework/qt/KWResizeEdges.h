#pragma once

#include <QWidget>

// The edges by which a window that draws its own frame is resized. They lie above its controls, which may
// reach up to the border.
class KWResizeEdges : public QWidget {
public:
    explicit KWResizeEdges(QWidget* window);

protected:
    bool eventFilter(QObject* window, QEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    void place();
    Qt::Edges edgesAt(QPoint at) const;
};
