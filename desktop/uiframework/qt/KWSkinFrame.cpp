/*
 * Builds and paints a window's border, background and caption buttons from the pictures of a skin.
 * SetSkin reads pictures and rectangles, resize moves the buttons and prepares one finished
 * background, and paint copies that and puts the buttons on it. touch keeps track of the one
 * button that is hovered or pressed. Button places are shifted from one size to the next, so
 * resize relies on size_ holding the size they were last laid out for.
 */
#include "desktop/uiframework/qt/KWSkinFrame.h"

#include <QPainter>
#include <algorithm>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWConvert.h"

namespace {

// So much of a dragged window's caption stays on the screen.
constexpr int kReachable = 30;

// QPainter would take an empty piece for the whole picture.
void drawPiece(QPainter& painter, const QRect& target, const QPixmap& picture, const QRect& piece) {
    if (!piece.isEmpty()) painter.drawPixmap(target, picture, piece);
}
void drawPiece(QPainter& painter, int x, int y, const QPixmap& picture, const QRect& piece) {
    drawPiece(painter, {{x, y}, piece.size()}, picture, piece);
}

}  // namespace

void KWSkinFrame::SetSkin(const DialogStyle& style) {
    frame_ = SkinPixmap(style.frameImage);
    backgroundImage_ = SkinPixmap(style.backgroundImage);
    backgroundColour_ = HexWTextToQColor(style.backgroundColour);
    top_ = {WTextToQRect(style.topLeft), WTextToQRect(style.top), WTextToQRect(style.topRight)};
    left_ = {WTextToQRect(style.leftUpper), WTextToQRect(style.left), WTextToQRect(style.leftLower)};
    right_ = {WTextToQRect(style.rightUpper), WTextToQRect(style.right), WTextToQRect(style.rightLower)};
    bottom_ = {WTextToQRect(style.bottomLeft), WTextToQRect(style.bottom), WTextToQRect(style.bottomRight)};
    caption_ = WTextToQRect(style.caption);
    // The order is that of the enum Button without None, because touch and paint get from an index
    // to a Button by adding 1.
    const std::array styles{&style.close, &style.maximize, &style.minimize, &style.fourth};
    std::ranges::transform(styles, buttons_.begin(), [](const DialogButtonStyle* button) {
        return CaptionButton{WTextToQRect(button->place),
                             {WTextToQRect(button->normalPiece), WTextToQRect(button->hoverPiece),
                              WTextToQRect(button->pressedPiece)},
                             {SkinPixmap(button->normalImage), SkinPixmap(button->hoverImage),
                              SkinPixmap(button->pressedImage)}};
    });
    background_ = {};
    // The places just read have not been shifted yet. With size_ invalid, resize adds no
    // difference to an earlier width.
    const QSize size = std::exchange(size_, {});
    if (!size.isEmpty()) resize(size);
}

void KWSkinFrame::resize(QSize size) {
    if (!exists()) return;
    caption_ = {0, 0, size.width(), caption_.height()};
    for (CaptionButton& button : buttons_) {
        if (button.place.isEmpty()) continue;
        // A negative left counts from the right border: -40 at a width of 800 becomes 760. After
        // that the button keeps its distance to this border, so a width of 900 moves it to 860.
        if (button.place.left() < 0)
            button.place.translate(size.width(), 0);
        else if (size_.isValid())
            button.place.translate(size.width() - size_.width(), 0);
    }
    // A picture of 600 x 400 is simply cut down for a window of 500 x 300, but one of 700 x 300
    // has to be composed.
    const bool covers = frame_.width() >= size.width() && frame_.height() >= size.height();
    background_ = covers ? frame_.copy({{}, size}) : compose(size);
    size_ = size;
}

QPixmap KWSkinFrame::compose(QSize size) const {
    QPixmap result(size);
    result.fill(Qt::transparent);
    QPainter painter(&result);
    if (backgroundImage_.isNull())
        painter.fillRect(result.rect(), backgroundColour_);
    else
        painter.drawPixmap(result.rect(), backgroundImage_);
    composeRow(painter, top_, 0, size.width());
    composeSide(painter, left_, false, size);
    composeSide(painter, right_, true, size);
    // Drawn last, so that it covers repeated side pieces that run down into it.
    composeRow(painter, bottom_, size.height() - bottom_[0].height(), size.width());
    return result;
}

// With a width of 100, outer pieces of 10 and a repeated one of 30, the middle is drawn at 10, 40
// and 70. Its last copy reaches under the right piece, which is therefore drawn after it. An empty
// middle piece would never advance x, hence the check.
void KWSkinFrame::composeRow(QPainter& painter, const Pieces& pieces, int y, int width) const {
    const auto& [first, repeated, last] = pieces;
    const int lastX = width - last.width();
    drawPiece(painter, 0, y, frame_, first);
    for (int x = first.width(); x < lastX && !repeated.isEmpty(); x += repeated.width())
        drawPiece(painter, x, y, frame_, repeated);
    drawPiece(painter, lastX, y, frame_, last);
}

void KWSkinFrame::composeSide(QPainter& painter, const Pieces& pieces, bool right, QSize size) const {
    const auto& [upper, repeated, lower] = pieces;
    const auto x = [&](const QRect& piece) { return right ? size.width() - piece.width() : 0; };
    const int top = top_[0].height();
    const int lowerY = size.height() - bottom_[0].height() - lower.height();
    drawPiece(painter, x(upper), top, frame_, upper);
    for (int y = top + upper.height(); y < lowerY && !repeated.isEmpty(); y += repeated.height())
        drawPiece(painter, x(repeated), y, frame_, repeated);
    drawPiece(painter, x(lower), lowerY, frame_, lower);
}

void KWSkinFrame::paint(QPainter& painter) const {
    painter.setRenderHint(QPainter::SmoothPixmapTransform);  // a button need not have its picture's size
    painter.drawPixmap(0, 0, background_);
    for (int i = 0; i < static_cast<int>(buttons_.size()); ++i) {
        const CaptionButton& button = buttons_[i];
        if (button.place.isEmpty()) continue;
        const State state = hotButton_ == i + 1 ? hotState_ : Normal;
        if (!button.images[state].isNull())
            painter.drawPixmap(button.place, button.images[state]);
        else
            drawPiece(painter, button.place, frame_, button.pieces[state]);
    }
}

QRegion KWSkinFrame::touch(QPoint at, State state) {
    const auto hit = std::ranges::find_if(
        buttons_, [at](const CaptionButton& button) { return button.place.contains(at); });
    const Button button = hit == buttons_.end() ? None : static_cast<Button>(hit - buttons_.begin() + 1);
    QRegion changed;
    if (button != hotButton_ || state != hotState_) {
        // The button left behind needs painting as much as the new one. If neither button nor
        // state changed, the region stays empty.
        for (const Button look : {hotButton_, button})
            if (look != None) changed += buttons_[look - 1].place;
    }
    hotButton_ = button;
    hotState_ = state;
    return changed;
}

// On a screen of 1000 x 800 at (0, 0), a window 400 wide that is dropped at (1200, -50) goes to
// (969, 0); to the left it gets no further than -370.
QPoint reachablePosition(QPoint position, QSize window, const QRect& available) {
    const int lastX = available.right() - kReachable;
    const int lastY = available.bottom() - kReachable;
    return {std::max(std::min(position.x(), lastX), available.left() + kReachable - window.width()),
            std::max(std::min(position.y(), lastY), available.top())};
}
