#pragma once

#include <QPainter>
#include <array>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWQTControl.h"

// A picture with a caption at its right that every click turns on or off: the radio box and the check box. It
// stands for itself; boxes side by side do not exclude each other.
template <class Button, class Front>
class KWQTToggle : public KWQTPictureButton<Button, Front> {
protected:
    template <class Sink>
    explicit KWQTToggle(Sink* sink) : KWQTPictureButton<Button, Front>(sink) {
        this->setCheckable(true);
        this->setAutoExclusive(false);
    }

    int loadSkin(const ImageRadioBox* style) {
        if (!style) return 0;
        const std::array<std::wstring_view, 8> names{
            style->checkedNormal,  style->checkedHover,     style->checkedPressed,  style->uncheckedNormal,
            style->uncheckedHover, style->uncheckedPressed, style->checkedDisabled, style->uncheckedDisabled};
        for (std::size_t i = 0; i < names.size(); ++i) LoadSkinPixmap(pictures_[i], names[i]);
        this->update();
        return 1;
    }

    // What it looks like without pictures.
    virtual void paintPlain(QPaintEvent* event) { Button::paintEvent(event); }

    bool hitButton(const QPoint& at) const override { return this->rect().contains(at); }
    void mousePressEvent(QMouseEvent* event) override {
        this->setLook(this->Pressed);
        Button::mousePressEvent(event);
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        this->setLook(this->Normal);
        this->fade();
        Button::mouseReleaseEvent(event);
    }
    void mouseDoubleClickEvent(QMouseEvent*) override {}  // its press came already
    void paintEvent(QPaintEvent* event) override;

    int captionAlign_ = Qt::AlignCenter | Qt::TextSingleLine;
    int captionOffset_ = 0;
    QColor captionColour_;     // the palette's when not valid
    QColor backgroundColour_;  // none when not valid
    bool wholeBackground_ = true;
    bool tiled_ = false;

private:
    std::array<QPixmap, 8> pictures_;  // in the order of the skin's record
};

template <class Button, class Front>
void KWQTToggle<Button, Front>::paintEvent(QPaintEvent* event) {
    const int unchecked = !this->isChecked();
    const QPixmap& picture =
        pictures_[static_cast<std::size_t>(this->isEnabled() ? this->look() + 3 * unchecked : 6 + unchecked)];
    if (picture.isNull()) {
        paintPlain(event);
        return;
    }
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);  // for screens that are scaled
    painter.setOpacity(this->opacity());
    const QRect all = this->rect();
    if (backgroundColour_.isValid())
        painter.fillRect(wholeBackground_ ? all : all.adjusted(picture.width(), 2, 0, -2), backgroundColour_);
    const int top = (all.height() - picture.height()) >> 1;
    int x = 0;
    do {
        painter.drawPixmap(x, top, picture);
        x += picture.width();
    } while (tiled_ && x < all.width());
    painter.setPen(captionColour_.isValid() ? captionColour_ : this->palette().color(QPalette::WindowText));
    DrawCaption(painter, all.adjusted(picture.width() + captionOffset_ + 5, 0, 0, 0), captionAlign_,
                this->text());
}
