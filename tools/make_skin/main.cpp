// Draws the skin of the program: make_skin FOLDER writes FOLDER/Skin/*.png and FOLDER/Style.css.
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <cstdio>
#include <cstring>

#include "tools/make_skin/Pictures.h"
#include "tools/make_skin/StyleSheet.h"

namespace {

// Stops at the first failure and leaves the pictures written so far.
bool writePictures(const QDir& folder) {
    for (const Picture& picture : pictures()) {
        const QString path = folder.filePath(picture.name);
        // save() creates no folders, and names such as "FishEye/seperater.png" need one below
        // Skin. The ending selects the format.
        if (!QDir().mkpath(QFileInfo(path).path()) || !picture.draw().save(path)) return false;
    }
    return true;
}

bool writeStyleSheet(const QString& path) {
    const QByteArray text = styleSheet().toUtf8();
    QFile file(path);
    // Writing is buffered, so an error may show only in flush().
    return file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.flush();
}

}  // namespace

int main(int argc, char** argv) {
    const bool isHelp = argc == 2 && std::strcmp(argv[1], "--help") == 0;
    if (argc != 2 || isHelp) {
        std::fputs("make_skin FOLDER   writes the pictures and the style sheet of the program into it\n",
                   isHelp ? stdout : stderr);
        return isHelp ? 0 : 2;
    }
    const QDir folder(QString::fromLocal8Bit(argv[1]));
    // The pictures go first: making their folder also makes FOLDER itself, which opening the style
    // sheet would not do.
    if (writePictures(folder.filePath("Skin")) && writeStyleSheet(folder.filePath("Style.css"))) return 0;
    std::fprintf(stderr, "make_skin: cannot write below %s\n", argv[1]);
    return 1;
}
