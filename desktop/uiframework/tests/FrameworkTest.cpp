#include "desktop/uiframework/KWFramework.h"

#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QTimer>
#include <QTreeWidget>
#include <QtTest/QTest>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "desktop/uiframework/KWControls.h"
#include "desktop/uiframework/KWTimer.h"
#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWDesktopScale.h"
#include "desktop/uiframework/qt/KWTheme.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

using Framework = testkit::QtTest;

TEST_F(Framework, BindsTheApplication) {
    const std::wstring folder = QCoreApplication::applicationDirPath().toStdWString();
    tagRECT screen{1, 1, 1, 1};
    const auto askTooEarly = [&screen] {  // in a process in which no other test has bound one
        GetScreenRect(&screen);
        std::_Exit(screen.right == 0 && GetAppPath().empty() ? 0 : 1);
    };
    EXPECT_EXIT(askTooEarly(), testing::ExitedWithCode(0), "");

    BindKWApplication(qApp);
    EXPECT_EQ(GetAppPath(), folder);
    {
        const auto ask = [&] {
            for (int i = 0; i < 10'000; ++i) ASSERT_EQ(GetAppPath(), folder);
        };
        std::jthread first(ask), second(ask);
    }
    EXPECT_EQ(QDir::currentPath().toStdWString(), folder);
    EXPECT_EQ(GetModuleFilePath(), QCoreApplication::applicationFilePath().toStdWString());
    GetScreenRect(&screen);
    EXPECT_EQ(screen.right, QGuiApplication::primaryScreen()->geometry().width() - 1);

    const testkit::TempFolder temp;
    testkit::writeFile(temp / "Style.css", std::vector<std::uint8_t>{'Q', 'M', 'e', 'n', 'u', '{', '}'});
    LoadKWStyleSheet((temp / "Style.css").wstring());
    LoadKWStyleSheet((temp / "missing.css").wstring());
    EXPECT_EQ(qApp->styleSheet(), "QMenu{}");
}

TEST(DesktopScale, ComesInQuarters) {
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

TEST_F(Framework, NeverShortensAPath) {
    char out[5] = "old";
    Utf8ToLocal8Bit("/abc", out, sizeof out);
    EXPECT_STREQ(out, "/abc");
    Utf8ToLocal8Bit("/abcd", out, sizeof out);
    EXPECT_STREQ(out, "");
}

TEST_F(Framework, ReadsSkinTexts) {
    EXPECT_EQ(HexWTextToQColor(L"128AFA"), QColor(18, 138, 250));
    EXPECT_EQ(HexTextToQColor("128AF"), QColor(Qt::black));
    EXPECT_EQ(ColorRefToQColor(0xFA8A12), QColor(18, 138, 250));
    EXPECT_EQ(WTextToQRect(L"11, 49, 23, 14"), QRect(11, 49, 23, 14));
    EXPECT_EQ(WTextToQRect(L""), QRect());
    EXPECT_EQ(TextToRect("-28,7,20,15").right, -8);
    EXPECT_EQ(TextToQSize(" 20,30 "), QSize(20, 30));
    EXPECT_EQ(TextToQSize("20,30,"), QSize(0, 0));
    EXPECT_EQ(WTextToQString(nullptr), QString());
}

TEST_F(Framework, RunsOneTimerAtATime) {
    std::vector<int> ticks;
    CKWTimer timer;
    const auto note = [](int id, void* ticks) { static_cast<std::vector<int>*>(ticks)->push_back(id); };
    timer.Start(1, note, &ticks);
    const int id = timer.Start(1, note, &ticks);
    runUntil([&] { return ticks.size() == 3; });
    EXPECT_EQ(ticks, std::vector<int>(3, id));
    EXPECT_EQ(timer.Stop(), id);
    EXPECT_EQ(timer.Stop(), 0);
}

void askForFoldersAndFiles() {
    const testkit::TempFolder temp;
    const std::wstring folder = temp.path().wstring();
    const auto answer = [](bool accept) {
        QTimer::singleShot(0, [accept] {
            auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_NE(dialog, nullptr);
            accept ? QTest::keyClick(dialog, Qt::Key_Return) : QTest::keyClick(dialog, Qt::Key_Escape);
            if (dialog->isVisible()) dialog->reject();  // it refused
        });
    };
    KWFileDialogResult result{L"before"};
    answer(false);
    EXPECT_EQ(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, folder.c_str(), nullptr, nullptr), 0);
    EXPECT_EQ(result.path, L"before");
    answer(true);
    EXPECT_NE(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, folder.c_str(), nullptr, nullptr), 0);
    EXPECT_EQ(result.path, folder);
    answer(true);  // starts where the last folder was chosen
    EXPECT_NE(ShowKWFileDialog(&result, KW_SAVE_FILE, L"", L"cut.zav", nullptr), 0);
    EXPECT_EQ(result.path, folder + L"/cut.zav");

    testkit::writeFile(temp / "door.zav", {});
    struct Case {
        const char* typed;
        const wchar_t* chosen;
        bool isAsked;
    };
    for (const Case& c : {Case{"door", L"/door.zav", true}, Case{"front.door", L"/front.door.zav", false},
                          Case{"DOOR.ZAV", L"/DOOR.ZAV", false}}) {
        SCOPED_TRACE(c.typed);
        bool wasAsked = false;
        QTimer::singleShot(0, [&] {
            auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_NE(dialog, nullptr);
            dialog->findChild<QLineEdit*>()->setText(c.typed);
            QTimer::singleShot(0, [&] {
                auto* const question = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
                wasAsked = question != nullptr;
                if (question) question->button(QMessageBox::Yes)->click();
            });
            QTest::keyClick(dialog, Qt::Key_Return);
        });
        EXPECT_NE(ShowKWFileDialog(&result, KW_SAVE_FILE, folder.c_str(), L"cut.zav", nullptr), 0);
        QCoreApplication::processEvents();  // without a question, the look for it is still to come
        EXPECT_EQ(result.path, folder + c.chosen);
        EXPECT_EQ(wasAsked, c.isAsked);
    }

    std::filesystem::remove_all(temp.path());  // as when a stick is unplugged
    answer(true);
    EXPECT_NE(ShowKWFileDialog(&result, KW_CHOOSE_FOLDER, folder.c_str(), nullptr, nullptr), 0);
    EXPECT_EQ(result.path, QCoreApplication::applicationDirPath().toStdWString());
}

TEST_F(Framework, AsksForFoldersAndFiles) { askForFoldersAndFiles(); }

// With the theme that Qt has for GNOME and its relatives. GTK ends its process when the screen goes.
TEST(DesktopTheme, LeavesFileDialogsAsTheyAre) {
    struct Themed : testkit::QtTest {
        void TestBody() override {
            EXPECT_EQ(QFileDialog().findChild<QLineEdit*>(), nullptr) << "the theme is not installed";
            askForFoldersAndFiles();
        }
    };
    const auto ask = [] {
        const testkit::VirtualScreen screen;
        ::setenv("QT_QPA_PLATFORMTHEME", "gtk3", 1);
        Themed().TestBody();
        std::_Exit(testing::Test::HasFailure());
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(ask(), testing::ExitedWithCode(0), "");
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
    const auto ringAt = [&](const QPushButton& button) { return isDark(button.pos() - QPoint(2, 2)); };
    first.setFocus(Qt::MouseFocusReason);
    EXPECT_FALSE(ringAt(first));
    QTest::keyClick(&first, Qt::Key_Tab);
    EXPECT_TRUE(ringAt(second));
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
    widget->expandAll();
    QTest::mouseClick(widget->viewport(), Qt::LeftButton, {},
                      widget->visualItemRect(static_cast<QTreeWidgetItem*>(channel)).center());
    EXPECT_EQ(treeSink.clicked, channel);
    EXPECT_EQ(treeSink.id, 9u);
    tree->DeleteItem(disk);
    EXPECT_EQ(widget->topLevelItemCount(), 0);
}

}  // namespace
