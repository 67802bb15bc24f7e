// A recorder tells more than pictures and sound: marks of fisheye lenses, regions, positions. All of it goes
// along into a record.

#include <gtest/gtest.h>

#include <tuple>

#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/MediaTool/Recorder.h"
#include "qzplay/Src/MediaTool/tests/RecordingInput.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

using Bytes = std::vector<std::uint8_t>;
using Quzon::StreamParser::CQZAVStream;
namespace Kind = Quzon::Qzav::Kind;

// Six fields from the top bits down, 6, 4, 5, 5, 6 and 6 bits wide; told() packs the parsed time
// again to compare it.
constexpr std::uint32_t kTime = 24u << 26 | 3 << 22 | 31 << 17 | 2 << 12 | 30 << 6 | 5;

// Gives each frame that the demultiplexer finds to the recorder, as play does.
class Recording final : public Quzon::StreamParser::IFrameCallBack {
public:
    // A constructor can't use ASSERT, which returns from the function, so a failed Open shows up
    // here and again in each Write.
    Recording(int recordType, const std::filesystem::path& path) {
        EXPECT_EQ(recorder_.Open({recordType, path.string(), {}, {}}, std::make_shared<NoEvents>()), 1);
    }
    int OnFrame(SP_FRAME_INFO& frame) override {
        // So do those that were decrypted, or lacked headers.
        const Bytes elsewhere(frame.payload, frame.payload + frame.payloadLength);
        // The payload of a key frame then lies outside frame.frame, so the recorder can't find one
        // by its place in the other. The copy lives until OnFrame returns, after Write is done.
        if (isKeyFrame(frame)) frame.payload = elsewhere.data();
        if (recorder_.NeedsPicture(frame)) {  // the decoder gives it when the frame's bytes are gone
            SP_FRAME_INFO later = frame;
            // Write gets the fields of the frame and the decoded picture, and has to take the
            // marks from what it saw in NeedsPicture.
            forgetInput(later);
            const VideoDecodeOutput picture = decodedPicture(plane_);
            EXPECT_EQ(recorder_.Write(later, &picture), IDataRecorder::Written);
            return 0;
        }
        AudioDecodeOutput sound = decodedSound(samples_);
        const bool isSound = frame.type == FrameType::Audio;
        // The sound is made for each frame but handed over with audio alone; other frames pass
        // with two null pointers.
        EXPECT_EQ(recorder_.Write(frame, nullptr, isSound ? &sound : nullptr), IDataRecorder::Written);
        return 0;
    }
    void End() { EXPECT_EQ(recorder_.Close(), 1); }

private:
    CRecorder recorder_;
    Bytes samples_ = Bytes(640), plane_;
};

// Its extension without what describes the stream itself.
std::vector<Bytes> marksOf(const SeenFrame& frame) {
    std::vector<Bytes> marks;
    // The extension begins behind 24 bytes of header, and byte 22 tells its length.
    const auto extension = std::span(frame.frame).subspan(24, frame.frame[22]);
    Quzon::Qzav::forEachRecord(extension, [&](std::span<const std::uint8_t> record) {
        constexpr std::uint8_t kFormats[] = {0x80, 0x81, 0x82, 0x83, 0x88, 0x8C};
        // A mark is known by its first byte; those not in the list are kept whole and in their
        // order, so two frames can be compared directly.
        if (std::ranges::count(kFormats, record[0]) == 0) marks.emplace_back(record.begin(), record.end());
    });
    return marks;
}

Bytes joined(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

// What must be equal in a frame and its copy, with bytes 4 and 5 of the raw header, so that a kind
// the parser doesn't tell apart can't change unseen.
auto told(const SeenFrame& seen) {
    const SP_FRAME_INFO& f = seen.info;
    return std::tuple(f.type, f.subType, f.encodeType, f.streamType, f.number, f.timeStamp, f.width, f.height,
                      f.frameRate, Quzon::Infra::packTime(f.time), f.fisheye, seen.frame[4], seen.frame[5]);
}

// The parsed input is the measure: the same stream is recorded once as it is and once with
// pictures encoded anew, and the copy is parsed and compared frame by frame.
TEST(PackageRecorder, ARecordTellsAllThatTheFirstOneTold) {
    const Bytes picture{0x80, 0, 20, 15, 0x81, 0, 8, 25}, sound{0x83, 1, 14, 0}, group{0x94, 1, 7, 0};
    const Bytes fisheye{0x91, 1, 2, 3, 4, 0, 0, 0, 0x9A, 5, 6, 0, 7, 0, 8, 0};
    const Bytes values{0x85, 1, 2, 3, 0x8A, 0, 8, 0, 64, 1, 240, 0, 0x8B, 9, 0, 0, 0x93, 1,    2, 3,
                       4,    0, 0, 0, 0x9B, 1, 2, 3, 4,  0, 0,   0, 0xA0, 0, 1, 2, 0xA1, 0x80, 0, 0};
    const Bytes unknown{0x97, 1, 2, 3, 0xC0, 6, 1, 2, 3, 4};
    // Only the beginnings are spelled out; filler brings regions to 8 + 32 = 40 bytes and
    // privateData to 28.
    Bytes regions{0x99, 0, 2, 1, 64, 1, 240, 0}, privateData{0x9C, 1, 2, 3, 20, 0, 0, 1};
    regions.resize(8 + 2 * 16, 0x55);
    privateData.resize(8 + 20, 0x66);
    const Bytes data{0xB0, 11, 1, 2, 0,    0,  0, 3, 7, 8, 9, 0xB1, 5, 1, 2, 3,
                     0xB2, 4,  1, 0, 0xB4, 12, 1, 1, 1, 2, 3, 4,    5, 6, 7, 8};
    const Bytes payload(64, 0x42);
    // Four frames in a row share the stamp 80, so their order in the copy can't be told from the
    // stamps, only from their place.
    const QzavBuilder frames[] = {
        {Kind::Key, 0, 10, joined({picture, fisheye, group, values}), payload, kTime, 40},
        {Kind::Predicted, 0, 11, joined({group, regions, data}), payload, kTime, 80},
        {Kind::Data, 10, 1, joined({group, unknown}), Bytes(48, 0x43), kTime, 80},  // a position
        {Kind::DataToo, 3, 2, {}, Bytes(48, 0x44), kTime, 80},                      // nobody knows which
        {Kind::Audio, 0, 1, joined({sound, group, unknown}), Bytes(320, 0x45), kTime, 80},
        {Kind::Key, 1, 12, joined({picture, privateData, unknown, {0x96, 1, 0, 0}}), payload, kTime, 120},
        {Kind::Data, 10, 3, group, Bytes(48, 0x46), kTime, 120},
    };
    Bytes stream;
    for (const QzavBuilder& frame : frames) stream = joined({stream, frame.bytes()});
    CQZAVStream reader;
    const std::vector<SeenFrame> first = parseInPieces(reader, stream, 0);
    ASSERT_EQ(first.size(), std::size(frames));

    // Sound that is encoded anew lets what comes behind it wait.
    const auto isSound = [](const SeenFrame& frame) { return frame.info.type == FrameType::Audio; };
    for (const int type : {RecordType::ZAV, RecordType::ZAVEncoded}) {
        SCOPED_TRACE(type);
        const testkit::TempFolder folder;
        const auto path = folder / "copy.zav";
        Recording recording(type, path);
        Quzon::StreamParser::CLogicData input;
        CQZAVStream source;
        ASSERT_EQ(input.InputData(stream.data(), stream.size()), 0);
        // All bytes are there already, so the input is marked as ended before the flush, which
        // calls OnFrame for the frames in it.
        input.SetEnded(true);
        source.FlushRemainder(input, recording);
        // The file is read below, so it must be closed first.
        recording.End();

        CQZAVStream second;
        std::vector<SeenFrame> copy = parseInPieces(second, testkit::readFile(path), 0);
        const auto heard = std::ranges::find_if(copy, isSound);
        ASSERT_NE(heard, copy.end());
        // Of sound only the first frame's marks are compared, as encoding anew may change its
        // place. The iterator is used before the erasing below, which makes it invalid.
        EXPECT_EQ(marksOf(*heard), marksOf(*std::ranges::find_if(first, isSound)));
        std::erase_if(copy, isSound);
        auto at = copy.begin();
        for (const SeenFrame& frame : first) {
            if (isSound(frame)) continue;
            ASSERT_NE(at, copy.end());
            SCOPED_TRACE(frame.info.timeStamp);
            std::vector<Bytes> marks = marksOf(frame);
            const bool isAnew = type == RecordType::ZAVEncoded && frame.info.type == FrameType::Video;
            if (isAnew)  // the size as it was coded, and the picture from which this one was predicted
                std::erase_if(marks, [](const Bytes& mark) { return mark[0] == 0x8A || mark[0] == 0xB2; });
            // Marks must survive in both types of record; header fields and payload can be the
            // same only where the picture wasn't encoded anew.
            EXPECT_EQ(marksOf(*at), marks);
            if (!isAnew) {
                EXPECT_EQ(told(*at), told(frame));
                EXPECT_EQ(at->payload, frame.payload);
            }
            ++at;
        }
        // Every frame was met, and the copy has none besides.
        EXPECT_EQ(at, copy.end());
    }
}

}  // namespace
}  // namespace qzplay
