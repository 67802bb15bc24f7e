/*
 * Tests indexing and reading back together: a file is written to a temporary folder, ParseFile or
 * ParseSlice reports its frames to a listener, and the same frames are then fetched by their entry
 * and compared. Streams are built from small records of known length, so offsets, counts and
 * statistics can be worked out by hand. Besides whole files the tests cover slices, a growing
 * file, a file with its own table, a limit on the frames, unreadable stretches, bad arguments and
 * changing keys.
 */
#include "streamparser/Src/FileAnalzyer/FileParseBase.h"

#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <optional>

#include "infra/Utils/Checksum.h"
#include "infra/Utils/PackedTime.h"
#include "security/Aes.h"
#include "streamparser/Src/FileAnalzyer/QZAV/QZAVFile.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH265Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using Stream = std::vector<std::uint8_t>;
namespace Kind = Quzon::Qzav::Kind;

namespace {

// Collects what an index run reports, for comparison with what is read back later.
class Listener : public IIndexCallBack {
public:
    int OnIndexFrame(const SP_INDEX_INFO& index, SP_FRAME_INFO& frame) override {
        // Entries must count up from 0 without gaps. The list's size equals the expected entry
        // only before the frame is added, so this check comes first.
        EXPECT_EQ(index.entry, static_cast<std::int64_t>(frames.frames.size()));
        frames.OnFrame(frame);
        return -1;  // "no more bytes" doesn't end the index
    }
    void OnIndexFinished(const SP_FILE_STATISTICS& all) override { statistics = all; }

    FrameList frames;
    // Empty until OnIndexFinished comes, which lets a test see that it never did.
    std::optional<SP_FILE_STATISTICS> statistics;
};

Stream join(std::initializer_list<Stream> parts) {
    Stream all;
    for (const Stream& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

// Payload length, fill byte and time stamp all follow from `number`, so mixed up frames don't
// compare equal: number 6 gives 56 bytes of value 6 at 240. Key pictures alone carry the
// extension; others must get their size from an earlier one.
Stream picture(std::uint8_t kind, std::uint32_t number, std::uint8_t subKind = 0) {
    const Stream size = {0x80, 0, 40, 30, 0x81, 0, 12, 25, 0x9B, 1, 2, 3, 4, 0, 0, 0};
    return QzavBuilder{.kind = kind,
                       .subKind = subKind,
                       .number = number,
                       .extension = kind == Kind::Key ? size : Stream(),
                       .payload = Stream(50 + number, static_cast<std::uint8_t>(number)),
                       .time = Quzon::Infra::packTime({2024, 2, 29, 23, 59, 58, 0}),
                       .timeStamp = static_cast<std::uint16_t>(number * 40)}
        .bytes();
}

// A file and what reads it.
struct Indexed {
    Indexed(const Stream& bytes, std::unique_ptr<CFileParseBase> with) : analyser(std::move(with)) {
        testkit::writeFile(path, bytes);
        file = OpenFileManipulate(path, FileMode::Read);
    }
    // Members are built in the order they stand: `path` needs the folder. They go in reverse
    // order, so the analyser and this handle are let go before the folder is.
    testkit::TempFolder folder;
    std::string path = (folder / "record").string();
    std::shared_ptr<IFileManipulate> file;
    std::unique_ptr<CFileParseBase> analyser;
    Listener listener;

    // Fetches the frames by entry and compares them with what the listener saw during the run. The
    // counts are compared first and end the check if they differ, as the loop would otherwise ask
    // for entries that aren't there. A few fields are compared one by one besides the frames
    // themselves.
    void expectSameReadBack() {
        SP_INDEX_INFO index;
        SP_FRAME_INFO frame;
        ASSERT_EQ(analyser->GetIndexCount(IndexFilter::All),
                  static_cast<std::int64_t>(listener.frames.frames.size()));
        for (std::size_t i = 0; i < listener.frames.frames.size(); ++i) {
            ASSERT_EQ(analyser->GetFrameByIndex(static_cast<std::int64_t>(i), index, frame), 0);
            FrameList again;
            again.OnFrame(frame);
            const SP_FRAME_INFO& before = listener.frames.frames[i].info;
            EXPECT_EQ(again.frames[0], listener.frames.frames[i]) << "frame " << i;
            EXPECT_EQ(frame.time.second, before.time.second);
            EXPECT_EQ(frame.interlace, before.interlace);
            EXPECT_EQ(frame.ext.bytes9B, before.ext.bytes9B) << "frame " << i;
            EXPECT_EQ(frame.ext.frameNumber, before.ext.frameNumber);
        }
    }
};

}  // namespace

TEST(FileParseBase, IndexesARecordAndReadsItBack) {
    const Stream sound =
        QzavBuilder{.kind = Kind::Audio, .extension = {0x83, 1, 14, 2}, .payload = Stream(160)}.bytes();
    const Stream text = QzavBuilder{.kind = Kind::Data, .subKind = 18, .payload = {4, 1, 2, 3, 'x'}}.bytes();
    // The 33 stray bytes between two records must be passed over without becoming a frame, and the
    // numbers jump from 2 to 5.
    Indexed record(join({picture(Kind::Key, 1), sound, picture(Kind::Predicted, 2), text, Stream(33, 'x'),
                         picture(Kind::Predicted, 5, 1), picture(Kind::Key, 6)}),
                   std::make_unique<CQZAVFile>());
    EXPECT_EQ(record.analyser->ParseFile(record.file, &record.listener), 0);
    EXPECT_EQ(record.analyser->GetProgress(), 100);
    ASSERT_TRUE(record.listener.statistics);
    const SP_FILE_STATISTICS& s = *record.listener.statistics;
    // Six records: four pictures, two of them keys, one sound and one text. The largest is the
    // sound, with 160 bytes of payload, 4 of extension and 32 around them, 196 in all.
    EXPECT_EQ((std::vector{s.frames, s.videoFrames, s.audioFrames, s.keyFrames, s.largestFrame}),
              (std::vector{6u, 4u, 1u, 2u, 196u}));
    EXPECT_EQ(s.fileSize, std::filesystem::file_size(record.path));
    // Entry 2 is a predicted picture without an extension, so its width has to come from the key
    // picture before it.
    EXPECT_EQ(record.listener.frames.frames[2].info.width, 320);
    record.expectSameReadBack();

    // The filters add up: entry 0 is a key and entry 1 the sound, and the limit of 2 ends the list
    // there. The count below knows no limit and finds the last key too, which makes 3.
    const auto keys = record.analyser->GetIndexInfo(IndexFilter::Key | IndexFilter::Audio, 2);
    ASSERT_EQ(keys.size(), 2u);
    EXPECT_EQ(keys[1].index.entry, 1);
    EXPECT_EQ(record.analyser->GetIndexCount(IndexFilter::Key | IndexFilter::Audio), 3);
    EXPECT_EQ(record.analyser->GetIndexCount(IndexFilter::Data), 1);
}

TEST(FileParseBase, ReadsBareStreamsBack) {
    const auto check = [](const char* clip, std::unique_ptr<IStreamAnalzyer> analyser) {
        SCOPED_TRACE(clip);
        Indexed record(testkit::readFile(testkit::clip(clip)),
                       std::make_unique<CFileParseBase>(std::move(analyser)));
        EXPECT_EQ(record.analyser->ParseFile(record.file, &record.listener), 0);
        EXPECT_EQ(record.listener.frames.frames.size(), 100u);
        // 100 pictures in 4 seconds, which is 25 a second.
        EXPECT_EQ(record.listener.statistics->playTime, 4u);
        record.expectSameReadBack();
    };
    check("plain.h264", std::make_unique<CRawH264Stream>());
    check("bframes.h265", std::make_unique<CRawH265Stream>());
    check("plain.m4v", std::make_unique<CRawMPEG4Stream>());
    check("plain.m2v", std::make_unique<CRawMPEG2Stream>());
}

TEST(FileParseBase, IndexesASlice) {
    const Stream frame = picture(Kind::Key, 1);
    const auto length = static_cast<std::int64_t>(frame.size());
    struct Case {
        const char* name;
        std::int64_t start, length;
        std::vector<std::int64_t> offsets;
    };
    // A frame has 99 bytes here. "cut frames" covers 10 up to 208, so the first and third frames
    // are cut and the one at 99 alone is whole. The last case has a length of 0 and must find
    // nothing.
    for (const Case& c :
         {Case{"one frame", length, length, {length}}, Case{"cut frames", 10, 2 * length, {length}},
          Case{"longer than the file", 2 * length, 1'000'000, {2 * length}}, Case{"nothing", 0, 0, {}}}) {
        SCOPED_TRACE(c.name);
        Indexed record(join({frame, frame, frame}), std::make_unique<CQZAVFile>());
        EXPECT_EQ(record.analyser->ParseSlice(record.file, &record.listener, c.start, c.length), 0);
        std::vector<std::int64_t> offsets;
        for (const IndexedFrame& f : record.analyser->GetIndexInfo(IndexFilter::All, 100))
            offsets.push_back(f.index.frameOffset);
        EXPECT_EQ(offsets, c.offsets);
        // A slice doesn't report statistics, unlike a whole file.
        EXPECT_FALSE(record.listener.statistics);
        EXPECT_EQ(record.analyser->GetProgress(), 100);
    }
}

TEST(FileParseBase, FollowsAFileThatStillGrows) {
    const Stream frame = picture(Kind::Key, 1);
    // Two whole frames and the first 30 bytes of a third.
    Indexed record(join({frame, frame, {frame.begin(), frame.begin() + 30}}), std::make_unique<CQZAVFile>());
    struct Recorder : Listener {
        int OnIndexFrame(const SP_INDEX_INFO& index, SP_FRAME_INFO& found) override {
            // Entry 1 is the last whole frame of the short file. Writing the long one during its
            // callback makes the file grow while the run is still under way, so the two added
            // frames must be found in the same run.
            if (index.entry == 1) testkit::writeFile(path, whole);
            return Listener::OnIndexFrame(index, found);
        }
        std::string path;
        Stream whole;
    } recorder;
    recorder.path = record.path;
    recorder.whole = join({frame, frame, frame, frame});
    EXPECT_EQ(record.analyser->ParseFile(record.file, &recorder), 0);
    EXPECT_EQ(recorder.frames.frames.size(), 4u);
}

// An index at the start of the file: the number of frames, then length and place of each, a byte each. What
// stands there is the payload backwards.
class TableFile : public CFileParseBase {
public:
    TableFile() : CFileParseBase(nullptr) {}

protected:
    int FindFrames(IFileManipulate& file, std::int64_t, std::int64_t) override {
        // Room for the count and 127 pairs of length and place.
        Stream table(255);
        file.Read(table);
        for (std::size_t at = 1; at <= 2u * table[0] && !IsStopped(); at += 2) {
            SP_FRAME_INFO frame;
            frame.type = FrameType::Video;
            frame.frameLength = frame.payloadLength = table[at];
            frame.framePosition = frame.payloadPosition = table[at + 1];
            OnFrame(frame);
            SetProgress(static_cast<std::int64_t>(at), 2 * table[0]);
        }
        return ParserResult::Ok;
    }
    // Turns the bytes round where they stand, so the frame's length needs no change.
    int RestoreFrame(const SP_INDEX_INFO&, std::span<std::uint8_t> bytes, SP_FRAME_INFO&) override {
        std::ranges::reverse(bytes);
        return ParserResult::Ok;
    }
};

TEST(FileParseBase, ReadsFilesThatHaveAnIndex) {
    // The first pair is length 3 at 8, "zyx", the second length 2 at 5, "ba". The frames stand in
    // the file in the other order, so the result also shows that entries follow the table and not
    // the place.
    Indexed record({2, 3, 8, 2, 5, 'b', 'a', 0, 'z', 'y', 'x'}, std::make_unique<TableFile>());
    EXPECT_EQ(record.analyser->ParseFile(record.file, &record.listener), 0);
    EXPECT_EQ(record.listener.statistics->videoFrames, 2u);
    std::string payloads;
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
    for (int i = 0; record.analyser->GetFrameByIndex(i, index, frame) == 0; ++i)
        payloads.append(frame.payload, frame.payload + frame.payloadLength) += ' ';
    EXPECT_EQ(payloads, "xyz ab ");
}

TEST(FileParseBase, EndsBehindTooManyFramesAndSaysSo) {
    class ShortIndex : public CQZAVFile {
    public:
        explicit ShortIndex(std::int64_t most) { mostFrames_ = most; }
    };
    // One below, exactly at and one above the three frames there are. Reaching the limit with
    // nothing left over is no hole; with 2 the third frame is lost, and that must show.
    for (const std::int64_t most : {2, 3, 4}) {
        Indexed record(
            join({picture(Kind::Key, 1), picture(Kind::Predicted, 2), picture(Kind::Predicted, 3)}),
            std::make_unique<ShortIndex>(most));
        record.analyser->ParseFile(record.file, &record.listener);
        EXPECT_EQ(record.listener.frames.frames.size(), std::min<std::size_t>(most, 3)) << most;
        // The flag tells a shortened index from a complete one. What did get in must still be
        // readable, as the next check shows.
        EXPECT_EQ(record.listener.statistics->hasHoles, most < 3) << most;
        record.expectSameReadBack();
    }
}

// Reads that touch one stretch of the file end before it.
class FileWithHole : public IFileManipulate {
public:
    FileWithHole(std::shared_ptr<IFileManipulate> file, std::int64_t from, std::int64_t to)
        : file_(std::move(file)), from_(from), to_(to) {}
    bool Open(const std::string&, int) override { return false; }
    bool Close() override { return false; }
    bool IsOpen() const override { return true; }
    std::int64_t Write(std::span<const std::uint8_t>) override { return 0; }
    std::int64_t Read(std::span<std::uint8_t> out) override {
        // A read that starts in the hole gets nothing. One that starts before it is cut at its
        // edge: from 300, with a hole at 512, at most 212 bytes. With from_ equal to to_, as in
        // the case "none", a read from there on is untouched.
        if (at_ >= from_ && at_ < to_) return 0;
        if (at_ < from_) out = out.first(std::min(out.size(), static_cast<std::size_t>(from_ - at_)));
        const std::int64_t read = file_->Read(out);
        at_ += read;
        return read;
    }
    std::int64_t GetLength() override { return file_->GetLength(); }
    bool Seek(std::int64_t offset, int origin) override {
        // The offset is taken as counted from the start of the file, so the place is right for
        // origin 0.
        at_ = offset;
        return file_->Seek(offset, origin);
    }
    std::string GetFileName() const override { return file_->GetFileName(); }

private:
    std::shared_ptr<IFileManipulate> file_;
    std::int64_t from_, to_, at_ = 0;
};

TEST(FileParseBase, GoesOnBehindABadSector) {
    const Stream frame = QzavBuilder{.payload = Stream(968)}.bytes();  // 1000 bytes
    Stream bytes;
    for (int i = 0; i < 1000; ++i) bytes.insert(bytes.end(), frame.begin(), frame.end());
    struct Case {
        const char* name;
        std::int64_t from, to;
        std::int64_t missing;  // frames
    };
    // The holes cost more than they touch: 512 bytes at 512,000 lie within one frame, yet five are
    // expected to be missing. The hole from 990,500 on touches frames 990 to 999, which makes ten.
    for (const Case& c :
         {Case{"none", 0, 0, 0}, Case{"the first sector", 0, 512, 5}, Case{"one sector", 512'000, 512'512, 5},
          Case{"many", 300'000, 340'000, 41}, Case{"half of it, in pages", 200'000, 720'192, 521},
          Case{"the end", 990'500, 1'000'000, 10}}) {
        SCOPED_TRACE(c.name);
        Indexed record(bytes, std::make_unique<CQZAVFile>());
        const auto file = std::make_shared<FileWithHole>(record.file, c.from, c.to);
        // A hole shows in the result, but the frames around it are indexed all the same.
        EXPECT_EQ(record.analyser->ParseFile(file, &record.listener),
                  c.missing ? int{ParserResult::ShortRead} : 0);
        EXPECT_EQ(1000 - record.analyser->GetIndexCount(IndexFilter::All), c.missing);
        // Frames begin at multiples of 1000, so any other offset would be a false find within a
        // payload.
        for (const IndexedFrame& f : record.analyser->GetIndexInfo(IndexFilter::All, 1000))
            ASSERT_EQ(f.index.frameOffset % 1000, 0);
    }
}

TEST(FileParseBase, SaysWhatItCannotRead) {
    Indexed record(join({picture(Kind::Key, 1), picture(Kind::Key, 2)}), std::make_unique<CQZAVFile>());
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
    EXPECT_EQ(record.analyser->ParseFile(nullptr, nullptr), ParserResult::BadArgument);
    // Before the first run there is no index, which is told apart from an entry outside of one.
    EXPECT_EQ(record.analyser->GetFrameByIndex(0, index, frame), ParserResult::Empty);
    EXPECT_EQ(record.analyser->ParseFile(record.file, nullptr), 0);
    EXPECT_EQ(record.analyser->GetFrameByIndex(-1, index, frame), ParserResult::OutOfRange);
    EXPECT_EQ(record.analyser->GetFrameByIndex(2, index, frame), ParserResult::OutOfRange);
    // The records have 99 and 100 bytes. Cut at 150, the first is still whole and the second
    // isn't, though the index still lists both.
    std::filesystem::resize_file(record.path, 150);
    EXPECT_EQ(record.analyser->GetFrameByIndex(0, index, frame), 0);
    EXPECT_EQ(record.analyser->GetFrameByIndex(1, index, frame), ParserResult::OutOfRange);
}

// A recording whose key changes with every picture: more of them than an analyser remembers.
TEST(QZAVFile, DecryptsWithTheKeyOfThePlace) {
    const Stream clear(100, 'c'), vector(16, 9);
    Stream record;
    // Each round adds two records, first the key, then the picture locked with it. Even entries
    // are therefore keys and odd ones pictures, 24 in all. Id and key are filled from `i`, so no
    // two rounds share them.
    for (std::uint8_t i = 1; i <= 12; ++i) {
        const Stream id(16, i), key(32, static_cast<std::uint8_t>(i + 100));
        const Stream keys = join({{3, 50, 0, 0, 1}, id, key});
        record = join({record, QzavBuilder{.kind = Kind::Data, .subKind = 22, .payload = keys}.bytes()});

        std::array<std::uint8_t, 32> digest;
        // The check value lets a reader tell whether a key fits: a digest over id and key, brought
        // down to 16 bits and stored low byte first.
        const Stream proof = join({{1, ':'}, id, {':'}, key});
        CSPDecrypt::DeriveKey(proof.data(), static_cast<int>(proof.size()), digest.data(), 32);
        const std::uint16_t check = Quzon::Infra::crc16Arc(digest);
        // Copied to get the size; OFB turns 100 bytes into 100, and the call overwrites them.
        Stream secret = clear;
        Quzon::Security::Aes256Ofb(key.data(), vector.data(), clear.data(), secret.data(), clear.size());
        const Stream checkBytes = {static_cast<std::uint8_t>(check), static_cast<std::uint8_t>(check >> 8)};
        const Stream protection = join({{0xB5, 43, 1, 0, 0, 0, 100, 0, 0}, id, checkBytes, vector});
        record = join({record, QzavBuilder{.number = i, .extension = protection, .payload = secret}.bytes()});
    }
    Indexed file(record, std::make_unique<CQZAVFile>());
    EXPECT_EQ(file.analyser->ParseFile(file.file, &file.listener), 0);
    ASSERT_EQ(file.listener.frames.frames.size(), 24u);
    // Pictures from both ends in mixed order. After the run the last keys are the recent ones, so
    // entry 1 needs the key that stands before it in the file, and 21 needs a late one again.
    for (const std::size_t entry : {23u, 1u, 3u, 21u}) {
        SP_INDEX_INFO index;
        SP_FRAME_INFO frame;
        EXPECT_EQ(file.listener.frames.frames[entry].payload, clear);
        EXPECT_EQ(file.analyser->GetFrameByIndex(static_cast<std::int64_t>(entry), index, frame), 0);
        EXPECT_EQ(Stream(frame.payload, frame.payload + frame.payloadLength), clear) << "entry " << entry;
    }
}
