#pragma once

#include <QColor>
#include <QPixmap>
#include <QRect>
#include <QSize>
#include <QString>
#include <string_view>

#include "desktop/uiframework/types.h"

class QPainter;

// Texts, colours and rectangles of the fronts as Qt has them.

QString Utf8ToQString(const char* text);
// A null text is an empty one.
QString WTextToQString(const wchar_t* text);

// Copies as much of a text as fits, with an ending 0, and answers how many characters that were without it.
int CopyText(const QString& text, wchar_t* buffer, int size);
// The same without an ending 0: the caller's buffer is filled with zeros.
int CopyCharacters(const QString& text, wchar_t* buffer, int size);

// The horizontal part of the alignment flags of texts: 2 right, 1 centred, else left.
constexpr int HorizontalAlignment(unsigned flags) {
    return flags & 2 ? Qt::AlignRight : flags & 1 ? Qt::AlignHCenter : Qt::AlignLeft;
}

// Draws one line of text. One that is too long shows its beginning and dots, however it is aligned.
void DrawCaption(QPainter& painter, const QRect& area, int align, const QString& text);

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
// Takes over a picture that a skin record names; without a name the old one stays.
void LoadSkinPixmap(QPixmap& picture, std::wstring_view name);
// The picture as style sheets name it, wherever the program is installed.
QString SkinUrl(std::wstring_view name);
