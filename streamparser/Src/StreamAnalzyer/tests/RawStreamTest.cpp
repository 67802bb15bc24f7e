/*
 * Runs bare H.264, H.265, MPEG-2, MPEG-4 and SVAC streams through their analysers and checks where
 * these cut frames and what they report about them. The streams are clips from disk, random SVAC
 * streams, or units written bit by bit by the small helpers here. parse() sends a stream through a
 * fresh analyser in pieces of a given size and returns the frames seen, which are then compared
 * with ffprobe's list, with the generator's units or with a string of letters from kinds(). Many
 * tests repeat this for several piece sizes, since the way the input is cut must not change the
 * result.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "codecs/video/svac/tests/TestStreams.h"
#include "streamparser/Src/ESParse/tests/UnitWriter.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH265Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawSvacStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using Stream = std::vector<std::uint8_t>;

namespace {

// The result for 0 serves as the reference in several tests. Pieces of 1 and 7 bytes split start
// codes and headers across calls; 4096 is nearer to ordinary reading.
constexpr std::size_t kPieces[] = {0, 1, 7, 4096};

Stream operator+(Stream left, const Stream& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

// The analyser lives only for this call, so no state passes from one run to the next. As a
// template it gives one plain function per analyser, which the case tables hold as a Parse
// pointer.
template <typename Analyser>
std::vector<SeenFrame> parse(const Stream& stream, std::size_t piece) {
    Analyser analyser;
    return parseInPieces(analyser, stream, piece);
}
using Parse = std::vector<SeenFrame> (*)(const Stream&, std::size_t);

// One letter a frame: its kind, and "!" behind one that is not whole.
std::string kinds(const std::vector<SeenFrame>& frames) {
    std::string text;
    for (const SeenFrame& frame : frames) {
        // Sound is asked for first because the letters are indexed by the video subtype: 0 gives
        // I, 1 gives P and 2 gives B.
        text += frame.info.type == FrameType::Audio ? 's' : "IPB"[frame.info.subType];
        if (frame.info.status != FrameStatus::Ok) text += '!';
    }
    return text;
}

}  // namespace

// The frames of the uncut clip are the reference: the other piece sizes must equal them, and they
// in turn must match ffprobe frame by frame.
TEST(RawStream, CutsClipsAsFfprobeDoes) {
    struct Case {
        const char* name;
        Parse parse;
        int encodeType, streamType;
    };
    for (const Case& c :
         {Case{"plain.h264", parse<CRawH264Stream>, VideoCodec::H264High, StreamType::H264},
          Case{"bframes.h264", parse<CRawH264Stream>, VideoCodec::H264High, StreamType::H264},
          Case{"interlaced.h264", parse<CRawH264Stream>, VideoCodec::H264High, StreamType::H264},
          Case{"cropped.h264", parse<CRawH264Stream>, VideoCodec::H264High, StreamType::H264},
          Case{"plain.h265", parse<CRawH265Stream>, VideoCodec::H265, StreamType::H265},
          Case{"bframes.h265", parse<CRawH265Stream>, VideoCodec::H265, StreamType::H265},
          Case{"plain.m4v", parse<CRawMPEG4Stream>, VideoCodec::MPEG4, StreamType::MPEG4},
          Case{"plain.m2v", parse<CRawMPEG2Stream>, VideoCodec::MPEG2, StreamType::MPEG2}}) {
        SCOPED_TRACE(c.name);
        const Stream clip = testkit::readFile(testkit::clip(c.name));
        const testkit::Probe probe = testkit::probe(c.name);
        const auto frames = c.parse(clip, 0);
        for (const std::size_t piece : kPieces)
            EXPECT_TRUE(c.parse(clip, piece) == frames) << "pieces of " << piece;
        // Must stop the test on a mismatch, as the loop below indexes frames by ffprobe's count.
        ASSERT_EQ(frames.size(), probe.frames.size());
        int number = 0;
        for (const testkit::ProbedFrame& want : probe.frames) {
            const SeenFrame& got = frames[static_cast<std::size_t>(number++)];
            // ffprobe counts the first zero of an H.265 start code of four bytes to the frame before.
            const auto startCodeAt = [&](std::size_t at) {
                // For H.265, a frame that ffprobe puts at 100 with a zero in byte 99 is expected
                // at 99. The same shift is applied to a frame's end, so neighbours still meet. An
                // end equal to the clip's size stays as it is.
                const bool zero = at > 0 && at < clip.size() && clip[at - 1] == 0;
                return c.encodeType == VideoCodec::H265 && zero ? at - 1 : at;
            };
            const std::size_t begin = startCodeAt(want.position);
            const std::size_t end = startCodeAt(want.position + want.size);
            EXPECT_EQ(got.info.framePosition, static_cast<std::int64_t>(begin));
            EXPECT_EQ(got.info.payloadPosition, got.info.framePosition);
            // The end is formed from clip.data() because for the last frame it may be one past the
            // last byte, where clip[end] must not be used.
            EXPECT_TRUE(std::equal(got.payload.begin(), got.payload.end(), &clip[begin], clip.data() + end));
            EXPECT_EQ(got.info.width, want.width);
            EXPECT_EQ(got.info.height, want.height);
            // Rounds the fraction to the nearest whole rate: 30000 over 1001 becomes 30500 / 1001,
            // which is 30.
            EXPECT_EQ(got.info.frameRate, (probe.rate + probe.per / 2) / probe.per);
            EXPECT_EQ("IPB"[got.info.subType], want.kind);
            // number was already raised when got was fetched, so the frames are expected to count
            // from 1.
            EXPECT_EQ(got.info.number, number);
            EXPECT_EQ(got.info.encodeType, c.encodeType);
            EXPECT_EQ(got.info.streamType, c.streamType);
            EXPECT_EQ(got.info.status, FrameStatus::Ok);
        }
    }
}

// No encoder here codes fields: these claim to be some.
TEST(RawStream, JoinsTheFieldsOfAnMpeg2Frame) {
    Stream clip = testkit::readFile(testkit::clip("plain.m2v"));
    const auto pictures = parse<CRawMPEG2Stream>(clip, 0);
    const Stream extension{0, 0, 1, 0xB5};
    std::size_t count = 0;
    // Looks for extension start codes and changes those whose identifier, the upper half of the
    // byte behind the code, is 8: the picture coding extension. The lowest two bits of its third
    // byte tell the picture's structure, 1 for a top field and 2 for a bottom field. The count
    // runs on across groups, so after a group of 25 the next one begins with a bottom field, and
    // both field orders get tested.
    for (auto at = clip.begin();
         (at = std::search(at, clip.end(), extension.begin(), extension.end())) != clip.end(); ++at)
        if (at[4] >> 4 == 8) at[6] = static_cast<std::uint8_t>((at[6] & ~3) | (1 + count++ % 2));
    // One extension must have been changed per picture, or the fields would not alternate as the
    // sums below assume.
    ASSERT_EQ(count, pictures.size());
    const auto frames = parse<CRawMPEG2Stream>(clip, 0);
    EXPECT_EQ(frames.size(), 4 * 13U);  // of each group of 25 fields the last one stays alone
    for (const std::size_t piece : kPieces)
        EXPECT_TRUE(parse<CRawMPEG2Stream>(clip, piece) == frames) << "pieces of " << piece;
    // Where one is lost, the next frame is whole again.
    const auto second = static_cast<std::ptrdiff_t>(pictures[1].info.framePosition);
    // Without its second field the first one stays alone but still makes a frame, so the number of
    // frames is unchanged. The pair behind it must come out as before.
    clip.erase(clip.begin() + second, clip.begin() + second + pictures[1].info.frameLength);
    const auto rest = parse<CRawMPEG2Stream>(clip, 0);
    ASSERT_EQ(rest.size(), frames.size());
    EXPECT_EQ(rest[1].payload, frames[1].payload);
}

namespace {

Stream h264Unit(const UnitWriter& writer) { return Stream{0, 0, 0, 1} + writer.unit(); }

// The zeros behind the profile and level give frame numbers of 4 bits, which h264Slice relies on.
// The width is 3 + 1 macroblocks, or 64. The height is 1 + 1 units of 32 lines, as fields are
// allowed, which makes 64 too. No timing is given.
Stream h264Sps() {  // baseline, fields allowed, 64 x 64
    return h264Unit(UnitWriter()
                        .bits(8, 0x67)
                        .bits(24, 0x42001E)
                        .ue(0)
                        .ue(0)
                        .ue(0)
                        .ue(0)
                        .ue(1)
                        .bits(1, 0)
                        .ue(3)
                        .ue(1)
                        .bits(3, 0b001)
                        .bits(1, 0)
                        .bits(1, 0));
}

enum Structure { kTop, kBottom, kFrame };
// In H.264 the slice types 5 to 9 also promise that all slices of the picture have the same type;
// 5 is P, 6 is B and 7 is I.
constexpr std::uint32_t kI = 7, kP = 5, kB = 6;

Stream h264Slice(Structure structure, std::uint32_t frameNumber, std::uint32_t type = kP,
                 std::uint32_t first = 0) {
    UnitWriter slice;
    slice.bits(8, type == kI ? 0x65 : 0x41)
        .ue(first)
        .ue(type)
        .ue(0)
        .bits(4, frameNumber)
        .bits(1, structure != kFrame);
    // The second flag exists in the syntax only if the first one says that this is a field.
    if (structure != kFrame) slice.bits(1, structure == kBottom);
    // The product wraps at 32 bits and gives 80 bytes that differ from word to word, so that
    // mixed-up payloads would show.
    for (int i = 0; i < 20; ++i) slice.bits(32, 0x9E3779B9u * static_cast<unsigned>(i + 1));
    return h264Unit(slice);
}

}  // namespace

// Two fields make one frame if they are of opposite parity and have the same frame number. The
// expected letters also show which lone fields count as incomplete.
TEST(RawH264Stream, PairsFields) {
    const Stream sei = h264Unit(UnitWriter().bits(8, 6).bits(16, 0x0101)), key = h264Slice(kFrame, 0, kI);
    struct Case {
        const char* name;
        Stream stream;
        std::string frames;
    };
    for (const Case& c : {
             // Among the slice cases, a key picture with a P slice behind stays "I", whereas a P
             // slice joined by a B slice makes the picture "B".
             Case{"both fields of each frame",
                  h264Slice(kTop, 0, kI) + h264Slice(kBottom, 0) + h264Slice(kTop, 1) + h264Slice(kBottom, 1),
                  "IP"},
             Case{"bottom field first", h264Slice(kBottom, 0, kI) + h264Slice(kTop, 0), "I"},
             Case{"a top field without its partner",
                  h264Slice(kTop, 0, kI) + h264Slice(kTop, 1) + h264Slice(kBottom, 1), "I!P"},
             Case{"fields of two frames", h264Slice(kTop, 0, kI) + h264Slice(kBottom, 1) + h264Slice(kTop, 1),
                  "I!P"},
             Case{"a field before a frame",
                  h264Slice(kTop, 0, kI) + h264Slice(kFrame, 1) + h264Slice(kFrame, 2), "I!PP"},
             Case{"a field before a frame of the same number", h264Slice(kTop, 0, kI) + h264Slice(kFrame, 0),
                  "I!P"},
             Case{"a lone field before the next picture's headers",
                  h264Slice(kTop, 0, kI) + sei + h264Slice(kFrame, 1), "IP"},
             Case{"headers before each field",
                  sei + h264Slice(kTop, 0, kI) + sei + sei + h264Slice(kBottom, 0) + sei +
                      h264Slice(kTop, 1) + sei + h264Slice(kBottom, 1),
                  "IP"},
             Case{"slices of one picture",
                  key + h264Slice(kFrame, 0, kP, 4) + h264Slice(kFrame, 1, kP) + h264Slice(kFrame, 1, kB, 4) +
                      h264Slice(kFrame, 2, kP),
                  "IBP"},
             Case{"slices of each field",
                  h264Slice(kTop, 0, kI) + h264Slice(kTop, 0, kI, 2) + h264Slice(kBottom, 0) +
                      h264Slice(kBottom, 0, kP, 2) + h264Slice(kTop, 1),
                  "IP"},
         }) {
        for (const std::size_t piece : kPieces) {
            SCOPED_TRACE(c.name + std::string(" in pieces of ") + std::to_string(piece));
            const Stream stream = h264Sps() + c.stream;
            const auto frames = parse<CRawH264Stream>(stream, piece);
            EXPECT_EQ(kinds(frames), c.frames);
            Stream joined;
            for (const SeenFrame& frame : frames) joined = joined + frame.payload;
            // The payloads laid end to end must give back the whole stream, so parameter sets and
            // other headers have to belong to some frame.
            EXPECT_EQ(joined, stream);
        }
    }
}

// Slices that come before the first parameter set or key frame cannot start a frame and are
// dropped. The first frame then begins at lost.size(), not at 0.
TEST(RawH264Stream, BeginsWithAParameterSetOrKeyFrame) {
    const Stream lost = h264Slice(kFrame, 3) + h264Slice(kFrame, 4);
    const Stream key = h264Slice(kFrame, 0, kI);
    EXPECT_TRUE(parse<CRawH264Stream>(lost, 0).empty());
    for (const std::size_t piece : kPieces) {
        const auto frames = parse<CRawH264Stream>(lost + key + h264Slice(kFrame, 1), piece);
        ASSERT_EQ(kinds(frames), "IP");
        EXPECT_EQ(frames[0].info.framePosition, static_cast<std::int64_t>(lost.size()));
        EXPECT_EQ(frames[0].payload, key);
        // No parameter set comes with this stream, so 25 is the rate used when none is told.
        EXPECT_EQ(frames[0].info.frameRate, 25);
    }
}

// The generator's list of units is the truth here: one frame per unit, with the same bytes. An ES
// parser then reads the same units, and its answers must agree with the analyser's.
TEST(RawSvacStream, KeepsTheSlicesOfAPictureTogether) {
    struct Case {
        const char* name;
        svactest::StreamFormat format;
        int width, height, interlace;
    };
    for (const Case& c :
         {Case{"frames", {}, 96, 64, ScanMode::Progressive},
          Case{"fields", {.fields = true}, 96, 64, ScanMode::Interlaced},
          Case{
              "regions in two layers", {.regions = true, .larger = true}, 192, 128, ScanMode::Progressive}}) {
        SCOPED_TRACE(c.name);
        const svactest::TestStream stream = svactest::randomStream(c.format, 3, {.pictures = 30});
        const auto frames = parse<CRawSvacStream>(stream.bytes(), 0);
        for (const std::size_t piece : kPieces)
            EXPECT_TRUE(parse<CRawSvacStream>(stream.bytes(), piece) == frames) << "pieces of " << piece;
        ASSERT_EQ(frames.size(), stream.units.size());
        const auto parser = CreateESParser(VideoCodec::SVAC);
        // Pairs the place that the parser works out for a picture with the number that the
        // generator gave it.
        std::vector<std::pair<DisplayPlace, int>> shown;
        for (std::size_t i = 0; i < frames.size(); ++i) {
            const svactest::AccessUnit& want = stream.units[i];
            const SP_FRAME_INFO& got = frames[i].info;
            EXPECT_EQ(frames[i].payload, want.bytes);
            // The two enumerations have different orders, so both are turned into letters: the
            // generator's 0, 1, 2 are P, B, I, the analyser's are I, P, B.
            EXPECT_EQ("IPB"[got.subType], "PBI"[static_cast<int>(want.kind)]);
            EXPECT_EQ(got.width, c.width);
            EXPECT_EQ(got.height, c.height);
            EXPECT_EQ(got.frameRate, 25);
            SP_FRAME_INFO described;
            EXPECT_EQ(parser->ParseFrameInfo(want.bytes, described), 0);
            EXPECT_EQ(described.subType, got.subType);
            EXPECT_EQ(described.interlace, c.interlace);
            const auto place = parser->GetDisplayPlace(want.bytes);
            ASSERT_TRUE(place);
            shown.emplace_back(*place, want.number);
        }
        // Units can arrive in another order than they are shown. Once sorted by place, the
        // generator's numbers must rise, which proves the places right without knowing their
        // values.
        std::ranges::sort(shown, [](const auto& a, const auto& b) { return a.first.IsBefore(b.first); });
        EXPECT_TRUE(std::ranges::is_sorted(shown, {}, &std::pair<DisplayPlace, int>::second));
    }
}

// Only a decoder with the key can tell its pictures apart for certain.
TEST(RawSvacStream, LosesNothingOfAnEncryptedStream) {
    const svactest::StreamFormat format{.secret = {svactest::Cipher::aes, "0123456789abcdef"}};
    const svactest::TestStream stream = svactest::randomStream(format, 3);
    const auto frames = parse<CRawSvacStream>(stream.bytes(), 0);
    EXPECT_GE(frames.size(), stream.units.size());
    ASSERT_FALSE(frames.empty());
    EXPECT_EQ(frames[0].info.subType, int{VideoSubType::Key});
    Stream joined;
    for (const SeenFrame& frame : frames) joined = joined + frame.payload;
    EXPECT_EQ(joined, stream.bytes());
}

TEST(RawStream, SurvivesDamage) {
    struct Case {
        const char* name;
        Parse parse;
    };
    // The fixed seed makes a failing round repeatable, as long as the cases and the calls to
    // random() keep their order.
    std::mt19937 random(11);
    for (const Case& c :
         {Case{"interlaced.h264", parse<CRawH264Stream>}, Case{"bframes.h265", parse<CRawH265Stream>},
          Case{"plain.m4v", parse<CRawMPEG4Stream>}, Case{"plain.m2v", parse<CRawMPEG2Stream>},
          Case{"svac.svac", parse<CRawSvacStream>}}) {
        const Stream clip = testkit::readFile(testkit::clip(c.name));
        for (int round = 0; round < 60; ++round) {
            SCOPED_TRACE(c.name + std::string(", round ") + std::to_string(round));
            // The headers stand at the start; that is where damage reaches far.
            Stream damaged(clip.begin(), clip.begin() + 1 + static_cast<std::ptrdiff_t>(random() % 20'000));
            // Up to 39 single bits are flipped. Odd turns hit the whole piece, even ones its first
            // 100 bytes. The piece holds at least one byte, so the remainder is never taken by
            // zero.
            for (unsigned flips = random() % 40; flips > 0; --flips)
                damaged[random() %
                        (flips % 2 ? damaged.size() : std::min<std::size_t>(damaged.size(), 100))] ^=
                    static_cast<std::uint8_t>(1u << random() % 8);
            const auto frames = c.parse(damaged, 0);
            // What the frames should be is unknown after damage; but the two ways of feeding must
            // still agree, and neither may crash.
            EXPECT_TRUE(c.parse(damaged, 7) == frames);
        }
    }
}

TEST(RawStream, SearchesALongFrameOnce) {
    // Time would show it: searched anew for each byte, this takes minutes.
    const Stream body(2 << 20, 0xAA);
    // The body has no zero byte and thus no start code, so the frame's end comes only after 2 MiB
    // fed byte by byte. A fresh search per byte would take about 2 million times 1 million steps.
    const Stream h264 = h264Sps() + h264Slice(kFrame, 0, kI) + body + h264Slice(kFrame, 1);
    EXPECT_EQ(parse<CRawH264Stream>(h264, 1).size(), 2u);
    const Stream picture = Stream{0, 0, 1, 0xB6, 0x40} + body;
    EXPECT_EQ(parse<CRawMPEG4Stream>(picture + picture, 1).size(), 2u);
}

// The first key frame grows beyond kLargestFrame before the next start code and is given up. The P
// slice behind it is passed over as well, since the stream has to begin anew with a parameter set
// or key frame; just the second key comes out.
TEST(RawStream, GoesOnBehindAFrameThatHasNoEnd) {
    const Stream endless(kLargestFrame, 0xAA), key = h264Sps() + h264Slice(kFrame, 0, kI);
    for (const std::size_t piece : {std::size_t{0}, std::size_t{1} << 20}) {
        const auto frames = parse<CRawH264Stream>(key + endless + h264Slice(kFrame, 1) + key, piece);
        ASSERT_EQ(kinds(frames), "I");
        EXPECT_EQ(frames[0].payload, key);
    }
}

namespace {

// The header has 8 bytes: the start code with 0xF0, the codec, a code for the rate, and the length
// with its low byte first, so 160 is written as A0 00. The length counts the payload alone.
Stream sound(std::uint8_t encodeType, std::uint8_t rate, std::uint16_t length) {
    Stream frame{0,
                 0,
                 1,
                 0xF0,
                 encodeType,
                 rate,
                 static_cast<std::uint8_t>(length),
                 static_cast<std::uint8_t>(length >> 8)};
    frame.resize(frame.size() + length, 0x55);
    return frame;
}
Stream picture(std::uint8_t kind, Stream headers = {}) {
    return headers + Stream{0, 0, 1, 0xB6, kind, 1, 2, 3};
}
// The upper two bits behind the picture start code tell the coding type: 00 is I, 01 is P.
constexpr std::uint8_t kMpeg4I = 0x00, kMpeg4P = 0x40;

}  // namespace

// Sound frames carry a length, pictures end at the next start code; both must come out in stream
// order.
TEST(RawMPEG4Stream, FindsSoundBetweenPictures) {
    const Stream stream = picture(kMpeg4I) + sound(AudioCodec::G711a, 4, 160) + picture(kMpeg4P) +
                          sound(AudioCodec::Talk, 14, 20);
    for (const std::size_t piece : kPieces) {
        const auto frames = parse<CRawMPEG4Stream>(stream, piece);
        ASSERT_EQ(kinds(frames), "IsPs");
        EXPECT_EQ(frames[1].payload, Stream(160, 0x55));
        EXPECT_EQ(frames[1].info.sampleRate, 16000);
        EXPECT_EQ(frames[1].info.bitsPerSample, 16);
        // Sound and pictures are counted apart: this is the first sound although it is the second
        // frame, and the picture behind it has number 2.
        EXPECT_EQ(frames[1].info.number, 1);
        EXPECT_EQ(frames[2].info.number, 2);
        EXPECT_EQ(frames[3].info.sampleRate, 8000);
        EXPECT_EQ(frames[3].info.bitsPerSample, 8);
    }
    // A length that leads nowhere is replaced by the distance to the next frame.
    Stream wrong = sound(AudioCodec::G711a, 4, 160);
    // Changes the low byte from 160 to 100. Byte 108 of the frame is then 0x55 and no start code,
    // so the frame is marked but keeps its real 168 bytes.
    wrong[6] = 100;
    const auto frames = parse<CRawMPEG4Stream>(wrong + picture(kMpeg4P), 7);
    ASSERT_EQ(kinds(frames), "s!P");
    EXPECT_EQ(frames[0].frame, wrong);
}

TEST(RawMPEG4Stream, TakesTheRateFromUserData) {
    struct Case {
        std::uint8_t told;
        int rate;
    };
    // 15 is taken as it is, 0 and 150 fall back to 25, and 255 stands for 1.
    for (const Case& c : {Case{15, 15}, Case{0, 25}, Case{150, 25}, Case{255, 1}}) {
        const Stream userData{0, 0, 1, 0xB0, 1, 0, 0, 1, 0xB2, 1, 2, 3, 4, 5, 6, c.told, 8};
        const auto frames = parse<CRawMPEG4Stream>(picture(kMpeg4I, userData) + picture(kMpeg4P), 0);
        ASSERT_EQ(kinds(frames), "IP");
        EXPECT_EQ(frames[0].info.frameRate, c.rate);
        // The second picture has no user data of its own, so the rate must carry on from the
        // first.
        EXPECT_EQ(frames[1].info.frameRate, c.rate);
    }
}

TEST(RawMPEG4Stream, TakesTheTimeOfDayFromTheGroup) {
    const Stream group =
        Stream{0, 0, 1, 0xB3} + UnitWriter().bits(5, 23).bits(6, 59).bits(1, 1).bits(6, 58).plain();
    const auto frames = parse<CRawMPEG4Stream>(picture(kMpeg4P) + picture(kMpeg4I, group), 0);
    ASSERT_EQ(kinds(frames), "PI");
    EXPECT_EQ(frames[1].info.time.hour, 23);
    EXPECT_EQ(frames[1].info.time.minute, 59);
    EXPECT_EQ(frames[1].info.time.second, 58);
}
