#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <random>
#include <string>
#include <tuple>
#include <vector>

#include "desktop/base/standin/StandInLoops.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/watermark/WatermarkUILogic.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"
#include "qzfs/tests/TestDisk.h"
#include "qzplay/include/FileReader.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

// Records that are checked by the play library, from the path to the result.

namespace {

using namespace VEXO_MODULE;
using Bytes = std::vector<std::uint8_t>;
namespace Qzav = Quzon::Qzav;

// What is told of a row.
struct Seen {
    // 0 means that no result has come yet. Listener relies on this to notice a second result, or a
    // finding that comes after the result.
    int code = 0;
    int percent = 0;
    std::wstring text;
    std::vector<WatermarkFinding> findings;

    // This and isFalsified both ask for WATERMARK_DONE, so a record that couldn't be opened, or
    // has no values at all, is neither of the two.
    bool isOriginal() const { return code == WATERMARK_DONE && findings.empty(); }
    bool isFalsified() const { return code == WATERMARK_DONE && !findings.empty(); }
};

struct Listener : IWatermarkListener {
    std::map<int, Seen> rows;

    // Keeps the last percentage only, so a test that expects 100 sees that the check told its end.
    void OnWatermarkProgress(int row, int percent) override { rows[row].percent = percent; }
    void OnWatermarkResult(int row, int code) override {
        EXPECT_EQ(rows[row].code, 0) << "twice";
        rows[row].code = code;
    }
    void OnWatermarkError(int row, const WatermarkFinding& finding) override {
        EXPECT_EQ(rows[row].code, 0) << "comes too late";
        rows[row].findings.push_back(finding);
    }
    // Appended rather than assigned: a text that is told twice for a row shows up as a doubled
    // string.
    void OnWatermarkText(int row, const std::wstring& text) override { rows[row].text += text; }
};

// A record on a recorder disk that can't read some of it.
struct FailingDisk : CPlayModule {
    // Serves disk.record from memory and fails inside the bad range. A read that begins before the
    // range stops short at its edge, and one that begins inside it returns 0 without moving on, so
    // the caller has to seek past badEnd to get further.
    struct Reader : qzplay::IFileImpl {
        explicit Reader(const FailingDisk& disk_) : disk(disk_) {}
        int Open(const char*, int) override { return 1; }
        int Close() override { return 1; }
        int GetStat(VEXO_FileStat* stat) override {
            // The full size, bad range included, as the size is known even where the data can't be
            // read.
            stat->size = std::ssize(disk.record);
            return 1;
        }
        int Read(void* buffer, int length) override {
            const bool isBefore = position < disk.badBegin;
            if (!isBefore && position < disk.badEnd) return 0;
            const auto end = isBefore ? disk.badBegin : disk.record.size();
            // The inner min keeps the unsigned subtraction from wrapping when a seek went beyond
            // the end; the count is 0 then. With badBegin 100, a read of 8192 bytes at 0 yields
            // 100 bytes, and the next one yields none.
            const auto count = std::min(static_cast<std::size_t>(length), end - std::min(position, end));
            std::copy_n(disk.record.begin() + static_cast<std::ptrdiff_t>(position), count,
                        static_cast<std::uint8_t*>(buffer));
            position += count;
            return static_cast<int>(count);
        }
        int Write(const void*, int) override { return 0; }
        // Ignores the origin: each offset counts from the beginning of the record.
        int Seek(std::int64_t offset, int) override {
            position = static_cast<std::size_t>(offset);
            return 1;
        }
        // A reference, so the disk must outlive its readers. The test holds it in a shared_ptr for
        // as long as it runs.
        const FailingDisk& disk;
        std::size_t position = 0;
    };

    std::unique_ptr<CVexoModule> CreatePlayer(IVexoModuleListener&) override { return nullptr; }
    std::unique_ptr<CVexoPlayGroup> CreateGroup() override { return nullptr; }
    std::unique_ptr<CFileSystemModule> CreateFileSystem(IFileSystemModuleListener&) override {
        return nullptr;
    }
    // Taken from the real module: the checking is the library's own, and just the reading is
    // replaced.
    std::unique_ptr<CVexoSdkWrapper> CreateSdkWrapper() override {
        return CreatePlayModule()->CreateSdkWrapper();
    }
    // A new reader for each call, with a position of its own that begins at 0.
    std::shared_ptr<qzplay::IFileImpl> CreateFileReader() override { return std::make_shared<Reader>(*this); }

    Bytes record;
    // A half-open range. While both are 0, as at first, the whole record can be read.
    std::size_t badBegin = 0, badEnd = 0;
};

struct WatermarkCheck : testing::Test {
    std::map<int, Seen> Check(const std::vector<std::wstring>& paths,
                              std::shared_ptr<CPlayModule> module = CreatePlayModule()) {
        // Held here until the loops have run, because the logic keeps no more than a weak pointer
        // to its listener.
        const auto listener = std::make_shared<Listener>();
        const auto check = CWaterMarkUILogic::CreateInstance(listener, std::move(module));
        // The row is the index of the path, reckoned from its address in the vector. That works
        // only while the loop variable is a reference; a copy would have an address of its own.
        for (const std::wstring& path : paths) check->AddTask(path, static_cast<int>(&path - paths.data()));
        check->Start();
        loops.RunAll();
        return listener->rows;
    }
    // The name matters to MissesWhatZerosTookFromTheEnd, since the check may take the length of a
    // record from it. A second call with the same name overwrites the file. If nothing was told of
    // the row, a Seen with code 0 comes back.
    Seen CheckBytes(const Bytes& record, const char* name = "record.zav") {
        testkit::writeFile(folder / name, record);
        return Check({testkit::wide(folder / name)})[0];
    }

    const testkit::TempFolder folder;
    CStandInLoops loops;
};

// Offsets from the beginning of the record. The header and its extension fill begin to payload,
// the data payload to trailer, and the trailer the rest up to end.
struct Frame {
    std::size_t begin, payload, trailer, end;
};
std::vector<Frame> framesOf(const Bytes& record) {
    std::vector<Frame> frames;
    for (const auto frame : testkit::framesOf(record)) {
        // The frames are views into the record, so the distance of the pointers is the offset. The
        // extension has no fixed length; a byte in the header tells it.
        const auto at = static_cast<std::size_t>(frame.data() - record.data()), end = at + frame.size();
        frames.push_back(
            {at, at + Qzav::kHeaderSize + frame[Qzav::At::ExtensionLength], end - Qzav::kTrailerSize, end});
    }
    return frames;
}
// Packed times are fields side by side and can't be subtracted from each other; seconds can.
std::int64_t secondOf(_QZTIME time) { return Quzon::Infra::toSeconds(Quzon::Infra::unpackTime(time)); }

// Flips a single bit in each of 60 rounds and expects the record to be called falsified, with
// findings no more than a second away from the frame that was hit.
TEST_F(WatermarkCheck, FindsEveryChangedByteAndItsTime) {
    const Bytes genuine = testkit::readFile(testkit::clip("marked.zav"));
    const Seen original = CheckBytes(genuine);
    EXPECT_TRUE(original.isOriginal());
    EXPECT_EQ(original.percent, 100);
    EXPECT_EQ(original.text, L"Camera 7, Main Street");

    const std::vector<Frame> frames = framesOf(genuine);
    // A fixed seed gives the same sequence in each run, so a round that fails can be repeated.
    std::mt19937 random(1);
    const auto between = [&random](std::size_t from, std::size_t to) {
        // From the first up to, but not including, the second. The two must differ, or the
        // remainder would be taken by 0.
        return from + random() % (to - from);
    };
    for (int i = 0; i < 60; ++i) {
        // Rounds 0 to 2 hit the first frame, once in its data, once in its header and once in its
        // trailer. The later rounds draw from the other frames, and i % 3 goes on changing the
        // place.
        const Frame& frame = frames[i < 3 ? 0 : between(1, frames.size())];
        const std::size_t places[] = {between(frame.payload, frame.trailer),
                                      between(frame.begin, frame.begin + Qzav::kHeaderSize),
                                      between(frame.trailer, frame.end)};
        const std::size_t place = places[i % 3];
        SCOPED_TRACE("byte " + std::to_string(place));
        Bytes changed = genuine;
        // One set bit in the mask: the byte is sure to differ from what it was. The remainder is
        // reckoned before the shift, so the shift is 0 to 7.
        changed[place] ^= static_cast<std::uint8_t>(1 << random() % 8);
        const Seen seen = CheckBytes(changed);
        EXPECT_TRUE(seen.isFalsified());
        // Read from the genuine bytes, because the flipped bit may lie in the time field itself.
        const auto time = Quzon::Infra::getLe<std::uint32_t>(&genuine[frame.begin + Qzav::At::DateTime]);
        for (const WatermarkFinding& finding : seen.findings)
            EXPECT_NEAR(secondOf(finding.time), secondOf(time), 1);
    }
}

TEST_F(WatermarkCheck, TellsWhatHappenedToARecord) {
    const Bytes genuine = testkit::readFile(testkit::clip("plain.zav"));
    const std::vector<Frame> frames = framesOf(genuine);
    // Looks from the 51st frame on, so that there are plenty of frames before the one that is
    // taken out.
    const auto picture = std::ranges::find_if(frames.begin() + 50, frames.end(), [&](const Frame& frame) {
        return genuine[frame.begin + Qzav::At::Kind] == Qzav::Kind::Predicted;
    });
    // Cut by bytes without regard to frames, so both ends may lie within one. What is incomplete
    // there must not count as a change.
    Bytes cut(genuine.begin() + 5000, genuine.end() - 100);
    EXPECT_TRUE(CheckBytes(cut).isOriginal()) << "a part of a running stream";
    using Quzon::Infra::RecordHeader;
    constexpr std::uint32_t kFrames = 100'000;
    const RecordHeader header(kFrames, {RecordHeader::Index, RecordHeader::kSize, 84});
    Bytes onDisk(header.Bytes().begin(), header.Bytes().end());
    // Zeros fill the room between the header and offset 100'000, which is the number the header
    // was given; the stream begins there.
    onDisk.resize(kFrames);
    onDisk.insert(onDisk.end(), cut.begin(), cut.end());
    EXPECT_TRUE(CheckBytes(onDisk).isOriginal()) << "the same with a header";

    Bytes shorter = genuine;
    // Takes out exactly one frame. Those that remain are unchanged in themselves, so just the gap
    // between them can tell of the loss, and its count is 1.
    shorter.erase(shorter.begin() + static_cast<std::ptrdiff_t>(picture->begin),
                  shorter.begin() + static_cast<std::ptrdiff_t>(picture->end));
    const Seen lost = CheckBytes(shorter);
    ASSERT_EQ(lost.findings.size(), 1u);
    EXPECT_EQ(lost.findings[0].result, WATERMARK_FRAMES_LOST);
    EXPECT_EQ(lost.findings[0].count, 1);

    Bytes encrypted = testkit::readFile(testkit::clip("encrypted.zav"));
    EXPECT_TRUE(CheckBytes(encrypted).isOriginal()) << "nobody needs the key for that";
    // The bit is flipped in the encrypted data, and no key is set: the check values must hold for
    // the bytes as they are stored.
    encrypted[framesOf(encrypted)[20].payload] ^= 1;
    EXPECT_TRUE(CheckBytes(encrypted).isFalsified());
}

// As a power cut or a copy that broke off leaves it.
TEST_F(WatermarkCheck, FindsNothingInAFrameThatZerosCutOff) {
    const Bytes genuine = testkit::readFile(testkit::clip("marked.zav"));
    const Frame last = framesOf(genuine).back();
    // The cuts run through the last frame: before it, in its header, at its data, amid the data,
    // at its trailer and within the trailer.
    for (const std::size_t cut : {last.begin, last.begin + 7, last.payload, (last.payload + last.trailer) / 2,
                                  last.trailer, last.trailer + 3}) {
        for (const std::size_t behind : {4, 1000, 300'000}) {
            SCOPED_TRACE("cut at " + std::to_string(cut) + ", zeros behind: " + std::to_string(behind));
            Bytes record(genuine.begin(), genuine.begin() + static_cast<std::ptrdiff_t>(cut));
            // Longer than the genuine record by that many bytes, so zeros stand from the cut to
            // beyond the former end.
            record.resize(genuine.size() + behind);
            const Seen seen = CheckBytes(record);
            EXPECT_TRUE(seen.isOriginal());
            EXPECT_EQ(seen.percent, 100);
        }
    }
    for (const std::size_t behind : {0, 1000}) {
        // The counterpart: here the last frame is whole but for one bit, and that is a change,
        // whether zeros follow or not. The place before the trailer is the last byte of the data.
        for (const std::size_t place : {last.payload + 10, last.trailer, last.trailer - 1}) {
            SCOPED_TRACE("changed at " + std::to_string(place) + ", zeros behind: " + std::to_string(behind));
            Bytes changed = genuine;
            changed.resize(genuine.size() + behind);
            changed[place] ^= 1;
            EXPECT_TRUE(CheckBytes(changed).isFalsified());
        }
    }
    Bytes amid = genuine;  // other frames stand behind them
    // As few as 20 zeros amid the data count as a change. TakesNoHoleForAChange has runs of 512
    // and more, which count as unreadable instead.
    std::fill_n(amid.begin() + static_cast<std::ptrdiff_t>(framesOf(genuine)[5].payload), 20, 0);
    EXPECT_TRUE(CheckBytes(amid).isFalsified());
}

// Its name tells how long the record was.
TEST_F(WatermarkCheck, MissesWhatZerosTookFromTheEnd) {
    // By these names the record lasts 10 seconds or 3.
    constexpr const char* kLonger = "NVR_ch1_20240315090000_20240315090010.zav";
    constexpr const char* kAsLong = "NVR_ch1_20240315090000_20240315090003.zav";
    const Bytes genuine = testkit::readFile(testkit::clip("plain.zav"));
    const std::vector<Frame> frames = framesOf(genuine);
    const Frame& middle = frames[frames.size() / 2];
    // Keeps the bytes before end and fills up with zeros to size. The larger of the two is taken
    // so that nothing is cut off once more: with a size of 0 the record just stops at end, without
    // zeros.
    const auto upTo = [&](std::size_t end, std::size_t size) {
        Bytes record(genuine.begin(), genuine.begin() + static_cast<std::ptrdiff_t>(end));
        record.resize(std::max(end, size));
        return record;
    };
    const std::size_t inside = middle.payload + 20, size = genuine.size();
    // A loss is expected only where three things come together: the name promises clearly more
    // than is left, a frame breaks off, and zeros fill the rest. The last four cases each lack one
    // of them and must stay without findings.
    const struct {
        const char* name;
        const char* file;
        Bytes record;
        bool isWhole;
    } cases[] = {
        {"zeros from within a frame on", kLonger, upTo(inside, size), false},
        {"from within a header on", kLonger, upTo(middle.begin + 9, size), false},
        {"from within a frame on, but not much", kAsLong, upTo(frames.back().payload + 9, size), true},
        {"nobody knows how long it was", "record.zav", upTo(inside, size), true},
        {"room behind a whole frame", kLonger, upTo(middle.end, size), true},
        {"a file that ends too early", kLonger, upTo(inside, 0), true},
    };
    for (const auto& c : cases) {
        const Seen seen = CheckBytes(c.record, c.file);
        // Even a record with such a loss is checked to its end and reaches 100 percent.
        EXPECT_EQ(seen.code, WATERMARK_DONE) << c.name;
        EXPECT_EQ(seen.percent, 100) << c.name;
        EXPECT_EQ(seen.findings.empty(), c.isWhole) << c.name;
        for (const WatermarkFinding& finding : seen.findings)
            EXPECT_EQ(finding.result, WATERMARK_UNREADABLE) << c.name;
    }
}

// Overwrites everything before a frame in the middle, with three different bytes, and expects one
// finding that bears the time of the first frame left.
TEST_F(WatermarkCheck, MissesABeginningThatWasOverwritten) {
    const Bytes genuine = testkit::readFile(testkit::clip("plain.zav"));
    const std::vector<Frame> frames = framesOf(genuine);
    const std::size_t next = frames.size() / 2 + 1;  // the first frame that is left
    const auto time = Quzon::Infra::getLe<std::uint32_t>(&genuine[frames[next].begin + Qzav::At::DateTime]);
    for (const std::uint8_t filling : {0, 0xFF, 0x4B}) {
        // The first end leaves the rest of the previous frame with its trailer, the second only 3
        // bytes of that trailer, and the third nothing of the frame.
        for (const std::size_t end :
             {frames[next - 1].payload + 9, frames[next].begin - 3, frames[next].begin}) {
            SCOPED_TRACE(std::to_string(filling) + " up to " + std::to_string(end));
            Bytes changed = genuine;
            std::fill_n(changed.begin(), end, filling);
            const Seen seen = CheckBytes(changed);
            // Asserted, not just expected, since findings[0] is read next.
            ASSERT_EQ(seen.findings.size(), 1u);
            // Where no frame ends in what is left, nothing tells what stood there.
            const bool isKnown = filling != 0 && end < frames[next].begin - 8;
            // Filled with zeros, the beginning counts as unreadable at each of the three ends.
            // With the other two fillings it counts as lost if more than 8 bytes are left before
            // the next frame.
            EXPECT_EQ(seen.findings[0].result, isKnown ? WATERMARK_HEAD_LOST : WATERMARK_UNREADABLE);
            EXPECT_EQ(seen.findings[0].time, time);
        }
    }
}

// Four files that can't be checked stand before a good one. Its result shows that the check goes
// on to the next task after each code.
TEST_F(WatermarkCheck, GoesOnBehindWhatCannotBeChecked) {
    const std::wstring picture = testkit::wide(folder / "picture.zav"),
                       empty = testkit::wide(folder / "empty.zav");
    // A picture under the name of a record: it can be opened, but holds no check values, unlike
    // the missing and the empty file.
    std::filesystem::copy_file(testkit::clip("picture.jpg"), picture);
    testkit::writeFile(empty, {});
    auto rows =
        Check({testkit::wide(folder / "missing.zav"), empty, picture,
               testkit::wide(testkit::clip("plain.h264")), testkit::wide(testkit::clip("plain.zav"))});
    EXPECT_EQ(rows[0].code, WATERMARK_NOT_OPENED);
    EXPECT_EQ(rows[1].code, WATERMARK_NOT_OPENED);
    EXPECT_EQ(rows[2].code, WATERMARK_NO_VALUES);
    EXPECT_EQ(rows[3].code, WATERMARK_NO_VALUES);
    EXPECT_TRUE(rows[4].isOriginal());
}

// Nobody can tell whether these were changed.
TEST_F(WatermarkCheck, TellsWhatHasNoCheckValue) {
    const Bytes genuine = testkit::readFile(testkit::clip("plain.zav"));
    const std::vector<Frame> frames = framesOf(genuine);
    // Has those of some frames left out, or replaced by such as nobody knows to reckon.
    const auto without = [&](std::size_t first, std::size_t count, bool isUnknown) {
        Bytes record = genuine;
        for (std::size_t i = first; i < first + count; ++i) {
            const std::span extension(&record[frames[i].begin + Qzav::kHeaderSize],
                                      frames[i].payload - frames[i].begin - Qzav::kHeaderSize);
            Qzav::forEachRecord(extension, [&](std::span<const std::uint8_t> bytes) {
                if (bytes[0] != Qzav::Tag::Check) return;
                // The callback gets a read-only view. Its distance from the start of the extension
                // leads to the same byte in the copy, which can be written.
                auto& tag = extension[static_cast<std::size_t>(bytes.data() - extension.data())];
                // Either byte 7 of the entry gets the number 99, or the entry is given another tag
                // and is no longer found as a check value.
                isUnknown ? (&tag)[7] = 99 : tag = Qzav::Tag::LeadIn;
            });
        }
        return CheckBytes(record);
    };
    for (const bool isUnknown : {false, true}) {
        // With no value that can be used in the whole record, the result itself says so. Where
        // only frames 30 to 39 lack one, the check is done and those ten make a single finding,
        // with the time of frame 30.
        EXPECT_EQ(without(0, frames.size(), isUnknown).code, WATERMARK_NO_VALUES);
        const Seen some = without(30, 10, isUnknown);
        EXPECT_EQ(some.code, WATERMARK_DONE);
        ASSERT_EQ(some.findings.size(), 1u);
        EXPECT_EQ(some.findings[0].result, WATERMARK_NO_VALUE);
        EXPECT_EQ(some.findings[0].time,
                  Quzon::Infra::getLe<std::uint32_t>(&genuine[frames[30].begin + Qzav::At::DateTime]));
    }
}

TEST_F(WatermarkCheck, ReadsOnBehindWhatTheDiskCannotRead) {
    const auto disk = std::make_shared<FailingDisk>();
    const Bytes genuine = testkit::readFile(testkit::clip("plain.zav"));
    const std::vector<Frame> frames = framesOf(genuine);
    // Rounded down to a whole page: an offset of 150'000 would become 36 * 4096 = 147'456.
    const std::size_t middle = frames[frames.size() / 2].payload / 4096 * 4096, size = genuine.size();
    using Places = std::vector<std::size_t>;
    struct Case {
        const char* name;
        std::size_t badBegin, badEnd;
        Places changed;
        std::vector<WATERMARK_RESULT> results;
    };
    // Each case gives the bad range, the bytes changed outside it, and the kinds of findings in
    // the order in which they must come. A change is to be found on either side of the bad range.
    for (const Case& c : {Case{"a page", middle, middle + 4096, {}, {WATERMARK_UNREADABLE}},
                          Case{"behind a few bytes", 100, 8192, {}, {WATERMARK_UNREADABLE}},
                          Case{"the beginning", 0, 8192, {}, {WATERMARK_UNREADABLE}},
                          Case{"the end", size - 10'000, size, {}, {WATERMARK_UNREADABLE}},
                          Case{"all", 0, size, {}, {WATERMARK_UNREADABLE}},
                          Case{"changed before it",
                               middle,
                               middle + 4096,
                               {frames[5].payload + 9},
                               {WATERMARK_DATA_CHANGED, WATERMARK_UNREADABLE}},
                          Case{"changed behind it",
                               middle,
                               middle + 4096,
                               {frames[frames.size() - 5].payload + 9},
                               {WATERMARK_UNREADABLE, WATERMARK_DATA_CHANGED}}}) {
        SCOPED_TRACE(c.name);
        disk->record = genuine;
        for (const std::size_t place : c.changed) disk->record[place] ^= 1;
        disk->badBegin = c.badBegin;
        disk->badEnd = c.badEnd;
        const auto resultsOf = [](const Seen& seen) {
            std::vector<WATERMARK_RESULT> results;
            // Folds neighbours of the same kind, as one bad range may be told in several findings:
            // unreadable, unreadable, changed becomes unreadable, changed. The order is kept.
            for (const WatermarkFinding& finding : seen.findings)
                if (results.empty() || results.back() != finding.result) results.push_back(finding.result);
            return results;
        };
        // FailingDisk's reader opens any path and serves disk->record, so nothing has to exist
        // there.
        EXPECT_EQ(resultsOf(Check({L"/mnt/PhysicalDrive0/PhysicalDrive0-0/d/c/t/v/1/1.zav"}, disk)[0]),
                  c.results);
        // Zeros at the very beginning or end follow rules of their own, which the tests above
        // cover.
        if (c.badBegin == 0 || c.badEnd == size) continue;
        // A rescue tool leaves zeros there.
        Bytes copy = disk->record;
        std::fill(copy.begin() + std::ptrdiff_t(c.badBegin), copy.begin() + std::ptrdiff_t(c.badEnd), 0);
        EXPECT_EQ(resultsOf(CheckBytes(copy)), c.results) << "in a copy";
    }
}

// Wherever a page of zeros begins, nobody is accused of it, and it doesn't pass for sound.
TEST_F(WatermarkCheck, TakesNoHoleForAChange) {
    const Bytes genuine = testkit::readFile(testkit::clip("plain.zav"));
    const std::vector<Frame> frames = framesOf(genuine);
    std::mt19937 random(1);
    for (int i = 0; i < 60; ++i) {
        // Leaves out the first ten and the last ten frames, so that sound ones stand on both sides
        // of the hole.
        const Frame& frame = frames[10 + random() % (frames.size() - 20)];
        const std::size_t edges[] = {frame.begin, frame.payload, frame.trailer, frame.end};
        // Begins 0 to 29 bytes before an edge, so the hole may start in the trailer, the data or
        // the header.
        const std::size_t place = edges[i % 4] - random() % 30;
        SCOPED_TRACE("from " + std::to_string(place));
        Bytes copy = genuine;
        // Both the edge and the length hang on i: holes near a frame's begin or trailer have 512
        // bytes, those near its payload or end 4096.
        std::fill_n(copy.begin() + static_cast<std::ptrdiff_t>(place), i % 2 ? 4096 : 512, 0);
        const Seen seen = CheckBytes(copy);
        EXPECT_EQ(seen.code, WATERMARK_DONE);
        // Something must be told, and by the loop below it must be nothing but unreadable.
        EXPECT_FALSE(seen.findings.empty());
        for (const WatermarkFinding& finding : seen.findings) EXPECT_EQ(finding.result, WATERMARK_UNREADABLE);
    }
}

TEST_F(WatermarkCheck, ReadsRecordsOnADisk) {
    const Quzon::QZFS::TestDisk disk;
    Bytes record = testkit::readFile(testkit::clip("marked.zav"));
    Bytes changed = record;
    changed[changed.size() / 2] ^= 1;
    // Makes sure that the record doesn't fill its last KiB. The path gives the size in whole KiB,
    // so what is read may hold more than the record.
    ASSERT_NE(record.size() % 1024, 0u);
    {
        // In a block of its own, so that the partition is closed and gone before the library looks
        // at the disk.
        const auto partition = disk.write();
        addRecord(*partition, {.start = 1000, .end = 2000}, record);
        addRecord(*partition, {.start = 3000, .end = 4000}, changed);
        ASSERT_TRUE(partition->Close());
    }
    ::setenv("VAULTINE_DISKS", disk.path().c_str(), 1);
    struct : IFileSystemModuleListener {
    } nobody;
    const auto disks = CreatePlayModule()->CreateFileSystem(nobody);
    std::vector<_FILE_INFO> records;
    disks->InitDisk();
    ASSERT_TRUE(disks->FileListSearch(0, &records));
    std::vector<std::wstring> paths;
    for (const _FILE_INFO& each : records) {
        // Built like findPath in the play-record example, but with plain words for date, channel,
        // time and type. The record is found by its device, partition, size and first cluster.
        const std::string path = std::string("/mnt/") + each.devicePath + '/' + each.partitionName +
                                 "/date/channel/time/type/" + std::to_string(each.kibibytes) + '/' +
                                 std::to_string(each.firstCluster) + ".zav";
        paths.emplace_back(path.begin(), path.end());
    }
    auto rows = Check(paths);
    EXPECT_TRUE(rows[0].isOriginal());
    EXPECT_TRUE(rows[1].isFalsified());
}

// Stops after 0 to 4 messages, taken in turn from the working loop and the main loop, so the stop
// falls before the opening, between a step and its answer, and after an answer.
TEST_F(WatermarkCheck, TellsNothingOnceItIsStopped) {
    const std::wstring record = testkit::wide(testkit::clip("numbers.zav"));
    for (const int steps : {0, 1, 2, 3, 4}) {
        const auto listener = std::make_shared<Listener>();
        const auto check = CWaterMarkUILogic::CreateInstance(listener, CreatePlayModule());
        for (int row = 0; row < 2; ++row) check->AddTask(record, row);
        check->Start();
        for (int i = 0; i < steps; ++i)
            loops.RunOne(i % 2 ? LumaplayBase::ML_MAIN : LumaplayBase::ML_WATERMARK);
        check->StopWatermark();
        // What was told before the stop is allowed. Only what the messages still waiting would
        // tell, or a start of the second row, is an error.
        listener->rows.clear();
        loops.RunAll();
        EXPECT_TRUE(listener->rows.empty()) << steps;
    }
}

}  // namespace
