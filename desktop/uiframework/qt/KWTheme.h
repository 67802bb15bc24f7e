#pragma once

#include <QColor>

// The look of the program in one place: what the toolkit draws itself, every picture of the skin and the
// style sheet (both made by tools/make_skin) take their colours and measures from here.
//
// The tool bar's blue and the tints of the record list are set by the application; the rest is tuned to them.
// States differ in lightness and shape, never in hue alone.
namespace theme {

// Everything is placed in pixels, so the text is sized in pixels, too.
inline constexpr const char* kFont = "Inter";
inline constexpr int kFontPixels = 12;

inline const QColor kBlue(0x12, 0x8A, 0xFA);  // the tool bar
inline const QColor kDeep(0x0B, 0x5C, 0xAD);  // carries white text: title bars, buttons, whatever is on
inline const QColor kDeepHover(0x1A, 0x72, 0xCC);
inline const QColor kDeepPressed(0x07, 0x3F, 0x78);
inline const QColor kPale(0xD6, 0xE8, 0xFB);  // under the pointer on light ground

inline const QColor kPaper(0xFF, 0xFF, 0xFF);
inline const QColor kGround(0xF1, 0xF4, 0xF7);  // panels and bars
inline const QColor kGroove(0xDF, 0xE5, 0xEB);  // what lies in them
inline const QColor kLine(0xB4, 0xC0, 0xCC);    // between things
inline const QColor kEdge(0x74, 0x82, 0x90);    // around what can be used
inline const QColor kInk(0x2E, 0x3B, 0x48);     // symbols
inline const QColor kText(0x1E, 0x1E, 0x1E);
inline const QColor kFaint(0xA3, 0xAE, 0xBA);  // symbols of what can't be used
inline const QColor kFaintText(0x6B, 0x6B, 0x6B);

inline const QColor kNight(0x2A, 0x33, 0x3D);  // dark panels
inline const QColor kNightLine(0x46, 0x53, 0x61);
inline const QColor kNightInk(0xDD, 0xE5, 0xED);
inline const QColor kNightFaint(0x6E, 0x7C, 0x8A);

inline const QColor kWarn(0xC4, 0x2B, 0x1C);  // leaving a window

inline constexpr double kRadius = 4;
inline constexpr double kStroke = 2;  // of all symbols, at every size

}  // namespace theme
