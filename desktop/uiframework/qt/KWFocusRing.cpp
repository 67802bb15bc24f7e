/*
 * Draws a ring around the control that got the focus by keyboard. A filter on the application sees
 * the focus events of all widgets; follow() replaces the ring and place() fits it to the target.
 * The ring is a child of the target's window, not of the control, so it can reach beyond the
 * control's edges.
 */
#include "desktop/uiframework/qt/KWFocusRing.h"

#include <QFocusEvent>
#include <QLineEdit>
#include <QPainter>
#include <QScrollArea>

#include "desktop/uiframework/qt/KWTheme.h"

namespace {

// Qt does this only for those who come from another control on the same page.
void scrollTo(QWidget* control) {
    // Goes on after the first area, so that nested ones scroll too.
    for (QWidget* parent = control->parentWidget(); parent; parent = parent->parentWidget())
        if (auto* const area = qobject_cast<QScrollArea*>(parent)) area->ensureWidgetVisible(control);
}

}  // namespace

class KWFocusRing::Ring : public QWidget {
public:
    static constexpr int kWidth = 4;

    explicit Ring(QWidget* window) : QWidget(window) { setAttribute(Qt::WA_TransparentForMouseEvents); }

protected:
    // Dark between two light lines: it stands out on any ground, and from a control as dark as itself.
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        for (const auto& [colour, width] : {std::pair(theme::kPaper, kWidth), {theme::kDeepPressed, 2}}) {
            painter.setPen(QPen(colour, width, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
            // The inset of 2 is half the wide pen, which thus fills the 4 pixel border exactly.
            painter.drawRect(rect().adjusted(2, 2, -2, -2));
        }
    }
};

KWFocusRing::KWFocusRing(QObject* application) : QObject(application) {
    application->installEventFilter(this);
}

bool KWFocusRing::eventFilter(QObject* watched, QEvent* event) {
    switch (event->type()) {
        case QEvent::FocusIn: {
            const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
            const bool byKeyboard = reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason ||
                                    reason == Qt::ShortcutFocusReason;
            if (!watched->isWidgetType()) break;
            auto* const control = static_cast<QWidget*>(watched);
            if (byKeyboard) scrollTo(control);
            // Focus by mouse or from code removes the ring.
            follow(byKeyboard ? control : nullptr);
            break;
        }
        case QEvent::FocusOut:
            follow(nullptr);
            break;
        case QEvent::Move:
        case QEvent::Resize:
            // When a parent moves, the target gets no event of its own, so its ancestors are
            // watched as well.
            if (target_ && (watched == target_ || (watched->isWidgetType() &&
                                                   static_cast<QWidget*>(watched)->isAncestorOf(target_))))
                place();
            break;
        default:
            break;
    }
    // Events are only observed and go on to their receivers.
    return false;
}

void KWFocusRing::follow(QWidget* target) {
    if (target && (target->isWindow() || qobject_cast<QLineEdit*>(target))) target = nullptr;
    if (target && target == target_) return;
    delete ring_;
    target_ = target;
    if (!target) return;
    ring_ = new Ring(target->window());
    place();
    ring_->show();
}

// Around the part of the target that its parents let show.
void KWFocusRing::place() {
    // If the target has moved to another window, the loop below would never meet the ring's
    // parent.
    if (!ring_ || ring_->parentWidget() != target_->window()) return;
    QRect shown = target_->rect();
    for (const QWidget* widget = target_; widget != ring_->parentWidget(); widget = widget->parentWidget()) {
        // Converts to the parent's coordinates, then clips: a control at x = 180, 100 wide, in a
        // parent of 200 keeps 20 pixels.
        shown.translate(widget->pos());
        shown &= widget->parentWidget()->rect();
    }
    const QRect around = shown.adjusted(-Ring::kWidth, -Ring::kWidth, Ring::kWidth, Ring::kWidth);
    ring_->setGeometry(around & ring_->parentWidget()->rect());
    ring_->raise();
}
