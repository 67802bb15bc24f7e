/*
 * Runs the installed program as a process of its own and steers it through xdotool. A test calls
 * install(), which sets `place`, then start(), then repeat() or close() with a window title and
 * commands, and mostly end() for the exit code. The outcome is judged from outside, by the windows
 * on the screen and the files that appear or vanish. Input can get lost, so sending and waiting
 * alternate until a condition holds or the process is gone.
 */
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>

#include "testkit/DesktopTest.h"

namespace {

namespace fs = std::filesystem;

// The program, installed into a folder of its own and steered by mouse and keyboard.
class Program : public testkit::DesktopTest {
protected:
    // A test may leave the program running, by a failure or on purpose. It is gone before QProcess
    // and the base class are destroyed.
    ~Program() override {
        program_.kill();
        program_.waitForFinished(-1);
    }

    // Has to come before start(), which runs the program from `place`. A failed ASSERT_TRUE leaves
    // only this function; the test itself goes on.
    void install(const char* name) {
        place = folder / name;
        const QStringList arguments{"--install", BUILD_FOLDER, "--component",
                                    "Vaultine",  "--prefix",   QString::fromStdString(place)};
        QProcess cmake;
        cmake.start(CMAKE_COMMAND, arguments);
        ASSERT_TRUE(cmake.waitForFinished(-1) && cmake.exitCode() == 0)
            << cmake.readAllStandardError().data();
    }
    void start() {
        // Its windows are known by their English titles.
        ::setenv("LC_ALL", "C.UTF-8", 1);
        ::unsetenv("LANGUAGE");
        program_.setProcessChannelMode(QProcess::ForwardedChannels);
        program_.start(QString::fromStdString(place / "Vaultine"), QStringList());
        ASSERT_TRUE(program_.waitForStarted(-1));
    }

    // What xdotool answers for the window with this title; nothing while there is none.
    static std::optional<QString> ask(const char* title, const QStringList& commands) {
        QProcess xdotool;
        // The title is a regular expression, hence the ^ and $ in the names below. The commands
        // are chained to the search and act on what it found; an exit code other than 0 counts as
        // no such window.
        xdotool.start("xdotool", QStringList{"search", "--onlyvisible", "--name", title} + commands);
        EXPECT_TRUE(xdotool.waitForFinished(-1));
        if (xdotool.exitCode() != 0) return std::nullopt;
        return QString(xdotool.readAllStandardOutput());
    }
    // Whether it was there and the program still runs some time later.
    bool tell(const char* title, const QStringList& commands) {
        const bool there = ask(title, {"getwindowname"}).has_value();
        if (there) ask(title, QStringList{"windowactivate"} + commands);  // it may go before all is done
        // This is the pause between two tries, cut short when the program ends. It also lets
        // QProcess notice that end, without which isRunning() would go on saying true, as no event
        // loop runs here.
        program_.waitForFinished(100);
        return there && isRunning();
    }
    bool isRunning() const { return program_.state() != QProcess::NotRunning; }

    // These do something again when it has no effect: a window that has just come up may miss the first key.
    template <typename Condition>
    void repeat(const char* title, const QStringList& commands, Condition worked) {
        // After commands were sent to a window, up to 100 waits of 100 ms, about ten seconds, pass
        // before they are sent again. If there was no window, patience is 0 and the next try
        // follows at once, since tell() has waited already. The loop also stops when the program
        // ends, so reaching the next line does not prove that the condition came true.
        while (!worked() && isRunning()) {
            const int patience = tell(title, commands) ? 100 : 0;
            for (int i = 0; i < patience && !worked() && isRunning(); ++i) program_.waitForFinished(100);
        }
    }
    // The first loop lasts until the window was there and was sent the commands, the second
    // repeats them until it is gone. Both stop when the program ends.
    void close(const char* title, const QStringList& commands) {
        while (!tell(title, commands) && isRunning()) continue;
        while (tell(title, commands)) continue;
    }
    void terminate() { program_.terminate(); }
    int end() {
        program_.waitForFinished(-1);
        // A crash or a kill by a signal gives -1, which no exit code of a Unix process can be.
        return program_.exitStatus() == QProcess::NormalExit ? program_.exitCode() : -1;
    }

    fs::path place;

private:
    QProcess program_;
};

constexpr char kMain[] = "^Vaultine$", kNote[] = "^Note$";
const QStringList kReturn{"key", "Return"};

// A click into the window.
QStringList click(int x, int y, const char* times = "1") {
    // %1 is the first window found, so x and y count from its corner. With times "2" the clicks
    // follow each other within 20 ms, which makes a double click.
    return {"mousemove", "--window", "%1", QString::number(x), QString::number(y), "click", "--repeat", times,
            "--delay",   "20",       "1"};
}
// Fits the main window at its first width of 1000 pixels.
const QStringList kClose = click(975, 20);

TEST_F(Program, StartsAndEndsInAnyFolder) {
    install("Prüfung \"A\" & 录像");
    std::ofstream(place / "debug.log");
    // One byte more than 100 MiB, 104857601 in all, reached without writing them. Starting has to
    // remove a log of this size.
    fs::resize_file(place / "debug.log", (100 << 20) + 1);
    start();
    close(kMain, kClose);
    EXPECT_EQ(end(), 0);
    EXPECT_TRUE(fs::exists(place / "config.xml"));
    EXPECT_FALSE(fs::exists(place / "Index"));
    EXPECT_FALSE(fs::exists(place / "debug.log"));

    // Replaces the settings that the first run wrote. That run left no Index folder behind; with
    // CleanIndex at 0 the second has to leave one.
    std::ofstream(place / "config.xml")
        << "<Setting><UIConfig><CleanIndex value=\"0\"/></UIConfig></Setting>";
    start();
    close(kMain, kClose);
    EXPECT_EQ(end(), 0);
    EXPECT_TRUE(fs::exists(place / "Index"));
}

// As the close button does, also with a dialog in front.
TEST_F(Program, EndsWhenTheSystemAsksForIt) {
    install("program");
    start();
    repeat(kMain, click(374, 30), [] { return ask("^Settings$", {"getwindowname"}).has_value(); });
    // On Unix this sends SIGTERM, whose default action would end the process by a signal and make
    // end() return -1.
    terminate();
    EXPECT_EQ(end(), 0);
    EXPECT_TRUE(fs::exists(place / "config.xml"));
    EXPECT_FALSE(fs::exists(place / "Index"));
}

TEST_F(Program, RefusesAFolderThatItsStyleSheetCannotName) {
    install("disk #3");
    start();
    // The note is all that comes up: once it is closed the program ends by itself, with 0.
    close(kNote, kReturn);
    EXPECT_EQ(end(), 0);
    EXPECT_FALSE(fs::exists(place / "config.xml"));  // there was no main window
}

TEST_F(Program, StartsWithoutAnIndexFolder) {
    install("program");
    // A file has taken the name, so the folder cannot be made. The program says so in a note and
    // then goes on to its main window.
    std::ofstream(place / "Index") << "a file";
    start();
    close(kNote, kReturn);
    close(kMain, kClose);
    EXPECT_EQ(end(), 0);
    EXPECT_TRUE(fs::is_regular_file(place / "Index"));
}

// With an `xdg-open` of the test's own, which writes down what it was given.
TEST_F(Program, OpensItsGuides) {
    const fs::path opener = folder / "xdg-open";
    // Each call appends its arguments as one line to "xdg-open.files" beside the script.
    std::ofstream(opener) << "#!/bin/sh\necho \"$*\" >>\"$0.files\"\n";
    fs::permissions(opener, fs::perms::owner_all);
    const QByteArray path = qgetenv("PATH");
    // Set before start(), because the program inherits the environment of this moment. It is put
    // back at the end, as the test process lives on.
    qputenv("PATH", QByteArray::fromStdString(folder.path()) + ":" + path);
    install("program");
    start();
    const auto opened = [&](const char* name) {
        // Before the first call there is no such file; reading then yields no line and the answer
        // is false, so this can be polled.
        std::ifstream files(opener.string() + ".files");
        for (std::string file; std::getline(files, file);)
            if (file == place / name) return fs::exists(file);
        return false;
    };
    repeat(kMain, {"key", "F1"}, [&] { return opened("Operation Manual.pdf"); });
    repeat(kMain, click(885, 20) + QStringList{"key", "Down", "Return"},
           [&] { return opened("Vaultine User's Guide.pdf"); });
    // With the guide gone, F1 has to bring up a message that bears the file's name as its title.
    fs::remove(place / "Operation Manual.pdf");
    repeat(kMain, {"key", "F1"}, [] { return ask("^Operation Manual.pdf$", {"getwindowname"}).has_value(); });
    close("^Operation Manual.pdf$", kReturn);
    close(kMain, kClose);
    EXPECT_EQ(end(), 0);
    qputenv("PATH", path);
}

TEST_F(Program, WindowIsMovedMaximizedAndMinimized) {
    install("program");
    start();
    const auto has = [](const char* geometry) {
        return [geometry] { return ask(kMain, {"getwindowgeometry"}).value_or("").contains(geometry); };
    };
    // Without commands this just activates the window and waits for its first size.
    repeat(kMain, {}, has("1000x700"));
    repeat(kMain, {"windowmove", "100", "10"}, has("100,10"));
    // The pointer goes from 700,30 to 750,40, that is 50 to the right and 10 down, which takes the
    // window from 100,10 to 150,20. It is sent once and not through repeat(), since a second drag
    // would move the window further.
    input("mousemove 700 30 mousedown 1 mousemove 720 35 mousemove 750 40 mouseup 1");
    runUntil(has("150,20"));
    // A double click toggles, so a second one sent too early would undo the first; the long
    // patience of repeat() guards against that.
    repeat(kMain, click(700, 30, "2"), has("1280x720"));
    repeat(kMain, click(700, 30, "2"), has("1000x700"));
    // ask() searches visible windows only, so a minimized one is no longer found.
    repeat(kMain, click(915, 20), [] { return !ask(kMain, {"getwindowname"}); });
}

TEST_F(Program, PlaysTheRecordsOfAFolderAndEndsMeanwhile) {
    install("program");
    const fs::path heard = folder / "heard.wav", records = folder / "records";
    ::setenv("VAULTINE_SOUND", ("virtual:" + heard.string()).c_str(), 1);
    fs::create_directory(records);
    fs::copy(testkit::clip("numbers.zav"), records);
    start();
    // Into the field for the folder; what a wrong one brought up is closed.
    const QStringList escape{"key", "Escape"}, all{"key", "ctrl+a"};
    // "--args 1" limits the text to one argument; without it the clicks that follow would be typed
    // as well.
    const QStringList type{"type", "--args", "1", QString::fromStdString(records)};
    // One chain of commands that can start over at any time: ctrl+a selects what an earlier try
    // left in the field, so that typing replaces it. The sound file shows that playing has begun.
    repeat(kMain, escape + click(110, 105) + all + type + click(262, 105) + click(150, 165, "2"),
           [&] { return fs::exists(heard); });
    close(kMain, kClose);
    EXPECT_EQ(end(), 0);
}

}  // namespace
