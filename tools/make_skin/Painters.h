#pragma once

#include <QPainter>
#include <functional>

#include "tools/make_skin/Symbols.h"

// How each kind of picture is drawn, in every state it has.

// On is chosen, checked or at work.
enum Look { Normal, Hover, Pressed, Disabled, On, OnDisabled };

using Painter = std::function<void(QPainter& painter, const QRect& area, Look look)>;

// Buttons with a symbol. Each kind is made for the ground it stands on.
Painter barButton(const Symbol& symbol, double scale = 1);   // light panels
Painter darkButton(const Symbol& symbol, double scale = 1);  // the time line
Painter toolButton(const Symbol& symbol);                    // the blue tool bar
Painter windowButton(const Symbol& symbol);                  // the tool bar and title bars; closing warns
Painter videoButton(const Symbol& symbol);                   // any picture
Painter roundButton(const Symbol& symbol);                   // the one for playing

// Buttons with a text of their own, which they are stretched to fit: flat, with edges that stand it.
void strongButton(QPainter& painter, const QRect& area, Look look);  // white text
void plainButton(QPainter& painter, const QRect& area, Look look);   // dark text, white when pressed
void menuButton(QPainter& painter, const QRect& area, Look look);    // dark text, opens something

void checkBox(QPainter& painter, const QRect& area, Look look);
void radioButton(QPainter& painter, const QRect& area, Look look);
void tab(QPainter& painter, const QRect& area, Look look);  // may be repeated side by side

// A grid of video windows; the block of cells joined to one window may be empty.
struct VideoLayout {
    int cells;  // rows and columns
    QRect joined = {};
};
Painter layoutButton(VideoLayout layout);
// Where a fisheye camera hangs, and the views that its picture is cut into.
Painter mountButton(Qt::Edge edge);
struct FisheyeViews {
    int strips = 0;   // over the whole width
    int rows = 0;     // of single views below them
    int columns = 1;  // in each row; without strips and rows it is the round picture itself
};
Painter viewsButton(FisheyeViews views);

// Pictures that controls cut pieces from.
Painter dialogFrame(int titleHeight);
void mainFrame(QPainter& painter, const QRect& area, Look look);
void comboBox(QPainter& painter, const QRect& area, Look look);
// Two grooves of this width and four handles. A mark shows each step, the middle one larger.
Painter slider(int grooveWidth, int steps, bool onDark);
// Lines of the time line, as high as all its rows; a low row shows their tops.
void playHandle(QPainter& painter, const QRect& area, Look look);
Painter cutMark(bool end);
void record(QPainter& painter, const QRect& area, Look look);  // repeated over the time it covers
void listParts(QPainter& painter, const QRect& area, Look look);

Painter fill(const QColor& colour);
Painter symbolOnly(const Symbol& symbol, const QColor& colour);  // in the middle, as large as fits
Painter fieldSymbol(const Symbol& symbol);                       // at the left end of a text field
void cursorHand(QPainter& painter, const QRect& area, Look look);
void logo(QPainter& painter, const QRect& area, Look look);
void logoWithName(QPainter& painter, const QRect& area, Look look);  // on: with a ground of its own
