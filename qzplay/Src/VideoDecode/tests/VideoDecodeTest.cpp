/*
 * Plays coded clips through CVideoDecode and compares MD5 sums of the pictures with reference sums
 * from testkit. Player drives most of the tests: it feeds frames, files their records by pool
 * index and collects what comes out, including what the decoder still holds when it closes. Where
 * the choice of decoder matters rather than the pixels, ScriptedFactory supplies decoders with
 * preset results and logs what was created and set. The last test puts CMultiVideoDecode through a
 * clip and compares the sums it reports by frame number.
 */
#include "qzplay/Src/VideoDecode/VideoDecode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/VideoDecode/MultiVideoDecode.h"
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "testkit/Testkit.h"

extern "C" {
#include <libavutil/md5.h>
#include <libavutil/mem.h>
}

namespace qzplay {
namespace {

using test::CodedFrame;
using test::readClip;
using test::TestPool;

// Only the sum of a picture is kept, not its pixels, so a whole clip can be collected and compared
// at the end.
struct Shown {
    std::string checksum;
    SP_FRAME_INFO record;  // that of the picture's own coded frame
};

// Hashes the visible bytes of planes 0, 1 and 2, row by row. Padding between width and stride
// stays out, so equal pictures get equal sums whatever their strides are.
std::string checksum(const VideoDecodeOutput& picture) {
    const std::unique_ptr<AVMD5, void (*)(void*)> md5(av_md5_alloc(), av_free);
    av_md5_init(md5.get());
    for (int plane = 0; plane < 3; ++plane) {
        for (int y = 0; y < picture.heights[plane]; ++y)
            av_md5_update(md5.get(), picture.planes[plane] + std::ptrdiff_t{picture.strides[plane]} * y,
                          static_cast<std::size_t>(picture.widths[plane]));
    }
    std::uint8_t digest[16];
    av_md5_final(md5.get(), digest);
    std::string text;
    // Taken as int, a byte is 0 to 255 and prints as two digits at most: with the terminator that
    // fills the three characters of hex. Without the zero in the format, 0x0a would shrink to one
    // digit.
    for (const int byte : digest) {
        char hex[3];
        std::snprintf(hex, sizeof hex, "%02x", byte);
        text += hex;
    }
    return text;
}

// Decodes as a play graph does: files each record under its pool frame, takes what is held back when the
// decoder closes.
class Player : public IVideoDecodeListener {
public:
    explicit Player(IDecoderFactory& factory = DefaultDecoderFactory()) : decoder(pool, this, factory) {}

    // Returns -1 if DecodeBegin refuses the frame, otherwise the result of Decode: above 0 a
    // picture came out, which with reordering may belong to an earlier frame.
    int play(const SP_FRAME_INFO& frame) {
        VideoDecodeInput input;
        input.payload = frame.payload;
        input.payloadLength = frame.payloadLength;
        if (decoder.DecodeBegin(frame, input) < 1) return -1;
        // DecodeBegin has to come first, as it sets the reference whose index is the key here. The
        // record must be in place before show() looks it up, possibly in the Decode call below.
        records[input.reference->index] = frame;
        VideoDecodeOutput picture;
        const int result = decoder.Decode(frame, input, picture);
        if (result > 0) show(picture);
        return result;
    }
    void finish() {
        VideoDecodeOutput picture;
        while (decoder.GetFrame(picture) > 0) show(picture);
    }
    // Like finish(), but asks through GetFrameEarly, and may be used between two frames of a
    // running stream.
    void hurry() {
        VideoDecodeOutput picture;
        while (decoder.GetFrameEarly(picture) > 0) show(picture);
    }
    // Draining at this point saves the pictures still held back by the decoder that is about to
    // go. The failed value is logged first, so closings also tells how often a decoder was closed.
    void OnDecoderClosing(int failed) override {
        closings.push_back(failed);
        finish();
    }
    void OnLatePicture(const VideoDecodeOutput&) override {}

    TestPool pool;
    std::map<int, SP_FRAME_INFO> records;
    std::vector<Shown> shown;
    std::vector<int> closings;
    // Declared last, so it is destroyed first: should it call back while closing, the pool,
    // records and lists above still exist.
    CVideoDecode decoder;

private:
    void show(const VideoDecodeOutput& picture) {
        // The lookup goes by the picture's pool index, not by the frame played last. With B
        // pictures those two differ.
        shown.push_back({checksum(picture), records[picture.poolIndex]});
    }
};

struct Clip {
    const char* name;
    int encodeType;
    int width, height;
};
constexpr Clip kPlain{"plain.h264", VideoCodec::H264, 320, 240};
constexpr Clip kBidirectional{"bframes.h264", VideoCodec::H264, 320, 240};
// Neither side is a multiple of 16: H.264 codes 352 x 288 here and crops to 350 x 286, so the sums
// fail if the cropping is ignored.
constexpr Clip kCropped{"cropped.h264", VideoCodec::H264, 350, 286};
constexpr Clip kH265{"bframes.h265", VideoCodec::H265, 320, 240};
constexpr Clip kMpeg4{"bframes.m4v", VideoCodec::MPEG4, 320, 240};

std::vector<CodedFrame> read(const Clip& clip) {
    return readClip(testkit::clip(clip.name), clip.encodeType, clip.width, clip.height);
}

TEST(VideoDecode, PicturesEqualThoseOfFfmpegAndCarryTheirOwnRecords) {
    for (const Clip& clip :
         {kPlain, kBidirectional, kCropped, kH265, Clip{"interlaced.h264", VideoCodec::H264, 320, 240},
          Clip{"plain.m4v", VideoCodec::MPEG4, 320, 240}, Clip{"plain.m2v", VideoCodec::MPEG2, 320, 240}}) {
        const auto want = testkit::pictureSums(testkit::clip(clip.name));
        const auto frames = read(clip);
        // One coded frame has to give one picture, otherwise the indexes compared below would
        // drift apart.
        ASSERT_EQ(frames.size(), want.size());
        for (const int threads : {0, 4}) {
            SCOPED_TRACE(testing::Message() << clip.name << ", threads " << threads);
            Player player;
            EXPECT_EQ(player.decoder.SetInt32(PropertyId::DecodeThreads, threads), 1);
            for (const CodedFrame& frame : frames) EXPECT_GE(player.play(frame.info), 0);
            player.finish();
            // Once drained, the decoder must have given back its pool frames.
            EXPECT_EQ(player.pool.held(), 0);

            ASSERT_EQ(player.shown.size(), want.size());
            // Equal sums don't prove that a picture came with its own record, so the order of the
            // records is checked too. With these start values the first picture passes if its
            // display order is 0 or more.
            int lastGroup = 0, lastOrder = -1;
            for (std::size_t i = 0; i < want.size(); ++i) {
                EXPECT_EQ(player.shown[i].checksum, want[i]) << "picture " << i;
                const int number = player.shown[i].record.number;
                if (clip.encodeType == VideoCodec::MPEG4 || clip.encodeType == VideoCodec::MPEG2) {
                    // These two clips need no reordering, so the frame number is simply the
                    // position in the output.
                    EXPECT_EQ(number, static_cast<int>(i));
                    continue;
                }
                const int order = frames[static_cast<std::size_t>(number)].displayOrder;
                // Groups have 25 frames, and within one the display order must rise. It may fall
                // again only when a new group begins: frame 24 is in group 0, frame 25 in group 1.
                const int group = number / 25;
                EXPECT_TRUE(group > lastGroup || order > lastOrder)
                    << "picture " << i << ", frame " << number;
                lastGroup = group;
                lastOrder = order;
            }
        }
    }
}

TEST(VideoDecode, PicturesCanComeEarly) {
    for (const Clip& clip : {kPlain, Clip{"plain.h265", VideoCodec::H265, 320, 240},
                             Clip{"plain.m4v", VideoCodec::MPEG4, 320, 240}}) {
        SCOPED_TRACE(clip.name);
        Player player;
        // With this many threads libavcodec would normally hold several pictures back, which is
        // what hurry() has to overcome.
        player.decoder.SetInt32(PropertyId::DecodeThreads, 8);
        for (const CodedFrame& frame : read(clip)) {
            player.play(frame.info);
            // Before all threads have work, in the middle of a group and at its end, the decoder has to give
            // all it got.
            if (frame.info.number != 2 && frame.info.number != 36 && frame.info.number != 49) continue;
            player.hurry();
            // Frame numbers start at 0: after frame 2 three pictures must be out, after frame 49
            // fifty.
            EXPECT_EQ(player.shown.size(), static_cast<std::size_t>(frame.info.number) + 1);
        }
        player.finish();
        std::vector<std::string> shown;
        for (const Shown& picture : player.shown) shown.push_back(picture.checksum);
        // Compares the whole clip, so asking early must not have damaged, doubled or swapped
        // pictures that came later.
        EXPECT_EQ(shown, testkit::pictureSums(testkit::clip(clip.name)));
    }
}

// They would come too late, or lack what they need.
TEST(VideoDecode, NothingComesEarlyBesideBPicturesOfMpeg4) {
    Player player;
    for (const CodedFrame& frame : read(kMpeg4)) {
        player.play(frame.info);
        // Hurrying starts once two pictures are out and then follows each further frame. The
        // output must still equal that of an undisturbed run, in order and content.
        if (player.shown.size() > 1) player.hurry();
    }
    player.finish();
    std::vector<std::string> shown;
    for (const Shown& picture : player.shown) shown.push_back(picture.checksum);
    EXPECT_EQ(shown, testkit::pictureSums(testkit::clip(kMpeg4.name)));
}

// The headers say that there may be some. Asked too early, libavcodec would forget what the next picture
// needs.
TEST(VideoDecode, NothingIsLostWhereBPicturesOfMpeg4AreStillToCome) {
    const testkit::TempFolder folder;
    // Up to two B pictures may stand between others, so the stream's headers announce reordering.
    testkit::makeWithFfmpeg(
        testkit::inputClip("plain.h264") + "-frames:v 30 -c:v mpeg4 -flags +qpel -bf 2 -threads 1 -f m4v",
        folder / "clip.m4v");
    auto frames = readClip(folder / "clip.m4v", VideoCodec::MPEG4, 320, 240);
    // No other picture refers to a B picture here, so the rest stays decodable without them. The
    // headers are untouched and still promise some.
    std::erase_if(frames,
                  [](const CodedFrame& frame) { return Quzon::StreamParser::HasMpeg4BPicture(frame.bytes); });
    for (const int threads : {1, 4}) {
        // Indexed by isHurried: 0 holds the sums of the undisturbed run, 1 those of the hurried
        // one.
        std::vector<std::string> shown[2];
        for (const bool isHurried : {false, true}) {
            Player player;
            player.decoder.SetInt32(PropertyId::DecodeThreads, threads);
            for (const CodedFrame& frame : frames) {
                player.play(frame.info);
                if (isHurried) player.hurry();
            }
            player.finish();
            for (const Shown& picture : player.shown) shown[isHurried].push_back(picture.checksum);
        }
        // The undisturbed run has to be complete first, or two equally incomplete runs would pass
        // the comparison below.
        EXPECT_EQ(shown[0].size(), frames.size());
        EXPECT_EQ(shown[0], shown[1]) << threads;
    }
}

// Decoding begins at the key frame of an open group and ends soon: pictures before it lack what they need.
TEST(VideoDecode, NoPictureIsBrokenBehindAnOpenKeyFrame) {
    for (const Clip& clip : {Clip{"opengroups.h264", VideoCodec::H264, 160, 120}, kMpeg4}) {
        SCOPED_TRACE(clip.name);
        const auto want = testkit::pictureSums(testkit::clip(clip.name));
        const auto frames = read(clip);
        // The search skips frame 0, so it finds the key frame of a later group. Pictures that
        // follow it in the stream but are shown before it may refer to the group that is never
        // played here.
        const auto key = std::find_if(frames.begin() + 1, frames.end(), [](const CodedFrame& frame) {
            return frame.info.subType == VideoSubType::Key;
        });
        // Stopping after 1 to 12 frames tries different amounts of held back pictures when
        // finish() drains the decoder. Even the key frame alone must give a picture.
        for (int count = 1; count <= 12; ++count) {
            Player player;
            for (int i = 0; i < count; ++i) player.play(key[i].info);
            player.finish();
            ASSERT_FALSE(player.shown.empty()) << count;
            // It doesn't matter which pictures are shown, only that they are intact: a picture
            // with missing references would have a sum that is not in the list.
            for (const Shown& picture : player.shown)
                EXPECT_NE(std::find(want.begin(), want.end(), picture.checksum), want.end())
                    << "frame " << picture.record.number - key->info.number << " of " << count;
        }
    }
}

TEST(VideoDecode, NoPictureIsLostWhenSizeAndCodecChange) {
    Player player;
    // With several threads and B pictures, some output is still held back when the next clip
    // begins. It appears only because Player drains the decoder in OnDecoderClosing.
    player.decoder.SetInt32(PropertyId::DecodeThreads, 3);
    std::vector<std::string> want;
    std::vector<int> numbers;
    // From the first clip to the second only the size changes, later the codec does too.
    for (const Clip& clip : {kBidirectional, kCropped, kH265, kMpeg4, kPlain}) {
        for (const std::string& sum : testkit::pictureSums(testkit::clip(clip.name))) want.push_back(sum);
        for (const CodedFrame& frame : read(clip)) player.play(frame.info);
    }
    player.finish();
    ASSERT_EQ(player.shown.size(), want.size());
    for (std::size_t i = 0; i < want.size(); ++i)
        EXPECT_EQ(player.shown[i].checksum, want[i]) << "picture " << i;
    // Five clips make four changes, each closing the old decoder without failure. The final
    // finish() only drains and adds no entry.
    EXPECT_EQ(player.closings, (std::vector<int>{0, 0, 0, 0}));
}

TEST(VideoDecode, DamageCostsNoMoreThanItsGroup) {
    const auto want = testkit::pictureSums(testkit::clip("plain.h264"));
    auto frames = read(kPlain);
    // The first 8 bytes stay, so the frame still begins like a real one. Filling in place keeps
    // the buffer, and with it the payload pointer, valid.
    std::fill(frames[30].bytes.begin() + 8, frames[30].bytes.end(), 0xA5);
    // Cuts the frame short by its length alone, the second kind of damage.
    frames[55].info.payloadLength = 20;
    Player player;
    for (const CodedFrame& frame : frames) player.play(frame.info);
    player.finish();
    EXPECT_TRUE(player.closings.empty());
    std::map<int, std::string> shown;
    // Sorted by frame number, since lost pictures would shift positions. A missing one reads as an
    // empty string below and fails the comparison.
    for (const Shown& picture : player.shown) shown[picture.record.number] = picture.checksum;
    for (int i = 0; i < 100; ++i) {
        // Key frames are 25 apart. Damage at 30 may spoil all up to the key frame 50, damage at 55
        // all up to 75; frames 50 to 54 must be right again.
        if ((i >= 30 && i < 50) || (i >= 55 && i < 75)) continue;
        EXPECT_EQ(shown[i], want[static_cast<std::size_t>(i)]) << "frame " << i;
    }
}

// Each unit costs the decoder memory, and each picture as much as its size says.
TEST(VideoDecode, WhatWouldTakeAllMemoryIsRefused) {
    auto frames = read(kPlain);
    // As no later frame refers to it, refusing it costs exactly one picture.
    CodedFrame& padded = frames[49];  // the last one of its group
    // Adds 10,000 tiny units of 5 bytes, so the frame grows by just 50,000 bytes: it is the number
    // of units that has to be noticed, not the length.
    for (int i = 0; i < 10'000; ++i) padded.bytes.insert(padded.bytes.end(), {0, 0, 1, 12, 0xFF});
    // Growing the vector may have moved its buffer, so payload and length have to be set anew.
    padded.info.payload = padded.bytes.data();
    padded.info.payloadLength = static_cast<int>(padded.bytes.size());
    Player player;
    for (const CodedFrame& frame : frames) player.play(frame.info);
    player.finish();
    EXPECT_EQ(player.shown.size(), frames.size() - 1);
    // The refusal concerns the one frame; the decoder must stay open for those after it.
    EXPECT_TRUE(player.closings.empty());

    // The coded data stays small and only the record claims this size: 16384 x 8640 pixels would
    // take about 212 million bytes per 4:2:0 picture.
    frames[0].info.width = 16384;
    frames[0].info.height = 8640;
    Player other;
    EXPECT_EQ(other.play(frames[0].info), -1);
}

// Damages a frame so that nothing of it can be decoded.
void spoil(CodedFrame& frame) { std::fill(frame.bytes.begin() + 5, frame.bytes.end(), 0xFF); }

TEST(VideoDecode, DamageHidesNoPictureThatIsHeldBack) {
    auto frames = read(kBidirectional);
    // Close to the end of the clip, where pictures from before the damage are still waiting for
    // their turn in display order.
    spoil(frames[97]);
    for (const int threads : {1, 4}) {
        Player player;
        player.decoder.SetInt32(PropertyId::DecodeThreads, threads);
        for (const CodedFrame& frame : frames) player.play(frame.info);
        player.finish();
        // Only the spoiled picture itself may be missing out of 100, with one thread as with four.
        EXPECT_EQ(player.shown.size(), 99u) << threads << " threads";
    }
}

// Told before, it would mean that the picture never comes.
TEST(VideoDecode, DamageIsToldWithThePictureItself) {
    auto frames = read(kMpeg4);
    // Half of the first key frame is missing, enough left to give a damaged picture.
    frames[0].info.payloadLength /= 2;
    TestPool pool;
    CVideoDecode decoder(pool, nullptr);
    struct Result {
        int pictures, error;
    };
    for (const Result& want : {Result{0, 0}, Result{1, DecodeError::Damaged}}) {
        // The expected count doubles as frame index. Frame 0 gives no picture and must report no
        // error yet; frame 1 brings out the held back picture, and the error with it.
        const SP_FRAME_INFO& frame = frames[static_cast<std::size_t>(want.pictures)].info;
        VideoDecodeInput input;
        input.payload = frame.payload;
        input.payloadLength = frame.payloadLength;
        ASSERT_EQ(decoder.DecodeBegin(frame, input), 1);
        VideoDecodeOutput picture;
        EXPECT_EQ(decoder.Decode(frame, input, picture), want.pictures);
        EXPECT_EQ(picture.error, want.error);
    }
}

TEST(VideoDecode, DamageAndManyThreadsLeavePoolFramesToGoOn) {
    auto frames = read(kPlain);
    // Every second frame gives no picture, so its pool frame has to be freed some other way than
    // by being shown.
    for (std::size_t i = 1; i < frames.size(); i += 2) spoil(frames[i]);
    Player player;
    player.decoder.SetInt32(PropertyId::DecodeThreads, 64);
    // If spoiled frames or waiting threads kept their pool frames, the pool would run dry and a
    // later frame would be refused.
    for (const CodedFrame& frame : frames) ASSERT_GE(player.play(frame.info), 0) << frame.info.number;
}

TEST(VideoDecode, UnusualMpeg4PlaysToo) {
    const testkit::TempFolder folder;
    const auto path = folder / "clip.m4v";
    // In the last case the stream is 1280 x 720 while the records below say 320 x 240: the size in
    // the stream has to win.
    for (const char* options : {"-flags +qpel", "-data_partitioning 1", "-s 1280x720"}) {
        testkit::makeWithFfmpeg(
            testkit::inputClip("bframes.m4v") + "-frames:v 30 -c:v mpeg4 -bf 2 " + options, path);
        Player player;
        for (const CodedFrame& frame : readClip(path, VideoCodec::MPEG4, 320, 240)) player.play(frame.info);
        player.finish();
        EXPECT_EQ(player.shown.size(), 30u) << options;
        EXPECT_EQ(player.pool.held(), 0);
    }
}

TEST(VideoDecode, OtherPictureFormatsComeAs420) {
    struct Case {
        const char* name;
        const char* arguments;
        int encodeType;
        // Pure red in BT.601: 81, 90, 240 in limited range and 76, 84, 255 in full range. The gray
        // clip has no colour planes, so both must come as the neutral 128.
        int y, u, v;
        bool fullRange;
    };
    const testkit::TempFolder folder;
    for (const Case& c : {
             Case{"h264", "-pix_fmt yuv422p10le -c:v libx264", VideoCodec::H264, 81, 90, 240, false},
             Case{"hevc", "-pix_fmt yuv420p10le -c:v libx265 -x265-params log-level=none", VideoCodec::H265,
                  81, 90, 240, false},
             Case{"hevc", "-pix_fmt gray -c:v libx265 -x265-params log-level=none:range=limited",
                  VideoCodec::H265, 76, 128, 128, false},
             Case{"mjpeg", "-pix_fmt yuvj444p -c:v mjpeg", VideoCodec::MJPEG, 76, 84, 255, true},
             Case{"mjpeg", "-pix_fmt yuvj420p -c:v mjpeg", VideoCodec::MJPEG, 76, 84, 255, true},
         }) {
        SCOPED_TRACE(c.arguments);
        const std::string path = (folder / "clip").string();
        // 0.2 seconds at 25 pictures per second make the 5 pictures expected at the end.
        const std::string command =
            "ffmpeg -nostdin -v error -y -f lavfi -i color=red:size=98x66:rate=25:duration=0.2 " +
            std::string(c.arguments) + " -f " + c.name + " " + testkit::quoted(path);
        ASSERT_EQ(std::system(command.c_str()), 0);
        TestPool pool;
        CVideoDecode decoder(pool, nullptr);
        int pictures = 0;
        const auto check = [&](const VideoDecodeOutput& picture) {
            ++pictures;
            EXPECT_EQ(picture.widths[0], 98);
            EXPECT_EQ(picture.heights[1], 33);
            EXPECT_EQ(picture.fullRange, c.fullRange);
            // Looks at the last pixel of each plane: luma is 98 x 66, chroma 49 x 33. A conversion
            // that stops short of the right or bottom edge would show here.
            EXPECT_NEAR(picture.planes[0][picture.strides[0] * 65 + 97], c.y, 3);
            EXPECT_NEAR(picture.planes[1][picture.strides[1] * 32 + 48], c.u, 3);
            EXPECT_NEAR(picture.planes[2][picture.strides[2] * 32 + 48], c.v, 3);
        };
        VideoDecodeOutput picture;
        for (const CodedFrame& frame : readClip(path, c.encodeType, 98, 66)) {
            VideoDecodeInput input;
            input.payload = frame.info.payload;
            input.payloadLength = frame.info.payloadLength;
            ASSERT_EQ(decoder.DecodeBegin(frame.info, input), 1);
            if (decoder.Decode(frame.info, input, picture) > 0) check(picture);
        }
        while (decoder.GetFrame(picture) > 0) check(picture);
        EXPECT_EQ(pictures, 5);
    }
}

TEST(VideoDecode, RawPicturesAreKnownByTheirLength) {
    struct Case {
        const char* name;
        int length;
        int luma;  // of the first pixel of the top row; BGR rows come bottom first
    };
    // The lengths are 4608, 6144 and 9216 bytes for the same 64 x 48 pixels, and nothing else
    // tells the formats apart.
    for (const Case& c :
         {Case{"I420", 64 * 48 * 3 / 2, 50}, Case{"YUY2", 64 * 48 * 2, 50}, Case{"BGR", 64 * 48 * 3, 235}}) {
        SCOPED_TRACE(c.name);
        std::vector<std::uint8_t> bytes(static_cast<std::size_t>(c.length), 50);
        // Whitens the last 192 bytes. In BGR that is one full row, the top one, and white becomes
        // 235 in limited range. In the other two formats these bytes lie far behind the first luma
        // sample, which stays 50.
        std::fill(bytes.end() - 64 * 3, bytes.end(), 255);
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.encodeType = VideoCodec::Raw;
        frame.width = 64;
        frame.height = 48;
        TestPool pool;
        CVideoDecode decoder(pool, nullptr);
        VideoDecodeInput input;
        input.payload = bytes.data();
        input.payloadLength = c.length;
        VideoDecodeOutput picture;
        ASSERT_EQ(decoder.DecodeBegin(frame, input), 1);
        ASSERT_EQ(decoder.Decode(frame, input, picture), 1);
        EXPECT_NEAR(picture.planes[0][0], c.luma, 2);
    }
}

// A decoder that does as it is told.
struct Script {
    int openResult = 1;
    int decodeResult = 0;
    std::vector<int> created;  // decoder types, in order
    std::vector<std::string> events;
};
class ScriptedDecoder final : public IVideoDecode, public IPresent {
public:
    ScriptedDecoder(Script& script, int type) : script_(script), type_(type) {}
    int Open(const VideoDecodeParams&) override {
        // The scripted results apply to hardware only. Software opens without fail and gives no
        // picture, so that a fallback has somewhere to go.
        return type_ == DecoderType::Software ? 1 : script_.openResult;
    }
    int Decode(const SP_FRAME_INFO&, const VideoDecodeInput&, VideoDecodeOutput&) override {
        return type_ == DecoderType::Software ? 0 : script_.decodeResult;
    }
    int Close() override { return 1; }
    int SetData(int id, const void*, int length) override {
        script_.events.push_back("data " + std::to_string(id) + " " + std::to_string(length));
        return 1;
    }
    int GetInterface(int kind, void** out) override {
        // The cast is needed: with two base classes the IPresent part has an address of its own,
        // and a void pointer can't correct that later. Other kinds leave *out as it was.
        if (kind == IPresent::kKind) *out = static_cast<IPresent*>(this);
        return 0;
    }
    int Present(const VideoDecodeOutput&, const int*) override { return 1; }
    int PresentSecondRegion(const VideoDecodeOutput&, const int*) override { return 2; }
    int SetDisplayWindow(std::uintptr_t) override { return 3; }
    int GetHWPicture(const VideoDecodeOutput&, VideoDecodeOutput&) override { return 4; }
    int SetDrawCallback(IKWVideoRenderCallback*, int region) override {
        script_.events.push_back("draw " + std::to_string(region));
        return 5;
    }
    int SetColor(int, int, int, int) override { return 6; }

private:
    Script& script_;
    const int type_;
};
class ScriptedFactory final : public IDecoderFactory {
public:
    std::unique_ptr<IVideoDecode> Create(int, int decoderType) override {
        script.created.push_back(decoderType);
        return std::make_unique<ScriptedDecoder>(script, decoderType);
    }
    bool HasHardware() override { return true; }
    Script script;
};

// Sets no subType, as the default passes for a key frame, and no payload, as scripted decoders
// never look at it.
SP_FRAME_INFO keyFrame(int encodeType, int width, int height) {
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.encodeType = encodeType;
    frame.width = width;
    frame.height = height;
    frame.interlace = ScanMode::Progressive;
    return frame;
}

TEST(VideoDecode, FallsBackFromHardwareOnce) {
    constexpr int kHD[] = {1920, 1080};
    struct Case {
        const char* name;
        int openResult, decodeResult, reverse;
        SP_FRAME_INFO frame;
        int begin;                 // result of DecodeBegin
        // 2 stands for a hardware decoder, 1 for software. {2, 1} means that hardware was tried
        // and software took over for good; {2, 2} that hardware was tried again at the second key
        // frame.
        std::vector<int> created;  // by two key frames
    };
    SP_FRAME_INFO interlaced = keyFrame(VideoCodec::H264, kHD[0], kHD[1]);
    interlaced.interlace = ScanMode::Interlaced;
    const SP_FRAME_INFO plain = keyFrame(VideoCodec::H264, kHD[0], kHD[1]);
    for (const Case& c : {
             Case{"served", 1, 1, 0, plain, 1, {2}},
             Case{"does not open", -1, 1, 0, plain, 1, {2, 1}},
             Case{"nobody can open it", DecodeError::NoFallback, 1, 0, plain, -1, {2, 2}},
             Case{"lost while decoding", 1, DecodeError::HardwareLost, 0, plain, 1, {2, 1}},
             Case{"other failure", 1, -2, 0, plain, 1, {2, 2}},
             Case{"4K backwards", 1, 1, 1, keyFrame(VideoCodec::H264, 3840, 2160), 1, {1}},
             Case{"4K forwards", 1, 1, 0, keyFrame(VideoCodec::H264, 3840, 2160), 1, {2}},
             Case{"MPEG-4", 1, 1, 0, keyFrame(VideoCodec::MPEG4, 704, 576), 1, {1}},
             Case{"interlaced", 1, 1, 0, interlaced, 1, {1}},
         }) {
        SCOPED_TRACE(c.name);
        ScriptedFactory factory;
        factory.script.openResult = c.openResult;
        factory.script.decodeResult = c.decodeResult;
        Player player(factory);
        player.decoder.SetInt32(PropertyId::DecoderType, DecoderType::Hardware);
        player.decoder.SetInt32(PropertyId::ReversePlay, c.reverse);
        // A decoder that fails to open is replaced within the same DecodeBegin, which still
        // returns 1. One lost in Decode is replaced at the next key frame, so it takes two rounds
        // to see that.
        for (int i = 0; i < 2; ++i) {
            VideoDecodeInput input;
            VideoDecodeOutput picture;
            EXPECT_EQ(player.decoder.DecodeBegin(c.frame, input), c.begin);
            player.decoder.Decode(c.frame, input, picture);
        }
        EXPECT_EQ(factory.script.created, c.created);
    }
}

TEST(VideoDecode, StartsAndChangesAtKeyFramesOnly) {
    ScriptedFactory factory;
    Player player(factory);
    SP_FRAME_INFO key = keyFrame(VideoCodec::H264, 1920, 1080);
    SP_FRAME_INFO other = key;
    other.subType = VideoSubType::Predicted;
    // Without a key frame before it, a predicted one has nothing to refer to, and no decoder is
    // created for it.
    EXPECT_EQ(player.play(other), -1);
    EXPECT_EQ(player.play(key), 0);
    // Takes effect at the next key frame: the predicted frame still goes to the old decoder, so
    // the count of created ones rises from 1 to 2 only after key.
    player.decoder.SetInt32(PropertyId::DecodeThreads, 4);
    EXPECT_EQ(player.play(other), 0);
    EXPECT_EQ(factory.script.created.size(), 1u);
    EXPECT_EQ(player.play(key), 0);
    EXPECT_EQ(factory.script.created.size(), 2u);

    key.encodeType = other.encodeType = VideoCodec::H265;
    EXPECT_EQ(player.play(other), -1);
    // One entry for the change of threads and one for the change of codec. The key frame that
    // follows opens a new decoder but has nothing left to close.
    EXPECT_EQ(player.closings, (std::vector<int>{0, 0}));
    EXPECT_EQ(player.play(key), 0);
    EXPECT_EQ(player.closings.size(), 2u);

    // Another direction: what is held back belongs to the old one.
    player.decoder.SetInt32(PropertyId::ReversePlay, 1);
    // The number of closings stays at 2: nobody is asked to collect the pictures of the old
    // direction.
    EXPECT_EQ(player.play(other), -1);
    EXPECT_EQ(player.closings.size(), 2u);
}

TEST(VideoDecode, SettingsReachLaterDecoders) {
    ScriptedFactory factory;
    Player player(factory);
    CVideoDecode& decoder = player.decoder;
    const std::uint8_t key[] = {1, 2, 3};
    // An empty key is refused with error 2. A new key gives 1, and the same key once more gives 0.
    EXPECT_EQ(decoder.SetDecodeKey(key, 0), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 2);
    EXPECT_EQ(decoder.SetDecodeKey(key, 3), 1);
    EXPECT_EQ(decoder.SetDecodeKey(key, 3), 0);
    int someone = 0;
    // Any address that isn't null will do, as ScriptedDecoder only logs the region and never calls
    // through the pointer.
    decoder.SetDrawCallback(reinterpret_cast<IKWVideoRenderCallback*>(&someone), 7);
    EXPECT_EQ(decoder.SetDrawCallback(nullptr, 64), 0);
    EXPECT_EQ(player.play(keyFrame(VideoCodec::H264, 64, 64)), 0);
    // Both settings were made before a decoder existed and must reach it on creation, the key once
    // and before the callback. The refused calls leave no trace.
    EXPECT_EQ(factory.script.events, (std::vector<std::string>{"data 1153 3", "draw 7"}));

    EXPECT_EQ(decoder.SetInt32(PropertyId::DecodeStrategy, 1), 0);  // too late
    EXPECT_EQ(decoder.SetInt32(PropertyId::DecodeThreads, -1), -1);
    EXPECT_EQ(decoder.SetInt32(PropertyId::DecoderType, 5), 0);
    // This one uses the default factory, which offers no hardware here, so the type is refused;
    // ScriptedFactory says that it has some.
    EXPECT_EQ(CVideoDecode(player.pool, nullptr).SetInt32(PropertyId::DecoderType, DecoderType::Hardware), 0);
}

TEST(VideoDecode, ClosesWhileAFrameIsDecoded) {
    const auto frames = read(kBidirectional);
    Player player;
    player.decoder.SetInt32(PropertyId::DecodeThreads, 2);
    std::atomic<bool> done = false;
    std::thread closer([&] {
        while (!done) {
            player.decoder.Close();
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    });
    for (int round = 0; round < 5; ++round) {
        // Results are ignored: after a close in the middle of a group, frames may be refused until
        // the next key frame. What counts is that the loop ends and no pool frame stays behind.
        for (const CodedFrame& frame : frames) player.play(frame.info);
    }
    done = true;
    closer.join();
    // The closer may have run last before the final frames, so one more close is needed before
    // counting.
    player.decoder.Close();
    EXPECT_EQ(player.pool.held(), 0);
}

TEST(MultiVideoDecode, ReportsEveryPictureWithItsNode) {
    struct Listener : IMultiVideoDecode {
        void OnMultiVideoDecodeFinished(int reverse, const FrameNode& node, VideoDecodeOutput& picture,
                                        int record) override {
            EXPECT_EQ(reverse, 1);
            // The last argument of Decode has to come back with its own node; odd and even frames
            // differ, so a mix-up shows.
            EXPECT_EQ(record, node.frame.number % 2);
            checksums[node.frame.number] = checksum(picture);
        }
        std::map<int, std::string> checksums;
    };
    const auto want = testkit::pictureSums(testkit::clip(kPlain.name));
    TestPool pool;
    Listener listener;
    {
        // The inner block destroys the decoder before the last check of the pool, so frames kept
        // until its destruction would be noticed afterwards.
        CMultiVideoDecode decoder(listener);
        for (const CodedFrame& coded : read(kPlain)) {
            FrameNode node;
            node.frame = coded.info;
            const std::vector<std::uint8_t> input = coded.bytes;  // gone before its turn comes
            node.frame.payload = input.data();
            ASSERT_EQ(decoder.Decode(1, node, pool.GetRefFrame(nullptr, 1), DecoderType::Software,
                                     coded.info.number % 2),
                      1);
        }
        // Results may be read only after this: by then the listener must have been told of all
        // pictures and the pool frames be free again.
        decoder.Flush();
        ASSERT_EQ(listener.checksums.size(), want.size());
        for (const auto& [number, sum] : listener.checksums)
            EXPECT_EQ(sum, want[static_cast<std::size_t>(number)]) << "frame " << number;
        EXPECT_EQ(pool.held(), 0);
        FrameNode late;
        late.frame = read(kPlain)[1].info;
        EXPECT_EQ(decoder.Decode(1, late, nullptr, DecoderType::Software, 0), -1);
    }
    EXPECT_EQ(pool.held(), 0);
}

}  // namespace
}  // namespace qzplay
