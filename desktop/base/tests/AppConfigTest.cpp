/*
 * Checks that settings keep their values on the way through "config.xml", which is looked up in
 * the current folder. The fixture moves the process into a temporary folder, so a test can write
 * the file by hand, load it, change fields, save, and load again into a fresh object as a restart
 * would. The current folder belongs to the whole process, so these tests can't share a process
 * with others running at the same time. The first test reads from the XML store directly, the
 * others go through the settings object and look at the file's text where the form matters.
 */
#include "desktop/base/AppConfig.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <string>

#include "desktop/base/ConfigPersistent.h"
#include "testkit/FileSizeLimit.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

namespace {

namespace fs = std::filesystem;

// A missing file gives an empty string, since a stream that didn't open is at its end at once.
std::string configText() {
    std::ifstream file("config.xml");
    return {std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
}

// Its "config.xml" stands in a folder of the test's own.
class AppConfig : public testkit::QtTest {
protected:
    // Members are initialised before this body runs, so before_ still gets the old folder although
    // it is declared last.
    AppConfig() { fs::current_path(folder_.path()); }
    // The body of a destructor runs before the members go, so the process has left the folder by
    // the time folder_ is destroyed.
    ~AppConfig() override { fs::current_path(before_); }

    // The settings as the next start of the program finds them.
    static void load(CAppConfig& config) { config.Load(CConfigXMLPersistImp()); }

    const testkit::TempFolder folder_;

private:
    const fs::path before_ = fs::current_path();
};

TEST_F(AppConfig, StoreGivesDefaultsForWhatIsNotThere) {
    CConfigXMLPersistImp store;
    // The fallback -1 differs from every number in the document, so it shows that no value was
    // taken.
    const auto number = [&store](const wchar_t* key) { return store.GetInt(L"UIConfig", key, -1); };
    EXPECT_EQ(number(L"whole"), -1);
    store.Parse(R"(<Setting><UIConfig><whole value="12"/><rest value="12 px"/><none/><empty value=""/>
        <huge value="99999999999"/><two value="2"/><real value="-0.5"/><endless value="inf"/>
        <text value="&lt;录像&gt;"/></UIConfig></Setting>)");
    // A null text leaves the parsed document in place: "whole" is still 12 afterwards.
    store.Parse(nullptr);
    EXPECT_EQ(number(L"whole"), 12);
    // A number counts whole or not at all. "12 px" doesn't become 12, "-0.5" doesn't become 0, and
    // 99999999999 doesn't fit into an int, so the fallback comes back for them as it does for a
    // missing value.
    for (const wchar_t* key : {L"rest", L"none", L"empty", L"huge", L"real", L"missing"}) {
        EXPECT_EQ(number(key), -1) << key;
    }
    EXPECT_EQ(store.GetInt(L"Other", L"whole", -1), -1);
    // 2 is taken as true against the fallback false; a text that is no number gives the fallback.
    EXPECT_TRUE(store.GetBool(L"UIConfig", L"two", false));
    EXPECT_TRUE(store.GetBool(L"UIConfig", L"text", true));
    EXPECT_EQ(store.GetUInt(L"UIConfig", L"two", 7), 2u);
    EXPECT_EQ(store.GetDouble(L"UIConfig", L"real", 1), -0.5);
    // "inf" is refused, although the usual C conversions would read it as a number.
    EXPECT_EQ(store.GetDouble(L"UIConfig", L"endless", 1), 1);
    EXPECT_EQ(store.GetString(L"UIConfig", L"text", L""), L"<录像>");
    EXPECT_EQ(store.GetString(L"UIConfig", L"none", L"missing"), L"missing");

    // A text that begins with an XML declaration isn't read, and the document parsed before is
    // dropped too: "whole" goes from 12 to the fallback.
    store.Parse("<?xml version=\"1.0\"?><Setting><UIConfig><whole value=\"12\"/></UIConfig></Setting>");
    EXPECT_EQ(number(L"whole"), -1);
}

TEST_F(AppConfig, SettingsSurviveARestart) {
    const std::wstring program = QCoreApplication::applicationDirPath().toStdWString();
    CAppConfig config;
    load(config);
    EXPECT_EQ(config.SnapPath, program + L"/Picture/");
    EXPECT_EQ(config.MapType, 2);
    EXPECT_TRUE(config.CleanIndex);
    // The first index is the number of windows, the second the window counted from 0. The default
    // is the window's own number, so index 15 holds "16".
    EXPECT_EQ(config.windowChannels[16][15], L"16");

    // Quotes, an ampersand and angle brackets have to be escaped in an attribute, and the Chinese
    // letters have to pass through the file's encoding.
    config.SnapPath = L"/home/证据 \"A\" & <B>/";
    config.ShowGPS = true;
    config.ShowTrace = 5;
    config.CleanIndex = false;
    config.windowNum = L"4";
    config.windowChannels[4] = {L"7", L"1024"};  // shorter than it should be
    ASSERT_TRUE(config.Save());

    CAppConfig next;
    load(next);
    EXPECT_EQ(next.SnapPath, config.SnapPath);
    EXPECT_EQ(next.VideoPath, program + L"/Video/");
    EXPECT_TRUE(next.ShowGPS);
    EXPECT_EQ(next.ShowTrace, 5);
    EXPECT_FALSE(next.CleanIndex);
    EXPECT_EQ(next.windowNum, L"4");
    // The two windows that were missing when it was saved come back with their defaults, 3 and 4.
    EXPECT_EQ(next.windowChannels[4], (std::vector<std::wstring>{L"7", L"1024", L"3", L"4"}));

    const std::string text = configText();
    EXPECT_TRUE(text.starts_with("<Setting>")) << text;
    // The default and the limits are written beside the value. Channel4_Win2 is
    // windowChannels[4][1], as windows count from 1 in the file.
    for (const char* item : {R"(<ShowGPS value="1" Default="0" Min="0" Max="1"/>)",
                             R"(<ShowTrace value="5" Default="0" Min="0" Max="7" Scale="1"/>)",
                             R"(<Channel4_Win2 value="1024" Default="2"/>)"}) {
        EXPECT_NE(text.find(item), std::string::npos) << item << "\n" << text;
    }
}

TEST_F(AppConfig, FoldersOfTheProgramGoWithIt) {
    // SnapPath equals its stored default, so nobody chose it and it follows the program's folder.
    // VideoPath differs from its default, so it is kept as a choice.
    std::ofstream("config.xml") << R"(<Setting><UIConfig>
        <SnapPath value="/before/Picture/" Default="/before/Picture/"/>
        <VideoPath value="/chosen/" Default="/before/Video/"/></UIConfig></Setting>)";
    CAppConfig config;
    load(config);
    EXPECT_EQ(config.SnapPath, QCoreApplication::applicationDirPath().toStdWString() + L"/Picture/");
    EXPECT_EQ(config.VideoPath, L"/chosen/");
}

TEST_F(AppConfig, ReadsWhatOthersWroteAndKeepsWhatItDoesNotKnow) {
    std::ofstream("config.xml") << R"(<Setting><UIConfig><MultiLanguage value="0;1"/><MapType value="9"/>
        <ShowTrace value="-4"/><VideoFormat value="AVI"/></UIConfig><Other><x value="1"/></Other></Setting>)";
    CAppConfig config;
    load(config);
    // 9 isn't accepted and gives the default 2, not the nearest limit.
    EXPECT_EQ(config.MapType, 2);
    EXPECT_EQ(config.ShowTrace, 0);
    EXPECT_EQ(config.VideoFormat, 0);
    ASSERT_TRUE(config.Save());
    const CConfigXMLPersistImp store;
    // An item and a whole section that the settings object has no use for are still there after
    // saving, while ShowTrace was written back as 0 in place of -4.
    EXPECT_EQ(store.GetString(L"UIConfig", L"MultiLanguage", L""), L"0;1");
    EXPECT_EQ(store.GetInt(L"Other", L"x", 0), 1);
    EXPECT_EQ(store.GetInt(L"UIConfig", L"ShowTrace", -1), 0);
}

TEST_F(AppConfig, SpeaksAsTheSystemDoesUntilTheUserChooses) {
    // Written by an older version.
    std::ofstream("config.xml")
        << R"(<Setting><UIConfig><Language value="0" Default="0"/></UIConfig></Setting>)";
    constexpr int kEnglish = 0, kChinese = 1;
    struct Run {
        int system;
        const char* written;  // by the user before it
        int language;
    };
    // The runs build on one another: each finds the file that the run before it saved. A choice
    // holds when the system's language differs, as in the sixth run, where 1 stays under an
    // English system. An empty value takes the choice back, so the last run follows the system
    // again. In the first run the old file's 0 equals its default and doesn't count as a choice.
    for (const Run& run : {Run{kChinese, nullptr, kChinese},
                           {kEnglish, nullptr, kEnglish},
                           {kChinese, "0", kEnglish},
                           {kEnglish, nullptr, kEnglish},
                           {kEnglish, "1", kChinese},
                           {kEnglish, nullptr, kChinese},
                           {kChinese, "0", kEnglish},
                           {kChinese, "", kChinese}}) {
        // Read before the file is opened for writing below, which empties it.
        const std::string before = configText();
        SCOPED_TRACE(before);
        // The group is written with two digits because a digit follows it: "$1" and "0" together
        // would be read as group 10.
        if (run.written)
            std::ofstream("config.xml") << std::regex_replace(
                before, std::regex("(<Language value=\")[^\"]*"), std::string("$01") + run.written);
        CAppConfig config;
        config.Load(CConfigXMLPersistImp(), run.system);
        EXPECT_EQ(config.Language, run.language);
        EXPECT_TRUE(config.Save());  // as each run does at its end
    }
}

// The file is edited while the program runs, or belongs to two programs.
TEST_F(AppConfig, SavingKeepsWhatOthersChangedMeanwhile) {
    // Both objects load the same state. The second one still holds the old Language when it saves,
    // so saving may write just what that object changed, or it would undo the first one's work.
    CAppConfig first, second;
    load(first);
    load(second);
    first.Language = 1;
    first.windowChannels[4][1] = L"7";
    ASSERT_TRUE(first.Save());
    second.VideoFormat = 1;
    ASSERT_TRUE(second.Save());
    // A setting that was already saved once can be changed again, and this save must leave the
    // VideoFormat that the second object wrote in between.
    first.Language = 0;
    ASSERT_TRUE(first.Save());

    CAppConfig next;
    load(next);
    EXPECT_EQ(next.Language, 0);
    EXPECT_EQ(next.VideoFormat, 1);
    EXPECT_EQ(next.windowChannels[4][1], L"7");
}

// The last text is well formed and holds VideoFormat 1, yet 0 is expected: a file that doesn't
// begin with its root element is treated as damaged. Saving 1 afterwards shows that the mended
// file is really read, since 0 would also come from the defaults.
TEST_F(AppConfig, DamagedFileGivesDefaultsAndIsMendedBySaving) {
    for (const char* damaged :
         {"", "<Setting><UIConfig><VideoFormat value=\"1", "\x01\x02\xFF",
          "<!-- first --><Setting><UIConfig><VideoFormat value=\"1\"/></UIConfig></Setting>"}) {
        SCOPED_TRACE(damaged);
        std::ofstream("config.xml") << damaged;
        CAppConfig config;
        load(config);
        EXPECT_EQ(config.VideoFormat, 0);
        config.VideoFormat = 1;
        ASSERT_TRUE(config.Save());
        CAppConfig next;
        load(next);
        EXPECT_EQ(next.VideoFormat, 1);
    }
}

TEST_F(AppConfig, AFullDiskCostsNoSetting) {
    CAppConfig config;
    load(config);
    config.VideoFormat = 1;
    ASSERT_TRUE(config.Save());
    const std::string text = configText();
    config.SnapFormat = 0;
    {
        // The limit ends with this block, so the next save can succeed.
        const testkit::FileSizeLimit limit(10);
        EXPECT_FALSE(config.Save());
    }
    EXPECT_EQ(configText(), text);
    // The failed save must not mark SnapFormat as written; otherwise this save would leave it out
    // and the -1 below would show.
    EXPECT_TRUE(config.Save());
    EXPECT_EQ(CConfigXMLPersistImp().GetInt(L"UIConfig", L"SnapFormat", -1), 0);
}

TEST_F(AppConfig, ReadOnlyFileStaysAsItWas) {
    CAppConfig config;
    load(config);
    ASSERT_TRUE(config.Save());
    const std::string text = configText();
    // Others may read the file so that, when root owns it and tries as user 65534, writing is all
    // that is barred.
    fs::permissions("config.xml", fs::perms::owner_read | fs::perms::others_read);

    // Nothing is read-only for root, so root tries it as somebody else, who may write into the folder.
    const bool root = ::getuid() == 0;
    // With a writable folder a new file could be renamed over the read-only one, so saving has to
    // respect the permissions of the file itself.
    fs::permissions(folder_.path(), fs::perms::all);
    // The saved user id stays 0, which is what lets the process become root again below. The check
    // in between is an EXPECT so that a failure there doesn't skip the way back.
    ASSERT_EQ(root ? ::setresuid(65534, 65534, 0) : 0, 0);
    config.VideoFormat = 1;
    EXPECT_FALSE(config.Save());
    ASSERT_EQ(root ? ::setresuid(0, 0, 0) : 0, 0);
    EXPECT_EQ(configText(), text);
    EXPECT_EQ(std::distance(fs::directory_iterator("."), fs::directory_iterator()), 1);  // no half file
}

}  // namespace
