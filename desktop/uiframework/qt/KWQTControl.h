#pragma once

#include <QAbstractButton>
#include <QCoreApplication>
#include <QPointer>
#include <QVariantAnimation>
#include <QWidget>

#include "desktop/uiframework/KWMessageMap.h"
#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWCustomEvent.h"

// The widget's place on the screen; right and bottom are the last pixels inside.
inline tagRECT GlobalRect(const QWidget& widget) {
    return QRectToRect({widget.mapToGlobal({0, 0}), widget.size()});
}

inline void SetBold(QWidget& widget, bool bold) {
    QFont font = widget.font();
    font.setBold(bold);
    widget.setFont(font);
}

// What the Qt implementations of the controls share: a widget with the front of its kind.
//
// Handlers of buttons, sliders and the like may destroy the control or the whole dialog around it: nothing is
// touched after calling one without looking. Those of fields, lists, calendars and combo boxes may not: they
// are called in the middle of Qt's own work on the widget. They close the dialog instead (MFCOK, MFCCancel),
// and whoever waits for it destroys it.
template <class Widget, class Front>
class KWQTControl : public Widget, public Front {
public:
    void ShowWindow(int show) override { this->setVisible(show != 0); }
    void MoveWindow(tagRECT* rect) override { this->setGeometry(RectToQRect(*rect)); }
    void MoveWindow(int x, int y, int width, int height) override { this->setGeometry(x, y, width, height); }

protected:
    template <class Sink>
    explicit KWQTControl(Sink* sink) : Front(sink) {}

    // What every Create begins with. Some kinds stay as visible as they were.
    int place(const tagRECT& rect, void* parent, unsigned id) {
        id_ = static_cast<int>(id);
        this->setParent(static_cast<QWidget*>(parent));
        this->setGeometry(CreateRectToQRect(rect));
        return 1;
    }
    int place(const tagRECT& rect, void* parent, unsigned id, unsigned long style) {
        place(rect, parent, id);
        this->setVisible(style & KW_STYLE_VISIBLE);
        return 1;
    }

    // The parent has handled it when this returns.
    void tellParent(KWMessage message, int code, void* record, int id) {
        if (!this->parentWidget()) return;
        CKWCustomEvent event(message, code, record, id);
        QCoreApplication::sendEvent(this->parentWidget(), &event);
    }

    int id_ = -1;
};

// A control drawn from pictures that follow the mouse. After a click it shows its normal picture until the
// pointer comes back, so that a click that changed it is seen.
template <class Button, class Front>
class KWQTPictureButton : public KWQTControl<Button, Front> {
protected:
    enum Look { Normal, Hover, Pressed };

    template <class Sink>
    explicit KWQTPictureButton(Sink* sink) : KWQTControl<Button, Front>(sink) {
        fade_.setDuration(300);
        fade_.setKeyValueAt(0, 1.0);
        fade_.setKeyValueAt(0.5, 0.5);
        fade_.setKeyValueAt(1, 1.0);
        fade_.setEasingCurve(QEasingCurve::OutInBack);
        QObject::connect(&fade_, &QVariantAnimation::valueChanged, this, [this] { this->update(); });
    }

    // The keyboard presses it as well.
    Look look() const { return this->isDown() ? Pressed : look_; }
    void setLook(Look look) {
        look_ = look;
        this->update();
    }
    // The pictures fade to half and come back.
    void fade() {
        const bool running = fade_.state() == QAbstractAnimation::Running;
        if (!fades_ || (running && !this->isEnabled())) return;
        fade_.stop();
        fade_.start();
    }
    double opacity() const {
        return fade_.state() == QAbstractAnimation::Running ? fade_.currentValue().toDouble() : 1;
    }

    void enterEvent(QEvent* event) override {
        setLook(Hover);
        fade();
        Button::enterEvent(event);
    }
    void leaveEvent(QEvent* event) override {
        setLook(Normal);
        Button::leaveEvent(event);
    }

    bool fades_ = false;

private:
    Look look_ = Normal;
    QVariantAnimation fade_;
};
