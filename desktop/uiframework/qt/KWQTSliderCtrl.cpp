/*
 * A horizontal slider that paints itself from pieces of one skin picture and turns pointer
 * positions into values itself. A left press starts a drag, press and moves go through follow and
 * valueAt, and the release ends it. mode_ decides whether the sink hears of the changes as they
 * come or of the final value at release. Only the input handlers report, so values set by the
 * program stay silent.
 */
#include "desktop/uiframework/qt/KWQTSliderCtrl.h"

#include <QMouseEvent>
#include <QPainter>
#include <QToolTip>
#include <algorithm>

#include "desktop/uiframework/KWSkin.h"

CKWSliderCtrl* CreateKWSliderCtrl(IKWSliderCtrlEvent* sink) { return new CKWQTSliderCtrl(sink); }

CKWQTSliderCtrl::CKWQTSliderCtrl(IKWSliderCtrlEvent* sink) : KWQTControl(sink) {
    setOrientation(Qt::Horizontal);
    setFocusPolicy(Qt::WheelFocus);
    // The page step also caps how far one turn of the wheel goes, besides Page Up and Page Down.
    setPageStep(1);
}

int CKWQTSliderCtrl::Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id,
                            SLIDER_RESPONSE_MODE mode) {
    mode_ = mode;
    return place(rect, parent, id, style);
}

int CKWQTSliderCtrl::SetSkin(ImageSliderStyle* style) {
    if (!style) return 0;
    const QPixmap picture = SkinPixmap(style->image);
    // The order must be that of the Piece enum, because painting picks the pieces by it.
    const std::array places{style->grooveLeft,  style->grooveRight,   style->handleNormal,
                            style->handleHover, style->handlePressed, style->handleDisabled};
    std::ranges::transform(places, pieces_.begin(), [&picture](std::wstring_view place) {
        // Each place is a rectangle within the one picture, written as text. An empty one gives a
        // null pixmap, which draws nothing.
        return place.empty() ? QPixmap() : picture.copy(WTextToQRect(place));
    });
    update();
    return 1;
}

// The middle of the handle goes to the pointer, as far as there is room for it.
int CKWQTSliderCtrl::valueAt(int x) const {
    const int handle = pieces_[HandleNormal].width();
    const std::int64_t way = width() - handle;
    // Taken in 64 bits, because the span of two ints may not fit into an int.
    const std::int64_t span = std::int64_t{maximum()} - minimum();
    if (way <= 0 || span == 0) return maximum();
    const std::int64_t at = std::clamp<std::int64_t>(x - handle / 2, 0, way);
    // Rounds to the nearest value by adding half the divisor. With a width of 110, a handle of 10
    // and a range of 0 to 10, x = 58 gives at = 53 and 1160 / 200 = 5, while x = 60 gives at = 55
    // and 1200 / 200 = 6.
    return static_cast<int>(minimum() + (2 * at * span + way) / (2 * way));
}

void CKWQTSliderCtrl::report() {
    if (sink) sink->KW_OnSliderPos(id_, value());
}

void CKWQTSliderCtrl::follow(int x) {
    const int wanted = valueAt(x);
    // Moves that stay within one value are not reported again.
    if (wanted == value()) return;
    setValue(wanted);
    if (mode_ == SLIDER_REPORTS_EVERY_MOVE) report();
}

void CKWQTSliderCtrl::mousePressEvent(QMouseEvent* event) {
    // The base class is not called for the mouse, so the style's own idea of handle and groove
    // plays no part.
    if (event->button() != Qt::LeftButton) return;
    dragging_ = true;
    update();
    follow(event->x());
}

void CKWQTSliderCtrl::mouseMoveEvent(QMouseEvent* event) {
    if (!dragging_ || !(event->buttons() & Qt::LeftButton)) return;
    // The sink may delete the slider during follow, so the guard is checked before any member is
    // used again.
    const QPointer<CKWQTSliderCtrl> guard(this);
    follow(event->x());
    if (!guard || !showsPercentage_) return;
    const std::int64_t span = std::int64_t{maximum()} - minimum();
    // Rounded down: value 2 in a range of 0 to 3 shows 66%.
    const std::int64_t percentage = span ? (std::int64_t{value()} - minimum()) * 100 / span : 0;
    const QPoint below(event->globalX() - 10, mapToGlobal({0, height()}).y() - 10);
    QToolTip::showText(below, QString("%1%").arg(percentage), this);
}

void CKWQTSliderCtrl::mouseReleaseEvent(QMouseEvent* event) {
    if (!dragging_ || event->button() != Qt::LeftButton) return;
    dragging_ = false;
    update();
    if (mode_ == SLIDER_REPORTS_RELEASE) report();
}

void CKWQTSliderCtrl::wheelEvent(QWheelEvent* event) {
    QSlider::wheelEvent(event);
    // Reports even if the value stayed the same, for example at the end of the range.
    if (mode_ == SLIDER_REPORTS_EVERY_MOVE) report();
}

// The arrows belong to the window, which steps through the video with them.
void CKWQTSliderCtrl::keyPressEvent(QKeyEvent* event) {
    switch (event->key()) {
        case Qt::Key_Left:
        case Qt::Key_Up:
        case Qt::Key_Right:
        case Qt::Key_Down:
            // An ignored key event goes on to the parent widget.
            event->ignore();
            break;
        default:
            const int before = value();
            QSlider::keyPressEvent(event);
            if (value() != before && mode_ == SLIDER_REPORTS_EVERY_MOVE) report();
    }
}

void CKWQTSliderCtrl::enterEvent(QEvent* event) {
    const QPixmap hand = SkinPixmap(L"hand_pointing.png");
    if (!hand.isNull()) setCursor(QCursor(hand, 13, 7));
    QSlider::enterEvent(event);
    // The handle's picture depends on whether the mouse is over the slider, so it is painted anew
    // here and on leaving.
    update();
}

void CKWQTSliderCtrl::leaveEvent(QEvent* event) {
    QSlider::leaveEvent(event);
    update();
}

void CKWQTSliderCtrl::paintEvent(QPaintEvent*) {
    const QPixmap& handle = pieces_[!isEnabled()   ? HandleDisabled
                                    : dragging_    ? HandlePressed
                                    : underMouse() ? HandleHover
                                                   : HandleNormal];
    // The normal handle's width counts in every state, as it does in valueAt, so that the painted
    // place and the clicked place agree.
    const int way = std::max(0, width() - pieces_[HandleNormal].width());
    const std::int64_t span = std::int64_t{maximum()} - minimum();
    const std::int64_t done = std::int64_t{sliderPosition()} - minimum();
    // An empty range puts the handle at the right end, in line with valueAt, which returns the
    // maximum.
    const int left = span ? static_cast<int>(done * way / span) : way;
    const int middle = left + handle.width() / 2;

    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);  // for screens that are scaled
    // The two groove pictures meet under the middle of the handle; -1 takes the rest of the
    // picture.
    painter.drawPixmap(0, 0, pieces_[GrooveLeft], 0, 0, middle, -1);
    painter.drawPixmap(middle, 0, pieces_[GrooveRight], middle, 0, -1, -1);
    painter.drawPixmap(left, (height() - handle.height()) / 2, handle);
}
