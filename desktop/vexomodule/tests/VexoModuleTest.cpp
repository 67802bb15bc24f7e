// Players over the play library. What they show is tested with the play logic.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <thread>

#include "desktop/base/KWDateTime.h"
#include "desktop/vexomodule/EndCheck.h"
#include "desktop/vexomodule/PlayModule.h"
#include "testkit/Testkit.h"

namespace VEXO_MODULE {
namespace {

// Runs players through open, play, seek, push and convert, and checks their answers, the pictures
// they save and what they tell the listener. The listener counts pictures and sounds and keeps the
// first and last time of the record. Its answers and the player's index come some time after the
// call that set them off, so the tests poll them with waitFor before they compare. The fixture
// gives each test its own module, listener and player. The end check is tested on its own, without
// a player, and conversion goes through a helper that pushes a record in pieces.
struct Listener : IVexoModuleListener {
    std::atomic<int> pictures = 0, sounds = 0;
    // 0 stands for not told yet, which the tests wait on.
    std::atomic<std::uint32_t> start = 0, end = 0;

    void DDrawRenderFE(const platform::Pixels&) override { ++pictures; }
    void OnSound() override { ++sounds; }
    void OnFileTimeDone(std::uint32_t first, std::uint32_t last) override {
        // The end is stored before the start, so a test that has seen a start other than 0 finds
        // the end already there.
        end = last;
        start = first;
    }
};

using testkit::waitFor;

class VexoModule : public testing::Test {
protected:
    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }  // nobody shall hear the tests

    // Order matters here: the player is made last, from the module and the listener, and so is
    // destroyed first, while both still exist.
    const std::shared_ptr<CPlayModule> module = CreatePlayModule();
    const std::string record = testkit::clip("plain.zav").string();
    Listener listener;
    std::unique_ptr<CVexoModule> player = module->CreatePlayer(listener);
};

// Two reads hang, and play goes on to the end of another record.
TEST(EndCheck, HoldsUpNobody) {
    std::promise<void> disk;
    std::atomic<int> stopped = 0, told = 0;
    // The future is shared because this one reader is handed to two checks, and both wait for the
    // same promise.
    const auto hang = [&, answer = disk.get_future().share()](const std::atomic<bool>& isStopped) {
        answer.wait();
        // Counts a read whose stop flag is set by the time the disk answers; 2 means that both
        // hung reads were told to stop.
        stopped += isStopped;
        return RECORD_WHOLE;
    };
    // Any other state adds 100, so a late RECORD_WHOLE from a hung read could not pass for the one
    // expected answer.
    const auto tell = [&](RECORD_STATE state) { told += state == RECORD_INCOMPLETE ? 1 : 100; };
    CEndCheck check;
    check.Begin(hang, tell);
    check.Begin(hang, tell);
    check.Stop();
    // This check has to answer while the first two still wait, as the disk is released further
    // down.
    check.Begin([](const std::atomic<bool>&) { return RECORD_INCOMPLETE; }, tell);
    EXPECT_TRUE(waitFor([&] { return told == 1; }));
    disk.set_value();
    EXPECT_TRUE(waitFor([&] { return stopped == 2; }));
    check.Stop();
    // Still 1 after the hung reads have returned RECORD_WHOLE: what was stopped tells nothing.
    EXPECT_EQ(told, 1);
}

TEST_F(VexoModule, FindsKeyFrames) {
    ASSERT_TRUE(player->Open(record));
    // The start is needed as well as the index, because the clock times below are counted from it.
    ASSERT_TRUE(waitFor([&] { return player->IsRefFin() && listener.start != 0; }));
    struct Case {
        int time;  // ms
        int key;   // the pictures that these are
        int next;  // 0: there is none
    };
    // At 2000 ms picture 50 is itself the key frame, so it is the answer and 75 is the next. At
    // 3500 ms key frame 75 is the last one, and the search for a next one must fail.
    for (const Case& c : {Case{0, 0, 25}, Case{1'500, 25, 50}, Case{2'000, 50, 75}, Case{3'500, 75, 0}}) {
        SCOPED_TRACE(c.time);
        // Whole seconds: 1500 ms becomes start + 1, which still lies between key frames 25 and 50,
        // so both ways of asking must agree.
        const std::uint32_t second = listener.start + static_cast<std::uint32_t>(c.time / 1000);
        // Zeroed so that a search that finds nothing leaves number 0, as the last case expects.
        FRAME_POS key{}, next{}, keyByClock{}, nextByClock{};
        EXPECT_TRUE(player->GetKeyFramePos(c.time, &key));
        EXPECT_EQ(player->GetNextKeyFramePos(c.time, &next), c.next != 0);
        EXPECT_TRUE(player->GetKeyFramePosByAbsTime(second, &keyByClock));
        EXPECT_EQ(player->GetNextKeyFramePosByAbsTime(second, &nextByClock), c.next != 0);
        EXPECT_EQ(key.number, c.key);
        EXPECT_EQ(next.number, c.next);
        EXPECT_EQ(keyByClock.position, key.position);
        EXPECT_EQ(nextByClock.position, next.position);
    }
}

// A recorder's clock can be set back while it records.
TEST_F(VexoModule, TellsAllThatTheClockShowed) {
    const auto second = [](int minute, int seconds) {
        return KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, minute, seconds}.ToTime();
    };
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    struct Case {
        std::vector<const char*> clips;
        std::uint32_t start, end;
    };
    // The first case shows that camera1 ends at 9:00:29. In the third it comes second, so the end
    // of 9:01:59 is from the clip before it: the span runs from the earliest to the latest time,
    // whatever the order in the file.
    for (const Case& c :
         {Case{{"camera1.zav"}, second(0, 0), second(0, 29)},
          Case{{"camera3.zav", "camera2.zav"}, second(0, 3), second(0, 49)},
          Case{{"camera1later.zav", "camera1.zav"}, second(0, 0), second(1, 59)},
          Case{{"camera2.zav", "camera1later.zav", "camera1.zav"}, second(0, 0), second(1, 59)}}) {
        std::vector<std::uint8_t> record;
        for (const char* const clip : c.clips) {
            const auto part = testkit::readFile(testkit::clip(clip));
            record.insert(record.end(), part.begin(), part.end());
        }
        testkit::writeFile(path, record);
        ASSERT_TRUE(player->Open(path));
        ASSERT_TRUE(waitFor([&] { return player->IsRefFin(); }));
        EXPECT_EQ(listener.start, c.start);
        EXPECT_EQ(listener.end, c.end);
        // The next case writes to the same path, so the record is closed first.
        EXPECT_TRUE(player->Close());
    }
}

TEST_F(VexoModule, TakesBackTheIndexThatItHasBuilt) {
    ASSERT_TRUE(player->Open(record));
    ASSERT_TRUE(waitFor([&] { return player->IsRefFin(); }));
    const auto index = player->GetRefValue();
    ASSERT_FALSE(index.empty());
    EXPECT_FALSE(player->SetRefValue(index));  // too late
    EXPECT_TRUE(player->Close());

    EXPECT_TRUE(player->SetRefValue(index));
    // Taking an index opens nothing: there is still no port.
    EXPECT_EQ(player->GetPlayPort(), kNoPort);
    ASSERT_TRUE(player->Open(record));
    ASSERT_TRUE(waitFor([&] { return player->IsRefFin(); }));
    EXPECT_EQ(player->GetRefValue(), index);
}

TEST_F(VexoModule, TellsForHowLongAKeyFrameStands) {
    ASSERT_TRUE(player->Open(testkit::clip("numbers.zav").string()));
    ASSERT_TRUE(player->Play());
    ASSERT_TRUE(waitFor([&] { return listener.pictures > 2; }));
    EXPECT_EQ(player->GetPictureLength(), 0u);
    ASSERT_TRUE(player->ShowKeyFramesOnly(1));
    ASSERT_TRUE(player->SetSpeed(16));
    // Polled, since the length follows once play has gone on at the new speed; back at all
    // pictures it must be 0 at once.
    EXPECT_TRUE(waitFor([&] { return player->GetPictureLength() == 2; }));
    ASSERT_TRUE(player->ShowKeyFramesOnly(0));
    EXPECT_EQ(player->GetPictureLength(), 0u);
}

TEST_F(VexoModule, PlaysWhatIsPushed) {
    const auto stream = testkit::readFile(record);
    ASSERT_TRUE(player->SetStreamOpenMode(1));
    // One byte more than the record, which goes in whole with a single push.
    ASSERT_TRUE(player->OpenStream(static_cast<int>(stream.size()) + 1));
    ASSERT_TRUE(player->Play());
    ASSERT_TRUE(player->InputData(stream.data(), static_cast<int>(stream.size())));
    EXPECT_TRUE(waitFor([&] { return listener.pictures > 2 && listener.sounds > 2; }));
    EXPECT_TRUE(player->CloseStream());
    EXPECT_FALSE(player->IsOpened());
}

TEST_F(VexoModule, SavesThePictureThatStandsThereAfterAStep) {
    const testkit::TempFolder folder;
    const auto file = folder / "picture.jpg";
    const auto clip = testkit::pixelsOf(testkit::clip("plain.h264"));
    // Saves the current picture and finds its number by comparing it with the pixels of the clip's
    // pictures.
    const auto shown = [&] {
        testkit::writeFile(file, player->CatchPicture(PM_IMAGE_JPEG).file);
        return testkit::pictureIn(file, clip);
    };
    ASSERT_TRUE(player->Open(record));
    ASSERT_TRUE(waitFor([&] { return player->IsRefFin() && listener.start != 0; }));
    ASSERT_TRUE(player->Play());
    // Paused, so that the picture stands still between a step and its capture.
    ASSERT_TRUE(player->Pause());
    // Two seconds in is picture 50, so the first step shows 51.
    ASSERT_TRUE(player->Seek(listener.start + 2));
    ASSERT_TRUE(player->StepForward());
    EXPECT_EQ(shown(), 51);
    ASSERT_TRUE(player->StepForward());
    EXPECT_EQ(shown(), 52);
    ASSERT_TRUE(player->StepBackward());
    EXPECT_EQ(shown(), 51);
    EXPECT_EQ(player->CatchPicture(PM_IMAGE_JPEG).time, listener.start + 2);
}

TEST_F(VexoModule, BeginsFilesWithoutDatesWhenTheirNamesSay) {
    const testkit::TempFolder folder;
    const auto file = folder / "ExternDisk_ch1_20240315004000_20240315004004.avi";
    testkit::makeWithFfmpeg(testkit::inputClip("plain.h264") + " -c copy", file);
    ASSERT_TRUE(player->Open(file));
    EXPECT_TRUE(waitFor([&] { return listener.start != 0; }));
    // The first of the two times in the name counts, 00:40:00. The extra parentheses keep the
    // macro from splitting its argument at the commas in the braces.
    EXPECT_EQ(listener.start, (KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 0, 40, 0}.ToTime()));
}

TEST_F(VexoModule, AnswersNothingWithoutARecord) {
    EXPECT_FALSE(player->Open("/missing.zav"));
    FRAME_STATE state;
    FRAME_POS position;
    // A refusal is 0, so a single 1 among these calls makes the sum differ.
    EXPECT_EQ(player->Play() + player->Pause() + player->Stop() + player->StepForward() + player->Seek(5) +
                  player->SetSpeed(2) + player->OpenAudio() + player->CloseAudio() +
                  player->QueryInfo(&state) + player->GetKeyFramePos(0, &position) + player->Close(),
              0);
    EXPECT_TRUE(player->CatchPicture(PM_IMAGE_JPEG).file.empty());
    EXPECT_EQ(player->GetCurrentPlayTime(), 0u);
    EXPECT_EQ(player->GetPlayPort(), kNoPort);
}

// What the conversion of a record comes to: 1, or why not.
int convert(CPlayModule& module, const std::vector<std::uint8_t>& record, const std::string& path) {
    const auto converter = module.CreateSdkWrapper();
    EXPECT_TRUE(converter->SetStreamOpenMode(1) && converter->OpenStream(500'000));
    if (!converter->StartAVIConvert(path)) return AVI_NOT_WRITTEN;
    EXPECT_TRUE(converter->Play());
    constexpr std::size_t kPiece = 100'000;
    for (std::size_t at = 0; at < record.size(); at += kPiece) {
        // The last piece may be shorter: 250'000 bytes go in as 100'000, 100'000 and 50'000.
        const int length = static_cast<int>(std::min(kPiece, record.size() - at));
        // A piece that is not taken is offered again until it is, so the bytes stay complete and
        // in order.
        EXPECT_TRUE(waitFor([&] { return converter->InputData(&record[at], length) == 1; }));
    }
    // The source buffer must be empty before the conversion stops, or the last pictures could be
    // missing from the copy.
    EXPECT_TRUE(waitFor([&] { return converter->GetSourceBufferRemain() == 0; }));
    return converter->StopAVIConvert();
}

TEST_F(VexoModule, ConvertsRecords) {
    const testkit::TempFolder folder;
    const std::string path = (folder / "copy.avi").string();
    const auto bytes = testkit::readFile(record);
    EXPECT_EQ(convert(*module, bytes, path), AVI_WRITTEN);
    EXPECT_EQ(testkit::pictureSums(path).size(), 100u);
    // 5'000 zero bytes are taken as input but hold no picture.
    EXPECT_EQ(convert(*module, std::vector<std::uint8_t>(5'000), path), AVI_NO_PICTURE);
    // The path is the folder itself, which cannot be written as a file.
    EXPECT_EQ(convert(*module, bytes, folder.path().string()), AVI_NOT_WRITTEN);
}

}  // namespace
}  // namespace VEXO_MODULE
