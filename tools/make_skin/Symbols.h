#pragma once

#include <QColor>
#include <QPainter>

// Symbols as paths on a square of 16 units: `lines` are stroked, `solids` are filled. Their corners lie on
// whole units, so that they are sharp at every whole scale.
//
//   M x y      start at a point    L x y …   lines through these points    Z   back to the start
//   R x y w h  rectangle           O x y r   circle
//   A x y r from sweep   arc, in degrees from the right
struct Symbol {
    const char* lines;
    const char* solids = "";
};

// With its upper left corner at `at`; a unit is `scale` pixels.
void drawSymbol(QPainter& painter, const Symbol& symbol, QPointF at, double scale, QColor colour,
                double stroke = 2);

namespace symbol {

inline constexpr Symbol kNone{""};

// Playing.
inline constexpr Symbol kPlay{"", "M 4 2 L 14 8 4 14 Z"};
inline constexpr Symbol kPause{"", "R 3 2 4 12 R 9 2 4 12"};
inline constexpr Symbol kReverse{"", "M 13 1 L 2 8 13 15 Z"};
inline constexpr Symbol kStop{"", "R 3 3 10 10"};
inline constexpr Symbol kPreviousFrame{"", "M 9 2 L 1 8 9 14 Z R 11 2 3 12"};
inline constexpr Symbol kNextFrame{"", "M 7 2 L 15 8 7 14 Z R 2 2 3 12"};
inline constexpr Symbol kPreviousGroup{"", "R 0 3 2 10 M 9 3 L 3 8 9 13 Z M 16 3 L 10 8 16 13 Z"};
inline constexpr Symbol kNextGroup{"", "R 14 3 2 10 M 7 3 L 13 8 7 13 Z M 0 3 L 6 8 0 13 Z"};
inline constexpr Symbol kInStep{"M 2 0 L 2 16", "M 6 0 L 14 3.5 6 7 Z M 6 9 L 14 12.5 6 16 Z"};
inline constexpr Symbol kSound{"A 7 8 4 -50 100 A 7 8 8 -45 90", "M 0 5 L 3 5 7 1 7 15 3 11 0 11 Z"};
inline constexpr Symbol kSilence{"M 10 5 L 16 11 M 16 5 L 10 11", "M 0 5 L 3 5 7 1 7 15 3 11 0 11 Z"};
inline constexpr Symbol kCut{"O 3 3 2 O 3 13 2 M 5 4.5 L 15 13 M 5 11.5 L 15 3"};
inline constexpr Symbol kSlice{"M 4 1 L 1 1 1 15 4 15 M 12 1 L 15 1 15 15 12 15", "M 6 4 L 12 8 6 12 Z"};
inline constexpr Symbol kGenuine{"M 8 1 L 14 3 14 8 12 12 8 15 4 12 2 8 2 3 Z M 5 8 L 7 10 11 6"};
inline constexpr Symbol kFisheye{"O 8 8 7 O 8 8 3", "O 8 8 1"};

// The program.
inline constexpr Symbol kSettings{"M 0 3 L 7 3 M 13 3 L 16 3 M 0 13 L 3 13 M 9 13 L 16 13 O 10 3 2 O 6 13 2"};
inline constexpr Symbol kMap{"M 1 3 L 6 1 10 3 15 1 15 13 10 15 6 13 1 15 Z M 6 1 L 6 13 M 10 3 L 10 15"};
inline constexpr Symbol kFormat{"M 1 9 L 4 2 12 2 15 9 M 1 9 L 15 9 15 14 1 14 Z M 3.5 11.5 L 6 11.5",
                                "O 12 11.5 1"};
inline constexpr Symbol kSavePicture{
    "M 9 13 L 1 13 1 2 15 2 15 7 M 2 11 L 6 7 9 10 M 13 9 L 13 15 M 10.5 12.5 L 13 15 15.5 12.5",
    "O 10.5 5.5 1"};
inline constexpr Symbol kHelp{"A 8 5 3 180 -220 M 8 8 L 8 10", "R 7 12 2 2"};
inline constexpr Symbol kMinimize{"M 3 11 L 13 11"};
inline constexpr Symbol kMaximize{"R 3 3 10 10"};
inline constexpr Symbol kRestore{"R 2 6 8 8 M 6 6 L 6 2 14 2 14 10 10 10"};
inline constexpr Symbol kClose{"M 3 3 L 13 13 M 13 3 L 3 13"};
inline constexpr Symbol kUser{"O 8 5 3 A 8 15 6 0 180 Z"};
inline constexpr Symbol kLock{"R 3 7 10 7 M 5 7 L 5 5 A 8 5 3 180 -180 L 11 7"};
inline constexpr Symbol kMail{"R 1 3 14 10 M 1 4 L 8 9 15 4"};
inline constexpr Symbol kWeb{"O 8 8 7 M 1 8 L 15 8 M 8 1 L 5 5 5 11 8 15 11 11 11 5 Z"};

// Directions.
inline constexpr Symbol kLeft{"M 10 3 L 5 8 10 13"};
inline constexpr Symbol kRight{"M 6 3 L 11 8 6 13"};
inline constexpr Symbol kUp{"M 3 10 L 8 5 13 10"};
inline constexpr Symbol kDown{"M 3 6 L 8 11 13 6"};
inline constexpr Symbol kMinus{"M 3 8 L 13 8"};
inline constexpr Symbol kPlus{"M 3 8 L 13 8 M 8 3 L 8 13"};
inline constexpr Symbol kTick{"M 3 8 L 7 12 13 4"};

// Video windows.
inline constexpr Symbol kSnapshot{"M 1 4 L 4 4 6 2 10 2 12 4 15 4 15 13 1 13 Z O 8 8.5 2.5"};
inline constexpr Symbol kDrag{
    "M 8 1 L 8 15 M 1 8 L 15 8 M 6 3 L 8 1 10 3 M 6 13 L 8 15 10 13 M 3 6 L 1 8 3 10 M 13 6 L 15 8 13 10"};
inline constexpr Symbol kSwap{"R 1 1 9 7 M 13 5 L 15 5 15 15 5 15 5 11"};
inline constexpr Symbol kZoom{"O 7 7 5 M 11 11 L 15 15 M 5 7 L 9 7 M 7 5 L 7 9"};
inline constexpr Symbol kFullScreen{
    "M 1 6 L 1 1 6 1 M 10 1 L 15 1 15 6 M 15 10 L 15 15 10 15 M 6 15 L 1 15 1 10"};
inline constexpr Symbol kNoVideo{"M 1 4 L 10 4 10 12 1 12 Z M 10 7 L 15 4 15 12 10 9 M 1 1 L 15 15"};

}  // namespace symbol
