/*
 * Exercises the process-wide side of the framework: binding the running application, the desktop's
 * scale, the fonts and colours, and then text parsing, the timer, the focus ring, trees and child
 * windows. Tests that set environment variables and build their own QApplication run through
 * testkit::inOwnProcess, so that their settings do not reach the tests sharing the fixture's
 * application. Order matters in such a process: the environment comes first, then OnScreen, which
 * chooses the platform and creates the application, and then InitKWFramework.
 */
#include "desktop/uiframework/KWFramework.h"

#include <QDir>
#include <QMenu>
#include <QPushButton>
#include <QScreen>
#include <QStyle>
#include <QTreeWidget>
#include <QtTest/QTest>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <thread>

#include "desktop/uiframework/KWControls.h"
#include "desktop/uiframework/KWTimer.h"
#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWDesktopScale.h"
#include "desktop/uiframework/qt/KWTheme.h"
#include "testkit/OwnProcess.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

using Framework = testkit::QtTest;

TEST_F(Framework, BindsTheApplication) {
    const std::wstring folder = QCoreApplication::applicationDirPath().toStdWString();
    // Starts as ones, so that a right edge of 0 below must have been written by GetScreenRect and
    // is not merely left over.
    tagRECT screen{1, 1, 1, 1};
    const auto askTooEarly = [&screen] {  // in a process in which no other test has bound one
        GetScreenRect(&screen);
        std::_Exit(screen.right == 0 && GetAppPath().empty() ? 0 : 1);
    };
    // The lambda runs in a child process, so its _Exit ends that child alone, and the status is
    // its one way of answering: 0 if the rectangle was emptied and the path was empty.
    EXPECT_EXIT(askTooEarly(), testing::ExitedWithCode(0), "");

    BindKWApplication(qApp);
    EXPECT_EQ(GetAppPath(), folder);
    {
        // Two threads ask at the same time. A failing ASSERT_EQ leaves just this lambda, and the
        // jthreads join at the closing brace, so folder outlives both of them.
        const auto ask = [&] {
            for (int i = 0; i < 10'000; ++i) ASSERT_EQ(GetAppPath(), folder);
        };
        std::jthread first(ask), second(ask);
    }
    EXPECT_EQ(QDir::currentPath().toStdWString(), folder);
    EXPECT_EQ(GetModuleFilePath(), QCoreApplication::applicationFilePath().toStdWString());
    GetScreenRect(&screen);
    // The right edge is the last column of the screen, not the one after it: a width of 1920 gives
    // 1919.
    EXPECT_EQ(screen.right, QGuiApplication::primaryScreen()->geometry().width() - 1);

    const testkit::TempFolder temp;
    testkit::writeFile(temp / "Style.css", std::vector<std::uint8_t>{'Q', 'M', 'e', 'n', 'u', '{', '}'});
    LoadKWStyleSheet(testkit::wide(temp / "Style.css"));
    // A file that cannot be read leaves the sheet loaded before it in place, as the last check
    // shows.
    LoadKWStyleSheet(testkit::wide(temp / "missing.css"));
    EXPECT_EQ(qApp->styleSheet(), "QMenu{}");
}

TEST(DesktopScale, ComesInQuarters) {
    // The scale is the dpi over the usual 96, brought to a quarter: 120 / 96 = 1.25, and 100 / 96
    // = 1.04 becomes 1. It does not go below 1 (72 / 96 = 0.75), and an absent or unreadable
    // number counts as 1.
    const std::pair<const char*, double> cases[] = {
        {"", 1},
        {"Xft.antialias:\t1\n", 1},
        {"Xft.dpi:\t100\n", 1},
        {"Xft.dpi:\t72", 1},
        {"Xft.dpi:\tlarge\n", 1},
        {"Xcursor.size:\t24\nXft.dpi:\t120\nXft.rgba:\trgb\n", 1.25},
        {"Xft.dpi:144", 1.5},
        {"Xft.dpi: 192\n", 2},
    };
    for (const auto& [resources, scale] : cases) EXPECT_EQ(KWScaleOfResources(resources), scale) << resources;
}

// An application on the screen, with all that its desktop wants of it.
class OnScreen {
public:
    // The platform has to be chosen before the application exists, since Qt loads its platform
    // plugin while constructing it. That is why application_ is an optional, filled here and not
    // in the initializers.
    OnScreen() {
        ChooseKWPlatform();
        application_.emplace(count_, arguments_);
    }

private:
    // Initialized before the constructor's body, so both variables are settled by the time a
    // platform is chosen.
    const bool plain_ = qputenv("QT_XCB_GL_INTEGRATION", "none") && qunsetenv("QT_QPA_PLATFORM");
    // QApplication keeps references to the count and the argument array, so they must outlive it.
    // Declared ahead of application_, they are destroyed after it.
    int count_ = 1;
    char name_[5] = "test";
    char* arguments_[2] = {name_, nullptr};
    std::optional<QApplication> application_;
};

TEST(DesktopScale, IsTheSameForAllWhoeverSetsIt) {
    const std::pair<const char*, const char*> settings[] = {{"QT_SCALE_FACTOR", ""},
                                                            {"QT_SCALE_FACTOR", "2"},
                                                            {"QT_SCREEN_SCALE_FACTORS", "2"},
                                                            {"QT_AUTO_SCREEN_SCALE_FACTOR", "1"}};
    for (const auto& [name, value] : settings) {
        SCOPED_TRACE(name);
        // Qt reads these variables while the application is built, so a case cannot follow another
        // one in the same process.
        testkit::inOwnProcess([&] {
            testkit::VirtualScreen screen;
            screen.setResources("Xft.dpi:\t192\n");
            qputenv(name, value);
            const OnScreen application;
            InitKWFramework();
            // 192 / 96 = 2, whichever variable is set. A factor of 2 from the environment must not
            // multiply with it to 4.
            EXPECT_EQ(qApp->devicePixelRatio(), 2);
            EXPECT_EQ(QApplication::style()->pixelMetric(QStyle::PM_SmallIconSize), 16);
        });
    }
}

void keepTheLook() {
    const testkit::VirtualScreen screen;
    const testkit::TempFolder folder;
    // Size 40 is far from the framework's own, so a menu that takes the desktop's font is easy to
    // tell.
    std::ofstream(folder / "kdeglobals") << "[General]\nmenuFont=Inter,40,-1,5,50,0,0,0,0,0\n";
    std::ofstream(folder / "Style.css") << "QMenu { margin: 0 }";
    for (const auto& [name, value] : {std::pair("XDG_CONFIG_HOME", folder.path().c_str()),
                                      {"QT_QPA_PLATFORMTHEME", "kde"},
                                      {"KDE_SESSION_VERSION", "5"}})
        qputenv(name, value);
    const OnScreen application;
    // Proves that the desktop's theme is really in force. Without this, the checks below could
    // pass with nothing to resist.
    ASSERT_EQ(QApplication::font("QMenu").pointSize(), 40);
    // Builds a new menu for each question, as a menu takes its font and palette when it is
    // polished; ensurePolished does that without showing it.
    const auto isOurs = [] {
        QMenu menu;
        menu.ensurePolished();
        return menu.font().family() == theme::kFont && menu.font().pixelSize() == theme::kFontPixels &&
               menu.palette().color(QPalette::Window) == theme::kGround && qApp->findChild<QStyle*>("fusion");
    };
    InitKWFramework();
    BindKWApplication(qApp);
    LoadKWStyleSheet(testkit::wide(folder / "Style.css"));
    EXPECT_TRUE(isOurs());
    // The user chooses others meanwhile.
    QApplication::setFont(QFont("DejaVu Sans", 40));
    QApplication::setPalette(Qt::black);
    EXPECT_TRUE(isOurs());
    // The look may come back after a style change by way of the event loop, so the loop below
    // sleeps until events arrive and asks again. If the look did not return, the test would hang
    // here and not fail.
    QApplication::setStyle("Windows");
    while (!isOurs()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

TEST(OtherDesktops, ChangeNothingOfTheLook) { testkit::inOwnProcess(keepTheLook); }

// Four characters and the terminator fill the 5 bytes exactly. One character more leaves an empty
// text, because a path cut to "/abc" could name another file.
TEST_F(Framework, NeverShortensAPath) {
    char out[5] = "old";
    Utf8ToLocal8Bit("/abc", out, sizeof out);
    EXPECT_STREQ(out, "/abc");
    Utf8ToLocal8Bit("/abcd", out, sizeof out);
    EXPECT_STREQ(out, "");
}

TEST_F(Framework, ReadsSkinTexts) {
    // The digits stand in the order red, green, blue: 12 is 18, 8A is 138, FA is 250. A text of
    // five digits gives black, and the number below holds the same colour with red in its lowest
    // byte.
    EXPECT_EQ(HexWTextToQColor(L"128AFA"), QColor(18, 138, 250));
    EXPECT_EQ(HexTextToQColor("128AF"), QColor(Qt::black));
    EXPECT_EQ(ColorRefToQColor(0xFA8A12), QColor(18, 138, 250));
    EXPECT_EQ(WTextToQRect(L"11, 49, 23, 14"), QRect(11, 49, 23, 14));
    EXPECT_EQ(WTextToQRect(L""), QRect());
    // The text gives left, top, width and height, so right is -28 + 20 = -8.
    EXPECT_EQ(TextToRect("-28,7,20,15").right, -8);
    EXPECT_EQ(TextToQSize(" 20,30 "), QSize(20, 30));
    // A comma too many spoils the whole text: the size is 0, 0 and not the 20, 30 read before it.
    EXPECT_EQ(TextToQSize("20,30,"), QSize(0, 0));
    EXPECT_EQ(WTextToQString(nullptr), QString());
}

TEST_F(Framework, RunsOneTimerAtATime) {
    std::vector<int> ticks;
    CKWTimer timer;
    const auto note = [](int id, void* ticks) { static_cast<std::vector<int>*>(ticks)->push_back(id); };
    timer.Start(1, note, &ticks);
    // Starting again replaces the first timer, so the three ticks awaited below must carry the
    // second id alone.
    const int id = timer.Start(1, note, &ticks);
    runUntil([&] { return ticks.size() == 3; });
    EXPECT_EQ(ticks, std::vector<int>(3, id));
    // Stop returns the id of the timer it ended, and 0 when none is running.
    EXPECT_EQ(timer.Stop(), id);
    EXPECT_EQ(timer.Stop(), 0);
}

TEST_F(Framework, ShowsWhereTheKeyboardIs) {
    InitKWFramework();
    QWidget window;
    window.resize(200, 200);
    QPushButton first(&window), second(&window);
    first.setGeometry(20, 20, 60, 20);
    second.setGeometry(20, 60, 60, 20);
    window.show();
    QApplication::setActiveWindow(&window);
    const auto isDark = [&](QPoint at) {
        return window.grab().toImage().pixelColor(at) == theme::kDeepPressed;
    };
    // The ring lies outside the button, so the point looked at is 2 pixels up and left of its
    // corner: (18, 18) for a button at (20, 20).
    const auto ringAt = [&](const QPushButton& button) { return isDark(button.pos() - QPoint(2, 2)); };
    first.setFocus(Qt::MouseFocusReason);
    EXPECT_FALSE(ringAt(first));
    QTest::keyClick(&first, Qt::Key_Tab);
    EXPECT_TRUE(ringAt(second));
    // The ring must follow a button that moves while it has the focus, here to (58, 98).
    second.move(60, 100);
    EXPECT_TRUE(ringAt(second));
    second.move(0, 0);  // there is no room outside
    EXPECT_TRUE(isDark({1, 1}));
    QTest::mouseClick(&first, Qt::LeftButton);
    EXPECT_FALSE(ringAt(second));
}

TEST_F(Framework, HasTreesAndChildWindows) {
    struct : IKWTreeCtrlEvent {
        int OnItemClick(void* item, unsigned id) override { return clicked = item, this->id = id, 1; }
        void* clicked = nullptr;
        unsigned id = 0;
    } treeSink;
    IKWChildWndEvent childSink;
    QWidget parent;
    CKWChildWnd* const child = CreateKWChildWnd(&childSink);
    child->Create(L"", KW_STYLE_VISIBLE, {0, 0, 100, 100}, &parent, 1);
    EXPECT_EQ(childSink.GetUIWnd(), child);

    CKWTreeCtrl* const tree = CreateKWTreeCtrl(&treeSink);
    tree->Create(KW_STYLE_VISIBLE, {0, 0, 100, 100}, &parent, 9);
    void* const disk = tree->InsertItem(L"Disk", nullptr);
    void* const channel = tree->InsertItem(L"Channel 1", disk);
    auto* const widget = parent.findChild<QTreeWidget*>();
    // An item under a closed parent has no rectangle to click, so the tree is opened first.
    widget->expandAll();
    QTest::mouseClick(widget->viewport(), Qt::LeftButton, {},
                      widget->visualItemRect(static_cast<QTreeWidgetItem*>(channel)).center());
    EXPECT_EQ(treeSink.clicked, channel);
    EXPECT_EQ(treeSink.id, 9u);
    // Deleting the disk takes its channel along.
    tree->DeleteItem(disk);
    EXPECT_EQ(widget->topLevelItemCount(), 0);
}

}  // namespace
