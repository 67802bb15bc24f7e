#include <gtest/gtest.h>

#include <QFile>
#include <QProcess>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

namespace fs = std::filesystem;

// The program in a folder of its own, steered by mouse and keyboard below a window manager.
class Program : public testing::Test {
protected:
    Program() {
        ::unsetenv("QT_QPA_PLATFORM");
        ::unsetenv("QT_SCALE_FACTOR");
        ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
        const QString ready = QString::fromStdString(temp_ / "ready");
        windowManager_.start(
            "openbox", {"--startup", "touch " + QString::fromStdString(testkit::quoted(temp_ / "ready"))});
        while (!QFile::exists(ready)) EXPECT_FALSE(windowManager_.waitForFinished(20)) << "openbox ended";
    }
    ~Program() override {
        program_.kill();
        program_.waitForFinished(-1);
        windowManager_.terminate();
        windowManager_.waitForFinished(-1);
    }

    void install(const char* name) {
        folder = temp_ / name;
        fs::create_directories(folder);
        for (const char* part : {"Vaultine", "Skin", "Style.css", "Lang_0.xml", "Lang_1.xml", "qt_zh_CN.qm"})
            fs::copy(fs::path(PROGRAM_FOLDER) / part, folder / part, fs::copy_options::recursive);
    }
    void start() {
        program_.setProcessChannelMode(QProcess::ForwardedChannels);
        program_.start(QString::fromStdString(folder / "Vaultine"), QStringList());
        ASSERT_TRUE(program_.waitForStarted(-1));
    }

    // Waits for the window with this title and does something to it until it is gone: a window that has just
    // come up may miss the first key.
    void close(const char* title, const QStringList& commands) {
        for (bool seen = false;;) {
            QProcess xdotool;
            xdotool.start(
                "xdotool",
                QStringList{"search", "--onlyvisible", "--name", title, "windowactivate"} + commands);
            ASSERT_TRUE(xdotool.waitForFinished(-1));
            const bool found = xdotool.exitCode() == 0;
            if (seen && !found) return;
            seen = seen || found;
            program_.waitForFinished(100);
            if (program_.state() == QProcess::NotRunning) return;
        }
    }
    // Until the program has ended: its exit code.
    int end() {
        program_.waitForFinished(-1);
        return program_.exitStatus() == QProcess::NormalExit ? program_.exitCode() : -1;
    }

    fs::path folder;

private:
    const testkit::TempFolder temp_;
    const testkit::VirtualScreen screen_;
    QProcess windowManager_;
    QProcess program_;
};

const QStringList kReturn{"key", "Return"};
// The button in the tool bar.
const QStringList kClose{"mousemove", "--window", "%1", "975", "20", "click", "1"};

TEST_F(Program, StartsAndEndsInAnyFolder) {
    install("Prüfung \"A\" & 录像");
    std::ofstream(folder / "debug.log");
    fs::resize_file(folder / "debug.log", (100 << 20) + 1);
    start();
    close("^Vaultine$", kClose);
    EXPECT_EQ(end(), 0);
    EXPECT_TRUE(fs::exists(folder / "config.xml"));
    EXPECT_FALSE(fs::exists(folder / "Index"));
    EXPECT_FALSE(fs::exists(folder / "debug.log"));
}

TEST_F(Program, RefusesAFolderThatItsStyleSheetCannotName) {
    install("disk #3");
    start();
    close("^Note$", kReturn);
    EXPECT_EQ(end(), 0);
    EXPECT_FALSE(fs::exists(folder / "config.xml"));  // there was no main window
}

TEST_F(Program, StartsWithoutAnIndexFolder) {
    install("program");
    std::ofstream(folder / "Index") << "a file";
    start();
    close("^Note$", kReturn);
    close("^Vaultine$", kClose);
    EXPECT_EQ(end(), 0);
    EXPECT_TRUE(fs::is_regular_file(folder / "Index"));
}

}  // namespace
