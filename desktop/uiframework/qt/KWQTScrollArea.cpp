/*
 * A vertical scroll area around a single page widget, which GetUIWnd hands out. The vertical
 * scroll bar holds the position: steps, jumps and the animation in glide_ all move its slider. Its
 * valueChanged signal then leads through positionChanged to the sink, so moves by the program and
 * by the user are reported alike.
 */
#include "desktop/uiframework/KWScrollArea.h"

#include <QPropertyAnimation>
#include <QScrollArea>
#include <QScrollBar>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

// Shows its parent through, unless the page has a picture.
class CKWQTScrollArea final : public KWQTControl<QScrollArea, CKWScrollArea> {
public:
    explicit CKWQTScrollArea(IKWScrollAreaEvent* sink);

    int Create(unsigned long style, const tagRECT& rect, unsigned pageWidth, unsigned pageHeight,
               void* parent, unsigned id) override {
        ResizeScrollArea(pageWidth, pageHeight);
        return place(rect, parent, id, style);
    }
    void SetToolTipText(const wchar_t* text) override { setToolTip(WTextToQString(text)); }
    int IsWindowVisible() override { return isVisible(); }
    int IsWindow() override { return 1; }
    void SetEnabled(int enable) override { setEnabled(enable != 0); }
    void* GetUIWnd() override { return widget(); }
    void SetSkin(tagScrollAreaStyle* style) override;
    void SetEnableScrollBar(int show) override {
        setVerticalScrollBarPolicy(show ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff);
    }
    void ResizeScrollArea(unsigned pageWidth, unsigned pageHeight) override {
        // The area resizes its page to fit the viewport, but not below the minimum size. Without
        // this minimum the page would shrink to the viewport and there would be nothing to scroll.
        widget()->setMinimumSize(static_cast<int>(pageWidth), static_cast<int>(pageHeight));
        widget()->resize(widget()->minimumSize());
    }
    void SetRange(int min, int max, int step) override;
    void SetUPNextValue() override;
    void SetDownNextValue() override;
    void SrollToTop(int) override { bar().setSliderPosition(0); }
    void SetValue(int value, bool animate) override;

private:
    QScrollBar& bar() const { return *verticalScrollBar(); }
    void positionChanged(int position);

    // Pixels for SetUPNextValue and SetDownNextValue, which do not move anything until SetRange
    // has set it.
    int step_ = 0;
    QPropertyAnimation glide_{verticalScrollBar(), "sliderPosition"};
};

CKWQTScrollArea::CKWQTScrollArea(IKWScrollAreaEvent* sink) : KWQTControl(sink) {
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::StrongFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // The area owns the page. setWidget also turns on the page's background filling, so turning it
    // off has to come afterwards.
    setWidget(new QWidget);
    setWidgetResizable(true);
    viewport()->setAutoFillBackground(false);
    widget()->setAutoFillBackground(false);
    glide_.setEasingCurve(QEasingCurve::OutCubic);
    connect(&bar(), &QScrollBar::valueChanged, this, [this](int position) { positionChanged(position); });
}

void CKWQTScrollArea::positionChanged(int position) {
    constexpr int kWheelStep = 88;
    // From the first move on, the bar's own step is 88, whatever SetRange gave it. The step from
    // SetRange lives on in step_.
    bar().setSingleStep(kWheelStep);
    if (sink) sink->OnChange(id_, static_cast<unsigned>(position), static_cast<unsigned>(bar().maximum()));
}

void CKWQTScrollArea::SetSkin(tagScrollAreaStyle* style) {
    const QPixmap picture = style ? SkinPixmap(style->background) : QPixmap();
    // Without a picture the page keeps the look it had, an earlier picture included.
    if (picture.isNull()) return;
    QPalette look = palette();
    look.setBrush(widget()->backgroundRole(), picture);
    widget()->setPalette(look);
    widget()->setAutoFillBackground(true);
}

void CKWQTScrollArea::SetRange(int min, int max, int step) {
    // Qt sets its own range whenever the page or the area changes its size.
    const int end = std::max(0, widget()->height() - maximumViewportSize().height());
    // The end is the last position at which the page still fills the area. With a page 1000 high
    // in a viewport of 400 it is 600, so a max of 900 becomes 600. A page that fits gives 0 for
    // both limits.
    bar().setRange(std::clamp(min, 0, end), std::clamp(max, 0, end));
    bar().setSingleStep(step);
    step_ = step;
}

void CKWQTScrollArea::SetUPNextValue() {
    // The bar clamps the result: in a range from 0, a step of 50 from position 30 ends at 0.
    if (bar().sliderPosition() > 0) bar().setSliderPosition(bar().sliderPosition() - step_);
}

void CKWQTScrollArea::SetDownNextValue() {
    if (bar().sliderPosition() < bar().maximum()) bar().setSliderPosition(bar().sliderPosition() + step_);
}

void CKWQTScrollArea::SetValue(int value, bool animate) {
    const bool gliding = glide_.state() == QAbstractAnimation::Running;
    // While the area is disabled, a running glide is left to finish; otherwise a new call replaces
    // it.
    if (animate && gliding && !isEnabled()) return;
    // This is needed for a direct jump too, as the next frame of a running glide would overwrite
    // it.
    glide_.stop();
    if (!animate) {
        bar().setSliderPosition(value);
        return;
    }
    constexpr int kNear = 400;
    const int from = bar().sliderPosition();
    // A target beyond the end is cut here, so that the duration and the easing fit the distance
    // really travelled.
    const int to = std::min(value, bar().maximum());
    // From 100 to 500 is 400 pixels and takes 800 ms; one pixel more takes 1000 ms.
    glide_.setDuration(std::abs(to - from) <= kNear ? 800 : 1000);
    glide_.setStartValue(from);
    glide_.setEndValue(to);
    glide_.start();
}

}  // namespace

CKWScrollArea* CreateKWScrollArea(IKWScrollAreaEvent* sink) { return new CKWQTScrollArea(sink); }
