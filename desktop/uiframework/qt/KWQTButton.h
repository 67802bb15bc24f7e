/*
 * A push button drawn from pictures, which the application steers through CKWButton and which
 * reports to the sink it was made with. The setters store what paintEvent() draws from, and the
 * mouse handlers pass events on to the sink and to the base class.
 */
#pragma once

#include <QPixmap>
#include <QPushButton>

#include "desktop/uiframework/KWButton.h"
#include "desktop/uiframework/qt/KWQTControl.h"

class CKWQTButton final : public KWQTPictureButton<QPushButton, CKWButton> {
public:
    explicit CKWQTButton(IKWButtonEvent* sink);

    int Create(const wchar_t* text, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override;
    int SetSkin(ImageButtonStyle* style) override;
    void EnableWindow(int enable) override { setEnabled(enable != 0); }
    void SetTextColor(unsigned long colour) override;
    void SetTextAlign(unsigned flags) override;
    void SetToolTipText(const wchar_t* text) override { setToolTip(WTextToQString(text)); }
    int GetWindowTextW(wchar_t* buffer, int size) const override { return CopyText(text(), buffer, size); }
    void SetWindowTextW(const wchar_t* text) override { setText(WTextToQString(text)); }
    void GetBTNWindowRect(tagRECT* rect) override { *rect = GlobalRect(*this); }
    void EnableAnimation(int enable) override { fades_ = enable != 0; }

protected:
    void enterEvent(QEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    /* Empty on purpose of the override: a new size sets off nothing in the base classes. */
    void resizeEvent(QResizeEvent*) override {}
    void paintEvent(QPaintEvent* event) override;

private:
    void reportClick();
    void paintText(QPainter& painter) const;

    /* Null until SetSkin() fills them. A null picture is left out when painting, and only the text
       shows. */
    QPixmap normal_, hover_, pressed_, disabled_;
    /* Used while the button is enabled; a disabled one has a fixed grey. */
    QColor textColour_ = Qt::black;
    int textAlign_ = Qt::AlignCenter | Qt::TextSingleLine;
};
