/*
 * Turns the texts of skins and fronts into Qt's types and back into caller's buffers. The narrow
 * and wide variants first become a QString and then share one parser, so both treat malformed text
 * alike. Skin pictures are looked up under GetKWSkinPath(), asked anew for each name, so the path
 * has to be set before the first picture is loaded.
 */
#include "desktop/uiframework/qt/KWConvert.h"

#include <QPainter>
#include <QStringList>
#include <algorithm>
#include <array>
#include <cstdio>

#include "desktop/uiframework/KWFramework.h"

namespace {

QString toQString(std::string_view text) {
    return QString::fromUtf8(text.data(), static_cast<int>(text.size()));
}
QString toQString(std::wstring_view text) {
    return QString::fromWCharArray(text.data(), static_cast<int>(text.size()));
}

// "FA8A12" gives 250, 138, 18. A pair that isn't hexadecimal counts as 0.
QColor hexColour(const QString& text) {
    if (text.size() != 6) return Qt::black;
    const auto part = [&text](int at) { return text.mid(at, 2).toInt(nullptr, 16); };
    return {part(0), part(2), part(4)};
}

// Numbers that a text does not give are 0.
std::array<int, 4> fourNumbers(const QString& text) {
    std::array<int, 4> n{};
    // Blanks before a number are skipped, but reading stops at the first thing that doesn't fit:
    // "10,20" leaves width and height 0.
    std::sscanf(text.toLatin1().constData(), "%d,%d,%d,%d", &n[0], &n[1], &n[2], &n[3]);
    return n;
}

QRect rectangle(const QString& text) {
    const auto [x, y, width, height] = fourNumbers(text);
    return {x, y, width, height};
}

// "5,8,23,14" becomes {5, 8, 28, 22}.
tagRECT plainRectangle(const QString& text) {
    const auto [x, y, width, height] = fourNumbers(text);
    return {x, y, x + width, y + height};
}

}  // namespace

QString Utf8ToQString(const char* text) { return QString::fromUtf8(text); }

QString WTextToQString(const wchar_t* text) { return text ? QString::fromWCharArray(text) : QString(); }

int CopyCharacters(const QString& text, wchar_t* buffer, int size) {
    const std::wstring wide = text.toStdWString();
    // A negative size counts as 0; converted to std::size_t unchanged, it would be huge.
    return static_cast<int>(wide.copy(buffer, static_cast<std::size_t>(std::max(size, 0))));
}

int CopyText(const QString& text, wchar_t* buffer, int size) {
    if (size <= 0) return 0;
    // Keeps one place for the ending 0: "Hello" in a buffer of 4 becomes "Hel", and the answer is
    // 3.
    const int copied = CopyCharacters(text, buffer, size - 1);
    buffer[copied] = 0;
    return copied;
}

void DrawCaption(QPainter& painter, const QRect& area, int align, const QString& text) {
    // Measured with the painter's current font, so that has to be set before.
    painter.drawText(area, align, painter.fontMetrics().elidedText(text, Qt::ElideRight, area.width()));
}

QColor HexTextToQColor(std::string_view text) { return hexColour(toQString(text)); }
QColor HexWTextToQColor(std::wstring_view text) { return hexColour(toQString(text)); }
QRect TextToQRect(std::string_view text) { return rectangle(toQString(text)); }
QRect WTextToQRect(std::wstring_view text) { return rectangle(toQString(text)); }
tagRECT TextToRect(std::string_view text) { return plainRectangle(toQString(text)); }
tagRECT WTextToRect(std::wstring_view text) { return plainRectangle(toQString(text)); }

QSize QStringToQSize(const QString& text) {
    const QStringList parts = text.trimmed().split(',');
    return parts.size() == 2 ? QSize(parts[0].toInt(), parts[1].toInt()) : QSize(0, 0);
}
QSize TextToQSize(std::string_view text) { return QStringToQSize(toQString(text)); }
QSize WTextToQSize(std::wstring_view text) { return QStringToQSize(toQString(text)); }

QString SkinFile(std::wstring_view name) { return toQString(GetKWSkinPath()) + toQString(name); }

// Without the check an empty name would stand for the skin folder itself.
QPixmap SkinPixmap(std::wstring_view name) { return name.empty() ? QPixmap() : QPixmap(SkinFile(name)); }

void LoadSkinPixmap(QPixmap& picture, std::wstring_view name) {
    // A name whose file doesn't load replaces the old picture by a null one.
    if (!name.empty()) picture = SkinPixmap(name);
}

QString SkinUrl(std::wstring_view name) {
    // Backslashes go first; otherwise those added before the quotes would be doubled too.
    return "url(\"" + SkinFile(name).replace('\\', "\\\\").replace('"', "\\\"") + "\")";
}
