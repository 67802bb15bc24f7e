// Cameras in step on the disk of a recorder whose clock was set back, with players that really play.

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <iterator>

#include "desktop/playback/tests/PlayedDisk.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"

namespace {

// Times are seconds after two o'clock.
struct Record {
    int channel;
    // The end is exclusive: Add writes one picture for each second from start to end - 1, so {2,
    // 20, 60, 1} gets 40 pictures.
    std::uint32_t start, end;
    int hour;
};
// The clock was set back by two minutes when it showed 02:03:20.
constexpr Record kRecords[] = {{1, 0, 100, 1},   {2, 20, 60, 1},  {1, 100, 200, 1}, {3, 130, 200, 1},
                               {2, 150, 190, 1}, {1, 80, 180, 2}, {3, 80, 900, 2},  {2, 100, 140, 2},
                               {1, 180, 900, 2}, {2, 200, 240, 2}};
// Record i takes the key frames i * 30 to i * 30 + 29 of the clip, so ten records need a clip with
// at least 300 of them.
constexpr std::size_t kPictures = 30;  // that only one record has

std::uint32_t at(std::uint32_t second) {
    return KW_SOFT_BASE::CKWDateTime{2024, 10, 27, 2, 0, 0}.ToTime() + second;
}

// Pictures carry numbers, which tell their record.
struct WatchedPage : DiskPage {
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO&) override {
        const platform::Pixels& pixels = picture.picture;
        std::size_t number = 0;
        for (int bit = 0; bit < 16; ++bit) {
            // The number is drawn as four rows of four fields, lowest bit first, and each field is
            // read at its centre. Bit 6 is in column 2 of row 1, so it is read at 5/8 of the width
            // and 3/8 of the height.
            const int x = (bit % 4 * 2 + 1) * pixels.width / 8, y = (bit / 4 * 2 + 1) * pixels.height / 8;
            number |= std::size_t{pixels.planes[0][y * pixels.pitches[0] + x] > 128} << bit;
        }
        // Dividing by 50 gives the key frame and by 30 the record: 4600 is key frame 92, which
        // belongs to record 3. The assertion leaves the method before a misread number can index
        // past the table.
        ASSERT_LT(number / 50 / kPictures, std::size(kRecords));
        const Record& record = kRecords[number / 50 / kPictures];
        EXPECT_EQ(record.channel, window + 1);
        // Only a change of the hour is added. Two windows that show different hours would take
        // turns here and make the list longer than the test expects.
        if (hours.empty() || hours.back() != record.hour) hours.push_back(record.hour);
    }

    std::vector<int> hours;  // of all pictures that were shown, in their order
};

class BothHours : public PlayedDisk<WatchedPage> {
protected:
    BothHours() {
        settings.windowNum = L"4";
        settings.windowChannels[4] = {L"1", L"2", L"3", L"4"};
        const std::string image = folder / "disk.img";
        Ask("format", image, "--size 3G");
        std::vector<SeenFrame> pictures;
        // Only key frames are taken, since each can be decoded without the pictures before it. Add
        // repeats them and may begin in the middle of its 30.
        std::ranges::copy_if(Quzon::StreamParser::indexedFrames(testkit::clip("numbers.zav")),
                             std::back_inserter(pictures),
                             [](const SeenFrame& frame) { return isKeyFrame(frame.info); });
        for (std::size_t i = 0; i < std::size(kRecords); ++i)
            Add(image, kRecords[i], std::span(pictures).subspan(i * kPictures, kPictures));
        Attach(image, std::size(kRecords));
    }

    // A picture each second.
    void Add(const std::string& image, const Record& record, std::span<const SeenFrame> pictures) {
        std::vector<std::uint8_t> file;
        SGCallbacks callbacks = appendTo(file);
        auto* const writer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
        for (std::uint32_t second = record.start; second < record.end; ++second) {
            // A record of more than 30 seconds runs through its pictures again. The number on a
            // picture then tells the record, but not the second.
            const SeenFrame& picture = pictures[second % kPictures];
            SGFrameInfo frame = frameToMux(picture.info, picture.payload);
            frame.frameRate = frame.rateNumerator = frame.rateDenominator = 1;
            // The stamp counts milliseconds from the start of the record, while wallClock carries
            // the recorder's time, which occurs twice on this disk.
            frame.timeStamp = (second - record.start) * 1000;
            frame.isStamped = true;
            frame.wallClock = at(second);
            EXPECT_EQ(SG_InputFrame(writer, &frame), 0);
        }
        SG_DestroyHandle(writer);
        const std::string path = folder / "record.zav";
        testkit::writeFile(path, file);
        const auto clock = [](std::uint32_t second) {
            char text[32];
            std::snprintf(text, sizeof text, "2024-10-27T02:%02u:%02u", second / 60, second % 60);
            return std::string(text);
        };
        Ask("add", image,
            testkit::quoted(path) + " --channel " + std::to_string(record.channel) + " --type 0 --start " +
                clock(record.start) + " --end " + clock(record.end));
    }

    // As the playback page does it.
    void PassTime() {
        using namespace std::chrono;
        // Makes up for every quarter of a second that has gone by, so a slow turn loses no tick.
        // After 1100 ms four are due, and the fourth, with quarters_ at 3, also brings OnSecond.
        for (; steady_clock::now() - begun_ > milliseconds(250) * (quarters_ + 1); ++quarters_) {
            controller->OnQuarterSecond();
            if (quarters_ % 4 == 3) controller->OnSecond();
        }
    }

private:
    const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
    int quarters_ = 0;
};

// No window shows one hour beside another: forward from the first into the second, and back to the beginning.
TEST_F(BothHours, FollowEachOther) {
    // The start is enough to find this row: only one record begins at 130, whereas 80 and 100
    // occur twice. It lies in the first hour.
    const auto row = std::ranges::find(page->rows, at(kRecords[3].start),
                                       [](const RecordRow& each) { return each.start.ToTime(); });
    page->sliderSpeed = 64;
    controller->SetSynPlay(1);
    controller->PlaySelectedRecords(
        0, ChooseRecords(page->rows, {static_cast<int>(row - page->rows.begin())}), 1, 0);
    RunUntil([&] {
        // Waiting also drives the controller's timers. The direction is turned once the second
        // hour is seen; while SetPlayDirection refuses, isReverse stays false and the next turn
        // asks again.
        PassTime();
        if (!page->isReverse && !page->hours.empty() && page->hours.back() == 2)
            page->isReverse = controller->SetPlayDirection(0) == 0;
        return !page->hours.empty() && controller->IsAtRest();
    });
    EXPECT_EQ(page->hours, (std::vector{1, 2, 1}));
}

}  // namespace
