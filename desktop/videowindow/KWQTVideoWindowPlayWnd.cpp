/*
 * Fits a picture into its room, zooms it, paints it with its overlays and turns the mouse into
 * gestures. What changes the geometry goes through fit, which settles place_ and calls UpdateView;
 * that tells both renderers which part is wanted at how many pixels, and Paint draws what they
 * have. The room, place_ and the places of overview and regions count from the widget's corner,
 * but mouse_, press_, buttons, selection and split from the corner of place_. A mouse action runs
 * from Press, which chooses grip_, over Move to Release; a new place or the end of the video lets
 * go of it.
 */
#include "desktop/videowindow/KWQTVideoWindowPlayWnd.h"

#include <QPainter>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <iterator>

#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/videowindow/VideoWindowSettings.h"

namespace {

QRect wholeOf(const RENDER_VIDEOINFO& picture) {
    return {0, 0, picture.picture.width, picture.picture.height};
}

// What the camera saw, where nothing but the size tells. Recorders digitise analogue cameras with pixels that
// aren't square, and often keep only every other line or column: all those pictures are 4:3. Of the large
// ones of widescreen cameras many keep every other column, too.
QSize guessShape(QSize picture) {
    constexpr int kWidths[] = {176, 352, 704, 720, 960}, kHeights[] = {120, 144, 240, 288, 480, 576};
    constexpr int kFewestLines = 720;
    // Both sides must be in the lists: 352 x 288 becomes 4:3. 960 x 1080 is not in them, but 960 *
    // 9 equals 1080 * 8, so it becomes 16:9.
    const bool isAnalogue = std::ranges::find(kWidths, picture.width()) != std::end(kWidths) &&
                            std::ranges::find(kHeights, picture.height()) != std::end(kHeights);
    const bool isHalf = picture.height() >= kFewestLines && picture.width() * 9 == picture.height() * 8;
    return isAnalogue ? QSize(4, 3) : isHalf ? QSize(16, 9) : picture;
}

QSize shapeOf(const platform::Pixels& picture) {
    constexpr int kMost = 4;  // times as wide as high is a pixel, or the other way round: more is damage
    const QSize size(picture.width, picture.height), told(picture.shapeWidth, picture.shapeHeight);
    // The width of one pixel divided by its height: 704 x 576 told as 4:3 gives 4 * 576 / 3 / 704,
    // about 1.09. Without a told shape the 0 fails the test below, and the size decides.
    const double pixel =
        told.isEmpty() ? 0 : 1.0 * told.width() * size.height() / told.height() / size.width();
    if (pixel * kMost >= 1 && pixel <= kMost) return told;
    const QSize guess = guessShape(size);
    // 288 x 352 matches nothing as it is, but turned it is 352 x 288, which gives 4:3 and so 3:4.
    // If that fails too, turning twice gives back the size itself.
    return guess != size ? guess : guessShape(size.transposed()).transposed();  // it can have been turned
}

constexpr int kSmallestSelection = 10;  // pixels; less is a click with an unsteady hand

// The part of a picture's window, from 0 to 1.
QPointF share(QPointF at, QSize size) { return {at.x() / size.width(), at.y() / size.height()}; }

}  // namespace

CKWQTVideoWindowPlayWnd::CKWQTVideoWindowPlayWnd(QWidget& widget, const VideoWindowSettings& settings,
                                                 DrawThreads& threads, IKWVideoWindowEvent& events, int id)
    : widget_(widget),
      settings_(settings),
      events_(events),
      id_(id),
      render_(threads, widget),
      overview_(threads, widget) {}

void CKWQTVideoWindowPlayWnd::update() { widget_.update(place_); }

void CKWQTVideoWindowPlayWnd::SetRoom(const QRect& room) {
    room_ = room;
    fit();
}

void CKWQTVideoWindowPlayWnd::SetProportion(QSize proportion) {
    proportion_ = proportion;
    fit();
}

void CKWQTVideoWindowPlayWnd::SetOriginalProportion(bool on) {
    originalProportion_ = on;
    fit();
}

// Works out place_ from the room, the proportion and the picture's shape, so these must be set
// before the call. An empty proportion or room leaves the whole room as the place.
void CKWQTVideoWindowPlayWnd::fit() {
    const QSize picture = zoom_.Picture();
    const bool keepsOwn = originalProportion_ && video_ && !picture.isEmpty();
    // A fisheye goes by its plain size in pixels, other pictures by the shape that shapeOf found.
    const QSize proportion = !keepsOwn ? proportion_ : fisheye_ ? picture : shape_;
    QRect place = room_;
    if (!proportion.isEmpty() && !room_.isEmpty()) {
        place.setSize(proportion.scaled(room_.size(), Qt::KeepAspectRatio));
        place.moveCenter(room_.center());
    }
    // Flat views are made for all the room, but for a few pixels.
    const QSize free = room_.size() - place.size();
    // In a room 400 wide up to 8 pixels may be left over, as 8 * 50 is 400.
    if (fisheye_ && free.width() * 50 <= room_.width() && free.height() * 50 <= room_.height()) place = room_;
    if (place != place_) {
        place_ = place;
        // press_ counts from the old corner, so a drag can't go on in the new place.
        grip_ = Grip::None;
        // The frames are parts of place_, so the application has to hear of their new rectangles.
        if (split_ != INNER_SPLIT_NONE) SetSplit(split_);
    }
    UpdateView();
    widget_.update();
}

void CKWQTVideoWindowPlayWnd::SetVideo(bool on) {
    video_ = on;
    if (!on) {
        render_.SetPicture({}, {});
        overview_.SetPicture({}, {});
        zoom_ = {};
        fisheye_ = false;
        regions_.Clear();
        markedRegion_ = -1;
        grip_ = Grip::None;
    }
    // Without a video the picture's own shape no longer counts, and the place goes back to the set
    // proportion.
    fit();
}

void CKWQTVideoWindowPlayWnd::Render(const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO& overview) {
    const QSize size(picture.picture.width, picture.picture.height), shape = shapeOf(picture.picture);
    // Read before overview_ gets its new picture, to notice below that an overview came or went.
    const bool hadOverview = static_cast<bool>(overview_.GetPicture());
    // An empty picture doesn't get in here, so the zoom outlives a time of loading.
    if (picture && (size != zoom_.Picture() || shape != shape_)) {
        render_.SetPicture({}, {});  // it would be stretched into the place of this one
        shape_ = shape;
        // fit reads both the shape and the zoom's picture size, and shownPart below needs the new
        // size, too.
        zoom_.SetPicture(size);
        fit();
    }
    render_.SetPicture(picture, shownPart());
    if (overview || hadOverview) overview_.SetPicture(overview, wholeOf(overview));
    if (hadOverview != static_cast<bool>(overview))
        fit();
    else
        UpdateView();  // nobody tells when the program's window is minimized
    // Lets Paint go over to the loading text.
    if (!picture) update();
}

QSize CKWQTVideoWindowPlayWnd::pixelsOf(const QRect& place) const {
    // Where the scale of the screen is no whole number, the size in pixels depends on the place, too.
    const double scale = widget_.devicePixelRatioF();
    const QPoint at = widget_.mapTo(widget_.window(), place.topLeft());
    const auto length = [scale](int from, int length) {
        // Rounds both edges and not the length, so that neighbours meet without a gap. At a scale
        // of 1.5 a length of 3 is 5 pixels from 0, but 4 from 1.
        return qRound((from + length) * scale) - qRound(from * scale);
    };
    return {length(at.x(), place.width()), length(at.y(), place.height())};
}

QRect CKWQTVideoWindowPlayWnd::shownPart() const {
    // A fisheye is shown whole, whatever the zoom holds.
    return fisheye_ ? QRect({0, 0}, zoom_.Picture()) : zoom_.Part();
}

void CKWQTVideoWindowPlayWnd::UpdateView() {
    // The widgets of a minimized window stay visible, but it is not exposed.
    const QWindow* const screen = widget_.window()->windowHandle();
    const bool visible = video_ && widget_.isVisible() && screen && screen->isExposed();
    // An empty size stands for a view that is not on the screen.
    render_.SetView(shownPart(), visible ? pixelsOf(place_) : QSize());
    overview_.SetView(wholeOf(overview_.GetPicture()),
                      visible && isOverviewShown() ? pixelsOf(overviewPlace()) : QSize());
}

void CKWQTVideoWindowPlayWnd::ShowWhole() {
    zoom_.ShowWhole();
    grip_ = Grip::None;
    UpdateView();
    update();
}

void CKWQTVideoWindowPlayWnd::SetFisheye(bool on) {
    // Set first, because ShowWhole and fit both choose the part and the proportion by it.
    fisheye_ = on;
    ShowWhole();
    fit();
}

void CKWQTVideoWindowPlayWnd::SetRegions(const FISHEYE_VIDEO_REGION& regions) {
    regions_.Set(regions);
    update();
}

void CKWQTVideoWindowPlayWnd::RemoveRegions() {
    regions_.Clear();
    markedRegion_ = -1;
    update();
}

void CKWQTVideoWindowPlayWnd::SetSplit(INNER_SPLIT_MODE mode) {
    split_ = mode;
    update();
    if (mode == INNER_SPLIT_NONE) return;
    // Three frames fill only the first three; the other two are handed over as they were
    // constructed.
    CKWRect rects[5];
    GetSplitRects(rects);
    events_.VideoWidow_OnSplitRectChanged(id_, rects);
}

void CKWQTVideoWindowPlayWnd::GetSplitRects(CKWRect* fiveRects) const {
    std::ranges::transform(splitRects(), fiveRects, [](const QRect& rect) {
        // QRect's right and bottom are the last pixels inside, CKWRect gets the first ones
        // outside.
        return CKWRect(rect.left(), rect.top(), rect.right() + 1, rect.bottom() + 1);
    });
}

std::vector<QRect> CKWQTVideoWindowPlayWnd::splitRects() const {
    if (split_ == INNER_SPLIT_NONE) return {};
    const int parts = split_ == INNER_SPLIT_THREE ? 2 : 3;
    // What the division leaves over stays free at the right and bottom: 400 in three parts is 133
    // each and one pixel over.
    const int width = place_.width() / parts;
    const int height = place_.height() / parts;
    std::vector<QRect> rects;
    for (int row = 0; row < parts; ++row)
        for (int column = 0; column < parts; ++column)
            if (row == parts - 1 || column == parts - 1)
                rects.emplace_back(column * width, row * height, width, height);
    return rects;
}

void CKWQTVideoWindowPlayWnd::SetDragOn(bool on) {
    dragOn_ = on;
    update();
}

// The overview picture stands in the middle third, where the pointer brings it up.
QRect CKWQTVideoWindowPlayWnd::overviewPlace() const {
    // In a place of 900 x 500 the side is 300 and 200 are free: the square starts 200 down at the
    // bottom, or else 100 down.
    const int side = std::min(place_.width() / 3, place_.height());
    const int free = place_.height() - side;
    const bool atBottom = overview_.GetPicture().placement == 1;
    return {place_.left() + place_.width() / 3, place_.top() + (atBottom ? free : free / 2), side, side};
}

bool CKWQTVideoWindowPlayWnd::isOverviewShown() const {
    if (!fisheye_ || !overview_.GetPicture()) return false;
    // A region that is being dragged keeps the overview up, even when the pointer has left it.
    const bool held = grip_ == Grip::Fisheye && markedRegion_ >= 0;
    return held || (mouse_ != kOutside && overviewPlace().contains(mouse_ + place_.topLeft()));
}

QRect CKWQTVideoWindowPlayWnd::regionsPlace() const {
    return regions_.AreOnOverview() && overview_.GetPicture() ? overviewPlace() : place_;
}

int CKWQTVideoWindowPlayWnd::regionAt(QPoint at) {
    // Regions on a hidden overview can't be hit.
    if (regions_.AreOnOverview() && !isOverviewShown()) return -1;
    // The point gets the corner of place_ added, since regionsPlace counts from the widget's.
    return regions_.At(at + place_.topLeft(), regionsPlace(), [this](int region, int x, int y) {
        return events_.VideoWidow_InPtInFishEyeRegion(id_, region, x, y) != 0;
    });
}

void CKWQTVideoWindowPlayWnd::sendGesture(QPoint at, int wheel, int region) {
    const QPoint centre = regionsPlace().center() - place_.topLeft();
    // The wheel has no press of its own, and press_ would be that of some earlier click.
    const QPoint press = wheel ? at : press_;
    FISHEYE_EPTZ_INFO info{regions_.Kind(), region, centre.x(), centre.y(), press.x(), press.y(),
                           at.x(),          at.y(), wheel,      0,          0,         place_.width(),
                           place_.height()};
    events_.VideoWidow_OnFishEyeEptz(0, id_, info);
}

CKWQTVideoWindowPlayWnd::Button CKWQTVideoWindowPlayWnd::ButtonAt(QPoint at) const {
    const QSize size = settings_.buttonSize;
    // An empty button size must end here, as the width is a divisor below.
    if (!video_ || !settings_.showsButtons || mouse_ == kOutside || size.isEmpty()) return Button::None;
    // Points right of the picture are turned away first: the division rounds towards zero, so they
    // would count as Close.
    if (at.y() < 1 || at.y() > size.height() || at.x() >= place_.width()) return Button::None;
    // With a place 400 wide and buttons of 20, x = 380 gives 19 / 20 = 0, Close, and x = 379 gives
    // 20 / 20 = 1, Snapshot.
    switch ((place_.width() - 1 - at.x()) / size.width()) {
        case 0:
            return Button::Close;
        case 1:
            return Button::Snapshot;
        case 2:
            return Button::Drag;
        default:
            return Button::None;
    }
}

QRect CKWQTVideoWindowPlayWnd::GetButtonPlace(Button button) const {
    const QSize size = settings_.buttonSize;
    // The value of the enum is the number of button widths from the right edge, so its order must
    // match ButtonAt and paintButtons.
    return {{place_.width() - static_cast<int>(button) * size.width(), 1}, size};
}

bool CKWQTVideoWindowPlayWnd::Press(QPoint at) {
    // Must come first: ButtonAt and regionAt both go by mouse_, and find nothing while it is
    // kOutside.
    mouse_ = press_ = at;
    pressed_ = ButtonAt(at);
    markedRegion_ = fisheye_ ? regionAt(at) : -1;
    if (pressed_ != Button::None)
        grip_ = Grip::Button;
    else if (!video_ || !QRect({0, 0}, place_.size()).contains(at))
        grip_ = Grip::None;
    else if (fisheye_)
        grip_ = Grip::Fisheye;
    else if (settings_.movesPicture)
        grip_ = Grip::Hand;
    else if (settings_.selectsPart && split_ == INNER_SPLIT_NONE)
        grip_ = Grip::Selection;
    else
        grip_ = Grip::None;
    update();
    // With a split the press counts as used even without a grip, so the sub-window doesn't start
    // to drag itself.
    return grip_ != Grip::None || split_ != INNER_SPLIT_NONE;
}

void CKWQTVideoWindowPlayWnd::Move(QPoint at) {
    if (at == mouse_) return;
    const QPoint before = std::exchange(mouse_, at);
    // The place can't be empty here: Press takes the hand only inside it, and fit drops the grip
    // when it changes.
    if (grip_ == Grip::Hand) zoom_.Move(share(at - before, place_.size()));
    // While something is held, the mark stays on the region where the button went down.
    if (fisheye_ && grip_ == Grip::None) markedRegion_ = regionAt(at);
    UpdateView();
    update();
    // Comes last, when the state is up to date, since the handler may change this window.
    if (grip_ == Grip::Fisheye) sendGesture(at, 0, markedRegion_);
}

CKWQTVideoWindowPlayWnd::Button CKWQTVideoWindowPlayWnd::Release() {
    const Grip grip = std::exchange(grip_, Grip::None);
    if (grip == Grip::Selection) {
        // The mouse may be beyond the picture by now.
        const QRect chosen = selection() & QRect({0, 0}, place_.size());
        // The outer edge is one past the last pixel: in 400 x 300, from (100, 75) to (299, 224)
        // selects 0.25 to 0.75 both ways.
        if (chosen.width() >= kSmallestSelection && chosen.height() >= kSmallestSelection)
            zoom_.Select({share(chosen.topLeft(), place_.size()),
                          share(chosen.bottomRight() + QPoint(1, 1), place_.size())});
    }
    UpdateView();
    update();
    // A button counts as clicked only if the mouse is still on it.
    return grip == Grip::Button && ButtonAt(mouse_) == pressed_ ? pressed_ : Button::None;
}

void CKWQTVideoWindowPlayWnd::Leave() {
    mouse_ = kOutside;
    if (grip_ == Grip::None) markedRegion_ = -1;
    UpdateView();
    update();
}

void CKWQTVideoWindowPlayWnd::Turn(QPoint at, double steps) {
    // An empty place would make share divide by zero.
    if (!video_ || steps == 0 || place_.isEmpty()) return;
    if (fisheye_) {
        // The application turns a fisheye itself and gets just the direction; zoom_ stays as it
        // is.
        sendGesture(at, steps > 0 ? 1 : -1, regionAt(at));
        return;
    }
    zoom_.Turn(steps, share(at, place_.size()));
    UpdateView();
    update();
}

void CKWQTVideoWindowPlayWnd::Paint(QPainter& painter) {
    if (place_.isEmpty()) return;
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    if (!video_) {
        paintEmpty(painter);
        return;
    }
    // The place on the screen may have changed since the last call.
    UpdateView();
    if (!paintPicture(painter, render_, place_)) paintLoading(painter);
    painter.save();
    painter.setClipRect(place_);
    // Before the translation, because it works in the widget's coordinates and paintPicture needs
    // an untransformed painter. What follows counts from the picture's corner.
    if (fisheye_) paintFisheye(painter);
    painter.translate(place_.topLeft());
    paintSplit(painter);
    if (grip_ == Grip::Selection && press_ != mouse_) {
        painter.setPen(QPen(Qt::red, 2));
        painter.drawRect(selection());
    }
    paintButtons(painter);
    painter.restore();
}

bool CKWQTVideoWindowPlayWnd::paintPicture(QPainter& painter, CDDrawRender& render,
                                           const QRect& place) const {
    // The picture has the screen's own pixels, so nothing may scale it again.
    const QTransform toPixels = painter.deviceTransform();
    const QPointF at = toPixels.map(QPointF(place.topLeft()));
    painter.save();
    // Cancels the scale of the screen, which works only while the painter has no transformation of
    // its own. The position was mapped to pixels before.
    painter.setWorldTransform(toPixels.inverted());
    const bool painted = render.Paint(painter, {qRound(at.x()), qRound(at.y())});
    painter.restore();
    return painted;
}

void CKWQTVideoWindowPlayWnd::paintEmpty(QPainter& painter) const {
    painter.fillRect(place_, settings_.windowColour);
    // A pixmap of 64 pixels made for a ratio of 2 takes 32 here.
    QRect symbol({0, 0}, settings_.noVideo.size() / settings_.noVideo.devicePixelRatio());
    symbol.moveCenter(place_.center());
    painter.save();
    painter.setClipRect(place_);
    painter.drawPixmap(symbol, settings_.noVideo);
    painter.restore();
}

void CKWQTVideoWindowPlayWnd::paintLoading(QPainter& painter) const {
    painter.fillRect(place_, Qt::black);
    painter.setPen(QColor(110, 110, 110));
    painter.drawText(place_, Qt::AlignCenter, settings_.loading);
}

void CKWQTVideoWindowPlayWnd::paintFisheye(QPainter& painter) {
    const bool overview = isOverviewShown() && paintPicture(painter, overview_, overviewPlace());
    if (overview) {
        painter.setPen(QPen(Qt::red, 2));
        painter.drawRect(overviewPlace());
    }
    // Regions that belong to the overview are left out unless it was really painted.
    if (overview || !regions_.AreOnOverview()) regions_.Paint(painter, regionsPlace(), markedRegion_);
}

void CKWQTVideoWindowPlayWnd::paintSplit(QPainter& painter) const {
    // One for each frame in the order of splitRects; a split with more than five would need more.
    static constexpr unsigned kColours[] = {0x0000FF, 0x00F0FF, 0xFF00C8, 0xFFDE00, 0x00008C};
    const unsigned* colour = kColours;
    for (const QRect& rect : splitRects()) {
        const int width = rect.contains(mouse_) ? 3 : 2;
        painter.setPen(QPen(ColorRefToQColor(*colour++), width));
        // drawRect draws its right and bottom lines beyond the rectangle, and the pen is wide:
        // this keeps the frame inside.
        painter.drawRect(rect.adjusted(1, 1, -2, -2));
    }
}

void CKWQTVideoWindowPlayWnd::paintButtons(QPainter& painter) const {
    if (!settings_.showsButtons || mouse_ == kOutside) return;
    const Button under = ButtonAt(mouse_);
    // Returns a reference, as the loop below keeps addresses. A held button looks pressed even
    // when the mouse has left it.
    const auto look = [&](Button button, const VideoWindowSettings::Button& pictures) -> const QPixmap& {
        if (grip_ == Grip::Button && pressed_ == button) return pictures.pressed;
        return under == button ? pictures.hover : pictures.normal;
    };
    QRect at({place_.width(), 1}, settings_.buttonSize);
    for (const QPixmap* picture :
         {&look(Button::Close, settings_.close), &look(Button::Snapshot, settings_.snapshot),
          dragOn_ ? &settings_.dragOn : &settings_.dragOff}) {
        // Steps left before each one, so the first ends at the right edge. The drag button shows
        // its state instead of hover and press.
        at.translate(-at.width(), 0);
        painter.drawPixmap(at, *picture);
    }
}
