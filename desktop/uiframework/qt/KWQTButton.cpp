/*
 * Draws a push button from four pictures and reports the mouse to the sink before the base class
 * gets its turn. A click goes to the sink and then to the parent, as a command with the button's
 * id. A sink may delete the button in any of these calls, so each handler watches the button
 * through a QPointer and touches nothing of it once it is gone.
 */
#include "desktop/uiframework/qt/KWQTButton.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>

#include "desktop/uiframework/KWSkin.h"

CKWButton* CreateKWButton(IKWButtonEvent* sink) { return new CKWQTButton(sink); }

void DestroyKWButton(CKWButton* button) { delete button; }

CKWQTButton::CKWQTButton(IKWButtonEvent* sink) : KWQTPictureButton(sink) {
    connect(this, &QPushButton::clicked, this, [this] { reportClick(); });
}

int CKWQTButton::Create(const wchar_t* text, unsigned long style, const tagRECT& rect, void* parent,
                        unsigned id) {
    SetWindowTextW(text);
    return place(rect, parent, id, style);
}

int CKWQTButton::SetSkin(ImageButtonStyle* style) {
    // Without a style the pictures stay as they were, and 0 tells the caller so.
    if (!style) return 0;
    LoadSkinPixmap(normal_, style->normal);
    LoadSkinPixmap(hover_, style->hover);
    LoadSkinPixmap(pressed_, style->pressed);
    LoadSkinPixmap(disabled_, style->disabled);
    update();
    return 1;
}

void CKWQTButton::SetTextColor(unsigned long colour) {
    textColour_ = ColorRefToQColor(static_cast<unsigned>(colour));
    update();
}

void CKWQTButton::SetTextAlign(unsigned flags) {
    // Only the horizontal part comes from the flags. The text stays on one line, centred
    // vertically.
    textAlign_ = HorizontalAlignment(flags) | Qt::AlignVCenter | Qt::TextSingleLine;
    update();
}

void CKWQTButton::enterEvent(QEvent* event) {
    const QPointer<CKWQTButton> guard(this);
    if (sink) sink->BTN_OnMouseMove(id_, 0, {});
    if (guard) KWQTPictureButton::enterEvent(event);
}

void CKWQTButton::leaveEvent(QEvent* event) {
    const QPointer<CKWQTButton> guard(this);
    if (sink) sink->BTN_OnMouseLeave(id_, 0, 0);
    if (guard) KWQTPictureButton::leaveEvent(event);
}

void CKWQTButton::mousePressEvent(QMouseEvent* event) {
    const QPointer<CKWQTButton> guard(this);
    // Every button but the right one is reported as the left.
    if (sink && event->button() != Qt::RightButton) sink->BTN_OnLButtonDown(id_, 0, {});
    // A sink that ran a dialog here took the release with it.
    if (!guard || (event->spontaneous() && !(QApplication::mouseButtons() & event->button()))) return;
    setLook(Pressed);
    fade();
    KWQTPictureButton::mousePressEvent(event);
}

void CKWQTButton::mouseReleaseEvent(QMouseEvent* event) {
    // Has to come before the sink is called, which may delete the button.
    setLook(Normal);
    const QPointer<CKWQTButton> guard(this);
    if (sink) sink->BTN_OnLButtonUp(id_, 0, {});
    // Qt emits clicked while it handles the release, so the sink hears of the release first and of
    // the click after it.
    if (guard) KWQTPictureButton::mouseReleaseEvent(event);
}

void CKWQTButton::mouseMoveEvent(QMouseEvent* event) {
    const QPointer<CKWQTButton> guard(this);
    if (sink && event->buttons() & Qt::LeftButton) sink->BTN_OnMouseMove(id_, 0, {});
    if (guard) KWQTPictureButton::mouseMoveEvent(event);
}

void CKWQTButton::reportClick() {
    const QPointer<CKWQTButton> guard(this);
    if (sink) sink->BTN_OnClicked(id_);
    if (guard) tellParent(KW_MSG_COMMAND, 0, nullptr, id_);
}

void CKWQTButton::paintEvent(QPaintEvent*) {
    // Disabled wins over whatever look the mouse left behind.
    const QPixmap& picture = !isEnabled()        ? disabled_
                             : look() == Hover   ? hover_
                             : look() == Pressed ? pressed_
                                                 : normal_;
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setOpacity(opacity());
    if (!picture.isNull()) painter.drawPixmap(rect(), picture);
    if (!text().isEmpty()) paintText(painter);
}

void CKWQTButton::paintText(QPainter& painter) const {
    constexpr int kMargin = 2;
    // Leaves the text one pixel more than its font's height: with a height of 30 and a font of 15
    // this is 7, and the area is 16 high. In a button lower than its font the value turns negative
    // and the area grows beyond the button.
    const int above = (height() - painter.fontMetrics().height() - 1) / 2;
    const QRect area = rect().adjusted(kMargin, above, -kMargin, -above);
    painter.setPen(isEnabled() ? textColour_ : QColor(107, 107, 107));
    DrawCaption(painter, area, textAlign_, text());
}
