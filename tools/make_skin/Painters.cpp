/*
 * Paints the pieces of a skin: buttons, boxes, sliders, frames, a cursor and the logo. A painter
 * gets a QPainter, an area and a look; some functions are painters themselves, others return a
 * lambda that keeps their parameters. Small helpers place a symbol, a rounded plate or a border.
 * Pen, brush and smoothing mostly stay set on the QPainter afterwards, so a step that needs others
 * has to set them. Some painters, such as slider and comboBox, put several states into one image,
 * side by side or stacked, at places worked out from its size.
 */
#include "tools/make_skin/Painters.h"

#include <QPainterPath>
#include <algorithm>
#include <array>
#include <cmath>

#include "desktop/uiframework/qt/KWTheme.h"

using namespace theme;

namespace {

constexpr int kUnits = 16;  // a symbol's side

// Only the offset within the area is rounded down to whole pixels: a symbol of 12 pixels in an
// area of 25 starts at 6, not 6.5. A fraction in the area's own position survives, which
// roundButton uses for its shift by half a pixel.
void drawCentred(QPainter& painter, const Symbol& symbol, const QRectF& area, double scale,
                 const QColor& colour, double stroke = kStroke) {
    const double side = kUnits * scale;
    const QPointF corner(area.x() + std::floor((area.width() - side) / 2),
                         area.y() + std::floor((area.height() - side) / 2));
    drawSymbol(painter, symbol, corner, scale, colour, stroke);
}

// Leaves the painter smoothing, without a pen and with the plate's colour as brush. Qt limits the
// radius to half a side, so callers get a disc from a square by passing its whole width.
void drawPlate(QPainter& painter, const QRectF& area, const QColor& colour, double radius = kRadius) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(colour);
    painter.drawRoundedRect(area, radius, radius);
}

// The border lies inside the area. Its pieces don't overlap, so even a translucent colour covers
// each pixel once. An area too small to have an inside is filled completely.
void drawBorder(QPainter& painter, const QRect& area, int width, const QColor& colour) {
    const QRect inside = area.adjusted(width, width, -width, -width);
    for (const QRect& edge : QRegion(area).subtracted(inside)) painter.fillRect(edge, colour);
}

QColor faded(QColor colour, double alpha) {
    colour.setAlphaF(alpha);
    return colour;
}

// A tint that names just a symbol colour keeps the transparent plate, which leaves the ground as
// it is.
struct Tint {
    QColor symbol;
    QColor plate = Qt::transparent;
};
// By look: normal, hover, pressed, disabled, on.
using Tints = std::array<Tint, 5>;

// The symbol is kept by reference and must outlive the returned painter; the tints are copied.
// Their order has to follow the values of Look, and at() throws for a look beyond the five.
Painter symbolButton(const Symbol& symbol, double scale, const Tints& tints) {
    return [&symbol, scale, tints](QPainter& painter, const QRect& area, Look look) {
        const Tint& tint = tints.at(look);
        drawPlate(painter, area.adjusted(1, 1, -1, -1), tint.plate);
        drawCentred(painter, symbol, area, scale, tint.symbol);
    };
}

}  // namespace

// At rest and disabled there is no plate, so these two differ in the symbol's colour alone.
Painter barButton(const Symbol& symbol, double scale) {
    return symbolButton(symbol, scale,
                        {{{kInk}, {kDeep, kPale}, {kPaper, kDeepPressed}, {kFaint}, {kPaper, kDeep}}});
}

Painter darkButton(const Symbol& symbol, double scale) {
    return symbolButton(
        symbol, scale,
        {{{kNightInk}, {kPaper, kNightLine}, {kPaper, kDeep}, {kNightFaint}, {kPaper, kDeep}}});
}

// The symbol is drawn at twice its size, 32 pixels, and the hover plate lets the ground shine
// through.
Painter toolButton(const Symbol& symbol) {
    return symbolButton(
        symbol, 2,
        {{{kPaper}, {kPaper, faded(kPaper, 0.22)}, {kPaper, kDeep}, {faded(kPaper, 0.45)}, {kPaper, kDeep}}});
}

Painter windowButton(const Symbol& symbol) {
    // Compares addresses, not shapes: a copy of the closing symbol would get the plain colours.
    const bool closes = &symbol == &symbol::kClose;
    const QColor hover = closes ? kWarn : faded(kPaper, 0.25);
    const QColor pressed = closes ? kWarn.darker(140) : faded(kNight, 0.5);
    return symbolButton(
        symbol, 1,
        {{{kPaper}, {kPaper, hover}, {kPaper, pressed}, {faded(kPaper, 0.45)}, {kPaper, pressed}}});
}

// Has a plate in every look, since it lies on pictures of any brightness. Hovered and disabled
// buttons look like those at rest.
Painter videoButton(const Symbol& symbol) {
    return [&symbol](QPainter& painter, const QRect& area, Look look) {
        const bool on = look == Pressed || look == On;
        drawPlate(painter, area.adjusted(1, 1, -1, -1), on ? kDeep : faded(kNight, 0.8), 3);
        drawCentred(painter, symbol, area, 0.75, kPaper, 1.5);
    };
}

Painter roundButton(const Symbol& symbol) {
    return [&symbol](QPainter& painter, const QRect& area, Look look) {
        const QRectF disc = QRectF(area).adjusted(2, 2, -2, -2);
        // Half the width as radius makes a circle of a square area.
        drawPlate(painter, disc, look == Pressed ? kDeepPressed : kDeep, disc.width() / 2);
        painter.setPen(QPen(look == Pressed ? kBlue : kPaper, 2));
        // drawPlate left its colour in the brush; without this the ring would be filled as well.
        painter.setBrush(Qt::NoBrush);
        painter.drawEllipse(disc.adjusted(3, 3, -3, -3));
        drawCentred(painter, symbol, QRectF(area).translated(0.5, 0), 1.5, kPaper);
    };
}

// A look without a colour of its own, such as On, falls through to that of rest.
void strongButton(QPainter& painter, const QRect& area, Look look) {
    painter.fillRect(area, look == Disabled  ? kGroove
                           : look == Hover   ? kDeepHover
                           : look == Pressed ? kDeepPressed
                                             : kDeep);
    if (look == Hover) drawBorder(painter, area, 2, kDeepPressed);
}

void plainButton(QPainter& painter, const QRect& area, Look look) {
    // On carries both texts: dark ones, and white ones of buttons that change theirs when pressed.
    painter.fillRect(area, look == Hover      ? kPale
                           : look == Pressed  ? kLine
                           : look == On       ? kDeepHover
                           : look == Disabled ? kGroove
                                              : kGround);
    // The border grows inwards from one pixel to two, so the button keeps its outer size.
    const bool touched = look == Hover || look == Pressed;
    drawBorder(painter, area, touched ? 2 : 1, touched ? kDeep : look == Disabled ? kLine : kEdge);
}

void menuButton(QPainter& painter, const QRect& area, Look look) {
    painter.fillRect(area, look == Hover ? kPale : look == Pressed ? kLine : kPaper);
    drawBorder(painter, area, look == Normal ? 1 : 2, look == Normal ? kEdge : kDeep);
    // A square at the right end. right() is the last pixel inside, hence the 1: in an area 100
    // wide and 24 high it starts at 99 - 24 + 1 = 76 and covers 76 to 99.
    const QRect end(area.right() - area.height() + 1, area.y(), area.height(), area.height());
    drawCentred(painter, symbol::kRight, end, 0.75, look == Normal ? kInk : kDeep);
}

void checkBox(QPainter& painter, const QRect& area, Look look) {
    // Both ticked looks are done here, as a filled box without a border; what follows draws the
    // empty one.
    if (look == On || look == OnDisabled) {
        painter.fillRect(area, look == On ? kDeep : kFaint);
        drawCentred(painter, symbol::kTick, area, 0.75, kPaper);
        return;
    }
    painter.fillRect(area, look == Disabled ? kGroove : kPaper);
    drawBorder(painter, area, look == Disabled ? 1 : 2, look == Disabled ? kLine : kInk);
}

void radioButton(QPainter& painter, const QRect& area, Look look) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(look == On ? kDeep : kInk, 2));
    painter.setBrush(kPaper);
    // The pen is 2 wide and centred on the outline, so moving that in by 1 keeps the whole ring
    // inside the area.
    painter.drawEllipse(QRectF(area).adjusted(1, 1, -1, -1));
    if (look == On) drawPlate(painter, QRectF(area).adjusted(4, 4, -4, -4), kDeep, area.width());
}

void tab(QPainter& painter, const QRect& area, Look look) {
    painter.fillRect(area, look == On ? kPaper : kGroove);
    const int bar = look == On ? 3 : 1;
    // Moving the top down by all but the bar's height leaves a strip at the bottom: with a height
    // of 30 and the tab on, rows 27 to 29.
    painter.fillRect(area.adjusted(0, area.height() - bar, 0, 0), look == On ? kDeep : kLine);
}

Painter layoutButton(VideoLayout layout) {
    return [layout](QPainter& painter, const QRect& area, Look look) {
        const QColor colour = look == On ? kPaper : look == Disabled ? kFaint : kInk;
        if (look == On) drawPlate(painter, area.adjusted(5, 5, -5, -5), kDeep);
        // Cells of whole pixels with one between them, as near to 28 by 22 as they come.
        const int width = 29 / layout.cells - 1;
        const int height = 23 / layout.cells - 1;
        const QSize all(layout.cells * (width + 1) - 1, layout.cells * (height + 1) - 1);
        const QPoint corner =
            area.topLeft() + QPoint((area.width() - all.width()) / 2, (area.height() - all.height()) / 2);
        // Turns a block counted in cells into pixels, with the gaps inside it: two cells of 8
        // pixels become 2 * 9 - 1 = 17.
        const auto cells = [&](const QRect& block) {
            return QRect(corner.x() + block.x() * (width + 1), corner.y() + block.y() * (height + 1),
                         block.width() * (width + 1) - 1, block.height() * (height + 1) - 1);
        };
        // Cells of the joined block are left out here and painted below as one piece, which also
        // closes the gaps between them.
        for (int row = 0; row < layout.cells; ++row)
            for (int column = 0; column < layout.cells; ++column)
                if (!layout.joined.contains(column, row))
                    painter.fillRect(cells({column, row, 1, 1}), colour);
        if (!layout.joined.isEmpty()) painter.fillRect(cells(layout.joined), colour);
    };
}

Painter mountButton(Qt::Edge edge) {
    return [edge](QPainter& painter, const QRect& area, Look look) {
        const QColor colour = look == On ? kPaper : kInk;
        if (look == On) drawPlate(painter, area.adjusted(2, 2, -2, -2), kDeep);
        painter.setRenderHint(QPainter::Antialiasing);
        // The moved and turned coordinates must not reach what is painted next with this painter.
        painter.save();
        painter.translate(QRectF(area).center());
        // The camera is drawn hanging from a ceiling, around the centre. A quarter turn back
        // brings the ceiling to the left; any edge other than top and left gets the half turn that
        // makes it a floor.
        painter.rotate(edge == Qt::TopEdge ? 0 : edge == Qt::LeftEdge ? -90 : 180);
        painter.fillRect(QRectF(-13, -12, 26, 3), colour);  // ceiling, wall or floor
        QPainterPath dome(QPointF(-8, -6));
        // Angles run against the clock from the right, so this goes from the left end through the
        // bottom to the right end: the lower half of a circle, which the next line closes with a
        // flat top.
        dome.arcTo(QRectF(-8, -14, 16, 16), 180, 180);
        dome.closeSubpath();
        painter.fillPath(dome, colour);
        painter.setPen(QPen(colour, 2));
        painter.drawLine(QPointF(0, 6), QPointF(0, 11));
        painter.drawLine(QPointF(-8, 4), QPointF(-11, 8));
        painter.drawLine(QPointF(8, 4), QPointF(11, 8));
        painter.restore();
    };
}

Painter viewsButton(FisheyeViews views) {
    return [views](QPainter& painter, const QRect& area, Look look) {
        const QColor colour = look == On ? kPaper : kInk;
        drawPlate(painter, area.adjusted(1, 1, -1, -1), look == On ? kDeep : kGroove);
        const QRect inside = area.adjusted(6, 6, -6, -6);
        // Strips are rows of a single cell over the full width and come first. Without any row, a
        // disc stands for the undivided picture. Where there are rows that aren't strips, columns
        // must not be 0.
        const int rows = views.strips + views.rows;
        if (rows == 0) {
            drawPlate(painter, inside, colour, inside.width());
            return;
        }
        // drawPlate switched smoothing on, but the cells are to have hard edges.
        painter.setRenderHint(QPainter::Antialiasing, false);
        // Strips keep a row to half the height, so that one alone still looks like a strip. Inside
        // 28 pixels, a single one gets min(29 / 1 - 1, 14) = 14 and starts (29 - 15) / 2 = 7 down.
        const int most = views.strips ? inside.height() / 2 : inside.height();
        const int height = std::min((inside.height() + 1) / rows - 1, most);
        int y = inside.y() + (inside.height() + 1 - rows * (height + 1)) / 2;
        for (int row = 0; row < rows; ++row, y += height + 1) {
            const int columns = row < views.strips ? 1 : views.columns;
            const int width = (inside.width() + 1) / columns - 1;
            int x = inside.x() + (inside.width() + 1 - columns * (width + 1)) / 2;
            for (int column = 0; column < columns; ++column, x += width + 1)
                painter.fillRect(x, y, width, height, colour);
        }
    };
}

Painter dialogFrame(int titleHeight) {
    return [titleHeight](QPainter& painter, const QRect& area, Look) {
        drawBorder(painter, area, 1, kDeep);
        painter.fillRect(area.x(), area.y(), area.width(), titleHeight, kDeep);
        // Closing, as pieces that dialogs put into their title: at rest, under the pointer and pressed. The
        // first place is another dialog's, which has no states; it ends where the middle one begins.
        const auto cross = [&painter](double x, double y) {
            // At this scale the symbol is 16 * 0.625 = 10 pixels wide, so going back by 5 centres
            // it on the given point.
            drawSymbol(painter, symbol::kClose, QPointF(x - 5, y - 5), 0.625, kPaper);
        };
        cross(62, 45);
        cross(22.5, 57.5);
        for (const auto& [x, ground] : {std::pair{42, kWarn}, std::pair{73, kWarn.darker(140)}}) {
            painter.fillRect(x + 1, 53, 20, 10, ground);
            cross(x + 11, 57.5);
        }
    };
}

void mainFrame(QPainter& painter, const QRect& area, Look) {
    painter.fillRect(area, kGround);
    drawBorder(painter, area, 1, kDeep);
}

// Six boxes of 24 pixels, one below the other, so the area has to be 144 high. The order of the
// looks fixes where each state is found.
void comboBox(QPainter& painter, const QRect& area, Look) {
    constexpr int kHeight = 24;
    const Look looks[] = {Normal, Disabled, On, On, Hover, Pressed};  // on: the list is open, above or below
    for (int i = 0; i < 6; ++i) {
        const QRect box(area.x(), area.y() + i * kHeight, area.width(), kHeight);
        const Look look = looks[i];
        painter.fillRect(box, look == Disabled ? kGroove : look == Normal ? kPaper : kPale);
        // The thin edge drawn next covers the outermost columns of this frame. It therefore shows
        // two pixels at the top and bottom, but one at the sides.
        if (look == On) drawBorder(painter, box.adjusted(0, 1, 0, -1), 2, kDeep);
        drawBorder(painter, box, 1, kEdge);
        // Unlike in menuButton, there is no 1 added, which keeps the last column free for the
        // border.
        const QRect end(box.right() - kHeight, box.y(), kHeight, kHeight);
        drawCentred(painter, look == On ? symbol::kUp : symbol::kDown, end, 0.75,
                    look == Disabled ? kFaint
                    : look == On     ? kDeep
                                     : kInk);
    }
}

// From left to right: the groove before the handle, the groove behind it, then four handles as
// wide as the area is high. The area must thus be 2 * grooveWidth + 4 * height wide and start at
// 0, 0. With steps, both grooves look alike and carry marks.
Painter slider(int grooveWidth, int steps, bool onDark) {
    return [=](QPainter& painter, const QRect& area, Look) {
        const int side = area.height();
        const int middle = side / 2;
        const QColor rail = onDark ? kNightFaint : kLine;
        for (const int x : {0, grooveWidth}) {
            const bool passed = x == 0 && steps == 0;
            painter.fillRect(x, middle - 2, grooveWidth, 4, passed ? onDark ? kNightInk : kDeep : rail);
            // The second condition skips the marks for 0 steps, by which the loop would divide.
            for (int i = 0; i <= steps && steps; ++i) {
                const int length = i == steps / 2 ? 5 : 3;
                // Marks stand where the handle's centre comes to rest, so the first and last are
                // about half a handle from the ends. A groove of 100, a handle of 20 and 4 steps
                // give 10, 30, 50, 70 and 91.
                const int at = x + middle + i * (grooveWidth + 1 - side) / steps;
                painter.fillRect(at - 1, side - length, 2, length, i == steps / 2 ? kInk : kLine);
            }
        }
        const QColor fills[] = {kPaper, kPale, kDeep, kGroove};  // at rest, hovered, held, disabled
        for (int i = 0; i < 4; ++i) {
            const QRectF box(2 * grooveWidth + i * side, 0, side, side);
            painter.setRenderHint(QPainter::Antialiasing);
            painter.setPen(QPen(i == 3 ? kFaint : kDeep, i == 1 ? 3 : 2));
            painter.setBrush(fills[i]);
            painter.drawEllipse(box.adjusted(4, 4, -4, -4));
        }
    };
}

void playHandle(QPainter& painter, const QRect& area, Look) {
    // An odd width puts the line exactly in the middle: of 11 pixels, the dark one covers 4 to 6
    // and the bright one 5.
    const int middle = area.width() / 2;
    painter.fillRect(middle - 1, 0, 3, area.height(), kNight);  // tells it from a bright record
    painter.fillRect(middle, 0, 1, area.height(), kPaper);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(kNight, 1));
    painter.setBrush(kPaper);
    // Corners at half pixels let the pen of width 1 cover whole pixels instead of blurring over
    // two.
    const double right = area.width() - 0.5;
    painter.drawPolygon(QPolygonF({{0.5, 0.5}, {right, 0.5}, {right, 5}, {middle + 0.5, 10.5}, {0.5, 5}}));
}

Painter cutMark(bool end) {
    return [end](QPainter& painter, const QRect& area, Look) {
        // The post stands at the outer side and the triangle points inwards from it. In an area 10
        // wide, the mark of the start has its post at 0 and 1 and its tip at 10; that of the end
        // has them at 8 and 9 and at 0.
        const QRect post(end ? area.right() - 1 : area.x(), area.y(), 2, area.height());
        const int base = end ? post.left() : post.right() + 1;
        painter.setRenderHint(QPainter::Antialiasing);
        painter.fillRect(post, kPaper);
        painter.setPen(Qt::NoPen);
        painter.setBrush(kPaper);
        painter.drawPolygon(QPolygon({{base, 5}, {base + (end ? -8 : 8), 11}, {base, 17}}));
    };
}

void record(QPainter& painter, const QRect& area, Look look) {
    painter.fillRect(area, kBlue);
    if (look != On) return;
    // Each row moves the stripe one pixel to the left, and the remainder brings it back in at the
    // right. With 8 by 16 pixels, row 0 starts at 0, row 1 at 15 % 8 = 7 and row 2 at 6.
    for (int y = 0; y < area.height(); ++y)
        painter.fillRect((area.height() - y) % area.width(), y, 2, 1, kPaper);
}

// The places are fixed and fill 47 by 47 pixels: 34 for the header and the length of the handles,
// 13 for their thickness.
void listParts(QPainter& painter, const QRect& area, Look) {
    painter.fillRect(area, kGround);
    painter.fillRect(area.x(), area.y(), 34, 27, kGroove);  // header, the line between columns, its end
    painter.fillRect(3, 6, 1, 15, kLine);
    painter.fillRect(0, 34, 34, 13, kLine);  // handles of the scroll bars
    painter.fillRect(34, 0, 13, 34, kLine);
}

Painter fill(const QColor& colour) {
    return [colour](QPainter& painter, const QRect& area, Look) { painter.fillRect(area, colour); };
}

Painter symbolOnly(const Symbol& symbol, const QColor& colour) {
    return [&symbol, colour](QPainter& painter, const QRect& area, Look look) {
        const int side = std::min(area.width(), area.height());
        // From 16 pixels on, the whole-number division keeps the symbol at a whole multiple of its
        // size: 40 gives 2, drawn as 32 pixels. Smaller areas shrink it, so 12 gives 0.75. The
        // stroke widens once the scale reaches 2.
        const double scale = side >= kUnits ? side / kUnits : side / double{kUnits};
        drawCentred(painter, symbol, area, scale, look == Disabled ? kNightFaint : colour, scale < 2 ? 2 : 3);
    };
}

Painter fieldSymbol(const Symbol& symbol) {
    return [&symbol](QPainter& painter, const QRect& area, Look look) {
        drawSymbol(painter, symbol, QPointF(area.x() + 12, area.y() + 3), 1, look == Normal ? kFaint : kDeep);
    };
}

void cursorHand(QPainter& painter, const QRect&, Look) {
    QPainterPath hand;  // its finger points at 13, 7
    // With Qt's usual rule, the places where two of these shapes overlap would become holes.
    hand.setFillRule(Qt::WindingFill);
    hand.addRoundedRect(QRectF(11, 6, 4, 14), 2, 2);
    hand.addRoundedRect(QRectF(14, 12, 4, 10), 2, 2);
    hand.addRoundedRect(QRectF(17, 13, 4, 10), 2, 2);
    hand.addRoundedRect(QRectF(20, 14, 4, 10), 2, 2);
    hand.addRoundedRect(QRectF(11, 16, 13, 12), 4, 4);
    hand.addRoundedRect(QRectF(7, 15, 5, 9), 2.5, 2.5);
    painter.setRenderHint(QPainter::Antialiasing);
    // The outline has to come first. The filling then hides its inner half, and 1.5 of the 3
    // pixels remain around the hand; the other way round, the outline would eat up most of a
    // finger 4 pixels wide.
    painter.strokePath(hand.simplified(), QPen(kInk, 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.fillPath(hand, kPaper);
}

namespace {

// The door of a vault that is a clock and plays.
void drawMark(QPainter& painter, const QRectF& area, const QColor& colour) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(area.center());
    // From here on the mark is drawn in 32 units around its centre, so an area of 40 pixels scales
    // it by 1.25, pens included.
    painter.scale(area.width() / 32, area.height() / 32);
    painter.setPen(QPen(colour, 2.6));
    painter.setBrush(Qt::NoBrush);
    painter.drawEllipse(QPointF(0, 0), 13, 13);
    painter.setPen(QPen(colour, 2, Qt::SolidLine, Qt::FlatCap));
    // Each line is drawn at the top and the painter then turned by 30 degrees, which makes a full
    // circle after twelve. Every third line is longer. They start at 11.7, the ring's inner edge:
    // radius 13 less half its pen of 2.6. Flat ends keep them from growing into the ring.
    for (int i = 0; i < 12; ++i, painter.rotate(30))
        painter.drawLine(QPointF(0, -11.7), QPointF(0, i % 3 ? -9.8 : -8.6));
    painter.setPen(QPen(colour, 1.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.setBrush(colour);
    painter.drawPolygon(QPolygonF({QPointF(-2.6, -4.6), QPointF(5, 0), QPointF(-2.6, 4.6)}));
    painter.restore();
}

// Width and space are in units of the symbols, before scaling. Letters whose shape leaves room
// beside the next one get a smaller space. The last letter starts at 100 and is 9 wide, so the
// name takes 109 units.
void drawName(QPainter& painter, QPointF at, double scale, const QColor& colour) {
    struct Letter {
        Symbol shape;
        double width;
        double space = 6;
    };
    static constexpr Letter letters[] = {
        {{"M 0 0 L 6 16 12 0"}, 12, 1},                      // V
        {{"M 0 16 L 6 0 12 16 M 2.5 10.5 L 9.5 10.5"}, 12},  // A
        {{"M 0 0 L 0 10 A 5.5 10.5 5.5 180 180 M 11 10 L 11 0"}, 11},
        {{"M 0 0 L 0 16 9 16"}, 9, 2},
        {{"M 0 0 L 12 0 M 6 0 L 6 16"}, 12},
        {{"M 0 0 L 0 16"}, 0},
        {{"M 0 16 L 0 0 11 16 11 0"}, 11},
        {{"M 9 0 L 0 0 0 16 9 16 M 0 8 L 8 8"}, 9},
    };
    for (const Letter& letter : letters) {
        drawSymbol(painter, letter.shape, at, scale, colour, 2);
        at.rx() += (letter.width + letter.space) * scale;
    }
}

}  // namespace

void logo(QPainter& painter, const QRect& area, Look) {
    drawPlate(painter, area, kDeep, area.width() * 0.2);
    drawMark(painter, QRectF(area).adjusted(2, 2, -2, -2), kPaper);
}

// Paints a ground only when on; otherwise the white mark and name stand on what is already there.
// The mark covers 14 to 54, and the name begins at 68 and ends near 177, which the area has to be
// wide enough for.
void logoWithName(QPainter& painter, const QRect& area, Look look) {
    if (look == On) painter.fillRect(area, kDeep);
    const int side = 40;
    const int y = area.y() + (area.height() - side) / 2;
    drawMark(painter, QRectF(area.x() + 14, y, side, side), kPaper);
    drawName(painter, QPointF(area.x() + 68, area.y() + (area.height() - 16) / 2), 1, kPaper);
}
