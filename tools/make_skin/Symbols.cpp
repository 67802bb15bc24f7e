/*
 * Reads the short path texts of symbols and paints them. drawSymbol() has parse() turn each text
 * into a path in symbol units, moves that path to its place in pixels, then strokes the lines and
 * fills the solids over them. The texts are parsed again at each call.
 */
#include "tools/make_skin/Symbols.h"

#include <QPainterPath>
#include <QStringList>
#include <vector>

namespace {

// A command and the numbers behind it. After M and L, further pairs of numbers are further points.
void addCommand(QPainterPath& path, char command, const std::vector<double>& n) {
    // at() throws if a command has too few numbers, also when L has an odd count.
    const auto at = [&n](std::size_t i) { return QPointF(n.at(i), n.at(i + 1)); };
    switch (command) {
        case 'M':
            path.moveTo(at(0));
            break;
        case 'L':
            for (std::size_t i = 0; i < n.size(); i += 2) path.lineTo(at(i));
            break;
        case 'Z':
            path.closeSubpath();
            break;
        case 'R':
            path.addRect({at(0), QSizeF(n.at(2), n.at(3))});
            break;
        case 'O':
            path.addEllipse(at(0), n.at(2), n.at(2));
            break;
        case 'A': {
            const QRectF circle(n.at(0) - n.at(2), n.at(1) - n.at(2), 2 * n.at(2), 2 * n.at(2));
            // Starts a new part at the arc's first point, so no line joins it to what came before.
            path.arcMoveTo(circle, n.at(3));
            path.arcTo(circle, n.at(3), n.at(4));
            break;
        }
        default:
            qFatal("a symbol has the unknown command %c", command);
    }
}

QPainterPath parse(const char* text) {
    QPainterPath path;
    char command = 0;
    std::vector<double> numbers;
    for (const QString& word : QString(text).split(' ', Qt::SkipEmptyParts)) {
        // Letters and numbers must stand apart: in "M4" the 4 would be lost. A command is added
        // once the next one begins, hence the extra call after the loop.
        if (word[0].isLetter()) {
            if (command) addCommand(path, command, numbers);
            command = word[0].toLatin1();
            numbers.clear();
        } else {
            numbers.push_back(word.toDouble());
        }
    }
    if (command) addCommand(path, command, numbers);
    return path;
}

}  // namespace

void drawSymbol(QPainter& painter, const Symbol& symbol, QPointF at, double scale, QColor colour,
                double stroke) {
    // Scales first, then moves: with scale 2 at (10, 10), the point (3, 3) lands on (16, 16).
    const QTransform place = QTransform::fromTranslate(at.x(), at.y()).scale(scale, scale);
    painter.setRenderHint(QPainter::Antialiasing);
    // The path is transformed, not the painter, so the stroke keeps its width in pixels at any
    // scale.
    painter.strokePath(place.map(parse(symbol.lines)),
                       QPen(colour, stroke, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.fillPath(place.map(parse(symbol.solids)), colour);
}
