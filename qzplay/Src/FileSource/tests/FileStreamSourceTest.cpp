/*
 * Runs CFileStreamSource through whole plays, seeks, turns, ranges, index exports and failing
 * disks, and checks which frames arrive, in which order, and with what mode, time and checksum. A
 * test opens a path through a Player, starts its source and gathers frames with playToEnd, often
 * against a whole play of the same record as the yardstick. The index is built beside play, so
 * tests that depend on it call waitForIndex first. Index bytes go out through exportIndex and come
 * back through SetIndexData, which has to precede open. Damaged or slow storage is made by
 * rewriting a record or by hooking a file system in for one path, and the hooked object has to
 * outlive the player that reads from it.
 */
#include "qzplay/Src/FileSource/FileStreamSource.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <random>
#include <semaphore>
#include <thread>

#include "infra/Infra3/FileSystem.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/ModuleLoader.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/tests/Player.h"
#include "qzplay/Src/FileSource/tests/RecordDisk.h"
#include "qzplay/include/vexo.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/HeadersOnce.h"
#include "testkit/Testkit.h"

using namespace qzplay;
using Quzon::Infra::getLe, Quzon::Infra::putLe;

namespace {

using Frames = std::vector<Player::Frame>;
using Bytes = std::vector<std::uint8_t>;

// The record has 100 pictures, a key frame each second, and as many pieces of sound.
const std::filesystem::path kRecord = testkit::clip("plain.zav");

// Keeps the order of arrival, which matters as backward play delivers its groups of pictures out
// of numeric order.
Frames pictures(const Frames& frames) {
    Frames found;
    std::ranges::copy_if(frames, std::back_inserter(found),
                         [](const auto& f) { return f.type == FrameType::Video; });
    return found;
}

// Filters out sound itself, so callers may hand over a mixed list or one that went through
// pictures() already.
std::vector<int> numbers(const Frames& frames) {
    std::vector<int> found;
    for (const auto& frame : pictures(frames)) found.push_back(frame.number);
    return found;
}

// Each call makes a new Player, so nothing from an earlier seek, range or index can colour the
// result. EXPECT is used because ASSERT needs a function that returns void.
Frames playWhole(const std::string& path) {
    Player player;
    EXPECT_TRUE(player.open(path));
    EXPECT_EQ(player.source.Start(), 1);
    return player.playToEnd();
}

// Opens files of which nothing can be read, each try of which takes as long as the test wants.
struct DeadDisk : Quzon::Infra::IFileSystem {
    // Holds a reference to the disk, not a copy, so that all opened files share one counter and
    // one semaphore.
    struct File : Quzon::Infra::IFile {
        explicit File(DeadDisk& on) : disk(on) {}
        // Claims 1 GiB whatever the file on the real disk holds, so a reader has plenty of places
        // left to try after each failure.
        std::int64_t length() override { return std::int64_t{1} << 30; }
        std::size_t readAt(std::int64_t, std::span<std::uint8_t>) override {
            // Counted before the wait: a test can see that a read has begun while it still hangs
            // in acquire.
            ++disk.tries;
            // One permit lets exactly one read fail, so the test sets the pace. Without a release
            // the reading thread stays blocked here.
            disk.mayFail.acquire();
            return 0;
        }
        std::size_t writeAt(std::int64_t, std::span<const std::uint8_t>) override { return 0; }
        DeadDisk& disk;
    };
    std::unique_ptr<Quzon::Infra::IFile> open(const std::string&, int) override {
        return std::make_unique<File>(*this);
    }
    std::atomic<int> tries = 0;
    std::counting_semaphore<> mayFail{0};
};

// Both ends belong to the result: range(50, 60) has 11 numbers. It is empty when from is greater
// than to.
std::vector<int> range(int from, int to) {
    std::vector<int> all;
    for (int i = from; i <= to; ++i) all.push_back(i);
    return all;
}

// Takes the getter as a member pointer so that the same two steps serve the full and the short
// index: a call without a buffer tells the length, a second one fills a buffer of that length.
Bytes exportIndex(const CFileStreamSource& source,
                  decltype(&CFileStreamSource::GetIndexData) get = &CFileStreamSource::GetIndexData) {
    int length = 0;
    EXPECT_EQ((source.*get)(nullptr, &length), 1);
    Bytes data(static_cast<std::size_t>(length));
    // The length goes in as the room there is, so it must still hold what the first call wrote.
    EXPECT_EQ((source.*get)(data.data(), &length), 1);
    return data;
}

// Waits until the index is complete before exporting. Without that, the bytes would depend on how
// far the indexing had got.
Bytes indexOf(const std::string& path) {
    Player player;
    EXPECT_TRUE(player.open(path));
    EXPECT_TRUE(player.waitForIndex());
    return exportIndex(player.source);
}

}  // namespace

TEST(FileStreamSource, PlaysAFileToItsEnd) {
    Player player;
    EXPECT_EQ(player.source.Start(), -1);  // nothing is open
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_EQ(player.source.Start(), 1);
    // A second Start while playing is refused and must not disturb the play under way, which still
    // delivers all 200 frames below.
    EXPECT_EQ(player.source.Start(), -1);
    const Frames frames = player.playToEnd();
    EXPECT_EQ(frames.size(), 200u);
    EXPECT_EQ(numbers(frames), range(0, 99));
    // Pictures are 40 ms apart and the first is at 0, so the last of 100 begins at 99 * 40 = 3960
    // ms.
    EXPECT_EQ(frames.back().time, 99 * 40);

    EXPECT_TRUE(player.waitForIndex());

    EXPECT_EQ(player.end.number, 99);
    EXPECT_EQ(player.end.time, 99 * 40);
    const auto size = static_cast<std::int64_t>(std::filesystem::file_size(kRecord));
    EXPECT_EQ(player.end.position, size);
    EXPECT_EQ(player.rawBytes, size);
    // Without a play range no steps between are told, only the 100 at the end.
    EXPECT_EQ(player.percents, std::vector<int>{100});

    ASSERT_TRUE(player.waitForIndex());  // told just behind the last frame
    EXPECT_EQ(player.indexResult, 1);
    EXPECT_EQ(player.indexProgress, 1.0F);
    EXPECT_EQ(player.source.GetTotalFrames(), 100);
    EXPECT_EQ(player.source.GetFileTimeMs(), 99 * 40);
    const auto start = static_cast<std::uint32_t>(MakeTime(2024, 3, 15, 9, 0, 0));
    ASSERT_EQ(player.times.size(), 1u);
    // Dates have whole seconds: the last picture begins 3.96 s after the first, which gives start
    // + 3.
    EXPECT_EQ(player.times[0], (std::pair{start, start + 3}));

    // Stopped and started, it begins anew.
    EXPECT_EQ(player.source.Stop(), 0);
    // Only the first Stop finds something to stop. The second returns -1.
    EXPECT_EQ(player.source.Stop(), -1);
    EXPECT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.playToEnd(), frames);
}

// Its first picture is farther away than anybody looks for dates when a file is opened.
TEST(FileStreamSource, BeginsWhenItsFirstPictureWasRecorded) {
    // Three such blocks put more than 18 MiB in front of the first picture, so its date can only
    // come from the indexing that goes on after opening.
    const Bytes data = QzavBuilder{.kind = Quzon::Qzav::Kind::Data, .payload = Bytes(6 << 20)}.bytes();
    Bytes record;
    for (const Bytes& part : {data, data, data, testkit::readFile(kRecord)})
        record.insert(record.end(), part.begin(), part.end());
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "record.zav", record);
    Player player;
    ASSERT_TRUE(player.open(folder / "record.zav"));
    ASSERT_TRUE(player.waitForIndex());
    const auto start = static_cast<std::uint32_t>(MakeTime(2024, 3, 15, 9, 0, 0));
    // One entry is expected, not a first guess followed by a correction.
    EXPECT_EQ(player.times, (decltype(player.times){{start, start + 3}}));
}

// The yardstick is the play from a local file. Whole frames are compared, so a different way of
// reading may change neither the order nor the content.
TEST(FileStreamSource, PlaysTheSameFromEverywhere) {
    const Frames local = playWhole(kRecord);
    const RecordDisk disk(testkit::readFile(kRecord));
    EXPECT_EQ(playWhole(disk.path), local);
    SetModuleInstance(&kRecord);  // the storage library stands beside the test
    EXPECT_EQ(playWhole("efs://u:p:@w@here:7/" + kRecord.string()), local);
}

TEST(FileStreamSource, RefusesWhatIsNoFile) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "empty", {});
    Player player;
    EXPECT_EQ(player.source.SetSourcePath((folder / "missing").c_str()), 0);
    EXPECT_EQ(player.source.SetSourcePath(nullptr), 0);
    // No path has been accepted up to here, so Open has nothing to work with and returns 0.
    EXPECT_EQ(player.source.Open(), 0);
    // An empty file exists, yet it is refused when the path is set, before any Open.
    EXPECT_EQ(player.source.SetSourcePath((folder / "empty").c_str()), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_FAILED);
}

// Decoding can only begin at a key frame, so a seek delivers everything from the key frame at or
// before its target. The modes tell which pictures are merely decoded on the way.
TEST(FileStreamSource, SeeksEveryWay) {
    Player player;
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_EQ(player.source.Start(), 1);
    // Serves as the yardstick for checksums. It can be indexed by frame number because a whole
    // play delivers 0 to 99 without gaps.
    const Frames whole = pictures(player.playToEnd());
    CFileStreamSource& source = player.source;
    struct Case {
        const char* name;
        std::function<int()> seek;
        int target;
    };
    // Times turn into numbers at 40 ms a picture: 1000 ms is picture 25, and the date two seconds
    // after the start is picture 50. Half the way is expected at 49, as half of the last number,
    // 99, is 49.5.
    for (const Case& c : {Case{"by number", [&] { return source.SeekByFrame(60); }, 60},
                          Case{"to the last one", [&] { return source.SeekByFrame(99); }, 99},
                          Case{"by time", [&] { return source.SeekByTime(1000); }, 25},
                          Case{"by date",
                               [&] {
                                   // SeekByAbsTime returns 0 on success where the other calls
                                   // return 1. Adding 1 lets one expectation serve all cases.
                                   return 1 + source.SeekByAbsTime({2024, 3, 15, 9, 0, 2});
                               },
                               50},
                          Case{"by share", [&] { return source.SetPlayPos(0.5F); }, 49},
                          Case{"to the end", [&] { return source.SetPlayPos(1); }, 99},
                          Case{"to the beginning", [&] { return source.SetPlayPosByFileOffset(0); }, 0}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(c.seek(), 1);
        const Frames frames = pictures(player.playToEnd());
        // Integer division rounds down to the key frame: for target 60 it is 60 / 25 * 25 = 50,
        // for 99 it is 75.
        const int key = c.target / 25 * 25;
        ASSERT_EQ(numbers(frames), range(key, 99));
        for (const Player::Frame& frame : frames) {
            // For target 60 this expects Decode for 50 to 59, Target for 60 and Play from 61 on.
            const int mode = frame.number < c.target    ? FrameMode::Decode
                             : frame.number == c.target ? FrameMode::Target
                                                        : FrameMode::Play;
            ASSERT_EQ(frame.mode, mode) << frame.number;
            ASSERT_EQ(frame.checksum, whole[static_cast<std::size_t>(frame.number)].checksum);
        }
    }
    // 1 GiB lies behind the end of the record, so the position is refused.
    EXPECT_EQ(source.SetPlayPosByFileOffset(1 << 30), 0);
    // One flush for each of the seven seeks that were accepted. The refused one must not throw
    // away what a decoder holds.
    EXPECT_EQ(player.flushes, 7);
}

// Groups come last to first, but the pictures inside each still come in rising order, since they
// depend on those before them.
TEST(FileStreamSource, PlaysBackwardInGroups) {
    Player player;
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_EQ(player.source.Start(), 1);
    const Frames whole = player.playToEnd();
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Backward, 60, -1), 1);
    // Already playing backward, the source refuses the same turn and names the state as the
    // reason.
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Backward, 60, -1), -1);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_STATE);
    const Frames back = player.playToEnd();
    // From 60 backward the first group ends at the target: 50 to 60. Then 25 to 49 and 0 to 24
    // follow whole.
    std::vector<int> expected = range(50, 60);
    for (const int key : {25, 0})
        for (int i = key; i < key + 25; ++i) expected.push_back(i);
    EXPECT_EQ(numbers(back), expected);
    // Pictures before the target are Play here, not Decode as after a forward seek: going backward
    // they are shown too, after the target.
    EXPECT_TRUE(std::ranges::all_of(back, [](const auto& f) {
        return f.mode == (f.number == 60 ? FrameMode::Target : FrameMode::Play) &&
               f.direction == PlayDirection::Backward;
    }));
    // Turning forward at 98 starts from its key frame, 75, and runs on to the end of the record.
    EXPECT_EQ(player.source.SetDirection(PlayDirection::Forward, 98, -1), 1);
    EXPECT_EQ(numbers(player.playToEnd()), range(75, 99));
}

TEST(FileStreamSource, PlaysARangeAndTellsItsProgress) {
    Player player;
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_TRUE(player.waitForIndex());
    // Takes seconds counted from the beginning of the record, since the range itself is given in
    // dates.
    const auto play = [&](int from, int to) {
        const int start = MakeTime(2024, 3, 15, 9, 0, 0);
        return player.source.SetPlayRange({static_cast<std::uint32_t>(start + from),
                                           static_cast<std::uint32_t>(start + to), SeekKind::AbsTime});
    };
    // The record is only some four seconds long, so this range touches none of it and is refused.
    EXPECT_EQ(play(10, 20), 0);
    ASSERT_EQ(play(1, 2), 1);
    ASSERT_EQ(player.source.Start(), 1);
    // The second at the end counts in full: seconds 1 and 2 hold pictures 25 to 49 and 50 to 74.
    EXPECT_EQ(numbers(player.playToEnd()), range(25, 74));
    EXPECT_TRUE(std::ranges::is_sorted(player.percents));
    // The end of the range must be told once, not again by frames that come after it.
    EXPECT_EQ(std::ranges::count(player.percents, 100), 1);
    EXPECT_GT(player.percents.size(), 50u);
    // A seek may leave the range. Play then goes on to the end of the record instead of stopping
    // at once.
    player.source.SeekByFrame(80);
    EXPECT_EQ(numbers(player.playToEnd()), range(75, 99)) << "behind the range";
    // A range may also be set while playing. From 0 to 0 it still covers one whole second, 25
    // pictures.
    ASSERT_EQ(play(0, 0), 1);
    EXPECT_EQ(numbers(player.playToEnd()), range(0, 24));
    // An empty range takes the limit away without a seek, so play goes on behind picture 24, where
    // the last range ended.
    ASSERT_EQ(player.source.SetPlayRange({}), 1);
    EXPECT_EQ(numbers(player.playToEnd()), range(25, 99)) << "without a range";
}

TEST(FileStreamSource, TakesItsIndexBack) {
    const Frames whole = playWhole(kRecord);
    const Bytes index = indexOf(kRecord);
    // A header of 40 bytes and 544 for each of the 200 frames, sound included. Other tests reach
    // into the data with these two numbers.
    EXPECT_EQ(index.size(), 40u + 200 * 544);

    Player player;
    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    // An index that is already there is not replaced, even by the same data.
    EXPECT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_INDEX_FILLED);
    ASSERT_TRUE(player.open(kRecord));
    EXPECT_EQ(player.source.GetTotalFrames(), 100);  // at once
    ASSERT_TRUE(player.waitForIndex());
    EXPECT_EQ(player.indexResult, 1);
    EXPECT_EQ(player.indexProgress, 1.0F);
    ASSERT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.playToEnd(), whole);
    // Byte for byte the same, so an index can be kept and handed back any number of times without
    // drifting.
    EXPECT_EQ(exportIndex(player.source), index);
    player.source.SeekByFrame(60);
    EXPECT_EQ(numbers(player.playToEnd()), range(50, 99));
}

// A seek comes before anything was read that has them.
TEST(FileStreamSource, KnowsHeadersThatStandOnlyAtTheBeginning) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    Bytes record = testkit::readFile(kRecord);
    int headers = 0;
    // Looks for the start code 00 00 01 followed by the type byte of an H.264 parameter set, 0x67
    // or 0x68. Replacing that one byte keeps the record's length, so all positions stay as they
    // were. The bound keeps at + 3 inside the record.
    for (std::size_t at = 0; at + 4 < record.size(); ++at) {
        const bool isUnit = record[at] == 0 && record[at + 1] == 0 && record[at + 2] == 1;
        // The counter goes up only when the rest of the condition holds, thanks to the order of
        // the operands. It lets the first two headers pass and then counts the overwritten ones.
        if (isUnit && (record[at + 3] == 0x67 || record[at + 3] == 0x68) && headers++ > 1)
            record[at + 3] = 12;  // bytes without a meaning
    }
    // Guards the test itself: with only two headers in the record nothing would have been
    // overwritten.
    ASSERT_GT(headers, 2);
    testkit::writeFile(path, record);
    const Frames whole = pictures(playWhole(path));
    const Bytes index = indexOf(path);
    Player player;
    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    ASSERT_TRUE(player.open(path));
    // Comes before Start, so play begins at picture 50 and has not passed the headers at the
    // beginning.
    player.source.SeekByFrame(50);
    ASSERT_EQ(player.source.Start(), 1);
    const Frames found = pictures(player.playToEnd());
    ASSERT_EQ(found.size(), 50u);
    for (std::size_t i = 0; i < found.size(); ++i)
        EXPECT_EQ(found[i].checksum, whole.at(50 + i).checksum) << i;
    // Shows that the overwriting did reach picture 50. Otherwise the equal checksums above would
    // prove nothing.
    EXPECT_NE(whole[50].checksum, pictures(playWhole(kRecord)).at(50).checksum);
}

TEST(FileStreamSource, GoesOnWithAnIndexThatIsNotComplete) {
    const Frames whole = playWhole(kRecord);
    Bytes index = indexOf(kRecord);
    // Leaves 120 entries. As pictures and sound alternate in equal numbers, the cut falls after
    // picture 50 and before picture 75.
    index.resize(40 + 120 * 544);  // into the third group
    putLe(&index[8], std::uint64_t{0});
    Player player;
    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    // Only the two whole groups count, 2 * 25 pictures. The third is cut, so it has to be read
    // again from its key frame.
    EXPECT_EQ(player.source.GetFrameCount(), 50);
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_EQ(player.source.Start(), 1);
    // The frames taken from the index and those found afterwards must join without a gap or a
    // repetition.
    EXPECT_EQ(player.playToEnd(), whole);
}

// An index may come from a machine whose clock runs in another zone. The dates in the record
// itself decide, whichever way the index is shifted.
TEST(FileStreamSource, HasTheRecordersDatesFromAnIndexOfAnotherTimeZone) {
    const std::uint32_t start = MakeTime(2024, 3, 15, 9, 0, 0);
    for (const int hours : {-4, 4}) {
        Bytes index = indexOf(kRecord);
        // For -4 hours the cast gives 2^32 - 14400. The unsigned addition wraps, which amounts to
        // subtracting 14400 seconds.
        const auto shift = [&](std::size_t at) {
            putLe(&index[at], getLe<std::uint32_t>(&index[at]) + static_cast<std::uint32_t>(hours * 3600));
        };
        // The header has two dates, at 32 and 36, and each entry has one at its offset 16. All
        // have to move together, or the index would contradict itself instead of being in another
        // zone.
        shift(32);
        shift(36);
        for (std::size_t entry = 40; entry < index.size(); entry += 544) shift(entry + 16);
        Player player;
        ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
        ASSERT_TRUE(player.open(kRecord));
        EXPECT_EQ(player.source.GetFrameDate(0), start) << hours;
        // -1 asks for the last frame, which was recorded 3.96 s after the first.
        EXPECT_EQ(player.source.GetFrameDate(-1), start + 3) << hours;
    }
}

// A short entry has 56 bytes instead of 544. The full index exported after taking it back must
// still be the same, so nothing is lost that can't be had again.
TEST(FileStreamSource, TellsTheSameInAShortIndex) {
    Player player, other;
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_TRUE(player.waitForIndex());
    const Bytes index = exportIndex(player.source, &CFileStreamSource::GetShortIndexData);
    EXPECT_EQ(index.size(), 40u + 200 * 56);
    ASSERT_EQ(other.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    ASSERT_TRUE(other.open(kRecord));
    EXPECT_EQ(exportIndex(other.source), exportIndex(player.source));
}

TEST(FileStreamSource, DropsTheIndexOfAChangedFile) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    Bytes record = testkit::readFile(kRecord);
    testkit::writeFile(path, record);
    const Bytes index = indexOf(path);
    record.insert(record.end(), record.begin(), record.end());  // twice as long
    testkit::writeFile(path, record);
    Player player;
    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    ASSERT_TRUE(player.open(path));
    ASSERT_TRUE(player.waitForIndex());
    // 200 shows that the file was searched anew. The old index would have given 100.
    EXPECT_EQ(player.source.GetTotalFrames(), 200);
}

TEST(FileStreamSource, DropsAnIndexWhosePlacesAreWrong) {
    Bytes index = indexOf(kRecord);
    std::uint8_t* const last = &index[index.size() - 544];
    // One byte too early is still in order and inside the file, so SetIndexData can't notice. It
    // shows only when the index is held against the record, and then play must be that of a new
    // index.
    putLe(last, getLe<std::uint64_t>(last) - 1);
    Player player;
    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.playToEnd(), playWhole(kRecord));
}

// What came over a network in bursts, stamped when it came.
TEST(FileStreamSource, ShowsPicturesOfABurstAtTheTimeOfTheirStamps) {
    const testkit::TempFolder folder;
    const struct {
        const char* name;
        // Names the evenly stamped file that a case starts from. It may be in another container
        // than the result, as for clip.asf, which is made from even.flv.
        const char* even;  // counts in the same ticks: versions of ffmpeg differ in whose ticks they take
        int ticks;         // a second
    } cases[] = {{"clip.ts", "even.ts", 90'000},
                 {"clip.flv", "even.flv", 1000},
                 {"clip.mp4", "even.mp4", 12'800},
                 {"clip.asf", "even.flv", 1000}};
    // The bare stream is put into a container first, as the later steps need packets with even
    // stamps to copy from.
    testkit::makeWithFfmpeg(testkit::inputClip("plain.h264") + "-c copy -video_track_timescale 12800",
                            folder / "even.mp4");
    for (const char* name : {"even.ts", "even.flv"})
        testkit::makeWithFfmpeg("-i " + testkit::quoted(folder / "even.mp4") + " -c copy", folder / name);
    for (const auto& [name, even, ticks] : cases) {
        // A burst of 2 moves a picture by one place at most, a burst of 10 by up to nine, which is
        // far beyond the tolerance below.
        for (const int burst : {2, 10}) {
            SCOPED_TRACE(name + std::to_string(burst));
            const std::string count = std::to_string(burst);
            // Gives all packets of a burst the stamp of its first. With a burst of 10 packet 37
            // gets floor(37/10)*10 = 30, and 30/25*1000 = 1200 ticks in the FLV, which is 1200 ms.
            testkit::makeWithFfmpeg("-i " + testkit::quoted(folder / even) +
                                        " -c copy -bsf:v setts=ts='floor(N/" + count + ")*" + count + "/25*" +
                                        std::to_string(ticks) + "'",
                                    folder / name);
            const Frames frames = pictures(playWhole(folder / name));
            ASSERT_EQ(frames.size(), 100u);
            // Integer division finds the first picture of the burst: 37 / 10 * 10 * 40 = 1200 ms.
            // One picture's duration of tolerance allows for rounding in the container.
            for (int i = 0; i < 100; ++i)
                EXPECT_NEAR(frames[static_cast<std::size_t>(i)].time, i / burst * burst * 40, 40) << i;
        }
    }
}

// Frames can share a packet, and so their place.
TEST(FileStreamSource, TakesTheIndexBackThatItGave) {
    const testkit::TempFolder folder;
    // The AVI's sound is written half a second ahead (500000 microseconds), so the order in the
    // file differs from the order in time.
    for (const auto& [name, options] : {std::pair("clip.asf", ""), {"clip.avi", " -audio_preload 500000"}}) {
        SCOPED_TRACE(name);
        testkit::makeWithFfmpeg(testkit::inputClip("plain.h264") + testkit::inputClip("pcm_s16le.wav") +
                                    "-c:v copy -c:a copy" + options,
                                folder / name);
        const Bytes index = indexOf(folder / name);
        Player player;
        // Entries at the same place must not be taken for entries out of order, or the source
        // would refuse its own export.
        EXPECT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
        ASSERT_TRUE(player.open(folder / name));
        ASSERT_EQ(player.source.Start(), 1);
        EXPECT_EQ(player.playToEnd(), playWhole(folder / name));
    }
}

TEST(FileStreamSource, RefusesIndexDataThatCannotBeRight) {
    const Bytes good = indexOf(kRecord);
    // Where the first two entries begin. Inside an entry the cases below touch the position at 0,
    // the length at 12 and, from 32 on, the frame's record, which starts with its size.
    constexpr std::size_t kFirst = 40, kSecond = 40 + 544;
    struct Case {
        const char* name;
        std::function<void(Bytes&)> spoil;
        int error;
    };
    // Each case spoils its own copy of a good index in one way, so the refusal can be put down to
    // that alone. The 544 bytes of the first case are less than a header and one entry, 584, and
    // get an error of their own.
    for (const Case& c : {
             Case{"nothing but a header", [](Bytes& d) { d.resize(544); }, VEXO_ERROR_ARGUMENT},
             Case{"cut short", [](Bytes& d) { d.pop_back(); }, VEXO_ERROR_FAILED},
             Case{"no record size", [](Bytes& d) { putLe(&d[kFirst + 32], 0u); }, VEXO_ERROR_FAILED},
             Case{"negative record size", [](Bytes& d) { putLe(&d[kFirst + 32], 0u - 32); },
                  VEXO_ERROR_FAILED},
             Case{"huge record size", [](Bytes& d) { putLe(&d[kFirst + 32], 0x7FFFFFFFu); },
                  VEXO_ERROR_FAILED},
             Case{"sizes that differ", [](Bytes& d) { putLe(&d[kSecond + 32], 511u); }, VEXO_ERROR_FAILED},
             Case{"a place before the file", [](Bytes& d) { putLe(&d[kSecond], 0 - std::uint64_t{5}); },
                  VEXO_ERROR_FAILED},
             Case{"a place behind it", [](Bytes& d) { putLe(&d[kSecond], std::uint64_t{1} << 40); },
                  VEXO_ERROR_FAILED},
             Case{"a frame beyond its end", [](Bytes& d) { putLe(&d[kSecond + 12], 0x7FFFFFFFu); },
                  VEXO_ERROR_FAILED},
             Case{"places out of order", [](Bytes& d) { putLe(&d[kSecond], std::uint64_t{0}); },
                  VEXO_ERROR_FAILED},
             Case{"a format without one", [](Bytes& d) { d[d.size() - 544 + 32 + 6] = StreamType::PS; },
                  VEXO_ERROR_FAILED},
         }) {
        SCOPED_TRACE(c.name);
        Bytes data = good;
        c.spoil(data);
        Player player;
        EXPECT_EQ(player.source.SetIndexData(data.data(), static_cast<int>(data.size())), 0);
        EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), c.error);
        // Entries that were fine before the spoiled one must not stay behind. It is all or
        // nothing.
        EXPECT_EQ(player.source.GetFrameCount(), 0);
    }
}

TEST(FileStreamSource, ImportsNoTimesBeforeTheFirstPicture) {
    Bytes index = indexOf(kRecord);
    // Sets the first entry's time, at offset 24, to the lowest signed 32-bit value. It is accepted
    // but must come out as 0, not as a huge negative time.
    putLe(&index[40 + 24], 0x8000'0000u);
    Player player;
    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    ASSERT_TRUE(player.open(kRecord));
    FrameNode first;
    ASSERT_TRUE(player.source.GetKeyFramePos(0, SeekKind::Frame, &first));
    EXPECT_EQ(first.time, 0);
}

TEST(FileStreamSource, ChecksTheRoomForItsIndex) {
    Player player;
    EXPECT_EQ(player.source.GetTotalFrames(), -1);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_NO_INDEX);
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_TRUE(player.waitForIndex());
    Bytes room(40 + 200 * 544);
    // The last two are one byte and one whole entry short of what 200 frames need. Each must fail
    // as a whole instead of filling in part of the index.
    for (int length : {-1, 0, 39, 40 + 200 * 544 - 1, 40 + 199 * 544}) {
        EXPECT_EQ(player.source.GetIndexData(room.data(), &length), 0) << length;
        EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_FAILED);
    }
    int length = 0;
    // Asked without a buffer, it tells the length: four key frames of 40 bytes each.
    EXPECT_EQ(player.source.GetKeyFrameList(nullptr, &length), 1);
    EXPECT_EQ(length, 4 * 40);
    // 161 bytes would be room enough, and still it is refused: the length has to fit.
    for (int wrong : {0, 40, 161}) EXPECT_EQ(player.source.GetKeyFrameList(room.data(), &wrong), 0);
    EXPECT_EQ(player.source.GetKeyFrameList(room.data(), &length), 1);
    FrameNode key;
    // The key frame for picture 80 is 75, the fourth one, so its entry starts at 3 * 40 = 120. The
    // lines below read position, length, number and date from there.
    ASSERT_TRUE(player.source.GetKeyFramePos(80, SeekKind::Frame, &key));
    EXPECT_EQ(getLe<std::uint64_t>(&room[120]), static_cast<std::uint64_t>(key.position));
    EXPECT_EQ(getLe<std::uint32_t>(&room[128]), static_cast<std::uint32_t>(key.length));
    EXPECT_EQ(getLe<std::uint32_t>(&room[132]), 75u);
    // Dates are converted for the caller on their way out, so the stored one can't be compared
    // directly.
    EXPECT_EQ(getLe<std::uint32_t>(&room[136]), ToCallersSeconds(key.absoluteTime));
}

TEST(FileStreamSource, PlaysStreamsWithoutDates) {
    for (const char* name : {"plain.h264", "bframes.h265", "plain.m2v"}) {
        SCOPED_TRACE(name);
        Player player;
        ASSERT_TRUE(player.open(testkit::clip(name)));
        ASSERT_EQ(player.source.Start(), 1);
        const Frames whole = player.playToEnd();
        EXPECT_EQ(numbers(whole), range(0, 99));
        // Without dates the span counts from zero, and a hundred pictures make four seconds.
        EXPECT_EQ(player.times, (decltype(player.times){{0, 4}}));
        // Their frames can't be read alone: such an index is built anew.
        const Bytes index = exportIndex(player.source);
        Player again;
        ASSERT_EQ(again.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
        ASSERT_TRUE(again.open(testkit::clip(name)));
        ASSERT_EQ(again.source.Start(), 1);
        // The index that was handed in may not change what is played, though it can't be used as
        // it is.
        EXPECT_EQ(again.playToEnd(), whole);
    }
}

TEST(FileStreamSource, ReadsEveryFrameForDetection) {
    Player player;
    ASSERT_TRUE(player.open(kRecord));
    player.source.StartFrameDetect();  // while the index still grows
    EXPECT_TRUE(player.waitFor([&] { return player.detected; }));
    // Pictures and sound are both looked at, 100 of each, although the index was not complete at
    // the start.
    EXPECT_EQ(player.positions.size(), 200u);
    player.source.StopFrameDetect();
}

namespace {

// Frames of the record with their bytes.
std::vector<FrameIndex> entriesOf(const std::string& path) {
    const Bytes data = indexOf(path);
    return ReadIndexData(data)->entries;
}

// The entry must come from an index of this very record, since its position and length are used
// unchecked.
Bytes bytesOf(const Bytes& record, const FrameIndex& entry) {
    const auto at = record.begin() + entry.position;
    return {at, at + entry.length};
}

// A record as some recorders write it: a header, an index of its groups of pictures, then the frames.
struct IndexedRecord {
    static constexpr std::uint32_t kBlock = 76, kItem = 84;

    explicit IndexedRecord(const std::string& path = kRecord) {
        const Bytes frames = testkit::readFile(path);
        // Zeroed in full, so all fields that are not set below read as 0, and the fifth item marks
        // the end of the list.
        bytes.assign(kBlock + 5 * kItem, 0);  // the last item stays empty
        std::ranges::copy(std::string_view("QZII"), bytes.begin());
        // Taken before the frames are appended, so it is 496, the place where they begin.
        putLe(&bytes[4], static_cast<std::uint32_t>(bytes.size()));
        putLe(&bytes[24], 1u);
        putLe(&bytes[28], kBlock);
        putLe(&bytes[32], 5 * kItem);
        std::size_t item = kBlock;
        for (const FrameIndex& entry : entriesOf(path)) {
            if (entry.type != FrameType::Video || entry.subType != VideoSubType::Key) continue;
            // Positions in the source record start at 0 there. Here the frames stand 496 bytes
            // further on, so the key frame at 0 gets 496.
            putLe(&bytes[item], static_cast<std::uint32_t>(entry.position) + kBlock + 5 * kItem);
            // Only whole seconds survive: a key frame at 2000 ms is dated 9:00:02. The time within
            // the minute must stay below 60 s.
            putLe(&bytes[item + 8], Quzon::Infra::packTime({2024, 3, 15, 9, 0, entry.time / 1000, 0}));
            item += kItem;
        }
        // Comes last, as the size stored above is that of the header and its block alone.
        bytes.insert(bytes.end(), frames.begin(), frames.end());
    }
    // The pointer goes stale as soon as bytes grows. Numbers run from 0 to 4, where 4 is the empty
    // item.
    std::uint8_t* item(int number) { return &bytes[kBlock + static_cast<std::size_t>(number) * kItem]; }

    Bytes bytes;
};

}  // namespace

TEST(FileStreamSource, UsesTheIndexInARecord) {
    const Frames whole = playWhole(kRecord);
    const RecordDisk disk(IndexedRecord().bytes);
    Player player;
    ASSERT_TRUE(player.open(disk.path));
    EXPECT_EQ(player.source.GetTotalFrames(), 4);  // groups, at once
    std::uint32_t start = 0, end = 0;
    EXPECT_EQ(player.source.GetFileTime(&start, &end), 1);
    EXPECT_EQ(end - start, 3u);
    ASSERT_EQ(player.source.Start(), 1);
    // Compares content only. Numbers are counted differently when groups come from the record's
    // own index.
    const auto sameBytes = [](const auto& a, const auto& b) { return a.checksum == b.checksum; };
    EXPECT_TRUE(std::ranges::equal(player.playToEnd(), whole, sameBytes));

    // 2500 ms lies in the group that begins at 2000 ms with picture 50, so 50 pictures follow. The
    // target is 2500 / 40 = 62, rounded down, which is 62 - 50 = 12 places into the group and
    // begins at 2480 ms.
    player.source.SeekByTime(2500);
    Frames frames = pictures(player.playToEnd());
    ASSERT_EQ(frames.size(), 50u);
    EXPECT_EQ(frames[11].mode, FrameMode::Decode);
    EXPECT_EQ(frames[12].mode, FrameMode::Target);
    EXPECT_EQ(frames[12].time, 2480);
    EXPECT_EQ(frames[13].mode, FrameMode::Play);
    EXPECT_NEAR(player.source.GetFileTimeMs(), 4000, 200);
    // Far behind the end, so the last group is played and its last picture, at index 24, becomes
    // the target.
    player.source.SeekByTime(9999);
    frames = pictures(player.playToEnd());
    ASSERT_EQ(frames.size(), 25u);
    EXPECT_EQ(frames[24].mode, FrameMode::Target) << "the last one";

    // Turning round within a group needs the frame's number in the stream, which counts from 1 here.
    // Two of these pictures have no room, and come again.
    player.onGroupEnd = [&] {
        FrameNode oldest = player.last;
        // Says that 28 is the oldest picture there was room for, so 26 and 27 of this group have
        // to be delivered again.
        oldest.frame.number = 28;
        return oldest;
    };
    // Group 1 holds the numbers 26 to 50, counted from 1. Up to 31 that is 6 pictures, then 26 and
    // 27 again, then the 25 of group 0.
    player.source.SetDirection(PlayDirection::Backward, 1, 31);
    frames = pictures(player.playToEnd());
    EXPECT_EQ(frames.size(), 6u + 2 + 25);
    player.source.SetDirection(PlayDirection::Forward, 1, 31);
    frames = pictures(player.playToEnd());
    // Forward from group 1 to the end are three groups of 25. Number 31 is at index 5, behind 26
    // to 30, which are only decoded.
    ASSERT_EQ(frames.size(), 75u);
    EXPECT_EQ(frames[4].mode, FrameMode::Decode);
    EXPECT_EQ(frames[5].mode, FrameMode::Target);
    EXPECT_EQ(frames[6].mode, FrameMode::Play);

    // A seek takes the place of a turn that was not carried out yet.
    player.source.Stop();
    // The source is stopped, so this turn waits for Start, and the seek on the next line comes
    // before it was carried out.
    player.source.SetDirection(PlayDirection::Backward, 1, 31);
    player.source.SeekByTime(2500);
    ASSERT_EQ(player.source.Start(), 1);
    frames = pictures(player.playToEnd());
    // The direction stays backward, but the place is the seek's: 50 to 62 are 13 pictures, then
    // the two groups before them give 50.
    EXPECT_EQ(frames.size(), 13u + 50);
}

// However the source found them.
TEST(FileStreamSource, TellsWhichPicturesLackSomething) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    // Pictures only, so that places[30] is picture 30. With sound in the list the numbers would
    // not match.
    std::vector<FrameIndex> places;
    for (const FrameIndex& entry : entriesOf(kRecord))
        if (entry.type == FrameType::Video) places.push_back(entry);
    const auto middle = [&](std::size_t picture) {
        return places[picture].position + places[picture].length / 2;
    };
    // The first case zeroes 600 bytes inside picture 30, which still comes but is marked. The
    // second goes from the middle of 30 to the middle of 33, so 34 is the first whole picture
    // again and is marked as standing behind the gap.
    const struct {
        const char* name;
        std::int64_t begin, end;
        std::string want;  // pictures, and a mark at those that stand behind lost ones
    } cases[] = {{"a part of one", middle(30) - 300, middle(30) + 300, "30 "},
                 {"several", middle(30), middle(33), "<34 "}};
    for (const auto& c : cases) {
        Bytes record = testkit::readFile(kRecord);
        std::fill(record.begin() + c.begin, record.begin() + c.end, std::uint8_t{0});
        testkit::writeFile(path, record);
        // Built from the undamaged record, so its own index still lists all the groups. The
        // damaged frames then replace the good ones from the end, which works because both have
        // the same size.
        IndexedRecord indexed;
        std::ranges::copy(record, indexed.bytes.end() - std::ssize(record));
        const RecordDisk disk(indexed.bytes);
        // Made from the damaged file: a kept index has to carry the marks as well, not only the
        // positions.
        const Bytes index = indexOf(path);
        enum How { byParser, byKeptIndex, byIndexInRecord };
        for (const How how : {byParser, byKeptIndex, byIndexInRecord}) {
            SCOPED_TRACE(std::string(c.name) + ", " + std::to_string(how));
            Player player;
            if (how == byIndexInRecord) {
                ASSERT_TRUE(player.open(disk.path));
            } else {
                if (how == byKeptIndex) {
                    ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
                }
                ASSERT_TRUE(player.open(path));
            }
            std::string found;
            int first = -1;
            player.onFrame = [&](const FrameNode& node) {
                if (node.frame.type != FrameType::Video) return;
                // Numbers are taken relative to the first picture, since the way by the record's
                // own index doesn't count from 0.
                if (first < 0) first = node.frame.number;
                if (node.isBehindHole) found += "<";
                if (node.isBehindHole || node.frame.hasHole)
                    found += std::to_string(node.frame.number - first) + " ";
            };
            ASSERT_TRUE(player.waitForIndex());
            ASSERT_EQ(player.source.Start(), 1);
            player.playToEnd();
            EXPECT_EQ(found, c.want);
            // A loss is also told as -1 among the progress values, whichever way the frames were
            // found.
            EXPECT_TRUE(std::ranges::count(player.percents, -1) > 0) << "told";
        }
    }
}

// Recorders go on in a new record, and encoders don't know of it. Another channel has other headers.
TEST(FileStreamSource, FindsHeadersInTheRecordsBefore) {
    const testkit::TempFolder folder;
    const std::string path = folder / "whole.zav", last = folder / "last.zav";
    const Bytes whole = testkit::withHeadersOnce(testkit::readFile(kRecord));
    testkit::writeFile(path, whole);
    const Frames all = pictures(playWhole(path));
    std::vector<std::ptrdiff_t> keys;
    for (const FrameIndex& entry : entriesOf(path))
        if (entry.type == FrameType::Video && entry.subType == VideoSubType::Key)
            keys.push_back(entry.position);
    // Bytes of the groups from one number up to, but not including, another. When to is 4 there is
    // no such key frame and the part reaches to the end of the record.
    const auto part = [&](std::size_t from, std::size_t to) {
        return Bytes(whole.begin() + keys[from], to < keys.size() ? whole.begin() + keys[to] : whole.end());
    };
    // The last record holds pictures 50 to 99 and none of the headers, which stand only at the
    // beginning of the whole.
    testkit::writeFile(last, part(2, 4));
    for (const bool isIndexed : {false, true}) {
        SCOPED_TRACE(isIndexed);
        const RecordDisk disk(
            {part(0, 1), part(1, 2), isIndexed ? IndexedRecord(last).bytes : testkit::readFile(last)});
        Player player;
        // Only the last of the three is opened. The other two are there to be found on the same
        // disk.
        ASSERT_TRUE(player.open(disk.paths[2]));
        // The first pass plays from the beginning. The second seeks to 1500 ms within this record,
        // whose group starts at its picture 25, which is picture 75 of the whole.
        for (const std::size_t first : {50, 75}) {
            if (first == 50)
                ASSERT_EQ(player.source.Start(), 1);
            else
                player.source.SeekByTime(1500);
            const Frames found = pictures(player.playToEnd());
            ASSERT_EQ(found.size(), all.size() - first);
            // Checksums equal to those of the whole record show that the right headers were put in
            // front, though they stand two records back.
            for (std::size_t i = 0; i < found.size(); ++i)
                EXPECT_EQ(found[i].checksum, all[first + i].checksum) << first + i;
        }
    }
}

// Who goes on to other records closes some while others open. One that is closed may still look for its
// headers in the records before it, and the next one gets the number of its handle.
TEST(FileStreamSource, LeavesAloneWhatOpensWhileItCloses) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    const Bytes whole = testkit::withHeadersOnce(testkit::readFile(kRecord));
    testkit::writeFile(path, whole);
    std::vector<std::ptrdiff_t> places;
    for (const FrameIndex& entry : entriesOf(path))
        if (entry.type == FrameType::Video) places.push_back(entry.position);
    // Short and beginning with the headers, so the other threads open and parse it quickly, over
    // and over.
    testkit::writeFile(path, Bytes(whole.begin(), whole.begin() + places[1]));
    Bytes withoutKey;
    // Repeats pictures 1 to 24, without a key frame or headers, up to some 4 MB. A search for
    // headers in this record takes long and is likely to be under way when Close comes.
    while (withoutKey.size() < 4'000'000)
        withoutKey.insert(withoutKey.end(), whole.begin() + places[1], whole.begin() + places[25]);
    // The second record starts with the key frame 25, whose headers are in neither record, so the
    // search runs through all of the first.
    const RecordDisk disk({withoutKey, Bytes(whole.begin() + places[25], whole.end())});
    const auto open = [&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            // Taken and given back in quick turns on three threads, so a handle freed by the
            // closing player is soon in use again by somebody else.
            const int handle = SP_CreateFileHandle(0, path.c_str());
            std::this_thread::sleep_for(std::chrono::microseconds(20));
            const auto take = [](SP_FRAME_INFO*, const SP_INDEX_INFO*, int, void*) { return -1; };
            // Fails if the closing player stops or destroys a handle that by now belongs to this
            // thread.
            EXPECT_EQ(SP_FileParser(handle, take, nullptr, nullptr), ParserResult::Ok);
            SP_Destroy(handle);
        }
    };
    // Each jthread asks its loop to stop and joins when destroyed, which happens before the path
    // and the lambda that it uses are gone.
    const std::jthread others[] = {std::jthread(open), std::jthread(open), std::jthread(open)};
    Player player;
    for (int i = 0; i < 100; ++i) {
        // Cleared so that the wait below is for this round's times and not satisfied by those of
        // the round before.
        player.times.clear();
        ASSERT_TRUE(player.open(disk.paths[1]));
        ASSERT_TRUE(player.waitFor([&] { return !player.times.empty(); }));
        // Grows from 0 to 495 microseconds, so that Close meets the search at a different point
        // each round.
        std::this_thread::sleep_for(std::chrono::microseconds(5 * i));
        player.source.Close();
    }
}

TEST(FileStreamSource, KeepsTheLengthOfTheLastGroup) {
    const RecordDisk disk(IndexedRecord().bytes);
    Player player;
    ASSERT_TRUE(player.open(disk.path));
    const Bytes index = exportIndex(player.source);
    Player again;
    ASSERT_EQ(again.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
    ASSERT_TRUE(again.open(disk.path));
    EXPECT_EQ(again.source.GetFileTimeMs(), player.source.GetFileTimeMs());
    // The last group begins at 3000 ms and no other follows to show how long it is. Its length
    // must therefore come back with the index, or the time would end at its beginning.
    EXPECT_GT(again.source.GetFileTimeMs(), 3000);
}

// Frames are read one by one, or by the groups of the record's own index.
TEST(FileStreamSource, ALostDiskIsNoEnd) {
    for (Bytes record : {testkit::readFile(kRecord), IndexedRecord().bytes}) {
        // More than what is read ahead, which is a MiB where the machine is so busy that the disk seems slow.
        constexpr int kTimes = 20;
        const Bytes more = testkit::readFile(kRecord);
        // Twenty times the record in all, 4000 frames, so that most are still unread when the disk
        // goes.
        for (int i = 1; i < kTimes; ++i) record.insert(record.end(), more.begin(), more.end());
        const RecordDisk disk(record);
        Player player;
        // Empties the file on the disk at the first frame that is delivered. Doing so again for
        // later frames changes nothing.
        player.onFrame = [&](const FrameNode&) { std::filesystem::resize_file(disk.disk.path(), 0); };
        ASSERT_TRUE(player.open(disk.path));
        ASSERT_TRUE(player.waitForIndex());
        ASSERT_EQ(player.source.Start(), 1);
        EXPECT_LT(player.playToEnd().size(), kTimes * 200u);
        // Only the failure is told. A 100 here would pass the lost disk off as the end of the
        // record.
        EXPECT_EQ(player.percents, std::vector{-1});
        EXPECT_EQ(player.end.number, -1) << "play stays where it is";
        EXPECT_EQ(player.end.time, -1);
    }
}

// A file of this name that can't be read from its middle on, for a sector or more.
class BadSector : public Quzon::Infra::IFileSystem {
public:
    explicit BadSector(Bytes all) : bytes(std::move(all)) {}

    std::unique_ptr<Quzon::Infra::IFile> open(const std::string&, int) override {
        struct File : Quzon::Infra::IFile {
            explicit File(BadSector& from) : disk(from) {}
            std::int64_t length() override { return std::ssize(disk.bytes); }
            std::size_t readAt(std::int64_t position, std::span<std::uint8_t> out) override {
                // Called before any byte is copied, on the thread that reads, so a test can step
                // in exactly while a read is under way.
                if (disk.onRead) disk.onRead();
                const std::int64_t bad = length() / 2;
                const bool isBad = position >= bad && position < bad + disk.badBytes;
                // For 1000 bytes and a bad stretch of 100 a read at 400 ends at 500, reads from
                // 500 to 599 get nothing, and one at 600 may go to the end. The cut at the middle
                // holds even when badBytes is 0, which makes a short read but no failed one.
                const std::int64_t end = isBad ? position : position < bad ? bad : length();
                // Never negative: a position behind the end gives a count of 0 instead of an
                // underflow in the cast below.
                const auto count = std::min(std::ssize(out), std::max<std::int64_t>(end - position, 0));
                // The position is limited too, since an iterator behind the end may not even be
                // formed when nothing is copied.
                std::copy_n(disk.bytes.begin() + std::min(position, length()), count, out.begin());
                disk.tries += isBad;
                return static_cast<std::size_t>(count);
            }
            std::size_t writeAt(std::int64_t, std::span<const std::uint8_t>) override { return 0; }
            BadSector& disk;
        };
        return std::make_unique<File>(*this);
    }

    // Constant, so files on several threads can read it without a lock.
    const Bytes bytes;
    // Atomic because a test changes it while the source may be reading.
    std::atomic<std::int64_t> badBytes = 512;
    std::atomic<int> tries = 0;  // in vain
    // Not guarded by anything, so it has to be set before the first read, as the test that uses it
    // does.
    std::function<void()> onRead;
};

// The index leaves them out: play comes to its end as if nothing were missing.
TEST(FileStreamSource, TellsOfPlacesThatTheIndexLacks) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    std::filesystem::copy_file(kRecord, path);
    BadSector disk(testkit::readFile(kRecord));
    const auto hook = Quzon::Infra::hookFileSystem(path, disk);
    Bytes index;
    // The first round builds the index from the bad disk, the second takes it back. The gap has to
    // be told in both, so it must be kept in the exported data.
    for (const bool isAgain : {false, true}) {
        SCOPED_TRACE(isAgain);
        Player player;
        if (isAgain) {
            ASSERT_EQ(player.source.SetIndexData(index.data(), static_cast<int>(index.size())), 1);
        }
        ASSERT_TRUE(player.open(path));
        ASSERT_TRUE(player.waitForIndex());
        ASSERT_EQ(player.source.SetPlayRange({}), 1);
        ASSERT_EQ(player.source.Start(), 1);
        EXPECT_LT(pictures(player.playToEnd()).size(), 100u);
        // Exactly one -1 for one stretch, and still a 100 at the end, since the rest of the record
        // is there.
        EXPECT_EQ(std::ranges::count(player.percents, -1), 1);
        EXPECT_EQ(player.percents.back(), 100);
        index = exportIndex(player.source);
    }
}

// Each try takes a disk seconds. This one has begun to fail since its record was indexed.
TEST(FileStreamSource, TriesLittleOfABadStretch) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    std::filesystem::copy_file(kRecord, path);
    BadSector disk(testkit::readFile(kRecord));
    // With no bad bytes the index is complete and lists all the frames, including those that will
    // fail later.
    disk.badBytes = 0;
    const auto hook = Quzon::Infra::hookFileSystem(path, disk);
    Player player;
    ASSERT_TRUE(player.open(path));
    ASSERT_TRUE(player.waitForIndex());
    // Comes after the indexing and before Start, so play runs into frames that the index promises
    // but the disk no longer gives.
    disk.badBytes = 30'000;
    ASSERT_EQ(player.source.Start(), 1);
    const std::vector<int> played = numbers(player.playToEnd());
    EXPECT_LT(played.size(), 90u);
    EXPECT_TRUE(std::ranges::includes(played, range(75, 99))) << "from the next key frame on all are there";
    // Trying each frame in the stretch would take 32 reads. Fewer than 8 means that the source
    // skips ahead after a few failures.
    EXPECT_LT(disk.tries, 8) << "of 32 pictures and pieces of sound";
}

TEST(FileStreamSource, TimeGoesOnThoughGroupsAreDatedToTheSecond) {
    IndexedRecord record;
    // Copies the four bytes of the date, so the groups at 1 s and 2 s both claim 9:00:01.
    std::copy_n(record.item(1) + 8, 4, record.item(2) + 8);
    const RecordDisk disk(record.bytes);
    Player player;
    ASSERT_TRUE(player.open(disk.path));
    ASSERT_EQ(player.source.Start(), 1);
    const Frames frames = pictures(player.playToEnd());
    ASSERT_EQ(frames.size(), 100u);
    // Taking each group's time from its date alone would set the third group back to where the
    // second began.
    EXPECT_TRUE(std::ranges::is_sorted(frames, {}, &Player::Frame::time));
}

TEST(FileStreamSource, FindsASecondInsideAGroup) {
    IndexedRecord record;
    // Item 1 now describes the group at 2 s, and clearing the two behind it ends the list there.
    // That leaves two groups: pictures 0 to 49 and 50 to 99.
    std::copy_n(record.item(2), IndexedRecord::kItem, record.item(1));
    std::fill_n(record.item(2), 2 * IndexedRecord::kItem, std::uint8_t{0});
    const RecordDisk disk(record.bytes);
    Player player;
    ASSERT_TRUE(player.open(disk.path));
    ASSERT_EQ(player.source.GetTotalFrames(), 2);
    ASSERT_EQ(player.source.Start(), 1);
    player.playToEnd();
    struct Case {
        int second;
        int time;
    };
    // Seconds 1 and 3 lie in the middle of a group, where no item of the index points. Second 9 is
    // behind the end and must give the last picture, at 3960 ms.
    for (const Case& c : {Case{0, 0}, Case{1, 1000}, Case{2, 2000}, Case{3, 3000}, Case{9, 3960}}) {
        player.source.SeekByAbsTime({2024, 3, 15, 9, 0, c.second});
        Frames frames = player.playToEnd();
        std::erase_if(frames, [](const auto& f) { return f.mode != FrameMode::Target; });
        // Exactly one picture may be the target, whatever number had to be decoded before it.
        ASSERT_EQ(frames.size(), 1u) << c.second;
        EXPECT_EQ(frames[0].time, c.time);
    }
}

TEST(FileStreamSource, FindsATimeInAGroupOfMinutes) {
    IndexedRecord record;
    // Leaves a single group, and the next line cuts the record's frames off, so that only the ones
    // made here follow the block.
    std::fill_n(record.item(1), 3 * IndexedRecord::kItem, std::uint8_t{0});
    record.bytes.resize(IndexedRecord::kBlock + 5 * IndexedRecord::kItem);
    for (std::uint32_t i = 0; i < 20; ++i) {
        QzavBuilder frame{.kind = i == 0 ? Quzon::Qzav::Kind::Key : Quzon::Qzav::Kind::Predicted,
                          .number = i};
        frame.payload.assign(100, 1);
        // The stamp has 16 bits and wraps about every 65.5 s: picture 7, at 70000 ms, gets 4464.
        // The source has to add the rounds back to find a time in such a long group.
        frame.timeStamp = static_cast<std::uint16_t>(i * 10'000);
        std::ranges::copy(frame.bytes(), std::back_inserter(record.bytes));
    }
    const RecordDisk disk(record.bytes);
    Player player;
    ASSERT_TRUE(player.open(disk.path));
    ASSERT_EQ(player.source.GetTotalFrames(), 1);
    player.source.SeekByTime(150'000);
    ASSERT_EQ(player.source.Start(), 1);
    const Frames frames = player.playToEnd();
    ASSERT_EQ(frames.size(), 20u);
    // 150000 ms at 10 s a picture is picture 15, which lies beyond the second wrap of the stamp.
    EXPECT_EQ(frames[15].mode, FrameMode::Target);
    EXPECT_EQ(frames[15].time, 150'000);
}

TEST(FileStreamSource, SearchesARecordWhoseIndexIsDamaged) {
    struct Case {
        const char* name;
        std::function<void(IndexedRecord&)> spoil;
    };
    // Each case makes one claim of the block wrong: its first item, the order or places of its
    // items, or its own size and place. The frames behind it stay whole.
    const std::vector<Case> cases{
        {"no group", [](auto& r) { std::fill_n(r.item(0), 16, 0); }},
        {"out of order", [](auto& r) { putLe(r.item(2), getLe<std::uint32_t>(r.item(1))); }},
        {"a gap", [](auto& r) { putLe(r.item(2), 0x20000000u); }},
        {"behind the record", [](auto& r) { putLe(r.item(3), static_cast<std::uint32_t>(r.bytes.size())); }},
        {"no frame there", [](auto& r) { putLe(r.item(0), 10u), std::fill_n(r.item(1), 84, 0); }},
        {"a block without end", [](auto& r) { putLe(&r.bytes[32], 0xFFFFFFFFu); }},
        {"a block outside", [](auto& r) { putLe(&r.bytes[28], 0x7FFFFFFFu); }},
    };
    std::vector<Bytes> records;
    for (const Case& c : cases) {
        IndexedRecord record;
        c.spoil(record);
        records.push_back(record.bytes);
    }
    const RecordDisk disk(records);
    for (std::size_t i = 0; i < cases.size(); ++i) {
        SCOPED_TRACE(cases[i].name);
        Player player;
        ASSERT_TRUE(player.open(disk.paths.at(i)));
        ASSERT_TRUE(player.waitForIndex());
        // Counts 100 pictures, not 4 groups: the block was put aside and the frames were searched
        // for one by one.
        EXPECT_EQ(player.source.GetTotalFrames(), 100);
    }
}

TEST(FileStreamSource, PlaysSoundAlone) {
    const testkit::TempFolder folder;
    const Bytes record = testkit::readFile(kRecord);
    Bytes sound;
    for (const FrameIndex& entry : entriesOf(kRecord)) {
        const Bytes frame = bytesOf(record, entry);
        if (entry.type == FrameType::Audio) sound.insert(sound.end(), frame.begin(), frame.end());
    }
    testkit::writeFile(folder / "sound.zav", sound);
    Player player;
    ASSERT_TRUE(player.open(folder / "sound.zav"));
    ASSERT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.playToEnd().size(), 100u);
    ASSERT_TRUE(player.waitForIndex());
    EXPECT_EQ(player.indexResult, 1);
    // The last of 100 pieces begins at 99 * 40 ms, so the length is measured to its beginning, as
    // with pictures.
    EXPECT_EQ(player.source.GetFileTimeMs(), 3960);
    player.source.SetPlayPos(0.5F);
    const Frames half = player.playToEnd();
    // Sound needs no key frame, so play starts right at piece 49, at 49 * 40 = 1960 ms, and 49 to
    // 99 are 51 pieces.
    ASSERT_EQ(half.size(), 51u);
    EXPECT_EQ(half[0].time, 1960);
}

TEST(FileStreamSource, MeasuresSoundByItsTimeStamps) {
    const testkit::TempFolder folder;
    Bytes sound;  // 16 kbit/s in stereo: the number of bytes tells nothing
    // The stamps start at 60000 and wrap: piece 56 would be at 65600 and gets 64. Measured
    // rightly, the last piece is 99 * 100 = 9900 ms behind the first.
    for (std::uint16_t i = 0; i < 100; ++i)
        std::ranges::copy(QzavBuilder{.kind = Quzon::Qzav::Kind::Audio,
                                      .extension = {0x83, 2, AudioCodec::G726_16, 2},
                                      .payload = Bytes(80),
                                      .timeStamp = static_cast<std::uint16_t>(60'000 + i * 100)}
                              .bytes(),
                          std::back_inserter(sound));
    testkit::writeFile(folder / "sound.zav", sound);
    Player player;
    ASSERT_TRUE(player.open(folder / "sound.zav"));
    ASSERT_TRUE(player.waitForIndex());
    EXPECT_EQ(player.source.GetFileTimeMs(), 9900);
    // The end is given in whole seconds, and 9.9 s count as 10 here.
    EXPECT_EQ(player.times.back().second, 10u);
}

TEST(FileStreamSource, KeepsTimeWhereRecordingsWereJoined) {
    struct Case {
        const char* name;
        std::uint32_t number;
        int second;
        int time;  // of the last picture, ms
    };
    // Two pictures at second 30 come first, then one with this number and date. A gap in the
    // numbers counts as time: number 12 is at 12 * 40 = 480 ms. A clock set back must not take
    // time back, so the third picture simply follows 40 ms after the second.
    for (const Case& c :
         {Case{"another recording", 90'000, 31, 2040}, Case{"the clock was set back", 90'000, 0, 80},
          Case{"ten pictures are missing", 12, 30, 480}}) {
        SCOPED_TRACE(c.name);
        const testkit::TempFolder folder;
        Bytes record;
        for (const auto& [number, second] : {std::pair{0u, 30}, {1u, 30}, {c.number, c.second}})
            std::ranges::copy(QzavBuilder{.number = number,
                                          .extension = {0x81, 0, 2, 25},
                                          .payload = Bytes(80),
                                          .time = Quzon::Infra::packTime({2024, 3, 15, 9, 0, second, 0})}
                                  .bytes(),
                              std::back_inserter(record));
        testkit::writeFile(folder / "record.zav", record);
        Player player;
        ASSERT_TRUE(player.open(folder / "record.zav"));
        ASSERT_TRUE(player.waitForIndex());
        EXPECT_EQ(player.source.GetFileTimeMs(), c.time);
        std::uint32_t start = 0, end = 0;
        // Must succeed even where the last date lies before the first.
        EXPECT_EQ(player.source.GetFileTime(&start, &end), 1);
    }
}

TEST(FileStreamSource, ShowsTheNextPictureForOneThatIsLost) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    Bytes record = testkit::readFile(kRecord);
    testkit::writeFile(path, record);
    Player player;
    ASSERT_TRUE(player.open(path));
    ASSERT_TRUE(player.waitForIndex());
    // The index is already complete here and still lists picture 60. Zeroing its bytes leaves the
    // record's length and all other positions as they are.
    for (const FrameIndex& entry : entriesOf(path))
        if (entry.type == FrameType::Video && entry.time == 60 * 40)
            std::fill_n(record.begin() + entry.position, entry.length, std::uint8_t{0});
    testkit::writeFile(path, record);
    player.source.SeekByFrame(60);
    ASSERT_EQ(player.source.Start(), 1);
    const Frames frames = pictures(player.playToEnd());
    // Play starts at key frame 50, and of the 50 pictures from there on one is gone.
    ASSERT_EQ(frames.size(), 49u);
    // Index 10 would have been picture 60. The mark for the target passes to 61, so whoever waits
    // for a target still gets one.
    EXPECT_EQ(frames[10].number, 61);
    EXPECT_EQ(frames[10].mode, FrameMode::Target);
}

// A beginning that can't be read takes some 50 tries, each of them seconds.
TEST(FileStreamSource, StopsBehindThePlaceThatIsBeingRead) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    // The content does not matter, as reads are answered by the hooked disk. The file only has to
    // be there.
    testkit::writeFile(path, Bytes(5000, 7));
    DeadDisk disk;
    const auto hook = Quzon::Infra::hookFileSystem(path, disk);
    Player player;
    ASSERT_TRUE(player.open(path));
    // From here on a read is known to hang inside the disk, so Close really meets one that is
    // under way.
    ASSERT_TRUE(testkit::waitFor([&] { return disk.tries > 0; }));
    std::atomic<bool> isClosed = false;
    // Close may have to wait for the read that hangs, and only this thread can release it, so
    // closing needs a thread of its own.
    const std::jthread closing([&] {
        player.source.Close();
        isClosed = true;
    });
    int tries = 0;
    for (; !isClosed && tries < 1000; ++tries) {
        // Lets one read fail per round, then gives Close up to 200 ms to finish before the next.
        disk.mayFail.release();
        // It may not have got to closing yet.
        for (int i = 0; i < 200 && !isClosed; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Fewer than the tries for a whole beginning, so closing gave up between two of them instead
    // of waiting for all.
    EXPECT_LT(tries, 40);
}

// A decoder that goes on from where it is needs the frame, too, that was just being read when a seek came.
// Here that takes more than one try: the headers of its picture are looked for in all key frames before.
TEST(FileStreamSource, LosesNoFrameToASeekThatComesMeanwhile) {
    // Answering true makes this player a decoder that goes on from where it is.
    struct Decoder : Player {
        bool GoOn(int) override { return true; }
    };
    const testkit::TempFolder folder;
    const std::string path = folder / "record.mp4";
    std::filesystem::copy_file(testkit::clip("keys.mp4"), path);
    BadSector disk(testkit::readFile(path));
    // Nothing is bad on this disk. It is used only for its call on each read.
    disk.badBytes = 0;
    std::atomic<bool> isSeekDue = false;
    Decoder player;
    disk.onRead = [&] {
        // exchange makes sure that only one read sets off the seek, even if several threads read
        // at once.
        if (isSeekDue.exchange(false)) player.source.SeekByFrame(90);
    };
    const auto hook = Quzon::Infra::hookFileSystem(path, disk);
    ASSERT_TRUE(player.open(path));
    ASSERT_TRUE(player.waitForIndex());
    player.source.SeekByFrame(90);
    // Set only after the index is complete, or a read of the indexing would use up the one seek
    // before play begins.
    isSeekDue = true;
    ASSERT_EQ(player.source.Start(), 1);
    // The second seek has the same target as the first, so a frame dropped on its arrival would
    // show as a gap in 90 to 99.
    EXPECT_EQ(numbers(player.playToEnd()), range(90, 99));
    // Proves that the seek really came during a read. Otherwise the test would pass without having
    // tried anything.
    EXPECT_FALSE(isSeekDue);
}

// For the race detector above all.
TEST(FileStreamSource, TakesCallsFromAllSides) {
    Player player;
    // A fixed seed gives the same calls in each run. Only the timing between the threads differs.
    std::minstd_rand random(1);
    for (int round = 0; round < 20; ++round) {
        ASSERT_TRUE(player.open(kRecord));
        ASSERT_EQ(player.source.Start(), 1);
        // Asks and seeks without pause beside the calls below. It is joined at the end of the
        // round, after Close, so its calls also meet a source that is being closed or is closed
        // already.
        const std::jthread other([&](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                player.source.GetFileTimeMs();
                player.source.GetFrameCount();
                player.source.SeekByTime(1000);
            }
        });
        for (int i = 0; i < 50; ++i) {
            // Goes up to 119 while the last picture is 99, so some of the calls ask for pictures
            // that don't exist.
            const int frame = static_cast<int>(random() % 120);
            if (random() % 2)
                player.source.SeekByFrame(frame);
            else
                player.source.SetDirection(static_cast<int>(random() % 2), frame, -1);
        }
        // Only odd rounds stop first. In the others Close has to end a play that is still running.
        if (round % 2) player.source.Stop();
        player.source.Close();
    }
}
