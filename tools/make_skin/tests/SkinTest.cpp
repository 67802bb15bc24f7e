/*
 * Checks the skin against those who use it. Names of pictures are collected from the program's
 * sources and from the style sheet, and each must be in pictures(). Further tests draw every
 * picture to see that it is not blank and that its name is unique, and probe single pixels of the
 * dialog frames.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QRegularExpression>
#include <QSet>
#include <filesystem>

#include "tools/make_skin/Pictures.h"
#include "tools/make_skin/StyleSheet.h"

namespace {

// The folder prefix stays outside the captured group: "./Skin/Select_Unable.png" yields
// "Select_Unable.png", the form that Picture::name has.
QStringList picturesNamedIn(const QString& text) {
    static const QRegularExpression name(R"((?:\./Skin/)?([\w./-]+\.png))");
    QStringList names;
    for (auto match = name.globalMatch(text); match.hasNext();) names.push_back(match.next().captured(1));
    return names;
}

QString readText(const std::filesystem::path& path) {
    QFile file(QString::fromStdString(path));
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path;
    return QString::fromUtf8(file.readAll());
}

// A name that the program puts together begins with what follows a number: "_check.png".
bool isDrawn(const QString& name) {
    return std::any_of(pictures().begin(), pictures().end(), [&name](const Picture& picture) {
        // For such a partial name, one picture with that ending is enough.
        return name.startsWith('_') ? picture.name.endsWith(name) : picture.name == name;
    });
}

TEST(Skin, HasEveryPictureThatTheProgramNames) {
    int names = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(SOURCE_FOLDER "/desktop")) {
        const std::filesystem::path& path = entry.path();
        const bool source = path.extension() == ".cpp" || path.extension() == ".h";
        if (!source || path.string().find("/tests/") != std::string::npos) continue;
        for (const QString& name : picturesNamedIn(readText(path))) {
            EXPECT_TRUE(isDrawn(name)) << qPrintable(name) << " in " << path;
            ++names;
        }
    }
    for (const QString& name : picturesNamedIn(styleSheet())) EXPECT_TRUE(isDrawn(name)) << qPrintable(name);
    // Without this the test would pass if the walk found no names at all.
    EXPECT_GT(names, 0);
}

TEST(Skin, DrawsSomethingForEveryName) {
    QSet<QString> names;
    for (const Picture& picture : pictures()) {
        EXPECT_FALSE(names.contains(picture.name)) << qPrintable(picture.name);
        names.insert(picture.name);
        const QImage image = picture.draw();
        // Same size and format, so only the pixels can make the two differ.
        QImage empty(image.size(), image.format());
        empty.fill(Qt::transparent);
        EXPECT_NE(image, empty) << qPrintable(picture.name);
    }
}

// Dialogs cut the same picture in several ways; their borders and titles have to meet.
TEST(Skin, FramesFitTheirPieces) {
    struct Case {
        const char* name;
        int title;
        int last;
    };
    // The last row is the height less one: 140 - 1 = 139 and 157 - 1 = 156.
    for (const Case& c : {Case{"Frame.png", 35, 139}, Case{"Frame_1.png", 44, 156}}) {
        const auto frame = std::find_if(pictures().begin(), pictures().end(),
                                        [&](const Picture& picture) { return picture.name == c.name; });
        const QImage image = frame->draw();
        const QRgb border = image.pixel(0, 0);
        // Columns run from 0 to 147, the width of 148 less one. The row above the title height and
        // the last row must have the border's colour at each of these.
        for (const int x : {0, 9, 30, 138, 147}) {
            EXPECT_EQ(image.pixel(x, c.title - 1), border);
            EXPECT_EQ(image.pixel(x, c.last), border);
        }
        for (const int y : {c.title, 110, 129}) {
            EXPECT_EQ(image.pixel(0, y), border);
            EXPECT_EQ(image.pixel(147, y), border);
            // Below the title the inside has to stay see-through.
            EXPECT_EQ(qAlpha(image.pixel(5, y)), 0);
        }
    }
}

}  // namespace
