#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <QApplication>

namespace testkit {

// A test with an application object of its own, which draws into memory instead of onto a screen.
class QtTest : public testing::Test {
protected:
    QtTest() { application_.setQuitOnLastWindowClosed(false); }

    // Runs Qt's loop until the condition holds.
    template <typename Condition>
    void runUntil(Condition condition) {
        while (!condition()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }

private:
    // Before the application, which reads them.
    const int offscreen_ = ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    const int unscaled_ = ::unsetenv("QT_SCALE_FACTOR");
    int count_ = 1;
    char name_[5] = "test";
    char* arguments_[2] = {name_, nullptr};
    QApplication application_{count_, arguments_};
};

}  // namespace testkit
