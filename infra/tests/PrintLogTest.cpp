/*
 * Tests the log from the prefix of a line to the files it ends in. The log is one per process: its
 * options, level, filters and path are set by calls and commands and stay until the next ones, so
 * the fixture sets them anew for each test. A message passes the level and module filters, gets
 * its prefix, and is written to the file at the log path. LogFile is tested apart, on objects of
 * its own, for moving files away, starting over and falling back to another folder.
 */
#include "infra/Infra3/PrintLog.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>
#include <iterator>
#include <regex>
#include <set>
#include <thread>
#include <vector>

#include "infra/Infra3/LogFile.h"
#include "infra/Infra3/LogPrefix.h"
#include "testkit/Testkit.h"

using namespace Quzon::Infra;

namespace {

constexpr unsigned kLibraryOptions =
    PrintOption::NoThread | PrintOption::NoVersion | PrintOption::Date | PrintOption::Milliseconds;
constexpr LogSource kLog{"VEXOSDK", "Src\\qzplay"};

std::string readAll(const std::string& path) {
    std::ifstream in(path);
    return {std::istreambuf_iterator<char>(in), {}};
}

std::set<std::string> names(const testkit::TempFolder& folder) {
    std::set<std::string> found;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
        found.insert(entry.path().filename().string());
    return found;
}

void filter(std::vector<const char*> words) { setLogFilter(static_cast<int>(words.size()), words.data()); }

// The process-wide log, writing to a file of its own.
class PrintLog : public testing::Test {
protected:
    PrintLog() {
        setPrintOptions(kLibraryOptions);
        filter({"-logpath", path_.c_str()});
        filter({"-logmodule", "on"});
        setLogLevel(LogLevel::Trace);
    }
    // Runs before the members go, so the log has been given another path when the folder object is
    // destroyed.
    ~PrintLog() override { filter({"-logpath", ""}); }
    std::string text() const { return readAll(path_); }

    // Must stand before path_, which is built from it.
    testkit::TempFolder folder_;
    std::string path_ = folder_ / "vexosdk.log";
};

}  // namespace

TEST(LogPrefix, IsWordForWordWhatReadersOfTheLogKnow) {
    struct Case {
        unsigned options;
        const char* version;
        const char* want;
    };
    const SP_TIME now{2024, 3, 15, 9, 7, 5, 123};
    // Of the module's path only the part behind the last separator is shown. A version named
    // Unknown is left out even where NoVersion isn't set, and NoTime still leaves the space before
    // the level.
    for (const Case& c : {
             Case{kLibraryOptions, "Unknown", "[2024-03-15T09:07:05.123 error VEXOSDK qzplay:123]"},
             Case{PrintOption::NoThread, "1.2", "[09:07:05 error VEXOSDK:1.2 qzplay:123]"},
             Case{PrintOption::NoThread | PrintOption::NoTime | PrintOption::NoLine | PrintOption::Function,
                  "Unknown", "[ error VEXOSDK qzplay: open]"},
             Case{kLibraryOptions | PrintOption::Structured | PrintOption::Function, "",
                  "|T: 2024-03-15T09:07:05.123 L:error |[VEXOSDK] F:qzplay|l:123|f:open|m:]"},
         }) {
        char out[200];
        const LogOrigin origin{LogLevel::Error, "VEXOSDK", "Src\\qzplay", "open", 123, c.version};
        EXPECT_EQ(std::string(out, writeLogPrefix(out, sizeof out, c.options, origin, now)), c.want);
    }
    char small[8];
    // One byte is kept for the closing zero: a buffer of 8 gives 7 characters.
    EXPECT_EQ(writeLogPrefix(small, sizeof small, 0, {}, now), 7u);
}

TEST_F(PrintLog, LinesPassByLevelAndModule) {
    setLogLevel(LogLevel::Fatal);
    EXPECT_EQ(QZ_LOG(kLog, LogLevel::Info, "dropped\n"), 0);
    EXPECT_GT(QZ_LOG(kLog, LogLevel::Fatal, "kept %d\n", 1), 0);
    setLogLevel(LogLevel::Trace);
    EXPECT_GT(QZ_LOG(kLog, LogLevel::Debug, "kept %d\n", 2), 0);

    filter({"-logmodule", "VEXOSDK", "off"});
    EXPECT_EQ(QZ_LOG(kLog, LogLevel::Error, "dropped\n"), 0);
    // PrintLogError names no module and is logged as Unknown, so switching VEXOSDK off doesn't
    // stop it.
    EXPECT_GT(PrintLogError("kept %d\n", 3), 0);
    filter({"-logmodule", "off"});
    EXPECT_EQ(PrintLogError("dropped\n"), 0);
    // Without a module name the switch is for all of them, VEXOSDK included, and upper or lower
    // case doesn't matter.
    filter({"-logmodule", "ON"});
    EXPECT_GT(QZ_LOG(kLog, LogLevel::Error, "kept %d\n", 4), 0);
    EXPECT_GT(QZ_LOG_PLACE(kLog, LogLevel::Error, "kept %d\n", 5), 0);
    EXPECT_GT(PrintLogConsole(LogLevel::Error, "VEXOSDK", "x", "f", 1, "", "not in the file\n"), 0);

    // The whole text must match, so a dropped line that got through would fail it. Debug is
    // written as trace, and QZ_LOG adds the thread's id behind the prefix although NoThread is
    // set.
    const std::regex lines(R"(\[\S+ fatal VEXOSDK qzplay:\d+\] tid:\d+, kept 1\n)"
                           R"(\[\S+ trace VEXOSDK qzplay:\d+\] tid:\d+, kept 2\n)"
                           R"(\[\S+ error Unknown Unknown:0\]kept 3\n)"
                           R"(\[\S+ error VEXOSDK qzplay:\d+\] tid:\d+, kept 4\n)"
                           R"(\[\S+ error VEXOSDK qzplay:\d+\]\[Src\\qzplay:\d+\] tid:\d+, kept 5\n)");
    EXPECT_TRUE(std::regex_match(text(), lines)) << text();
}

TEST_F(PrintLog, CommandsChooseWhatStandsBeforeAMessage) {
    filter({"-logfunction", "on"});
    filter({"-logtime", "off"});
    PrintLogLine(LogLevel::Error, "VEXOSDK", "Src/x", "open", 7, "Unknown", "a\n");
    filter({"-logfunction", "off"});
    filter({"-unknown", "on"});
    PrintLogLine(LogLevel::Error, "VEXOSDK", "Src/x", "open", 7, "Unknown", "b\n");
    // With the time off, the date and its T remain. The unknown command leaves everything as it
    // was.
    EXPECT_TRUE(std::regex_match(
        text(), std::regex(R"(\[\S+T error VEXOSDK x:7 open\]a\n\[\S+T error VEXOSDK x:7\]b\n)")))
        << text();
}

TEST_F(PrintLog, AMessageWithoutLineEndIsContinuedAndALongOneIsCut) {
    PrintLogInfo("one, ");
    // The line is still open, so no second prefix is written, and the result counts just the three
    // letters and the line end.
    EXPECT_EQ(PrintLogInfo("two\n"), 4);
    EXPECT_TRUE(text().ends_with("]one, two\n"));

    EXPECT_EQ(PrintLogInfo("%s", std::string(9000, 'x').c_str()), 8191);
    PrintLogInfo("next\n");
    // The cut message gets a line end all the same, so the next one starts on a new line with its
    // own prefix.
    EXPECT_TRUE(std::regex_search(text(), std::regex(R"(xx\n\[[^\]]+\]next\n$)")));
}

TEST_F(PrintLog, KeepsLinesWholeWhenManyThreadsPrint) {
    filter({"-logmodulestatistics", "on"});
    const std::uint64_t before = logModuleBytes("VEXOSDK");  // printed when this test ran last
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([] {
            for (int n = 0; n < 50; ++n) QZ_LOG(kLog, LogLevel::Info, "line %d\n", n);
        });
    for (auto& thread : threads) thread.join();

    std::istringstream lines(text());
    const std::regex whole(R"(\[\S+ info VEXOSDK qzplay:\d+\] tid:\d+, line \d+)");
    int count = 0;
    for (std::string line; std::getline(lines, line); ++count) EXPECT_TRUE(std::regex_match(line, whole));
    EXPECT_EQ(count, 200);
    // The file is new for this test, so it holds just what was counted, prefixes included.
    EXPECT_EQ(logModuleBytes("VEXOSDK") - before, text().size());
}

TEST(LogFile, MovesAwayBySizeAndKeepsTheNewest) {
    const testkit::TempFolder folder;
    const std::string path = folder / "x.log";
    std::ofstream(path) << "an earlier run\n";
    std::ofstream((folder / "x.log_by hand").string()) << "somebody's copy\n";

    LogFile log;
    log.setPath(path);
    // The earlier run and each line are longer than 10 bytes, so each append first moves the file
    // away. The 3 includes the current file: after the third line _1 and _2 remain and _0 is gone,
    // while the copy made by hand isn't counted or removed.
    log.rotateBySize(10, 3);
    const SP_TIME day{2024, 3, 15};
    EXPECT_TRUE(log.append("first line\n", day));
    EXPECT_EQ(readAll(path + "_2024-03-15_0"), "an earlier run\n");
    EXPECT_TRUE(log.append("second line\n", day));
    EXPECT_EQ(readAll(path + "_2024-03-15_1"), "first line\n");
    EXPECT_TRUE(log.append("third line\n", day));
    EXPECT_EQ(names(folder),
              (std::set<std::string>{"x.log", "x.log_2024-03-15_1", "x.log_2024-03-15_2", "x.log_by hand"}));
    EXPECT_EQ(readAll(path), "third line\n");
}

TEST(LogFile, MovesAwayWhenTheDayChanges) {
    const testkit::TempFolder folder;
    const std::string path = folder / "x.log";
    LogFile log;
    log.setPath(path);
    log.rotateByDay(true, 0);
    log.append("a\n", {2024, 3, 15});
    log.append("b\n", {2024, 3, 15});
    log.append("c\n", {2024, 3, 16});
    // The moved file bears the day its lines were written, not the day of the change.
    EXPECT_EQ(readAll(path + "_2024-03-15_0"), "a\nb\n");
    EXPECT_EQ(readAll(path), "c\n");
}

TEST(LogFile, OneFileStartsOverWhenFull) {
    const testkit::TempFolder folder;
    LogFile log;
    log.setPath((folder / "x.log").string());
    log.setSizeLimit(4);
    for (const char* line : {"a\n", "b\n", "c\n"}) EXPECT_TRUE(log.append(line, {2024, 3, 15}));
    // The first two lines fill the 4 bytes; the third empties the file instead of moving it away.
    EXPECT_EQ(readAll((folder / "x.log").string()), "c\n");
    EXPECT_EQ(names(folder).size(), 1u);
}

TEST(LogFile, GoesToTheUsersFolderWhenItsOwnIsClosed) {
    const testkit::TempFolder home;
    ::setenv("XDG_STATE_HOME", home.path().c_str(), 1);
    LogFile log;
    log.setPath((home / "missing/x.log").string());
    // Failures are told on standard output, so it is caught from before the first append.
    testing::internal::CaptureStdout();
    EXPECT_TRUE(log.append("a\n", {2024, 3, 15}));
    EXPECT_TRUE(log.append("b\n", {2024, 3, 15}));
    EXPECT_EQ(readAll((home / "qzplay/x.log").string()), "a\nb\n");

    ::setenv("XDG_STATE_HOME", "/proc/nowhere", 1);
    log.setPath((home / "missing/x.log").string());
    EXPECT_FALSE(log.append("a\n", {2024, 3, 15}));
    EXPECT_FALSE(log.append("b\n", {2024, 3, 15}));
    log.rotateBySize(0, 0);
    log.setPath("/proc/self");  // can be neither moved away nor written
    EXPECT_FALSE(log.append("a\n", {2024, 3, 15}));
    EXPECT_FALSE(log.append("b\n", {2024, 3, 15}));
    const std::string told = testing::internal::GetCapturedStdout();
    // Six appends after three setPath calls give three messages: a failure is told once, until the
    // path is set again.
    const std::regex once(R"((\[PrintLog:\d+\]fopen faild,errno:2, errmesg:[^\n]+\n){2})"
                          R"(\[PrintLog:\d+\]rename faild[^\n]+\n)");
    EXPECT_TRUE(std::regex_match(told, once)) << told;

    // A path that ends in a slash names no file to write.
    log.setPath(home.path().string() + "/");
    EXPECT_FALSE(log.append("a\n", {2024, 3, 15}));
}
