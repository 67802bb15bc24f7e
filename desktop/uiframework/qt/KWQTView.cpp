/*
 * A plain widget that passes its life to a sink: creation, size, showing and hiding, left mouse
 * button, custom messages and destruction. Its own painting is just a colour and a picture. The
 * sink holds the widget in uiWnd from the constructor to the destructor.
 */
#include "desktop/uiframework/qt/KWQTView.h"

#include <QMouseEvent>
#include <QPainter>

CKWView* CreateKWView(IKWViewEvent* sink) { return new CKWQTView(sink); }
void DestroyKWView(CKWView*) {}

CKWQTView::CKWQTView(IKWViewEvent* sink) : KWQTControl(sink) {
    if (sink) sink->uiWnd = static_cast<QWidget*>(this);
}

CKWQTView::~CKWQTView() {
    if (!sink) return;
    // Cleared first, so that the sink no longer finds the dying widget while it handles OnDestroy.
    sink->uiWnd = nullptr;
    sink->OnDestroy();
}

int CKWQTView::Create(const wchar_t*, const wchar_t* name, unsigned long style, const tagRECT& rect,
                      void* parent, unsigned id) {
    setWindowTitle(WTextToQString(name));
    place(rect, parent, id, style);
    // OnCreate may delete the view, so its members are used afterwards only if the guard still
    // holds.
    const QPointer<CKWQTView> guard(this);
    if (sink) sink->OnCreate();
    if (guard) {
        // Until this is set, reportSize stays silent. Resizes during place or OnCreate are
        // therefore held back, and the sink gets the size only after OnCreate.
        created_ = true;
        reportSize();
    }
    return 1;
}

void CKWQTView::reportSize() {
    if (!sink || !created_ || reported_ == size()) return;
    // Stored before the call, so that a resize from within OnSize is compared with the size just
    // reported.
    reported_ = size();
    sink->OnSize(0, width(), height());
}

void CKWQTView::SetBackground(const wchar_t* image) {
    background_ = SkinPixmap(image);
    update();
}

void CKWQTView::SetBGClr(unsigned colour) {
    colour_ = ColorRefToQColor(colour);
    update();
}

void CKWQTView::GetViewClientRect(tagRECT* rect) { *rect = QRectToRect(this->rect()); }

void CKWQTView::customEvent(QEvent* event) {
    if (sink && event->type() == CKWCustomEvent::registeredType())
        DeliverUIMessage(*sink, static_cast<const CKWCustomEvent&>(*event));
}

void CKWQTView::resizeEvent(QResizeEvent*) { reportSize(); }

void CKWQTView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    if (colour_.isValid()) painter.fillRect(rect(), colour_);
    // The picture is stretched over the whole view and covers the colour, except where it is
    // transparent.
    if (!background_.isNull()) painter.drawPixmap(rect(), background_);
}

void CKWQTView::mousePressEvent(QMouseEvent* event) {
    QWidget::mousePressEvent(event);
    // The sink comes last, so nothing here touches the view after a handler that may have deleted
    // it.
    if (sink && event->button() == Qt::LeftButton) sink->OnLButtonDown(0, {event->x(), event->y()});
}

void CKWQTView::mouseDoubleClickEvent(QMouseEvent* event) {
    // It ends here: the window below would take it for the beginning of a drag.
    if (sink && event->button() == Qt::LeftButton) sink->OnLButtonDblClk(0, {event->x(), event->y()});
}

void CKWQTView::showEvent(QShowEvent*) {
    if (sink) sink->OnShowWindow(1, 0);
}

void CKWQTView::hideEvent(QHideEvent*) {
    if (sink) sink->OnShowWindow(0, 0);
}
