#include <gtest/gtest.h>

#include "desktop/base/standin/StandInLoops.h"
#include "desktop/playback/StartPreviewLogic.h"
#include "desktop/playback/tests/PlaybackWorld.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"

namespace {

struct StartPreview : testing::Test {
    struct Page : TestPage {
        void ExpectStartPosition(bool on) override { isExpected = on; }
        void ShowStartPosition(const VEXO_MODULE::VideoGPS& gps) override {
            notices += "at " + std::to_string(gps.longitude) + "|";
        }
        bool isExpected = false;
    };

    // What the user was told, and whether the map still waits.
    std::string Told() {
        loops.RunAll();
        return std::exchange(page->notices, "") + (page->isExpected ? "expected" : "");
    }
    void Find(std::int32_t longitude, std::int32_t latitude) {
        VEXO_MODULE::VideoGPS gps{};
        gps.longitude = longitude;
        gps.latitude = latitude;
        module.fileSystems.front()->listener.onGPSInfo(gps);
    }
    void Seconds(int count) {
        for (; count > 0; --count) logic->OnSecond();
    }

    CStandInLoops loops;
    VEXO_MODULE::CStandInPlayModule module;
    const std::shared_ptr<Page> page = std::make_shared<Page>();
    // Comes last, so it is destroyed first, while page, module and loops are still there.
    std::shared_ptr<CStartPreviewLogic> logic = CStartPreviewLogic::CreateInstance(page, module);
};

TEST_F(StartPreview, ShowsTheFirstPositionThatIsOne) {
    logic->GetStartPos(L"a");
    EXPECT_EQ(Told(), "expected");
    Seconds(2);
    // A position with a zero in it doesn't count, so 1, 1 is the first. After it, 2, 2 is no
    // longer shown.
    for (const auto& [longitude, latitude] : {std::pair(0, 0), {0, 5}, {5, 0}, {1, 1}, {2, 2}})
        Find(longitude, latitude);
    EXPECT_EQ(Told(), "at 1|expected");

    // The next one has all its time, and nothing comes of the one before.
    logic->GetStartPos(L"b");
    EXPECT_EQ(Told(), "expected");
    // With the two seconds of the search before, these would be seven, and six are enough to give
    // up.
    Seconds(5);
    logic->GetStartPos(L"c");
    EXPECT_EQ(Told(), "Already startPreviewing...expected");
    Find(3, 3);
    EXPECT_EQ(Told(), "at 3|expected");
    // The sixth second ends the wait, but without "No GPS", as a position was found.
    Seconds(1);
    EXPECT_EQ(Told(), "");  // the track is back
}

TEST_F(StartPreview, GivesUp) {
    logic->GetStartPos(L"a");
    Told();
    Seconds(6);
    EXPECT_EQ(Told(), "No GPS");
    Find(1, 1);
    EXPECT_EQ(Told(), "");

    module.permits = [](const std::string& call, const std::string&) { return call != "StartPreview"; };
    logic->GetStartPos(L"b");
    EXPECT_EQ(Told(), "Set GPS FLASE");

    // The loops don't run now, so the preview can't begin, and the wait lasts 30 seconds instead
    // of 6. The module still refuses, yet nothing more is told when the loops run at last.
    logic->GetStartPos(L"c");  // its disk hangs
    Seconds(29);
    EXPECT_EQ(page->notices, "");
    Seconds(1);
    EXPECT_EQ(std::exchange(page->notices, ""), "No GPS");
    EXPECT_EQ(Told(), "");
}

// A thread of the module that still tells something must not be the one to destroy it.
TEST_F(StartPreview, MayEndAtAnyTime) {
    logic->GetStartPos(L"a");
    Told();
    Find(1, 1);
    logic.reset();
    EXPECT_TRUE(module.fileSystems.empty());
    // The position was still on its way and must not reach the page, which therefore goes on
    // waiting.
    EXPECT_EQ(Told(), "expected");
}

}  // namespace
