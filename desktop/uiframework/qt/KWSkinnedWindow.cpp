/*
 * Carries out the window operations that dialogs and the main window share, and turns Qt's events
 * into calls to the sink. SetSkin fills frame_, resizeEvent has it laid out and then places the
 * title and cuts the outline, and paintEvent draws the result. The mouse handlers pass each point
 * to frame_, which decides between dragging by the caption and pressing a button; a released
 * button ends in one of the sgn methods of the derived class. Handlers call the sink as their last
 * step or look at a guard afterwards, because the window may be gone by then.
 */
#include "desktop/uiframework/qt/KWSkinnedWindow.h"

#include <QBitmap>
#include <QCloseEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QScreen>
#include <QTimer>
#include <QUrl>
#include <algorithm>

#include "desktop/base/KWStreamConvert.h"
#include "desktop/uiframework/qt/KWCustomEvent.h"

namespace {

// The desktop's own panels stay free. A window may be dragged from one screen to the next.
QRect availableAt(QPoint cursor) {
    const QScreen* screen = QGuiApplication::screenAt(cursor);
    return (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry();
}

// Qt's own way loses what is no UTF-8.
std::wstring pathOf(const QUrl& file) {
    // An empty result makes dropEvent ignore the drop.
    if (!file.isLocalFile()) return {};
    const QByteArray path = QByteArray::fromPercentEncoding(file.path(QUrl::FullyEncoded).toLatin1());
    const std::string host = file.host().toStdString();
    return KW_SOFT_BASE::FromUtf8((host.empty() ? "" : "//" + host) + path.toStdString());
}

}  // namespace

unsigned KWKeyModifiers(Qt::KeyboardModifiers modifiers) {
    return (modifiers & Qt::ShiftModifier ? 16 : 0) | (modifiers & Qt::ControlModifier ? 17 : 0) |
           (modifiers & Qt::AltModifier ? 18 : 0);
}

unsigned KWKeyCode(int qtKey) {
    switch (qtKey) {
        case Qt::Key_Escape:
            return KW_KEY_ESCAPE;
        case Qt::Key_Space:
            return KW_KEY_SPACE;
        case Qt::Key_Left:
            return KW_KEY_LEFT;
        case Qt::Key_Right:
            return KW_KEY_RIGHT;
        case Qt::Key_F1:
            return KW_KEY_F1;
        default:
            return 0;
    }
}

template <class Window>
KWSkinnedWindow<Window>::KWSkinnedWindow(IKWDialogEvent* sink, QWidget* parent, Qt::WindowFlags flags,
                                         Qt::TimerType timers)
    : Window(parent), CKWDialog(sink), timerType_(timers) {
    this->setWindowFlags(flags);
    this->setAcceptDrops(true);
    // Without tracking, moves would come only while a mouse button is held, and the caption
    // buttons would show no hover.
    this->setMouseTracking(true);
    this->setFocusPolicy(Qt::StrongFocus);
    // The cast matters because this object has two bases at different addresses. Create turns its
    // untyped parent back into a QWidget, so only the address of that base will do there.
    if (sink) sink->uiWnd = static_cast<QWidget*>(this);
}

// going_ is set first, so that a sink that calls destroy from Dlg_Destroy does not delete the
// window a second time. uiWnd is cleared before that call, so the sink no longer finds the window
// through it.
template <class Window>
void KWSkinnedWindow<Window>::reportDestruction() {
    going_ = true;
    if (this->isVisible())
        this->hide();  // the end of typing in a field is reported before the sink forgets its controls
    if (!sink) return;
    sink->uiWnd = nullptr;
    sink->Dlg_Destroy();
}

template <class Window>
void KWSkinnedWindow<Window>::destroy() {
    if (!going_) delete this;
}

template <class Window>
int KWSkinnedWindow<Window>::Create(const wchar_t* title, void* parent) {
    // setParent without flags also drops the window flags given to the constructor and hides the
    // widget until it is shown again.
    if (parent) this->setParent(static_cast<QWidget*>(parent));  // it becomes a part of that window
    SetWindowTextW(title);
    if (sink) sink->Dlg_OnInitDialog(true);
    return 1;
}

template <class Window>
void KWSkinnedWindow<Window>::ShowWindow(int show) {
    // One that runs modally stays so: Qt would never take it off its list of windows that block the others.
    if (!this->isVisible()) this->setWindowModality(Qt::NonModal);
    this->setVisible(show != 0);
}

template <class Window>
void KWSkinnedWindow<Window>::MoveWindow(tagRECT* rect) {
    const QRect place = RectToQRect(*rect);
    MoveWindow(place.x(), place.y(), place.width(), place.height());
}

template <class Window>
void KWSkinnedWindow<Window>::MoveWindow(int x, int y, int width, int height) {
    // Remembered for CenterWindow, which prefers this size to the current one.
    windowSize_ = {width, height};
    this->setGeometry(x, y, width, height);
}

// Centres over the parent if there is one, otherwise on the screen. An area of 800 x 600 and a
// size of 400 x 300 give an offset of (200, 150). If the area is too small in either direction,
// the window goes to its top left corner. Only the position is changed here.
template <class Window>
void KWSkinnedWindow<Window>::CenterWindow(void**) {
    const QRect available = this->screen()->availableGeometry();
    const QSize wanted = windowSize_.isEmpty() ? this->size() : windowSize_;
    const QSize limit = frameSize_.expandedTo(available.size());
    const QSize fitted(wanted.width() <= available.width() ? wanted.width() : limit.width(),
                       wanted.height() <= available.height() ? wanted.height() : limit.height());
    QRect area = available;
    if (const QWidget* parent = this->parentWidget()) {
        area = parent->rect();
        // A window of its own is placed in screen coordinates, while a child counts from its
        // parent's corner, where rect already starts.
        if (this->isWindow()) area.moveTopLeft(parent->mapToGlobal({0, 0}));
    }
    QPoint position = area.topLeft();
    if (area.width() >= fitted.width() && area.height() >= fitted.height())
        position += QPoint((area.width() - fitted.width()) / 2, (area.height() - fitted.height()) / 2);
    this->move(position);
}

template <class Window>
void KWSkinnedWindow<Window>::SetSkin(DialogStyle* style) {
    if (!style->windowSize.empty()) {
        windowSize_ = WTextToQSize(style->windowSize);
        // The flag 2 keeps the position; CenterWindow then finds the new size in windowSize_.
        SetDlgWindowPos(nullptr, 0, 0, windowSize_.width(), windowSize_.height(), 2);
        CenterWindow(nullptr);
    }
    frame_.SetSkin(*style);
    frameSize_ = style->windowSize.empty() ? frame_.pictureSize() : windowSize_;
    // Takes effect when the next resizeEvent calls applyOutline.
    cornerSize_ = WTextToQSize(style->cornerSize);
}

template <class Window>
void KWSkinnedWindow<Window>::Screen2Client(tagPOINT* point) {
    const QPoint mapped = this->mapFromGlobal({point->x, point->y});
    *point = {mapped.x(), mapped.y()};
}

// For a window whose area starts at (100, 50) on the screen, the origin maps to (-100, -50), so a
// left of 130 becomes 30.
template <class Window>
void KWSkinnedWindow<Window>::Screen2Client(tagRECT* rect) {
    *rect = QRectToRect(RectToQRect(*rect).translated(this->mapFromGlobal({0, 0})));
}

template <class Window>
void KWSkinnedWindow<Window>::GetDlgClientRect(tagRECT* rect) {
    *rect = QRectToRect(this->rect());
}

template <class Window>
void KWSkinnedWindow<Window>::GetDlgWindowRect(tagRECT* rect) {
    *rect = QRectToRect(this->rect().translated(this->mapToGlobal({0, 0})));
}

// Closing is the one message acted on, and it counts as a cancel. Others are dropped.
template <class Window>
void KWSkinnedWindow<Window>::SendDlgMessage(unsigned message, unsigned, long) {
    constexpr unsigned kClose = 16;
    if (message == kClose) MFCCancel();
}

template <class Window>
int KWSkinnedWindow<Window>::DlgIsWindow() {
    return this->isWindow();
}

// Unlike MoveWindow, this leaves windowSize_ alone, so a later CenterWindow still reckons with the
// size set before.
template <class Window>
int KWSkinnedWindow<Window>::SetDlgWindowPos(void*, int x, int y, int width, int height, unsigned flags) {
    constexpr unsigned kKeepSize = 1;
    constexpr unsigned kKeepPosition = 2;
    this->setGeometry({flags & kKeepPosition ? this->pos() : QPoint(x, y),
                       flags & kKeepSize ? this->size() : QSize(width, height)});
    this->update();
    return 1;
}

template <class Window>
int KWSkinnedWindow<Window>::IsDlgVisible() {
    return this->isVisible();
}

// An id that is already running keeps its timer and its old interval; to change the interval, call
// KillDlgTimer first. The answer is Qt's id, not the application's.
template <class Window>
unsigned KWSkinnedWindow<Window>::SetDlgTimer(unsigned id, unsigned milliseconds) {
    int& timer = timers_[id];
    if (!timer) timer = this->startTimer(static_cast<int>(milliseconds), timerType_);
    return timer;
}

template <class Window>
int KWSkinnedWindow<Window>::KillDlgTimer(unsigned id) {
    // The entry leaves the map together with the timer, so that the same id can be started afresh.
    // An unknown id gives 0.
    const auto timer = timers_.extract(id);
    if (timer) this->killTimer(timer.mapped());
    return !timer.empty();
}

template <class Window>
void KWSkinnedWindow<Window>::SetSizeRoundCorner(const wchar_t* size) {
    cornerSize_ = QStringToQSize(WTextToQString(size));
}

template <class Window>
void KWSkinnedWindow<Window>::MacShowFullScreen(bool on) {
    on ? this->showFullScreen() : this->showNormal();
}

template <class Window>
void KWSkinnedWindow<Window>::MacShowMinimize(bool on) {
    on ? this->showMinimized() : this->showNormal();
}

template <class Window>
void KWSkinnedWindow<Window>::ActiveWindow() {
    this->raise();
    this->activateWindow();
}

template <class Window>
void KWSkinnedWindow<Window>::SetWindowTextW(const wchar_t* title) {
    if (!title_) {
        title_ = new QLabel(this);
        title_->setAttribute(Qt::WA_TransparentForMouseEvents);  // the caption is dragged through it
        title_->lower();  // a part of the frame, below everything that stands on it
        // A child made after its parent was shown stays hidden until it is shown itself.
        title_->setVisible(true);
    }
    title_->setText(WTextToQString(title));
    layOutTitle();
    this->update();
}

// Runs again at every resize with a frame, since the derived class may place the title by the
// window's width. It also reads titleColour_ anew, so a changed colour shows after the next call.
template <class Window>
void KWSkinnedWindow<Window>::layOutTitle() {
    if (!title_) return;
    QPalette palette = title_->palette();
    palette.setColor(QPalette::WindowText, titleColour_);
    title_->setPalette(palette);
    title_->ensurePolished();  // the style sheet may have a font for it
    const QFontMetrics font = title_->fontMetrics();
    const QSize size(font.horizontalAdvance(title_->text()) + 2, font.height() + 2);
    title_->setGeometry({titlePosition(size), size});
}

template <class Window>
void KWSkinnedWindow<Window>::applyOutline() {
    if (cornerSize_.isEmpty()) {
        this->clearMask();
        return;
    }
    QBitmap outline(this->size());
    // A new bitmap has undefined content. Cleared bits are cut away, and those painted with color1
    // remain as the window.
    outline.clear();
    QPainter painter(&outline);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::color1);
    painter.drawRoundedRect(this->rect(), cornerSize_.width(), cornerSize_.height());
    // The painter has to let go of the bitmap before it is used as a mask.
    painter.end();
    this->setMask(outline);
}

template <class Window>
void KWSkinnedWindow<Window>::runCommand(int id) {
    if (id == 1) MFCOK();
    if (id == 2) MFCCancel();
}

// The sink gets the message first, then commands 1 and 2 have their standard effect. If the sink
// has destroyed the window, guard is null and runCommand is not reached.
template <class Window>
void KWSkinnedWindow<Window>::customEvent(QEvent* event) {
    if (!sink || event->type() != CKWCustomEvent::registeredType()) return;
    const auto& message = static_cast<const CKWCustomEvent&>(*event);
    const QPointer<QWidget> guard(this);
    DeliverUIMessage(*sink, message);
    if (guard && message.message == KW_MSG_COMMAND && message.code == 0) runCommand(message.id);
}

// Translates Qt's id back: if SetDlgTimer(7, 500) got Qt's timer 3, an event for 3 reports 7. A
// timer that is not in the map is reported as 0.
template <class Window>
void KWSkinnedWindow<Window>::timerEvent(QTimerEvent* event) {
    if (!sink) return;
    const auto timer =
        std::ranges::find(timers_, event->timerId(), [](const auto& entry) { return entry.second; });
    sink->OnDlgTimer(timer == timers_.end() ? 0 : timer->first);
}

template <class Window>
void KWSkinnedWindow<Window>::closeEvent(QCloseEvent* event) {
    // An answer of 1 from the sink keeps the window open.
    if (sink) event->setAccepted(sink->Dlg_Close() != 1);
}

template <class Window>
void KWSkinnedWindow<Window>::paintEvent(QPaintEvent* event) {
    if (!frame_.isComposed()) {
        Window::paintEvent(event);
        return;
    }
    QPainter painter(this);
    frame_.paint(painter);
}

template <class Window>
void KWSkinnedWindow<Window>::resizeEvent(QResizeEvent* event) {
    // Without a frame picture the sink hears nothing of the size either.
    if (!frame_.exists()) return;
    frame_.resize(event->size());
    layOutTitle();
    applyOutline();
    int width = event->size().width();
    int height = event->size().height();
    if (sink) sink->OnDlgSize(0, width, height);
}

template <class Window>
void KWSkinnedWindow<Window>::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) {
        dragging_ = frame_.inCaption(event->pos()) && canBeDragged();
        // With the window at (100, 50), a press at (300, 60) gives the offset (200, 10). Moving to
        // (350, 90) then puts the window at (150, 80).
        dragOffset_ = event->globalPos() - this->pos();
        this->update(frame_.touch(event->pos(), KWSkinFrame::Pressed));
        // The caption spans the whole width, buttons included, so a press on a button must call
        // off the drag.
        if (frame_.hotButton() != KWSkinFrame::None) dragging_ = false;
    }
    Window::mousePressEvent(event);
}

template <class Window>
void KWSkinnedWindow<Window>::mouseMoveEvent(QMouseEvent* event) {
    if (dragging_ && event->buttons() & Qt::LeftButton && canBeDragged()) {
        const QPoint to = event->globalPos() - dragOffset_;
        // During the drag only the top is held back; the other sides are put right on release.
        this->move(to.x(), std::max(to.y(), availableAt(event->globalPos()).top()));
    }
    this->update(frame_.touch(event->pos(), KWSkinFrame::Hover));
    if (sink) sink->OnDlgMouseHover();
}

template <class Window>
void KWSkinnedWindow<Window>::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    if (dragging_) {
        dragging_ = false;
        this->move(reachablePosition(event->globalPos() - dragOffset_, this->size(),
                                     availableAt(event->globalPos())));
    }
    // This comes before clicked, which acts on the button under the point of release. A release
    // beside the buttons gives None and does nothing.
    this->update(frame_.touch(event->pos(), KWSkinFrame::Hover));
    clicked(frame_.hotButton());
}

// In a maximized window both Maximize and Minimize bring back the normal size.
template <class Window>
void KWSkinnedWindow<Window>::clicked(KWSkinFrame::Button button) {
    const bool maximized = this->isMaximized();
    switch (button) {
        case KWSkinFrame::Close:
            sgnClose();
            break;
        case KWSkinFrame::Maximize:
            maximized ? sgnNormal() : sgnMaximized();
            break;
        case KWSkinFrame::Minimize:
            maximized ? sgnNormal() : sgnMinimized();
            break;
        case KWSkinFrame::Fourth:
        case KWSkinFrame::None:
            break;
    }
}

template <class Window>
void KWSkinnedWindow<Window>::focusInEvent(QFocusEvent* event) {
    Window::focusInEvent(event);
    if (sink) sink->OnDlgNcActivate(1);
}

template <class Window>
void KWSkinnedWindow<Window>::focusOutEvent(QFocusEvent* event) {
    Window::focusOutEvent(event);
    if (sink) sink->OnDlgNcActivate(0);
}

template <class Window>
void KWSkinnedWindow<Window>::enterEvent(QEvent* event) {
    Window::enterEvent(event);
    if (sink) sink->OnDlgMouseHover();
}

template <class Window>
void KWSkinnedWindow<Window>::leaveEvent(QEvent* event) {
    // The point lies outside the window, so no button is hit and the hot one returns to its normal
    // look.
    this->update(frame_.touch({-1, -1}, KWSkinFrame::Normal));
    Window::leaveEvent(event);
    if (sink) sink->OnDlgMouseLeave();
}

template <class Window>
void KWSkinnedWindow<Window>::dragEnterEvent(QDragEnterEvent* event) {
    if (event->mimeData()->hasUrls()) event->acceptProposedAction();
}

template <class Window>
void KWSkinnedWindow<Window>::dropEvent(QDropEvent* event) {
    const QList<QUrl> urls = event->mimeData()->urls();
    // Of several dropped files only the first is taken.
    const std::wstring path = urls.isEmpty() ? std::wstring() : pathOf(urls.first());
    if (path.empty()) return;
    // The program that it came from waits for the end of this. What follows may take long, and ask the user.
    QTimer::singleShot(0, this, [this, path] {
        if (sink) sink->OnDlgFileDrop(path.c_str());
    });
}

// The definitions above are visible only here, and the header declares these two as extern.
// Another kind of Window needs a line in both places, or it will not link.
template class KWSkinnedWindow<QDialog>;
template class KWSkinnedWindow<QMainWindow>;
