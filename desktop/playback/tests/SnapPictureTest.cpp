/*
 * Checks which name the file of a snapshot gets and what the user hears of it. Two records play in
 * windows 0 and 1; a test sets what the page says of the time line, asks for a picture, and
 * compares the request that reaches the play logic as text. No picture is written here, so names
 * are judged by the request, and files lie in the folder only where a test puts them.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <regex>

#include "desktop/base/KWDateTime.h"
#include "desktop/playback/tests/PlaybackWorld.h"
#include "testkit/Testkit.h"

// What windows show becomes files.

namespace {

class SnapPicture : public testing::Test {
protected:
    SnapPicture() {
        world.Play(0, {0, 1});
        // Throws away what starting the records has asked for, so that snap() finds only its own
        // request.
        world.Requests();
        world.settings.SnapPath = testkit::wide(folder / "new/pictures");
    }

    // What the play logic was asked, without the folder.
    std::string snap(int window) {
        world.controller->GetTakeAlong().SnapPicture(window);
        std::string request = world.Requests();
        const std::string path = Utf8(world.settings.SnapPath) + "/";
        // The folder has another path in each run, so it is cut out. A snapshot that was refused
        // leaves an empty text.
        if (const auto at = request.find(path); at != request.npos) request.erase(at, path.size());
        return request;
    }

    // Declared before the world, so it stays until the world has gone.
    const testkit::TempFolder folder;
    PlaybackWorld world;
};

TEST_F(SnapPicture, IsNamedAfterTheMomentThatItShows) {
    const auto matches = [](const std::string& request, const char* pattern) {
        EXPECT_TRUE(std::regex_match(request, std::regex(pattern))) << request;
    };
    world.page->places = {{1, KW_SOFT_BASE::CKWDateTime::MakeTime(2020, 3, 4, 5, 6, 7)}};
    // Behind the window come the moment, a number of up to five digits, and the format: 1 with
    // .jpg, 0 with .bmp.
    matches(snap(1), R"(Task_SnapPicure 1 20200304050607_\d{1,5}\.jpg 1)");
    world.settings.SnapFormat = 0;
    matches(snap(1), R"(Task_SnapPicure 1 20200304050607_\d{1,5}\.bmp 0)");
    // In many countries clocks skip this hour when summer time begins. The name has to keep 02:30
    // all the same.
    world.page->places = {{1, KW_SOFT_BASE::CKWDateTime::MakeTime(2024, 3, 31, 2, 30, 4)}};
    matches(snap(1), R"(Task_SnapPicure 1 20240331023004_\d{1,5}\.bmp 0)");
    matches(snap(0), R"(Task_SnapPicure 0 2\d{13}_\d{1,5}\.bmp 0)");  // now: the time line knows none
    // Shows that the folder was made, too, for is_empty throws where there is none.
    EXPECT_TRUE(std::filesystem::is_empty(folder / "new/pictures"));

    RENDER_VIDEOINFO picture;  // is ahead of the time line
    // The time line still says 2024 for this window, so the 2020 in the name can only come from
    // the picture.
    picture.time = KW_SOFT_BASE::CKWDateTime::MakeTime(2020, 3, 4, 5, 7, 8);
    world.logic->Post(&ICommonPlayLogicRet::OnDDRenderSubWinExFE, world.Player(1), picture,
                      std::shared_ptr<void>(), RENDER_VIDEOINFO());
    world.loops.RunAll();
    matches(snap(1), R"(Task_SnapPicure 1 20200304050708_\d{1,5}\.bmp 0)");
}

// As an AVI file that somebody has renamed: it lies at today's hours, but nobody recorded it then.
TEST_F(SnapPicture, IsNamedAfterAFileWithoutDate) {
    const std::uint32_t today = KW_SOFT_BASE::GetTodayStartTime();
    const auto play = [&](bool isStartKnown) {
        RecordRow row;
        row.isStartKnown = isStartKnown;
        row.location = std::make_shared<const std::wstring>(L"/films/Am Tor, 闸门.avi");
        return NameMoment(row, today, today + 5);
    };
    // Without a known start, the file's name less its extension takes the place of the time. With
    // one, there are 14 digits, from the year to the second.
    EXPECT_EQ(play(false), L"Am Tor, 闸门");
    EXPECT_EQ(play(true).size(), 14u);
}

TEST_F(SnapPicture, IsThatOfASlice) {
    world.page->hasSlices = true;
    world.page->places = {{1, KW_SOFT_BASE::CKWDateTime::MakeTime(2020, 3, 4, 5, 6, 7)}};
    // The play logic is asked for nothing; the page gets the name instead.
    EXPECT_EQ(snap(1), "");
    EXPECT_NE(world.page->slicePicture.find("20200304050607_"), std::string::npos);
}

TEST_F(SnapPicture, NeverTakesANameTwice) {
    const std::filesystem::path pictures = folder / "new/pictures";
    std::filesystem::create_directories(pictures);
    for (int i = 0; i < 10'000; ++i)  // all that its clock can give
        testkit::writeFile(pictures / ("20010909014640_" + std::to_string(i) + ".jpg"), {});
    world.page->places = {{0, KW_SOFT_BASE::CKWDateTime::MakeTime(2001, 9, 9, 1, 46, 40)}};
    // 0 to 9999 are taken, so the number has to go on past them.
    EXPECT_EQ(snap(0), "Task_SnapPicure 0 20010909014640_10000.jpg 1");
    EXPECT_EQ(snap(0), "Task_SnapPicure 0 20010909014640_10001.jpg 1");  // the first isn't written yet
}

TEST_F(SnapPicture, IsUnsavedUntilItsDriveHasIt) {
    const CTakeAlong& pictures = world.controller->GetTakeAlong();
    for (const int window : {0, 7}) {  // the second has none
        snap(window);
        EXPECT_TRUE(pictures.HasUnsavedPictures());
        // Counted anew for each window: a picture that failed lets the program come to rest once,
        // just as a saved one does.
        world.page->rests = 0;
        world.Settle();
        EXPECT_FALSE(pictures.HasUnsavedPictures());
        EXPECT_EQ(world.page->rests, 1);
    }
}

TEST_F(SnapPicture, SaysWhenThereIsNone) {
    snap(7);  // nothing plays there
    world.Settle();
    EXPECT_EQ(std::exchange(world.page->notices, {}), "The snapshot could not be saved.");
    snap(0);
    world.Settle();
    EXPECT_EQ(world.page->notices, "");

    testkit::writeFile(folder / "file", {});
    // A file where the folder should be, no path at all, and a path that isn't absolute: each is
    // refused before the play logic hears of it.
    for (const std::wstring& path :
         {testkit::wide(folder / "file"), std::wstring(), std::wstring(L"pictures")}) {
        world.settings.SnapPath = path;
        EXPECT_EQ(snap(0), "");
        EXPECT_EQ(std::exchange(world.page->notices, {}),
                  "Failed to create path!\n" + Utf8(path) + (path.empty() ? "" : "/"));
    }
}

}  // namespace
