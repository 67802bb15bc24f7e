#include "desktop/videowindow/KWQTVideoWindow.h"

#include <QMouseEvent>
#include <QPainter>
#include <QWheelEvent>
#include <algorithm>
#include <cstring>
#include <utility>

#include "desktop/uiframework/KWSkin.h"

namespace {

IKWVideoWindowEvent nobody;  // hears what a window without a sink tells

void loadButton(VideoWindowSettings::Button& button, const ImageButtonStyle& style) {
    LoadSkinPixmap(button.normal, style.normal);
    LoadSkinPixmap(button.hover, style.hover);
    LoadSkinPixmap(button.pressed, style.pressed);
}

void takeColour(QColor& colour, const KWSkinText& text) {
    if (!text.empty()) colour = HexWTextToQColor(text);
}

}  // namespace

CKWVideoWindow* CreateKWVideoWindow(VIDEOWINDOWMODE mode, IKWVideoWindowEvent* sink, int rows, int columns) {
    return new CKWQTVideoWindow(mode, sink, rows, columns);
}

CKWQTVideoWindow::CKWQTVideoWindow(VIDEOWINDOWMODE mode, IKWVideoWindowEvent* sink, int rows, int columns)
    : KWQTControl(sink), mode_(mode), events_(sink ? sink : &nobody), count_(rows * columns) {
    setMouseTracking(true);
    setAttribute(Qt::WA_OpaquePaintEvent);
    rest_.setSingleShot(true);
    rest_.setInterval(100);
    connect(&rest_, &QTimer::timeout, this, [this] {
        if (dragged_) exchange(*dragged_);
    });
}

CKWQTVideoWindow::~CKWQTVideoWindow() {
    threads_.WaitForDone();  // they scale into the sub-windows
    focused_ = enlarged_ = dragged_ = nullptr;
    qDeleteAll(std::exchange(windows_, {}));
}

int CKWQTVideoWindow::Create(const wchar_t* title, const tagRECT& rect, void* parent, unsigned id) {
    setWindowTitle(WTextToQString(title));
    place(rect, parent, id);
    layout_.Resize(width() - 1, height() - 1);
    if (mode_ == VIDEOWINDOW_PLAY) {
        for (int i = 0; i < count_; ++i) windows_.push_back(new CKWQTVideoWindowSubWnd(*this, i));
        focused_ = at(0);
        arrange();
    }
    show();
    return 1;
}

int CKWQTVideoWindow::SetSkin(ImageVideoWindowStyle* style) {
    if (!style) return 0;
    LoadSkinPixmap(settings_.noVideo, style->noVideo);
    loadButton(settings_.close, style->close);
    loadButton(settings_.snapshot, style->snapshot);
    LoadSkinPixmap(settings_.dragOn, style->dragOn);
    LoadSkinPixmap(settings_.dragOff, style->dragOff);
    settings_.buttonSize = WTextToQSize(style->buttonSize);
    takeColour(settings_.windowColour, style->windowColour);
    takeColour(settings_.background, style->background);
    takeColour(settings_.hoverColour, style->hoverColour);
    takeColour(settings_.joinedColour, style->joinedColour);
    takeColour(settings_.joinedHoverColour, style->joinedHoverColour);
    takeColour(settings_.focusColour, style->focusColour);
    const auto number = [](const KWSkinText& text, int old) {
        return text.empty() ? old : WTextToQString(text.data()).toInt();
    };
    settings_.splitterWidth = number(style->splitterWidth, settings_.splitterWidth);
    settings_.splitterDash = number(style->splitterDash, settings_.splitterDash);
    ResetString(std::wstring(style->loading), std::wstring(style->replay));
    return 0;
}

int CKWQTVideoWindow::ResetString(std::wstring loading, std::wstring) {
    settings_.loading = QString::fromStdWString(loading);
    update();
    return 1;
}

// Places.

CKWQTVideoWindowSubWnd* CKWQTVideoWindow::find(int id) const {
    const auto window = std::ranges::find(windows_, id, &CKWQTVideoWindowSubWnd::GetId);
    return window == windows_.end() ? nullptr : *window;
}

CKWQTVideoWindowSubWnd* CKWQTVideoWindow::at(int index) const {
    const int last = std::min(layout_.GetWindowCount(), static_cast<int>(windows_.size()));
    return index >= 0 && index < last ? windows_[static_cast<std::size_t>(index)] : nullptr;
}

QRect CKWQTVideoWindow::placeOf(int index) const {
    return layout_.GetWindows()[static_cast<std::size_t>(index)].adjusted(1, 1, -1, -1);
}

void CKWQTVideoWindow::arrange() {
    for (int i = 0; i < static_cast<int>(windows_.size()); ++i) {
        CKWQTVideoWindowSubWnd& window = *windows_[static_cast<std::size_t>(i)];
        const bool shown = enlarged_ ? enlarged_ == &window : at(i) != nullptr;
        if (shown && dragged_ != &window) window.setGeometry(enlarged_ ? rect() : placeOf(i));
        window.setVisible(shown);
    }
    update();
}

void CKWQTVideoWindow::layoutChanged() {
    if (dragged_) dragged_->Disarm();
    dragged_ = nullptr;
    arrange();
    const QPointer<CKWQTVideoWindow> alive(this);
    if (focused_ && GetCurrentSubWinIndex() < 0) Choose(*at(0));
    if (alive) events_->OnLayoutChanged();
}

int CKWQTVideoWindow::SetRows(int rows) {
    if (!layout_.SetRows(rows)) return 0;
    layoutChanged();
    return 1;
}

int CKWQTVideoWindow::SetColumns(int columns) {
    if (!layout_.SetColumns(columns)) return 0;
    layoutChanged();
    return 1;
}

int CKWQTVideoWindow::SetDefaultLayout(LAYOUT_TYPE type, const char* customText) {
    const char* const text = type == LAYOUT_CUSTOM ? customText : GetDefaultLayout(type);
    CQTVideoWindowLayout layout = layout_;
    if (!text || !layout.ParseLayout(text)) return 0;
    layout_ = layout;
    enlarged_ = nullptr;
    layoutChanged();
    return 1;
}

int CKWQTVideoWindow::GetLayout(char* buffer, int size) {
    const std::string text = layout_.FormatLayout();
    if (!buffer || size <= static_cast<int>(text.size())) return 0;
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return 1;
}

int CKWQTVideoWindow::SHowSubWinAtLeast(int count) {
    static constexpr struct {
        int windows;
        LAYOUT_TYPE type;
    } kLayouts[] = {{1, LAYOUT_1},   {4, LAYOUT_4},   {6, LAYOUT_6},   {8, LAYOUT_8},  {9, LAYOUT_9},
                    {13, LAYOUT_13}, {16, LAYOUT_16}, {25, LAYOUT_25}, {36, LAYOUT_36}};
    if (mode_ != VIDEOWINDOW_PLAY || count <= 0) return 0;
    const auto* layout =
        std::ranges::find_if(kLayouts, [count](const auto& l) { return l.windows >= count; });
    if (layout == std::end(kLayouts)) layout = &kLayouts[1];
    SetDefaultLayout(layout->type, nullptr);
    return layout->windows;
}

void CKWQTVideoWindow::resizeEvent(QResizeEvent*) {
    if (!layout_.Resize(width() - 1, height() - 1)) return;
    arrange();
    events_->OnLayoutChanged();
}

// The windows by number.

int CKWQTVideoWindow::GetSubWinIDByIndex(int index) {
    const auto* const window = at(index);
    return window ? window->GetId() : -1;
}

int CKWQTVideoWindow::GetSubWinIndexByID(int id) {
    for (int i = 0; at(i); ++i)
        if (at(i)->GetId() == id) return i;
    return -1;
}

int CKWQTVideoWindow::GetCurrentSubWinID() { return focused_ ? focused_->GetId() : -1; }
int CKWQTVideoWindow::GetCurrentSubWinIndex() { return GetSubWinIndexByID(GetCurrentSubWinID()); }

int CKWQTVideoWindow::SetFocusSubWin(int id) {
    auto* const window = at(GetSubWinIndexByID(id));
    if (!window || window == focused_) return 0;
    Choose(*window);
    return 1;
}

void CKWQTVideoWindow::Choose(CKWQTVideoWindowSubWnd& chosen) {
    chosen.setFocus(Qt::OtherFocusReason);
    if (focused_ == &chosen) return;
    CKWQTVideoWindowSubWnd& old = *std::exchange(focused_, &chosen);
    old.update();
    chosen.update();
    events_->OnFocusWndChanged(chosen.GetId(), old.GetId());
}

bool CKWQTVideoWindow::IsFramed(const CKWQTVideoWindowSubWnd& window) const {
    return focused_ == &window && settings_.framesFocus && settings_.doubleClickEnlarges;
}

void CKWQTVideoWindow::SetDrawRect(int on) {
    settings_.framesFocus = on != 0;
    if (focused_) focused_->update();
}

void CKWQTVideoWindow::CancelZoom(int on) {
    settings_.doubleClickEnlarges = !on;
    if (focused_) focused_->update();
}

// Videos.

void CKWQTVideoWindow::SetSubWinVideoByIndex(int index, int video) {
    if (auto* const window = at(index)) window->Play().SetVideo(video != 0);
}

void CKWQTVideoWindow::SetSubWinVideoByID(int id, int video) {
    if (auto* const window = find(id)) window->Play().SetVideo(video != 0);
}

int CKWQTVideoWindow::RenderOffScreenSurface(int id, const RENDER_VIDEOINFO* picture, int, int) {
    return RenderOffScreenSurfaceFE(id, picture, 0, 0, nullptr);
}

int CKWQTVideoWindow::RenderOffScreenSurfaceFE(int id, const RENDER_VIDEOINFO* picture, int, int,
                                               const RENDER_VIDEOINFO* overview) {
    auto* const window = find(id);
    if (!window || !picture) return 0;
    window->Play().Render(*picture, overview ? *overview : RENDER_VIDEOINFO());
    return 1;
}

void CKWQTVideoWindow::SetSubWinProportion(int width, int height, int id) {
    for (auto* const window : windows_)
        if (id < 0 || window->GetId() == id) window->Play().SetProportion({width, height});
}

void CKWQTVideoWindow::SetOriginalProportion(int on) {
    for (auto* const window : windows_) window->Play().SetOriginalProportion(on != 0);
}

void CKWQTVideoWindow::GetSubWinSize(int id, int& width, int& height) {
    auto* const window = find(id);
    const QSize size = window ? window->Play().GetWantedSize() : QSize(0, 0);
    width = size.width();
    height = size.height();
}

void CKWQTVideoWindow::SetDragMode(int on) {
    settings_.movesPicture = on != 0;
    UpdateCursor(false);
}

void CKWQTVideoWindow::UpdateCursor(bool held) {
    setCursor(!settings_.movesPicture ? Qt::ArrowCursor : held ? Qt::ClosedHandCursor : Qt::OpenHandCursor);
}

void CKWQTVideoWindow::SetSubWinCtrlsVisible(int visible) {
    settings_.showsButtons = visible != 0;
    update();
}

void CKWQTVideoWindow::SetSubWinRecordState(int id, int state) {
    if (auto* const window = find(id)) window->Play().SetDragOn(state != 0);
}

// Enlarging.

void CKWQTVideoWindow::ResetSubWinSizeToMin(int index) {
    if (auto* const window = at(index)) window->Play().ShowWhole();
}

void CKWQTVideoWindow::ResetSubWinSizeToMinByID(int id) {
    if (auto* const window = find(id)) window->Play().ShowWhole();
}

int CKWQTVideoWindow::IsZooming() {
    return std::ranges::any_of(windows_, [](auto* window) { return window->Play().IsZoomed(); });
}

void CKWQTVideoWindow::SubWinDblClickZoom(CKWQTVideoWindowSubWnd& window) {
    const int index = GetSubWinIndexByID(window.GetId());
    if (!settings_.doubleClickEnlarges || index < 0) return;
    enlarged_ = enlarged_ ? nullptr : &window;
    const int enlarged = enlarged_ != nullptr;
    arrange();
    const QPointer<CKWQTVideoWindow> alive(this);
    events_->VideoWidow_OnAnimationFinished(window.GetId());
    if (alive) events_->OnSubWinOccupyRoom(index, window.GetId(), enlarged);
}

void CKWQTVideoWindow::SetSubWinZoom(int keep) {
    if (keep || !enlarged_) return;
    const int id = std::exchange(enlarged_, nullptr)->GetId();
    arrange();
    events_->VideoWidow_OnAnimationFinished(id);
}

// Exchanging.

bool CKWQTVideoWindow::CanExchange() const {
    return settings_.exchangesWindows && !settings_.movesPicture && !settings_.selectsPart &&
           !settings_.checksActively && !enlarged_ && layout_.GetWindowCount() > 1;
}

void CKWQTVideoWindow::DragMoved(CKWQTVideoWindowSubWnd& dragged) {
    if (!dragged_) dragged.raise();
    dragged_ = &dragged;
    rest_.start();
    update();
}

// The dragged window changes places with the one whose place its middle has reached.
bool CKWQTVideoWindow::exchange(CKWQTVideoWindowSubWnd& dragged) {
    const QPoint middle = dragged.geometry().center();
    const auto places = layout_.GetWindows();
    const auto place =
        std::ranges::find_if(places, [middle](const QRect& rect) { return rect.contains(middle); });
    auto* const target = at(static_cast<int>(place - places.begin()));
    if (!target || target == &dragged) return false;
    std::swap(*std::ranges::find(windows_, target), *std::ranges::find(windows_, &dragged));
    arrange();
    const QPointer<CKWQTVideoWindow> alive(this);
    const int id = target->GetId();
    events_->VideoWidow_OnAnimationFinished(id);
    if (alive) events_->OnSubWndExchanged(dragged.GetId(), id);
    return true;
}

void CKWQTVideoWindow::Drop(CKWQTVideoWindowSubWnd& dragged) {
    rest_.stop();
    if (!std::exchange(dragged_, nullptr)) return;
    const QPointer<CKWQTVideoWindow> alive(this);
    if (!exchange(dragged)) arrange();
    if (alive) events_->VideoWidow_OnAnimationFinished(dragged.GetId());
}

// The ground between the windows, and designing layouts.

void CKWQTVideoWindow::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    if (mode_ == VIDEOWINDOW_PLAY) {
        painter.fillRect(rect(), settings_.background);
        if (dragged_)
            painter.fillRect(placeOf(GetSubWinIndexByID(dragged_->GetId())), settings_.windowColour);
    } else {
        painter.fillRect(rect(), settings_.windowColour);
        paintSplitters(painter);
    }
}

// Lines between windows, dashes inside of them.
void CKWQTVideoWindow::paintSplitters(QPainter& painter) const {
    constexpr int kGap = 4;
    for (const auto& [key, splitter] : layout_.GetSplitters()) {
        const bool hovered = layout_.IsHovered(key);
        const QColor colour = splitter.separates ? hovered ? settings_.hoverColour : settings_.background
                              : hovered          ? settings_.joinedHoverColour
                                                 : settings_.joinedColour;
        const bool vertical = key >= CQTVideoWindowLayout::kVertical;
        const int length = vertical ? splitter.rect.height() : splitter.rect.width();
        const int dash = splitter.separates ? length : std::max(settings_.splitterDash, 1);
        const QPoint centre = splitter.rect.center();
        for (int at = 0; at < length; at += dash + kGap) {
            const int size = std::min(dash, length - at);
            const int width = settings_.splitterWidth;
            painter.fillRect(vertical ? QRect(centre.x() - width / 2, splitter.rect.top() + at, width, size)
                                      : QRect(splitter.rect.left() + at, centre.y() - width / 2, size, width),
                             colour);
        }
    }
}

void CKWQTVideoWindow::mousePressEvent(QMouseEvent*) {}

void CKWQTVideoWindow::mouseMoveEvent(QMouseEvent* event) {
    if (mode_ == VIDEOWINDOW_PLAY) return;
    layout_.HoverSplitter(event->pos());
    update();
}

void CKWQTVideoWindow::mouseReleaseEvent(QMouseEvent* event) {
    if (mode_ == VIDEOWINDOW_PLAY || event->button() != Qt::LeftButton) return;
    if (layout_.ToggleHoveredSplitters()) layoutChanged();
}

void CKWQTVideoWindow::wheelEvent(QWheelEvent* event) { event->accept(); }

// Fisheye records.

int CKWQTVideoWindow::SetFeRegionLocal(int id, FISHEYE_VIDEO_REGION* regions) {
    auto* const window = find(id);
    if (!window || !regions) return 0;
    window->Play().SetRegions(*regions);
    return 1;
}

void CKWQTVideoWindow::RemoveFeRegionLocal(int id) {
    if (auto* const window = find(id)) window->Play().RemoveRegions();
}

void CKWQTVideoWindow::SetSubWinFishEyeMode(int id, int on) {
    if (auto* const window = find(id)) window->Play().SetFisheye(on != 0);
}

void CKWQTVideoWindow::SetInnerSplitMode(INNER_SPLIT_MODE mode, unsigned id) {
    if (auto* const window = find(static_cast<int>(id))) window->Play().SetSplit(mode);
}

void CKWQTVideoWindow::GetInnerSplitRect(int id, CKWRect* fiveRects) {
    std::fill_n(fiveRects, 5, CKWRect());
    if (auto* const window = find(id)) window->Play().GetSplitRects(fiveRects);
}
