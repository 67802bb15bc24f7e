#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QFile>
#include <QProcess>
#include <QStyleHints>
#include <QTimer>

#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace testkit {

// A test on a desktop of its own: a screen, a window manager, and a mouse and a keyboard as a user has them.
class DesktopTest : public testing::Test {
protected:
    explicit DesktopTest(int width = 1280, int height = 720) : screen(width, height) {
        application_.styleHints()->setMouseDoubleClickInterval(0);
        application_.setQuitOnLastWindowClosed(true);  // another test may have changed it for the process
    }
    ~DesktopTest() override {
        manager_.process.terminate();
        manager_.process.waitForFinished();
    }

    // Runs Qt's loop until the condition holds. What stands on the screen may change without any event.
    template <typename Condition>
    void runUntil(Condition condition) {
        QTimer ticks;
        ticks.start(10);
        while (!condition()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }

    // Commands of xdotool. They go through the X server and the window manager.
    void input(const QString& commands) {
        QProcess xdotool;
        xdotool.start("xdotool", commands.split(' '));
        ASSERT_TRUE(xdotool.waitForFinished(60'000)) << "xdotool";
        ASSERT_EQ(xdotool.exitCode(), 0);
    }
    // After a click that has come: makes a double click of it however slow the machine is. Other clicks never
    // are one, and window managers lose some of those that follow each other too fast.
    template <typename Condition>
    void clickAgain(Condition came) {
        application_.styleHints()->setMouseDoubleClickInterval(600'000);
        input("click 1");
        runUntil(came);
        application_.styleHints()->setMouseDoubleClickInterval(0);
    }

    const TempFolder folder;
    const VirtualScreen screen;

private:
    struct Manager {
        explicit Manager(const TempFolder& folder) {
            const std::string ready = (folder / "ready").string();
            process.start("openbox",
                          {"--startup", QString::fromStdString("touch " + testkit::quoted(ready))});
            while (!QFile::exists(QString::fromStdString(ready)))
                if (process.waitForFinished(20)) throw std::runtime_error("openbox ended");
            // Tests don't need it, and the libraries behind it never give some memory back.
            qputenv("QT_XCB_GL_INTEGRATION", "none");
            qputenv("QT_QPA_PLATFORM", "xcb");
            qunsetenv("QT_SCALE_FACTOR");
        }
        QProcess process;
    } manager_{folder};
    int count_ = 1;
    char name_[5] = "test";
    char* arguments_[2] = {name_, nullptr};
    QApplication application_{count_, arguments_};
};

}  // namespace testkit
