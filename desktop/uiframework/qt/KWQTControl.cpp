/*
 * Works out a widget's rectangle on the screen and draws the style's focus frame.
 */
#include "desktop/uiframework/qt/KWQTControl.h"

#include <QPainter>
#include <QStyleOptionFocusRect>

tagRECT GlobalRect(const QWidget& widget) { return QRectToRect({widget.mapToGlobal({0, 0}), widget.size()}); }

void PaintKeyboardFocus(QPainter& painter, const QWidget& widget) {
    // Qt marks the window once the focus moves by keyboard; until then no frame appears.
    if (!widget.hasFocus() || !widget.window()->testAttribute(Qt::WA_KeyboardFocusChange)) return;
    QStyleOptionFocusRect option;
    option.initFrom(&widget);
    option.backgroundColor = widget.palette().color(QPalette::Window);
    widget.style()->drawPrimitive(QStyle::PE_FrameFocusRect, &option, &painter, &widget);
}
