/*
 * Shows a skin picture stretched over the whole label, with the label's text centred on top. The
 * paintEvent here replaces QLabel's own drawing, which is why the picture is kept in picture_ and
 * not given to the label.
 */
#include "desktop/uiframework/KWPictureCtrl.h"

#include <QLabel>
#include <QPainter>

#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

class CKWQTPictureCtrl final : public KWQTControl<QLabel, CKWPictureCtrl> {
public:
    explicit CKWQTPictureCtrl(IKWPictureCtrlEvent* sink) : KWQTControl(sink) {}

    int Create(const wchar_t* text, unsigned long, const tagRECT& rect, void* parent, unsigned id) override {
        SetWindowTextW(text);
        return place(rect, parent, id);
    }
    int SetSkin() override { return 1; }
    void SetImage(const wchar_t* name) override {
        // If no picture comes back, the null pixmap replaces the old one and only the text is
        // drawn.
        picture_ = SkinPixmap(name);
        update();
    }
    void* GetHWnd() override { return static_cast<QWidget*>(this); }
    void SetWindowTextW(const wchar_t* text) override { setText(WTextToQString(text)); }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        // The picture fills the rectangle without keeping its proportions.
        if (!picture_.isNull()) painter.drawPixmap(rect(), picture_);
        painter.drawText(rect(), Qt::AlignCenter, text());
    }

private:
    QPixmap picture_;
};

}  // namespace

CKWPictureCtrl* CreateKWPictureCtrl(IKWPictureCtrlEvent* sink) { return new CKWQTPictureCtrl(sink); }
