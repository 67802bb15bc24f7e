/*
 * Turns calls and control movements into changes of one model and carries the model back to what
 * is seen. Zoom buttons and slider end in SetZoom, the row buttons in ScrollRowUp and
 * ScrollRowDown, while the scroll bar moves the model's axis itself. Signals of area_ about
 * handle, highlight and mouse go on to the sink with the id that Create stored. showModel writes
 * zoom, offset and the need for row buttons back to the controls; changes that these don't show
 * just repaint area_.
 */
#include "desktop/timeline/KWQTPlayProgressPanel.h"

#include <QPainter>
#include <QSignalBlocker>
#include <algorithm>
#include <vector>

#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWConvert.h"

// The panel has no parent yet: until Create hands it to one, the caller owns it and must delete
// it.
CKWPlayProgressPanel* CreateKWPlayProgressPanel(IPlayProgressEvent* sink) {
    return new CKWQTPlayProgressPanel(sink);
}

CKWQTPlayProgressPanel::CKWQTPlayProgressPanel(IPlayProgressEvent* sink_) : CKWPlayProgressPanel(sink_) {
    scrollBar_.setObjectName("timeline");  // for the style sheet: it lies on dark ground
    zoomSlider_.SetTooltipEnable(0);
    zoomSlider_.SetToolTipText(KWText(L"Length of the time line"));
    zoomIn_.SetToolTipText(KWText(L"Longer time"));
    zoomOut_.SetToolTipText(KWText(L"Shorter time"));
    rowUp_.SetToolTipText(KWText(L"Rows above"));
    rowDown_.SetToolTipText(KWText(L"Rows below"));
    for (QWidget* const control :
         {static_cast<QWidget*>(&zoomSlider_), static_cast<QWidget*>(&zoomIn_),
          static_cast<QWidget*>(&zoomOut_), static_cast<QWidget*>(&rowUp_), static_cast<QWidget*>(&rowDown_)})
        control->setParent(this);
    // A smaller zoom shows more time. At either end the click changes nothing, as the axis clamps
    // the zoom it is given.
    connect(&zoomIn_, &QPushButton::clicked, this, [this] { SetZoom(model_.axis().zoom() - 1); });
    connect(&zoomOut_, &QPushButton::clicked, this, [this] { SetZoom(model_.axis().zoom() + 1); });
    connect(&rowUp_, &QPushButton::clicked, this, [this] { ScrollRowUp(); });
    connect(&rowDown_, &QPushButton::clicked, this, [this] { ScrollRowDown(); });
    connect(&zoomSlider_, &QSlider::valueChanged, this, [this](int value) { SetZoom(value); });
    // The bar counts pixels of the whole zoomed axis, scrollTo wants a share of it: with 2400
    // pixels in all, 600 becomes 0.25. The bar already stands right, so a repaint is enough.
    connect(&scrollBar_, &QScrollBar::valueChanged, this, [this](int offset) {
        model_.axis().scrollTo(double(offset) / model_.axis().total());
        area_.update();
    });

    connect(&area_, &KWQtPlayProgressPanel::PropertyChanged, this, [this] { showModel(); });
    connect(&area_, &KWQtPlayProgressPanel::HighlightChannelChanged, this, [this](int channel) {
        if (sink) sink->OnSetHighlight(controlId_, channel);
    });
    connect(&area_, &KWQtPlayProgressPanel::MouseOver, this, [this](int channel, QPoint at, int time) {
        if (sink) sink->OnMouseOverChannel(controlId_, channel, {at.x(), at.y()}, time);
    });
    // Connected before Create has run, so controlId_ is read when the signal comes and not
    // captured here.
    connect(&area_, &KWQtPlayProgressPanel::PositionChanged, this,
            [this](int channel, int segment, int position, VIDEOCUT_TYPE cut, bool moving) {
                if (sink) sink->OnPositionChanged(controlId_, channel, segment, position, cut, moving);
            });
    showModel();
}

// Setting the controls is no wish of the user: it must not come back as a new, rounded place.
void CKWQTPlayProgressPanel::showModel() {
    // The blockers must stand before the ranges are set, since setRange can itself clamp the old
    // value and emit valueChanged.
    const QSignalBlocker sliderSilent(zoomSlider_), scrollBarSilent(scrollBar_);
    const PlayProgressAxis& axis = model_.axis();
    zoomSlider_.setRange(1, axis.maxZoom());
    zoomSlider_.setValue(axis.zoom());
    // The range comes before the value, because Qt clamps setValue to the range of that moment.
    scrollBar_.setRange(0, axis.total() - axis.width());
    scrollBar_.setPageStep(axis.width());
    // A tenth of what is seen, 60 pixels for a width of 600; a very narrow axis still moves by 1.
    scrollBar_.setSingleStep(std::max(axis.width() / 10, 1));
    scrollBar_.setValue(axis.offset());
    scrollBar_.setVisible(axis.zoom() > 1);
    const bool moreRows = model_.rows().size() > PlayProgressAxisModel::kShownRows;
    rowUp_.setVisible(moreRows);
    rowDown_.setVisible(moreRows);
    area_.update();
}

// Text and style are ignored, but rect must not be null. setParent hides a widget, so under a
// parent that is already on the screen the panel appears only after ShowWindow.
int CKWQTPlayProgressPanel::Create(int, const wchar_t*, unsigned long, const tagRECT* rect, void* parent,
                                   unsigned id) {
    controlId_ = id;
    setParent(static_cast<QWidget*>(parent));
    setGeometry(CreateRectToQRect(*rect));
    return 1;
}

void CKWQTPlayProgressPanel::AddChannel(const PlayProgressChannel* row) {
    model_.add(*row);
    showModel();
}

// Asks for the first row anew each time, since remove drops the one that begin() pointed to.
void CKWQTPlayProgressPanel::RemoveAllChannels() {
    while (!model_.rows().empty()) model_.remove(model_.rows().begin()->first);
    showModel();
}

void CKWQTPlayProgressPanel::RemoveChannel(int channel) {
    model_.remove(channel);
    showModel();
}

// The result points into the model's row and is no copy: don't keep it beyond a change to that
// row.
const PlayProgressChannel* CKWQTPlayProgressPanel::GetChannel(int channel) {
    const auto* const row = model_.row(channel);
    return row ? &row->channel : nullptr;
}

// The anchor is the pixel whose time stays in place while the axis grows or shrinks around it.
void CKWQTPlayProgressPanel::SetZoom(int value) {
    model_.axis().zoomTo(value, model_.zoomAnchor());
    showModel();
}

void CKWQTPlayProgressPanel::SetRecordTypeMask(int mask) {
    model_.typeMask = mask;
    area_.update();
}

void CKWQTPlayProgressPanel::SetPosition(int channel, int time, bool center) {
    if (area_.isHeld()) return;
    if (channel == -1) {
        model_.setCommonTime(time);
        if (center) model_.centre(time);
    } else {
        model_.setPosition(channel, time);
    }
    showModel();
}

int CKWQTPlayProgressPanel::GetPosition(int channel) {
    if (channel == -1) return model_.commonTime();
    const auto* const row = model_.row(channel);
    return row ? row->position : 0;
}

// With records from 36000 to 39600, an offset of 600 sets 36600 and returns 0; an offset of 4000
// moves nothing and returns the length, 3600. Unlike in SetPosition, a held handle stops this only
// for the highlighted channel, or for each one while none is highlighted.
int CKWQTPlayProgressPanel::SetPositionOffset(int channel, int offset) {
    const int highlighted = model_.highlighted();
    if (area_.isHeld() && (channel == highlighted || highlighted < 0)) return highlighted;
    const PlayProgressChannel* const row = GetChannel(channel);
    if (!row) return 0;
    const auto [start, end] = PlayProgressAxisModel::timeOf(*row);
    if (offset < 0 || offset > end - start) return end - start;
    model_.setPosition(channel, start + offset);
    showModel();
    return 0;
}

void CKWQTPlayProgressPanel::SetHighlightChannel(int channel) {
    model_.highlight(channel);
    showModel();
}

void CKWQTPlayProgressPanel::SetSingleRecordMode(int channel, bool on) {
    model_.setRecordMode(channel, on);
    showModel();
}

// Neither slider nor scroll bar depends on which rows are in view, so showModel isn't needed.
void CKWQTPlayProgressPanel::ScrollRowDown() {
    model_.scrollRows(1);
    area_.update();
}

void CKWQTPlayProgressPanel::ScrollRowUp() {
    model_.scrollRows(-1);
    area_.update();
}

void CKWQTPlayProgressPanel::SetShowFlag(bool on) {
    model_.inStep = on;
    area_.update();
}

// Switching off lets go of a held mark, or a drag would go on with a mark that is no longer shown.
// The times in cutMarks stay.
void CKWQTPlayProgressPanel::EnableCut(bool on) {
    model_.cutting = on;
    if (!on) model_.heldMark.reset();
    area_.update();
}

void CKWQTPlayProgressPanel::ScrollToTime(int time) {
    model_.scrollTo(time);
    showModel();
}

void CKWQTPlayProgressPanel::ShowTime(int channel, int time) {
    model_.show(channel, time);
    showModel();
}

// A time that comes while cutting is off is dropped, not kept for later, so EnableCut has to come
// first. Fractions are cut off: 100.9 becomes 100.
void CKWQTPlayProgressPanel::SetCutPosition(unsigned index, double time) {
    const bool isTaken = area_.isHeld() && !(model_.heldMark && model_.heldMark->mark < 0);
    if (index > 1 || !model_.cutting || isTaken) return;
    model_.cutMarks[index] = static_cast<int>(time);
    area_.update();
}

void CKWQTPlayProgressPanel::SetDisplayMode(int mode) {
    model_.framed = mode != 0;
    area_.update();
}

void CKWQTPlayProgressPanel::SetStyle(const PlayProgressPanelStyle* style, int) {
    if (!style) return;
    const QRect area = WTextToQRect(style->area);
    const QRect axis = WTextToQRect(style->axis);
    model_.setRegions(axis, WTextToQRect(style->channels));
    area_.setArrows(WTextToQRect(style->backward), WTextToQRect(style->forward));
    area_.setGeometry(area);

    constexpr int kScrollBarHeight = 21;
    // The axis is given within area_, the scroll bar lies in the panel, hence the sum: an area at
    // 10 with an axis at 50 puts the bar at 60. QRect::bottom is the last row inside, so 1 more is
    // the first row below.
    scrollBar_.setGeometry(area.left() + axis.left(), area.top() + axis.bottom() + 1, axis.width(),
                           kScrollBarHeight);
    zoomArea_ = WTextToQRect(style->zoomArea);
    zoomSlider_.setGeometry(WTextToQRect(style->zoomSlider));
    ImageSliderStyle slider = style->zoomSliderImages;
    zoomSlider_.SetSkin(&slider);
    zoomIn_.setGeometry(WTextToQRect(style->zoomIn));
    zoomOut_.setGeometry(WTextToQRect(style->zoomOut));
    rowUp_.setGeometry(WTextToQRect(style->rowUp));
    rowDown_.setGeometry(WTextToQRect(style->rowDown));
    // Needed after setRegions, because range and page of the scroll bar are counted in pixels of
    // the axis.
    showModel();
    update();
}

void CKWQTPlayProgressPanel::SetSkin(const PlayProgressPanelSkin* skin) {
    if (!skin) return;
    for (const auto& [button, images] :
         {std::pair{&rowUp_, skin->rowUp}, std::pair{&rowDown_, skin->rowDown},
          std::pair{&zoomIn_, skin->zoomIn}, std::pair{&zoomOut_, skin->zoomOut}}) {
        ImageButtonStyle style = images;
        button->SetSkin(&style);
    }
    PlayProgressPictures pictures;
    pictures.record = SkinPixmap(skin->record);
    pictures.eventRecord = SkinPixmap(skin->eventRecord);
    pictures.handle = SkinPixmap(skin->handle);
    pictures.cutMarks[0] = SkinPixmap(skin->cutLeft);
    pictures.cutMarks[1] = SkinPixmap(skin->cutRight);
    pictures.time = SkinPixmap(skin->time);
    pictures.highlightedChannel = SkinPixmap(skin->highlightedChannel);
    pictures.backward = SkinPixmap(skin->backward.normal);
    pictures.backwardDisabled = SkinPixmap(skin->backward.disabled);
    pictures.forward = SkinPixmap(skin->forward.normal);
    pictures.forwardDisabled = SkinPixmap(skin->forward.disabled);
    area_.setPictures(pictures);
    zoomPicture_ = SkinPixmap(skin->zoomArea);
    // area_ has its pictures from setPictures; this repaints the zoom picture, which the panel
    // draws itself.
    update();
}

void CKWQTPlayProgressPanel::SetBkImage(const wchar_t* file) {
    background_ = SkinPixmap(file);
    update();
}

// Paints only the ground, as the controls and area_ are child widgets and lie above it. The
// background is stretched to the whole panel and goes first, or it would cover the zoom picture.
void CKWQTPlayProgressPanel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    if (!background_.isNull()) painter.drawPixmap(rect(), background_);
    if (!zoomPicture_.isNull()) painter.drawPixmap(zoomArea_, zoomPicture_);
}

// Qt sends no leave event to a parent when the mouse moves onto its child, so going from area_ to
// a button reports nothing.
void CKWQTPlayProgressPanel::leaveEvent(QEvent*) {
    if (sink) sink->PPP_OnMouseLeave(controlId_);
}
