// Cameras in step on disks whose records lie side by side, with players that really play.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <iterator>
#include <map>
#include <set>

#include "desktop/playback/tests/PlayedDisk.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"

namespace {

// Times are seconds after two o'clock.
struct Record {
    int channel;
    std::uint32_t start, end;
    // Tells the two passes of the clock apart: 1 before it was set back, 2 after. Times from 80 to
    // 200 occur in both, so start and end alone don't say which pass a record belongs to.
    int hour;
    int type = 0;
};
// The clock was set back by two minutes when it showed 02:03:20.
constexpr Record kRecords[] = {{1, 0, 100, 1},   {2, 20, 60, 1},  {1, 100, 200, 1}, {3, 130, 200, 1},
                               {2, 150, 190, 1}, {1, 80, 180, 2}, {3, 80, 900, 2},  {2, 100, 140, 2},
                               {1, 180, 900, 2}, {2, 200, 240, 2}};
// MakeDisk gives each of the ten entries of kRecords a run of this many key frames, so the clip
// has to have 300 of them.
constexpr std::size_t kPictures = 30;  // that only one record has

std::uint32_t at(std::uint32_t second) {
    return KW_SOFT_BASE::CKWDateTime{2024, 10, 27, 2, 0, 0}.ToTime() + second;
}

// Pictures carry numbers, which tell their record.
struct HoursPage : DiskPage {
    // Reads the number back from sixteen cells, four by four, and checks that its record belongs
    // to this window. Bit 5, for one, is sampled at three eighths of the width and of the height,
    // the middle of its cell.
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO&) override {
        const platform::Pixels& pixels = picture.picture;
        std::size_t number = 0;
        for (int bit = 0; bit < 16; ++bit) {
            const int x = (bit % 4 * 2 + 1) * pixels.width / 8, y = (bit / 4 * 2 + 1) * pixels.height / 8;
            number |= std::size_t{pixels.planes[0][y * pixels.pitches[0] + x] > 128} << bit;
        }
        // Relies on one key frame in every 50 pictures: number 4600 is key frame 92, which belongs
        // to kRecords[3]. ASSERT leaves the method before a misread number could index past the
        // table.
        ASSERT_LT(number / 50 / kPictures, std::size(kRecords));
        const Record& record = kRecords[number / 50 / kPictures];
        EXPECT_EQ(record.channel, window + 1);
        // Only changes are noted, so a single picture of the other hour would add entries and
        // spoil the expected {1, 2, 1}.
        if (hours.empty() || hours.back() != record.hour) hours.push_back(record.hour);
    }

    std::vector<int> hours;  // of all pictures that were shown, in their order
};

template <typename Page>
class DiskInStep : public PlayedDisk<Page> {
protected:
    // Window n shows camera n + 1, as HoursPage checks. Camera 4 has no records in either table.
    DiskInStep() {
        this->settings.windowNum = L"4";
        this->settings.windowChannels[4] = {L"1", L"2", L"3", L"4"};
    }

    // With pictures that only one record has, as far as there are enough.
    void MakeDisk(std::span<const Record> records) {
        const std::string image = this->folder / "disk.img";
        this->Ask("format", image, "--size 3G");
        std::vector<SeenFrame> pictures;
        // Key frames can be decoded without the pictures before them, so Add may string them
        // together as it likes.
        std::ranges::copy_if(Quzon::StreamParser::indexedFrames(testkit::clip("numbers.zav")),
                             std::back_inserter(pictures),
                             [](const SeenFrame& frame) { return isKeyFrame(frame.info); });
        // A table longer than kRecords starts over with the first run: entry 12 of kSideBySide
        // gets the pictures of entry 2, key frames 60 to 89. HoursPage would take them for records
        // of kRecords, so it can't be used with such a table.
        for (std::size_t i = 0; i < records.size(); ++i)
            Add(image, records[i],
                std::span(pictures).subspan(i % std::size(kRecords) * kPictures, kPictures));
        this->Attach(image, records.size());
    }
    // The first row with this channel and start wins. In kSideBySide a continuous record and an
    // event of camera 1 both start at 100, so only entries that are unique in both should be
    // looked up. Without a match the result is the number of rows.
    int FindRow(const Record& record) const {
        const auto row = std::ranges::find_if(this->page->rows, [&](const RecordRow& each) {
            return each.channel == record.channel && each.start.ToTime() == at(record.start);
        });
        return static_cast<int>(row - this->page->rows.begin());
    }

    // A picture each second.
    void Add(const std::string& image, const Record& record, std::span<const SeenFrame> pictures) {
        std::vector<std::uint8_t> file;
        SGCallbacks callbacks = appendTo(file);
        auto* const writer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
        for (std::uint32_t second = record.start; second < record.end; ++second) {
            // The second itself picks the picture: a record that starts at 80 begins with picture
            // 20 of its run and is back at picture 0 at 90.
            const SeenFrame& picture = pictures[second % kPictures];
            SGFrameInfo frame = frameToMux(picture.info, picture.payload);
            frame.frameRate = frame.rateNumerator = frame.rateDenominator = 1;
            // Milliseconds since the beginning of the record, while wallClock below is what the
            // camera's clock showed and can repeat in another record.
            frame.timeStamp = (second - record.start) * 1000;
            frame.isStamped = true;
            frame.wallClock = at(second);
            EXPECT_EQ(SG_InputFrame(writer, &frame), 0);
        }
        // Closed before the buffer is saved, so that whatever the writer puts out at its end gets
        // into the file.
        SG_DestroyHandle(writer);
        const std::string path = this->folder / "record.zav";
        testkit::writeFile(path, file);
        // Good for the first hour after two: 200 becomes 02:03:20, and 900 becomes 02:15:00.
        const auto clock = [](std::uint32_t second) {
            char text[32];
            std::snprintf(text, sizeof text, "2024-10-27T02:%02u:%02u", second / 60, second % 60);
            return std::string(text);
        };
        this->Ask("add", image,
                  testkit::quoted(path) + " --channel " + std::to_string(record.channel) + " --type " +
                      std::to_string(record.type) + " --start " + clock(record.start) + " --end " +
                      clock(record.end));
    }

    // As the playback page does it.
    void PassTime() {
        using namespace std::chrono;
        // Makes up for the quarters that passed since the last call: 1100 ms after the beginning
        // four are due, and the fourth brings OnSecond with it.
        for (; steady_clock::now() - begun_ > milliseconds(250) * (quarters_ + 1); ++quarters_) {
            this->controller->OnQuarterSecond();
            if (quarters_ % 4 == 3) this->controller->OnSecond();
        }
    }

private:
    // Runs from the construction of the fixture, so the first PassTime also makes up for the time
    // that MakeDisk took.
    const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
    int quarters_ = 0;
};

using BothHours = DiskInStep<HoursPage>;

// No window shows one hour beside another: forward from the first into the second, and back to the beginning.
TEST_F(BothHours, FollowEachOther) {
    MakeDisk(kRecords);
    page->sliderSpeed = 64;
    controller->SetSynPlay(1);
    controller->PlaySelectedRecords(0, ChooseRecords(page->rows, {FindRow(kRecords[3])}), 1, 0);
    RunUntil([&] {
        PassTime();
        // Turns round at the first picture of hour 2. If that is refused, isReverse stays false
        // and the next round asks again.
        if (!page->isReverse && !page->hours.empty() && page->hours.back() == 2)
            page->isReverse = controller->SetPlayDirection(0) == 0;
        // Rest counts only after a picture was shown, as the controller may also be at rest before
        // anything plays.
        return !page->hours.empty() && controller->IsAtRest();
    });
    EXPECT_EQ(page->hours, (std::vector{1, 2, 1}));
}

// ---- Events, and footage that was fetched later ----

// In files of a hundred seconds. As they lie on the disk.
constexpr Record kSideBySide[] = {
    {1, 0, 100, 1},   {2, 0, 100, 1},   {3, 0, 100, 1},      {1, 70, 100, 1, 1},  {2, 70, 100, 1, 1},
    {1, 100, 200, 1}, {2, 100, 200, 1}, {1, 100, 130, 1, 1}, {2, 100, 130, 1, 1}, {2, 140, 200, 1, 2},
    {1, 200, 300, 1}, {2, 200, 300, 1}, {3, 200, 300, 1},    {3, 100, 200, 1}};

struct RecordsPage : DiskPage {
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO&) override {
        if (picture) times[window] = picture.time - at(0);
    }
    // A highlight that is switched on counts as the beginning of a record. An event that played at
    // 70 would add "70 ", and one at 100 a second "100 ".
    void SetRecordHighlight(const ChosenRecord& record, bool on) override {
        if (on) played[record.record.channel] += std::to_string(record.record.start.ToTime() - at(0)) + ' ';
    }

    std::map<int, std::uint32_t> times;  // of the newest pictures, by windows
    std::map<int, std::string> played;   // beginnings of records, by cameras
};

class SideBySide : public DiskInStep<RecordsPage> {
protected:
    void Play(float speed) {
        MakeDisk(kSideBySide);
        page->sliderSpeed = speed;
        controller->SetSynPlay(1);
        controller->PlaySelectedRecords(0, ChooseRecords(page->rows, {FindRow(kSideBySide[0])}), 1, 0);
    }
    void WaitFor(std::uint32_t time) {
        RunUntil([&] {
            PassTime();
            // The check with contains comes first: operator[] alone would add a window with time
            // 0, and WaitFor(0) would be content without a picture.
            return std::ranges::all_of(std::array{0, 1, 2}, [&](int window) {
                return page->times.contains(window) && page->times[window] >= time;
            });
        });
    }
};

// Only continuous records play, each at its time: forward, and back to the beginning.
TEST_F(SideBySide, EachMinuteIsSeenOnce) {
    Play(64);
    WaitFor(210);
    RunUntil([&] { return PassTime(), controller->SetPlayDirection(0) == 0; });
    page->isReverse = true;
    using Played = std::map<int, std::string>;
    // Emptied by the exchange, so that the second comparison holds only the way back. That one
    // lacks 200, whose records were already playing when the direction changed.
    EXPECT_EQ(std::exchange(page->played, {}),
              (Played{{1, "0 100 200 "}, {2, "0 100 200 "}, {3, "0 100 200 "}}));
    RunUntil([&] { return PassTime(), controller->IsAtRest(); });
    EXPECT_EQ(page->played, (Played{{1, "100 0 "}, {2, "100 0 "}, {3, "100 0 "}}));
}

// While a camera has an event its continuous record plays on, and is cut.
TEST_F(SideBySide, AllThatWasMarkedIsCut) {
    std::filesystem::create_directory(folder / "saved");
    page->folder = testkit::wide(folder / "saved/");
    Play(1);
    WaitFor(0);
    controller->Seek(0, at(150));
    WaitFor(150);
    CTakeAlong& cuts = controller->GetTakeAlong();
    cuts.SelectCutTimeRange();
    // From 02:01:50 to 02:03:10, as in the names of the files. For camera 2 this range touches the
    // events from 100 to 130 and from 140 to 200, and still one file is expected.
    cuts.SetCutMark(at(110), 0);
    cuts.SetCutMark(at(190), 1);
    cuts.CutRecord(0);
    controller->CloseAllChannel();
    RunUntil([&] { return PassTime(), controller->IsAtRest(); });
    std::set<std::string> files;
    // Collected into a set because the order in which a directory is listed isn't defined.
    for (const auto& file : std::filesystem::directory_iterator(folder / "saved"))
        files.insert(file.path().filename());
    EXPECT_EQ(files, (std::set<std::string>{"Cut1_20241027020150_20241027020310.zav",
                                            "Cut2_20241027020150_20241027020310.zav",
                                            "Cut3_20241027020150_20241027020310.zav"}));
    EXPECT_TRUE(page->exports.starts_with("Cut 3 ")) << "names what wasn't cut out: " << page->exports;
}

}  // namespace
