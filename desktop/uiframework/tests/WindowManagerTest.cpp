/*
 * Runs real windows on a virtual X screen under openbox and drives them with xdotool, so that
 * moving, activation, modal runs, maximizing and resizing pass through the window manager. Openbox
 * has to be up and the environment set before the application starts. Since the window manager
 * answers in its own time, the steps wait for a state by running the event loop instead of
 * checking at once.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QFile>
#include <QImage>
#include <QProcess>
#include <QPushButton>
#include <QScreen>
#include <QWidget>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

struct Sink : IKWDialogEvent {
    int Dlg_OnInitDialog(bool) override { return 1; }
    void OnDlgKeyDown(unsigned, unsigned pressed) override { key = pressed; }
    void OnDlgNcActivate(int on) override { active = on; }
    void OnDlgSize(unsigned, int&, int&) override { wasZoomed = widget()->isMaximized(); }
    QWidget* widget() const { return static_cast<QWidget*>(GetUIWnd()); }

    unsigned key = 0;
    bool active = false;
    bool wasZoomed = false;  // when it was told last
};

// Sleeps until events arrive and looks again after them, without a deadline: a state that never
// comes hangs the test.
template <typename Condition>
void runUntil(Condition condition) {
    while (!condition()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// Mouse and keyboard as a user has them: they go through the X server and the window manager.
void input(const char* commands) {
    // Blocks without running the application's event loop, so the windows see this input only when
    // the caller processes events afterwards. A failed ASSERT leaves just this function, not the
    // test.
    QProcess xdotool;
    xdotool.start("xdotool", QString(commands).split(' '));
    ASSERT_TRUE(xdotool.waitForFinished(60'000)) << "xdotool";
    ASSERT_EQ(xdotool.exitCode(), 0);
}

TEST(WindowManager, LetsWindowsBeMovedActivatedAndRunModally) {
    const testkit::TempFolder folder;
    const testkit::VirtualScreen screen;
    const QString ready = QString::fromStdString(folder / "ready");
    QProcess openbox;
    // Openbox runs the startup command itself, so the file tells that it is up. The 20 ms wait is
    // both the pause between looks and the check that it hasn't ended.
    openbox.start("openbox",
                  {"--startup", QString::fromStdString("touch " + testkit::quoted(folder / "ready"))});
    while (!QFile::exists(ready)) ASSERT_FALSE(openbox.waitForFinished(20)) << "openbox ended";

    // The test doesn't need it, and the libraries behind it never give some memory back.
    qputenv("QT_XCB_GL_INTEGRATION", "none");
    qunsetenv("QT_QPA_PLATFORM");
    // A scale factor would make Qt's coordinates differ from the pixels that xdotool uses.
    qunsetenv("QT_SCALE_FACTOR");
    ChooseKWPlatform();
    int count = 1;
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    {
        QApplication application(count, arguments);
        EXPECT_EQ(QApplication::platformName(), "xcb");
        QImage(148, 140, QImage::Format_RGB32).save(QString::fromStdString(folder / "Frame.png"));
        SetKWSkinPath((testkit::wide(folder.path()) + L"/").c_str());
        DialogStyle style;
        style.frameImage = L"Frame.png";
        style.caption = L"0,0,0,30";

        Sink mainSink, dialogSink;
        CKWDialog* const main = CreateKWMainWnd(&mainSink, nullptr);
        main->SetSkin(&style);
        main->MoveWindow(100, 100, 400, 300);
        main->ShowWindow(1);
        main->ActiveWindow();
        runUntil([&] { return mainSink.active; });
        // The press is 10 below the window's top, within the caption. From there to the release
        // the pointer goes 200 right and 50 down, which takes the window from (100, 100) to (300,
        // 150).
        input("mousemove 150 110 mousedown 1 mousemove 200 130 mousemove 350 160 mouseup 1");
        runUntil([&] { return mainSink.widget()->pos() == QPoint(300, 150); });

        const QRect place = mainSink.widget()->geometry();
        for (const bool on : {true, false}) {
            main->MacShowMaximize(on);
            const QRect wanted = on ? mainSink.widget()->screen()->availableGeometry() : place;
            runUntil([&] { return mainSink.widget()->geometry() == wanted; });
            EXPECT_EQ(main->IsDlgZoomed(), on);
            EXPECT_EQ(mainSink.wasZoomed, on);
        }

        CKWDialog* const dialog = CreateKWDialog(&dialogSink, mainSink.GetUIWnd(), 0);
        dialog->SetSkin(&style);
        dialog->MoveWindow(0, 0, 200, 150);
        // Queued, because DoModalDlg blocks: this runs inside its loop and ends it with MFCOK.
        QMetaObject::invokeMethod(
            dialogSink.widget(),
            [&] {
                runUntil([&] { return dialogSink.active && !mainSink.active; });
                input("key Return");
                runUntil([&] { return dialogSink.key == KW_KEY_RETURN; });
                dialog->MFCOK();
            },
            Qt::QueuedConnection);
        EXPECT_EQ(dialog->DoModalDlg(), 1);
        runUntil([&] { return mainSink.active; });

        dialog->VariableSize(true);
        dialog->MoveWindow(100, 100, 200, 150);
        auto* const control = new QPushButton(dialogSink.widget());
        control->setGeometry(0, 30, 200, 120);  // up to the edges
        bool clicked = false;
        QObject::connect(control, &QPushButton::clicked, [&] { clicked = true; });
        control->show();
        dialog->ShowWindow(1);
        runUntil([&] { return dialogSink.active; });
        // Until the window manager has taken over. It may still be at work on the window when the first press
        // comes.
        while (dialogSink.widget()->size() == QSize(200, 150)) {
            // The window ends at (300, 250), so the press is 2 from its lower right corner, on top
            // of the button. Releasing first ends the attempt of the round before.
            input("mouseup 1 mousemove 298 248 mousedown 1");
            QApplication::processEvents();
            input("mousemove 310 260 mousemove 330 290");
            QApplication::processEvents();
        }
        EXPECT_EQ(dialogSink.widget()->pos(), QPoint(100, 100));
        input("mouseup 1");
        while (!clicked) {  // until it has let go
            input("mousemove 150 170 click 1");
            QApplication::processEvents();
        }
        // Takes the dialog, its child, along, and has to come while the application still exists.
        DestroyKWMainWnd(main);
    }
    openbox.terminate();
    openbox.waitForFinished();
}

}  // namespace
