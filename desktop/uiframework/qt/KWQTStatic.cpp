/*
 * A label that paints its text itself, with its own alignment, text colour and background. Setting
 * the text or its weight also runs fitText, which enlarges the label until the text fits but never
 * makes it smaller. The other setters for the look only ask for a repaint.
 */
#include "desktop/uiframework/KWStatic.h"

#include <QLabel>
#include <QPainter>

#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

class CKWQTStatic final : public KWQTControl<QLabel, CKWStatic> {
public:
    explicit CKWQTStatic(IKWStaticEvent* sink) : KWQTControl(sink) {}

    int Create(const wchar_t* text, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override {
        // The place comes before the text, because fitText measures within the label's geometry
        // and grows from its size.
        place(rect, parent, id, style);
        SetStaticText(text);
        return 1;
    }
    int SetSkin() override { return 1; }
    using KWQTControl::MoveWindow;
    void MoveWindow(tagRECT* rect) override { setGeometry(CreateRectToQRect(*rect)); }
    int GetStaticText(wchar_t* buffer, int size) const override {
        CopyText(text(), buffer, size);
        return 0;
    }
    void SetStaticText(const wchar_t* text) override;
    void SetTextAlignFlag(unsigned flags) override;
    unsigned GetTextAlignFlag() override { return static_cast<unsigned>(align_); }
    void SetTextColor(unsigned colour) override {
        colour_ = ColorRefToQColor(colour);
        update();
    }
    void SetTextBold(int bold) override {
        SetBold(*this, bold != 0);
        // Bold letters are usually wider, so the text is measured again. Going back to normal
        // weight keeps the larger size.
        fitText();
    }
    void GetTextSize(int& width, int& height) override { width = this->width(), height = this->height(); }
    void SetBgColor(unsigned colour, int) override {
        background_ = ColorRefToQColor(colour);
        update();
    }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    void fitText();

    int align_ = Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine;
    QColor colour_;      // the palette's when not valid
    QColor background_;  // none when not valid
};

void CKWQTStatic::SetStaticText(const wchar_t* text) {
    setText(WTextToQString(text));
    fitText();
    update();
}

void CKWQTStatic::fitText() {
    ensurePolished();  // the style sheet may have a font for it
    // Takes the larger value for each side: a label of 100 x 20 with a text of 140 x 16 becomes
    // 140 x 20. With word wrap the present width limits the lines, so a long text adds height.
    resize(fontMetrics().boundingRect(geometry(), align_, text()).size().expandedTo(size()));
}

// Replaces the whole alignment, including the defaults: without the bit 4 the text is no longer
// centred vertically. A single line wins over word wrap, so 0x30 gives one line. The label's size
// is not fitted again here.
void CKWQTStatic::SetTextAlignFlag(unsigned flags) {
    constexpr unsigned kVerticalCentre = 4;
    constexpr unsigned kWordBreak = 0x10;
    constexpr unsigned kSingleLine = 0x20;
    align_ = HorizontalAlignment(flags);
    if (flags & kVerticalCentre) align_ |= Qt::AlignVCenter;
    if (flags & kSingleLine)
        align_ |= Qt::TextSingleLine;
    else if (flags & kWordBreak)
        align_ |= Qt::TextWordWrap;
    update();
}

void CKWQTStatic::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    if (background_.isValid()) painter.fillRect(rect(), background_);
    // Asking the palette at each painting lets a label without its own colour follow palette
    // changes.
    painter.setPen(colour_.isValid() ? colour_ : palette().color(QPalette::WindowText));
    painter.drawText(rect(), align_, text());
}

}  // namespace

CKWStatic* CreateKWStatic(IKWStaticEvent* sink) { return new CKWQTStatic(sink); }
void DestroyKWStatic(CKWStatic*) {}
