/*
 * Checks the main window inside the test's own process: how closing waits for activities, that
 * controls without a text have a tool tip, how an exception is reported, and how the password
 * dialog hides and clears its field. The window tests stand on OwnSettings, so config.xml appears
 * in a temporary folder, and its existence tells whether closing got as far as saving. Where a
 * call blocks in an event loop, a timer set up beforehand does the checking and answering from
 * within that loop.
 */
#include "desktop/main/MainFrame.h"

#include <QAbstractButton>
#include <QLineEdit>
#include <QMessageBox>
#include <QTimer>
#include <QtTest/QTest>
#include <stdexcept>

#include "desktop/main/Failure.h"
#include "desktop/main/PasswordDlg.h"
#include "desktop/main/settings/SetDlg.h"
#include "desktop/main/tests/OwnSettings.h"
#include "desktop/map/MapDlg.h"

namespace {

class MainFrame : public OwnSettings {
protected:
    // With this set, Qt leaves exec() once the last visible window is closed; two tests below wait
    // in exec().
    MainFrame() { QApplication::setQuitOnLastWindowClosed(true); }
};

// Goes on running after Stop() until the test clears the flag, so that a test decides when an
// activity comes to rest.
struct Playback : IActivity {
    void Stop() override { stopped = true; }
    bool IsRunning() const override { return running; }
    bool stopped = false;
    bool running = true;
};

TEST_F(MainFrame, EndsWhenAllIsAtRest) {
    CMainFrameEventImp frame;
    const auto playback = std::make_shared<Playback>(), download = std::make_shared<Playback>();
    frame.AddActivity(playback);
    frame.AddActivity(download);
    // No pointer to it is kept here, and it would report running for good: if the frame owned it,
    // closing would wait for it.
    frame.AddActivity(std::make_shared<Playback>());  // gone by then
    QWidget other;
    other.show();

    frame.ContinueClose();  // nobody wants to close
    // Runs once exec() turns the event loop, and so shows that ContinueClose() alone has neither
    // hidden the window nor stopped anything.
    QTimer::singleShot(0, [&] {
        EXPECT_TRUE(static_cast<QWidget*>(frame.GetUIWnd())->isVisible());
        EXPECT_FALSE(playback->stopped);
        frame.GetDialog()->SendDlgMessage(16, 0, 0);
    });
    QTimer rest;
    QObject::connect(&rest, &QTimer::timeout, [&] {
        if (!download->stopped || !download->running) return;
        EXPECT_TRUE(playback->stopped);
        EXPECT_FALSE(static_cast<QWidget*>(frame.GetUIWnd())->isVisible());
        EXPECT_FALSE(other.isVisible());
        // The first tick that gets here ends playback and the second ends download, so the
        // settings must still be unwritten while one of the two runs.
        EXPECT_FALSE(std::filesystem::exists("config.xml"));
        (playback->running ? playback : download)->running = false;
        frame.ContinueClose();
    });
    rest.start(1);
    QApplication::exec();
    EXPECT_FALSE(download->running);
    EXPECT_TRUE(std::filesystem::exists("config.xml"));
}

TEST_F(MainFrame, DoesNotWaitForEver) {
    CMainFrameEventImp frame;
    const auto playback = std::make_shared<Playback>();
    frame.AddActivity(playback);
    frame.GetDialog()->SendDlgMessage(16, 0, 0);
    runUntil([&] { return playback->stopped; });
    // Called by hand in place of waiting for the timer. Playback still says that it runs, and yet
    // exec() has to return.
    static_cast<IKWDialogEvent&>(frame).OnDlgTimer(1);  // its time is over
    QApplication::exec();
    EXPECT_TRUE(std::filesystem::exists("config.xml"));
}

// Tables of controls are looked after by the compiler; these are all the others, too.
TEST_F(MainFrame, ControlsWithoutATextHaveAToolTip) {
    config.softwareuse = L"0";
    CMainFrameEventImp frame;
    CMapDlgEventImp map(nullptr);
    const CSetDlgEventImp settings(nullptr, map);
    int count = 0;
    // Hidden widgets are listed too, so it is enough to construct the windows without showing
    // them.
    for (const QWidget* each : QApplication::allWidgets()) {
        const auto* const button = qobject_cast<const QAbstractButton*>(each);
        const bool isToolkits = each->objectName().startsWith("qt_") || each->inherits("QTableCornerButton");
        // Buttons count when they have no text, sliders in any case.
        if (isToolkits || !(button ? button->text().isEmpty() : each->inherits("QSlider"))) continue;
        ++count;
        const QRect place = each->geometry();
        EXPECT_FALSE(each->toolTip().isEmpty()) << each->metaObject()->className() << " at " << place.x()
                                                << ", " << place.y() << ", " << place.width() << " wide";
    }
    // Without this the test would also pass if the loop had skipped everything.
    EXPECT_GT(count, 60);
}

TEST_F(MainFrame, TellsWhyItFailed) {
    QTimer answer;
    QString told;
    QObject::connect(&answer, &QTimer::timeout, [&] {
        auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!box) return;
        told = box->text();
        box->accept();
    });
    answer.start(1);
    testing::internal::CaptureStderr();
    EXPECT_EQ(RunGuarded([] { throw std::runtime_error("no such thing"); }), 1);
    EXPECT_TRUE(told.endsWith("\nno such thing")) << qPrintable(told);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("no such thing"), std::string::npos);
    EXPECT_EQ(RunGuarded([] {}), 0);
}

using PasswordDlg = testkit::QtTest;

TEST_F(PasswordDlg, AsksWithoutShowingIt) {
    BindKWApplication(qApp);
    CVerifierPasswordDlgEventImp dialog(nullptr);
    auto* const field = static_cast<QWidget*>(dialog.GetUIWnd())->findChild<QLineEdit*>();
    // 150 characters go in and 99 are expected back, which covers the length limit as well as the
    // hidden display.
    field->setText(QString(150, 'x'));
    EXPECT_EQ(field->displayText().count('x'), 0);
    EXPECT_EQ(dialog.GetPassword(), std::wstring(99, L'x'));
    dialog.ClearPassword();
    EXPECT_EQ(dialog.GetPassword(), L"");
}

}  // namespace
