// make_guide TEXT.md GUIDE.pdf SKIN: prints one of the guides. Its pictures are those of the program's
// buttons.
#include <QFile>
#include <QFileInfo>
#include <QFont>
#include <QGuiApplication>
#include <QImage>
#include <QPainter>
#include <QPdfWriter>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextTable>
#include <QUrl>
#include <cstdio>
#include <utility>
#include <vector>

#include "desktop/uiframework/qt/KWTheme.h"

namespace {

// Markdown has no say in this.
void spaceTables(const QTextDocument& document) {
    // Only frames directly below the root are visited, so a table inside another keeps its format.
    for (QTextFrame* frame : document.rootFrame()->childFrames()) {
        // Gives null for a frame that isn't a table.
        auto* const table = qobject_cast<QTextTable*>(frame);
        if (!table) continue;
        QTextTableFormat format = table->format();
        format.setBorderCollapse(true);
        format.setCellPadding(4);
        format.setTopMargin(8);
        format.setBottomMargin(10);
        table->setFormat(format);
    }
}

// Without most of its empty margin. White symbols stand on the blue of the tool bar, as they do in the
// program.
QImage readPicture(const QString& path) {
    constexpr int kMargin = 5, kVisible = 128, kLight = 200;
    const QImage picture(path);
    // Grows to the smallest rectangle around the visible pixels. A null QRect joined with a pixel
    // gives just that pixel.
    QRect symbol;
    bool isLight = true;
    for (int y = 0; y < picture.height(); ++y) {
        for (int x = 0; x < picture.width(); ++x) {
            const QColor colour = picture.pixelColor(x, y);
            // Faint pixels, such as soft shadows, count neither for the size nor for the colour.
            if (colour.alpha() < kVisible) continue;
            symbol |= QRect(x, y, 1, 1);
            // One darker visible pixel is enough to make the whole symbol count as dark.
            isLight = isLight && colour.lightness() >= kLight;
        }
    }
    // The margin is cut off at the edges of the picture. In one of 32 by 32 with a symbol from 10
    // to 20 both ways, the part runs from 5 to 25 and is 21 pixels wide. A file that can't be read
    // has an empty rectangle, so the result is a null image, which addPictures reports.
    const QRect part = symbol.adjusted(-kMargin, -kMargin, kMargin, kMargin) & picture.rect();
    if (part.isEmpty()) return {};
    QImage cut(part.size(), QImage::Format_ARGB32_Premultiplied);
    cut.fill(isLight ? theme::kBlue : Qt::transparent);
    // The painter is a temporary and ends with this statement, before the image is returned.
    QPainter(&cut).drawImage(QPoint(), picture, part);
    return cut;
}

// Nearly as high as the text. False when one is missing.
bool addPictures(QTextDocument& document, const QString& skin) {
    constexpr int kHeight = 17;
    std::vector<std::pair<int, QTextImageFormat>> pictures;  // by their places
    // The places are gathered first, because setting a format changes the fragments this loop
    // walks through. Equal pictures side by side share one fragment, with one character for each,
    // so every position in it gets its own entry.
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        for (auto at = block.begin(); !at.atEnd(); ++at)
            if (const QTextImageFormat format = at.fragment().charFormat().toImageFormat(); format.isValid())
                for (int i = 0; i < at.fragment().length(); ++i)
                    pictures.emplace_back(at.fragment().position() + i, format);
    for (auto& [place, format] : pictures) {
        const QImage picture = readPicture(skin + "/" + format.name());
        if (picture.isNull()) {
            std::fprintf(stderr, "make_guide: there is no picture %s\n", qPrintable(format.name()));
            return false;
        }
        // Stored under the name the text uses, so the layout finds this cut picture and not the
        // file.
        document.addResource(QTextDocument::ImageResource, QUrl(format.name()), picture);
        format.setHeight(kHeight);
        // Keeps the proportions: a picture of 42 by 28 becomes 17 high and 25.5 wide.
        format.setWidth(double(kHeight) * picture.width() / picture.height());
        format.setVerticalAlignment(QTextCharFormat::AlignMiddle);
        QTextCursor cursor(&document);
        cursor.setPosition(place);
        // Selects the single character that stands for the picture. Changing its format moves no
        // text, so the places gathered earlier stay right.
        cursor.setPosition(place + 1, QTextCursor::KeepAnchor);
        cursor.setCharFormat(format);
    }
    return true;
}

}  // namespace

int main(int argc, char** argv) {
    // Must be set before the application is made, which picks its platform then. The tool then
    // runs without a display.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    // A missing argument gives an empty name, which fails to open and leads to the usage line.
    QFile text(application.arguments().value(1)), guide(application.arguments().value(2));
    if (!text.open(QIODevice::ReadOnly) || !guide.open(QIODevice::WriteOnly)) {
        std::fprintf(stderr, "usage: make_guide TEXT.md GUIDE.pdf SKIN\n");
        return 1;
    }
    QTextDocument document;
    document.setDefaultFont(QFont("Inter", 10));
    QString markdown = QString::fromUtf8(text.readAll());
    markdown.replace("![](", "![button](");  // without a description Qt leaves them out
    document.setMarkdown(markdown);
    // Comes before printing, since the layout needs the pictures and their sizes.
    if (!addPictures(document, application.arguments().value(3))) return 1;
    spaceTables(document);
    QPdfWriter writer(&guide);
    writer.setTitle(QFileInfo(guide).completeBaseName());
    writer.setPageSize(QPageSize(QPageSize::A4));
    document.print(&writer);
    // The painting inside print has ended, so the document is complete. Flushing here lets a
    // failed last write show in the exit code.
    return guide.flush() ? 0 : 1;
}
