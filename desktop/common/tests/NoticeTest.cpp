/*
 * Tests message boxes, notification panels and RunBeside on real Qt windows driven by a GUI
 * message loop. A window is found by the exact text of one of its labels and then gets synthetic
 * keys and clicks. Where a call blocks, the test arranges the answer first, by timer or posted
 * task, and it runs while the call waits. A test that leaves a window open would disturb a later
 * search for the same text.
 */
#include "desktop/common/Notice.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <QtTest/QTest>
#include <semaphore>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/common/RunBeside.h"
#include "desktop/uiframework/KWFramework.h"
#include "testkit/QtTest.h"

namespace {

using namespace LumaplayBase;

// With the program's own skin and the GUI loop.
class Notices : public testkit::QtTest {
protected:
    // `loop` is declared last but is already built when this body runs, so it can be registered
    // here.
    Notices() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        CKWMessageLoopManager::GetInstance()->RegisterLoop(loop, ML_MAIN);
    }
    ~Notices() override { CKWMessageLoopManager::GetInstance()->StopAllLoops(); }

    // Returns at once; the call runs when the loop gets to it. What it captures by reference must
    // live until then.
    void post(std::function<void()> call) {
        loop->PostTask(std::make_shared<CKWConcreteTask<int>>(std::move(call)));
    }

    // The window with this text in it; null when none shows it.
    static QWidget* showing(const QString& text) {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            // A closed window may still exist as an object, so hidden ones count as gone.
            if (!window->isVisible()) continue;
            for (const QLabel* label : window->findChildren<QLabel*>())
                if (label->text() == text) return window;
        }
        return nullptr;
    }
    QWidget* wait(const QString& text) {
        runUntil([&] { return showing(text) != nullptr; });
        return showing(text);
    }
    // Does something to the next box that shows this text, while somebody waits for it.
    template <typename Action>
    void whenShown(const QString& text, Action action) {
        // The timer fires once events are processed, which is inside the blocking call that the
        // test makes next. Text and action are copied, but what the action itself captured by
        // reference must still be there.
        QTimer::singleShot(0, qApp, [=, this] { action(wait(text)); });
    }

    const std::shared_ptr<CKWMessageLoop> loop = CreateMessageLoop(LoopKind::Gui);
};

void escape(QWidget* window) { QTest::keyClick(window, Qt::Key_Escape); }

TEST_F(Notices, BoxAnswersHowItWasClosed) {
    struct Case {
        const char* name;
        MessageButtons buttons;
        int result;
        void (*close)(QWidget*);
    };
    // Buttons are told apart by their order among the children: 0 is OK, 1 the one in the title, 2
    // Cancel. Building the box in another order breaks the cases below. Being static, the helpers
    // need no capture, so the cases can stay plain function pointers.
    static const auto click = [](QWidget* window, int button) {
        QTest::mouseClick(window->findChildren<QPushButton*>().at(button), Qt::LeftButton);
    };
    // Where the keyboard is.
    static const auto pressReturn = [](QWidget* window) {
        QTest::keyClick(window->focusWidget() ? window->focusWidget() : window, Qt::Key_Return);
    };
    // 1 means OK and 2 means anything else, even for a box that has no Cancel. With cancelOk,
    // Return gives 2, so that a hasty key erases nothing.
    for (const Case& c :
         {Case{"OK", MessageButtons::ok, 1, [](QWidget* box) { click(box, 0); }},
          Case{"title", MessageButtons::ok, 2, [](QWidget* box) { click(box, 1); }},
          Case{"Cancel", MessageButtons::okCancel, 2, [](QWidget* box) { click(box, 2); }},
          Case{"Return", MessageButtons::ok, 1, [](QWidget* box) { QTest::keyClick(box, Qt::Key_Return); }},
          Case{"Escape", MessageButtons::okCancel, 2, escape},
          Case{"Return on a question", MessageButtons::okCancel, 1, pressReturn},
          Case{"Return before what can't be undone", MessageButtons::cancelOk, 2, pressReturn},
          Case{"OK before it", MessageButtons::cancelOk, 1, [](QWidget* box) { click(box, 0); }}}) {
        SCOPED_TRACE(c.name);
        // Must come before ShowMessageDialog, which returns only when the box has been closed.
        whenShown("Erase?", [&](QWidget* box) {
            EXPECT_EQ(box->size(), QSize(350, 132));
            EXPECT_NE(showing("Disk"), nullptr);
            c.close(box);
        });
        EXPECT_EQ(ShowMessageDialog(L"Erase?", L"Disk", nullptr, c.buttons), c.result);
    }
}

TEST_F(Notices, BoxGrowsWithItsText) {
    // 600 characters without a space: the text has to wrap inside what would count as one word.
    const std::wstring text(600, L'录');
    whenShown(QString::fromStdWString(text), [](QWidget* box) {
        EXPECT_GT(box->height(), 400);
        // The buttons must move down with the lower edge, or the user couldn't reach them.
        for (const QPushButton* button : box->findChildren<QPushButton*>())
            EXPECT_TRUE(box->rect().contains(button->geometry()));
        escape(box);
    });
    ShowMessageDialog(text.c_str(), nullptr, nullptr);
}

TEST_F(Notices, PanelGrowsWithItsText) {
    for (const int lines : {2, 12, 40}) {
        std::wstring text = L"first";
        for (int i = 0; i < lines; ++i) text += L"\n/dev/sd" + std::to_wstring(i);
        ShowNotification(text.c_str(), 0);
        QWidget* const panel = showing(QString::fromStdWString(text));
        ASSERT_NE(panel, nullptr);
        EXPECT_TRUE(panel->rect().contains(panel->findChildren<QLabel*>().last()->geometry())) << lines;
        // Checks both directions: 3 lines of text must stay within 200 pixels, 13 and 41 must go
        // beyond.
        EXPECT_EQ(panel->height() > 200, lines > 2);
        panel->close();
    }
}

TEST_F(Notices, TasksGoOnBehindThem) {
    for (const auto& [name, show] :
         {std::pair<const char*, void (*)()>{"notice", [] { ShowNotificationModal(L"Busy", 0); }},
          {"box", [] { ShowMessageDialog(L"Busy", L"", nullptr); }}}) {
        SCOPED_TRACE(name);
        bool returned = false, closed = false;
        // Called from a task, the notice doesn't block: it returns with nothing on the screen yet,
        // and the window comes up later.
        post([&, show = show] {
            show();
            returned = true;
            EXPECT_EQ(showing("Busy"), nullptr);
        });
        // Tasks keep coming until one of them sees the notice.
        const std::function<void()> next = [&] {
            // This task was posted behind the first, so that one must be through already, whether
            // or not the notice is up.
            EXPECT_TRUE(returned);
            QWidget* const window = showing("Busy");
            // Posts itself again until the window is there. The copies refer to the local `next`,
            // which lives until runUntil has seen `closed`.
            if (!window) return post(next);
            escape(window);
            closed = true;
        };
        post(next);
        runUntil([&] { return closed; });
        EXPECT_EQ(showing("Busy"), nullptr);
    }
}

TEST_F(Notices, NobodyIsHeldUpBySlowFolders) {
    EXPECT_TRUE(RunBeside([] {}, nullptr));
    for (const bool givesUp : {false, true}) {
        // Shared, because work that was given up still waits on it after RunBeside has returned.
        const auto folder = std::make_shared<std::binary_semaphore>(0);
        QTimer look;
        // The box comes only after a moment, so the timer looks for it again and again, and stops
        // before it acts to act just once.
        QObject::connect(&look, &QTimer::timeout, [&] {
            QWidget* const box = showing("Waiting for the folder...");
            if (!box) return;
            look.stop();
            if (givesUp) return escape(box);
            post([=] { folder->release(); });  // tasks go on
        });
        look.start(1);
        EXPECT_EQ(RunBeside([=] { folder->acquire(); }, nullptr), !givesUp);
        EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
        // Lets abandoned work end. In the other pass the count went from 0 to 1 and back to 0, so
        // this release stays within the one that the semaphore can hold.
        folder->release();
    }
}

TEST_F(Notices, NewOneReplacesTheOldAndHasItsOwnTime) {
    ShowNotification(L"first", 1);
    ShowNotification(L"second", 0);
    EXPECT_EQ(showing("first"), nullptr);
    // The first panel's time runs out meanwhile; it must not take the second panel with it.
    QTest::qWait(50);
    QWidget* const panel = showing("second");
    ASSERT_NE(panel, nullptr);
    EXPECT_TRUE(panel->rect().contains(panel->findChildren<QLabel*>().last()->geometry()));

    whenShown("third", [](QWidget*) { ShowNotification(L"fourth", 1); });
    ShowNotificationModal(L"third", 0);  // returns when the fourth has had its time
    EXPECT_FALSE(panel->isVisible());
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
}

TEST_F(Notices, NothingComesUpAtTheEnd) {
    bool done = false;
    // The box is put off until the task is over, and by then EndNotices has forbidden it.
    post([] {
        ShowMessageDialog(L"late", L"", nullptr);
        EndNotices();
    });
    post([&] { done = true; });
    runUntil([&] { return done; });
    ShowNotification(L"late", 0);
    ShowNotificationModal(L"late", 0);
    // A question that can't be shown is answered with 2, Cancel, so nothing goes ahead without
    // consent.
    EXPECT_EQ(ShowMessageDialog(L"late", L"", nullptr, MessageButtons::okCancel), 2);
    EXPECT_EQ(showing("late"), nullptr);
}

}  // namespace
