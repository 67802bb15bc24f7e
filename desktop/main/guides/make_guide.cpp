// make_guide TEXT.md GUIDE.pdf: prints one of the guides.
#include <QFile>
#include <QFileInfo>
#include <QFont>
#include <QGuiApplication>
#include <QPdfWriter>
#include <QTextDocument>
#include <QTextTable>
#include <cstdio>

namespace {

// Markdown has no say in this.
void spaceTables(const QTextDocument& document) {
    for (QTextFrame* frame : document.rootFrame()->childFrames()) {
        auto* const table = qobject_cast<QTextTable*>(frame);
        if (!table) continue;
        QTextTableFormat format = table->format();
        format.setBorderCollapse(true);
        format.setCellPadding(5);
        format.setTopMargin(8);
        format.setBottomMargin(16);
        table->setFormat(format);
    }
}

}  // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    QFile text(application.arguments().value(1)), guide(application.arguments().value(2));
    if (!text.open(QIODevice::ReadOnly) || !guide.open(QIODevice::WriteOnly)) {
        std::fprintf(stderr, "usage: make_guide TEXT.md GUIDE.pdf\n");
        return 1;
    }
    QTextDocument document;
    document.setDefaultFont(QFont("Inter", 10));
    document.setMarkdown(QString::fromUtf8(text.readAll()));
    spaceTables(document);
    QPdfWriter writer(&guide);
    writer.setTitle(QFileInfo(guide).completeBaseName());
    writer.setPageSize(QPageSize(QPageSize::A4));
    document.print(&writer);
    return guide.flush() ? 0 : 1;
}
