#pragma once

#include <QColor>
#include <QPixmap>
#include <QRect>
#include <QSize>
#include <QString>
#include <string_view>

#include "desktop/uiframework/types.h"

// Texts, colours and rectangles of the fronts as Qt has them.

QString Utf8ToQString(const char* text);
// A null text is an empty one.
QString WTextToQString(const wchar_t* text);

// A COLORREF has red in the low byte, then green and blue.
constexpr int GetRedValue(unsigned colour) { return colour & 0xFF; }
constexpr int GetGreenValue(unsigned colour) { return colour >> 8 & 0xFF; }
constexpr int GetBlueValue(unsigned colour) { return colour >> 16 & 0xFF; }
inline QColor ColorRefToQColor(unsigned colour) {
    return {GetRedValue(colour), GetGreenValue(colour), GetBlueValue(colour)};
}

// Right and bottom are the last pixels inside, in both forms.
inline tagRECT QRectToRect(const QRect& rect) {
    return {rect.left(), rect.top(), rect.right(), rect.bottom()};
}
inline QRect RectToQRect(const tagRECT& rect) {
    return {QPoint(rect.left, rect.top), QPoint(rect.right, rect.bottom)};
}
// The place that Create gives a control: right and bottom are outside.
inline QRect CreateRectToQRect(const tagRECT& rect) {
    return {rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top};
}

// Skin texts. What they don't say right is black, an empty rectangle or no size.
QColor HexTextToQColor(std::string_view text);  // "RRGGBB"
QColor HexWTextToQColor(std::wstring_view text);
QRect TextToQRect(std::string_view text);  // "x,y,width,height"
QRect WTextToQRect(std::wstring_view text);
tagRECT TextToRect(std::string_view text);  // the same; right and bottom are outside
tagRECT WTextToRect(std::wstring_view text);
QSize QStringToQSize(const QString& text);  // "width,height"
QSize TextToQSize(std::string_view text);
QSize WTextToQSize(std::wstring_view text);

// The path of a picture of the skin, and the picture; null for an empty name or a file that does not load.
QString SkinFile(std::wstring_view name);
QPixmap SkinPixmap(std::wstring_view name);
