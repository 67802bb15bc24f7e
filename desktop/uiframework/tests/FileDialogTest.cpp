/*
 * Tests ShowKWFileDialog by answering it as a user would. The call blocks until the dialog closes,
 * so a test first queues a timer of 0 ms; it fires in the dialog's own event loop, finds the
 * dialog as the active modal widget and types, clicks or closes it. What counts is the return
 * value, 0 for a cancelled dialog, and the path in the result. Further tests change things around
 * the dialog: the platform theme, the icon theme and the mounted sticks.
 */
#include <sched.h>
#include <sys/mount.h>

#include <QDir>
#include <QFileDialog>
#include <QIcon>
#include <QImage>
#include <QLineEdit>
#include <QListView>
#include <QMessageBox>
#include <QPushButton>
#include <QSettings>
#include <QTimer>
#include <QToolButton>
#include <QTreeView>
#include <QtTest/QTest>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "desktop/uiframework/KWFramework.h"
#include "testkit/OwnProcess.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

using FileDialog = testkit::QtTest;

// Shared by two tests, with and without the GNOME theme. The steps build on each other, as the
// dialog remembers the last chosen folder.
void askForFoldersAndFiles() {
    const testkit::TempFolder temp;
    const std::wstring folder = testkit::wide(temp.path());
    // Has to be called before the dialog is shown. The timer fires long after this call has
    // returned, so it keeps its own copy of the flag.
    const auto answer = [](bool accept) {
        QTimer::singleShot(0, [accept] {
            auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_NE(dialog, nullptr);
            accept ? QTest::keyClick(dialog, Qt::Key_Return) : QTest::keyClick(dialog, Qt::Key_Escape);
            // A dialog left open would keep ShowKWFileDialog from returning and the test would
            // hang.
            if (dialog->isVisible()) dialog->reject();  // it refused
        });
    };
    KWFileDialogResult result{L"before"};
    answer(false);
    EXPECT_EQ(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, folder.c_str(), nullptr, nullptr), 0);
    // A cancelled dialog leaves the result as it was.
    EXPECT_EQ(result.path, L"before");
    answer(true);
    EXPECT_NE(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, folder.c_str(), nullptr, nullptr), 0);
    EXPECT_EQ(result.path, folder);
    answer(true);  // starts where the last folder was chosen
    EXPECT_NE(ShowKWFileDialog(&result, KW_SAVE_FILE, L"", L"cut.zav", nullptr), 0);
    EXPECT_EQ(result.path, folder + L"/cut.zav");

    // Exists from now on, so saving under this name must lead to a question.
    testkit::writeFile(temp / "door.zav", {});
    struct Case {
        const char* typed;
        const wchar_t* chosen;
        bool isAsked;
    };
    // "door" gets the ending of the suggested name and so meets the file that exists. In
    // "front.door" the last part is no known ending, so .zav is added. "DOOR.ZAV" has its ending
    // already, in capitals, and is another file where case counts.
    for (const Case& c : {Case{"door", L"/door.zav", true}, Case{"front.door", L"/front.door.zav", false},
                          Case{"DOOR.ZAV", L"/DOOR.ZAV", false}}) {
        SCOPED_TRACE(c.typed);
        bool wasAsked = false;
        QTimer::singleShot(0, [&] {
            auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_NE(dialog, nullptr);
            dialog->findChild<QLineEdit*>()->setText(c.typed);
            // Queued before the key is pressed, because the question would run its own event loop
            // inside keyClick() and nothing after that line would run until it is answered.
            QTimer::singleShot(0, [&] {
                auto* const question = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
                wasAsked = question != nullptr;
                if (question) question->button(QMessageBox::Yes)->click();
            });
            QTest::keyClick(dialog, Qt::Key_Return);
        });
        EXPECT_NE(ShowKWFileDialog(&result, KW_SAVE_FILE, folder.c_str(), L"cut.zav", nullptr), 0);
        // The waiting timer refers to wasAsked, so it has to fire before this round of the loop
        // ends.
        QCoreApplication::processEvents();  // without a question, the look for it is still to come
        EXPECT_EQ(result.path, folder + c.chosen);
        EXPECT_EQ(wasAsked, c.isAsked);
    }

    // The folder asked for is gone, so the dialog falls back to the folder of the program.
    std::filesystem::remove_all(temp.path());  // as when a stick is unplugged
    answer(true);
    EXPECT_NE(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, folder.c_str(), nullptr, nullptr), 0);
    EXPECT_EQ(result.path, QCoreApplication::applicationDirPath().toStdWString());
}

TEST_F(FileDialog, AsksForFoldersAndFiles) { askForFoldersAndFiles(); }

// With the theme that Qt has for GNOME and its relatives.
TEST(FileDialogOnGnome, AsksForFoldersAndFiles) {
    // A fixture as a plain local type, so that it can be built by hand inside the other process.
    // TestBody() is there because gtest leaves it abstract.
    struct Themed : testkit::QtTest {
        void TestBody() override {
            // With a native dialog Qt builds no widgets of its own, so a line edit here means that
            // the theme isn't in use and the test would prove nothing.
            EXPECT_EQ(QFileDialog().findChild<QLineEdit*>(), nullptr) << "the theme is not installed";
            askForFoldersAndFiles();
        }
    };
    // Qt picks the platform theme when the application starts, too late to change in this process.
    // The screen and the variable have to be in place before the fixture is built.
    testkit::inOwnProcess([] {
        const testkit::VirtualScreen screen;
        ::setenv("QT_QPA_PLATFORMTHEME", "gtk3", 1);
        Themed().TestBody();
    });
}

// The program is light on every desktop.
TEST_F(FileDialog, HasIconsThatCanBeSeen) {
    struct Case {
        const char* theme;
        QColor colour;  // of its icons
        bool isShown;
    };
    const testkit::TempFolder themes;
    // Search paths and theme names belong to the whole program, so they are put back at the end.
    const QStringList usualPaths = QIcon::themeSearchPaths();
    QIcon::setThemeSearchPaths({QString::fromStdString(themes.path().string())});
    // Nearly white icons would vanish on a light ground, so another picture has to replace them.
    // The grey ones can be seen and are kept.
    for (const Case& c : {Case{"dark", {0xEF, 0xF0, 0xF1}, false}, Case{"light", {0x9B, 0x9B, 0x9B}, true}}) {
        SCOPED_TRACE(c.theme);
        std::filesystem::create_directories(themes / c.theme / "16");
        std::ofstream(themes / c.theme / "index.theme")
            << "[Icon Theme]\nName=A\nDirectories=16\n[16]\nSize=16\nType=Scalable\nMinSize=8\nMaxSize=99\n";
        // The theme consists of this single icon, the one on the button that leads to the parent
        // folder.
        QImage icon(16, 16, QImage::Format_ARGB32);
        icon.fill(c.colour);
        ASSERT_TRUE(icon.save(QString::fromStdString(themes / c.theme / "16/go-up.png")));
        QIcon::setThemeName(c.theme);
        QTimer::singleShot(0, [&] {
            auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            const QIcon shown = dialog->findChild<QToolButton*>("toParentButton")->icon();
            // Without the theme's icon the button must still have one, not stay empty.
            ASSERT_FALSE(shown.isNull());
            // One pixel from the middle is enough, as the icon is filled with one colour.
            EXPECT_EQ(shown.pixmap(16).toImage().pixelColor(8, 8) == c.colour, c.isShown);
            dialog->reject();
        });
        KWFileDialogResult result;
        EXPECT_EQ(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, L"/usr", nullptr, nullptr), 0);
    }
    QIcon::setThemeSearchPaths(usualPaths);
    QIcon::setThemeName({});
    QIcon::setFallbackThemeName({});
}

// The mounts are made in a mount namespace of this process, over an empty /media. Without the
// right to do so the test is skipped.
TEST_F(FileDialog, HasSticksInItsSideBar) {
    // Where nobody else sees them.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        ::mount("none", "/media", "tmpfs", 0, nullptr) != 0)
        GTEST_SKIP() << "nothing can be mounted here";
    const auto mount = [](const char* name) {
        const std::string folder = std::string("/media/anna/") + name;
        std::filesystem::create_directories(folder);
        // A tmpfs ignores its source, so it can be given a name that looks like a device, as a
        // stick has.
        EXPECT_EQ(::mount("/dev/stick", folder.c_str(), "tmpfs", 0, nullptr), 0);
    };
    const testkit::TempFolder settings;
    // Qt's file dialog keeps its state in these settings, so they are moved to a temporary folder
    // to leave the user's own alone.
    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, settings.path().c_str());
    const auto nameWidth = [] { return QFileDialog().findChild<QTreeView*>()->columnWidth(0); };
    const int usualWidth = nameWidth();
    QSettings kept("QtProject");
    // The user's own shortcuts: the computer and one folder. The dialog may show sticks beside
    // them but must not save them.
    const QStringList own{"file:", "file:///usr"};
    kept.setValue("FileDialog/shortcuts", own);
    kept.setValue("FileDialog/sidebarWidth", 80);
    kept.sync();

    mount("CASE 17");
    QTimer::singleShot(0, [&] {
        auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        const auto* const bar = dialog->findChild<QListView*>("sidebar");
        const auto names = [bar] {
            QStringList names;
            for (int row = 1; row < bar->model()->rowCount(); ++row)  // below the computer
                names += bar->model()->index(row, 0).data().toString();
            return names;
        };
        EXPECT_EQ(dialog->directory().path(), "/usr");
        EXPECT_EQ(names(), QStringList({"usr", "CASE 17"}));
        // The kept width of 80 is too narrow for the names, so the bar has to widen by itself.
        runUntil([&] { return bar->width() > 80; });
        // This stick comes while the dialog is open and must show up without opening it again.
        mount("CASE 18");
        runUntil([&] { return names() == QStringList({"usr", "CASE 17", "CASE 18"}); });
        // Row 0 is the computer and row 1 "usr", so row 2 is the first stick.
        QTest::mouseClick(bar->viewport(), Qt::LeftButton, {},
                          bar->visualRect(bar->model()->index(2, 0)).center());
        EXPECT_EQ(::umount("/media/anna/CASE 18"), 0);
        runUntil([&] { return names() == QStringList({"usr", "CASE 17"}); });
        // Taking away the other stick must not lose the selection, or Return would choose another
        // folder.
        EXPECT_TRUE(bar->selectionModel()->isRowSelected(2, {}));
        QTest::keyClick(dialog, Qt::Key_Return);
    });
    KWFileDialogResult result;
    EXPECT_NE(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, L"/usr", nullptr, nullptr), 0);
    EXPECT_EQ(result.path, L"/media/anna/CASE 17");
    // Reads the settings again after the dialog has closed: neither the sticks nor the wider bar
    // may have got into what Qt's other file dialogs share.
    kept.sync();
    EXPECT_EQ(kept.value("FileDialog/shortcuts").toStringList(), own);
    EXPECT_EQ(kept.value("FileDialog/sidebarWidth").toInt(), 80);
    EXPECT_EQ(nameWidth(), usualWidth);
}

}  // namespace
