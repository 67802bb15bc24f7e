/*
 * Puts QZAV streams together frame by frame, runs them through the analyser and compares the
 * frames and notices that come out with what is expected. Tests parse in two ways: as a player
 * does, or with kChecksFrames set, where payloads are held against their check values and damage
 * is told from a cut. Many feed the same stream whole, byte by byte and in odd pieces, and expect
 * the same result each time.
 */
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <string>

#include "infra/Utils/Checksum.h"
#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using Quzon::Infra::putLe;
namespace Kind = Quzon::Qzav::Kind;
using Stream = std::vector<std::uint8_t>;

namespace {

Stream operator+(Stream left, const Stream& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

std::vector<SeenFrame> parse(const Stream& stream, std::size_t piece = 0) {
    CQZAVStream analyser;
    return parseInPieces(analyser, stream, piece);
}
// An empty result gives a default info, so that a case without a frame fails by its comparisons
// and not by reading past the list. The input is gone when this returns: pointers in the info may
// be held against null, but not followed.
SP_FRAME_INFO parseOne(const QzavBuilder& frame) {
    const auto frames = parse(frame.bytes());
    EXPECT_EQ(frames.size(), 1u);
    return frames.empty() ? SP_FRAME_INFO() : frames[0].info;
}

std::vector<std::pair<int, int>> numbersAndStatus(const std::vector<SeenFrame>& frames) {
    std::vector<std::pair<int, int>> list;
    for (const SeenFrame& frame : frames) list.emplace_back(frame.info.number, frame.info.status);
    return list;
}

}  // namespace

// Recorders call their B pictures predicted.
TEST(QZAVStream, KnowsPicturesThatAreShownEarlier) {
    const Stream clip = testkit::readFile(testkit::clip("bframes.h264"));
    Stream stream;
    std::string want;
    std::size_t latest = 0;
    const auto order = testkit::displayOrder("bframes.h264");
    for (const testkit::ProbedFrame& frame : testkit::probe("bframes.h264").frames) {
        const auto at = clip.begin() + static_cast<std::ptrdiff_t>(frame.position);
        const bool isKey = frame.kind == 'I';
        // Only key frames carry this: 40 * 8 = 320 by 30 * 8 = 240 pixels, codec 2 and rate 25.
        // The others get no extension, so the analyser has to know their codec from the key frame
        // before.
        const Stream size = {0x80, 0, 40, 30, 0x81, 0, 2, 25};
        // The place is the picture's rank in the order of display. One that is shown before a
        // picture already stored must be B: places 0, 3, 1, 2 give I, P, B, B, with latest going
        // 0, 3, 3, 3.
        const auto place = static_cast<std::size_t>(std::ranges::find(order, frame.position) - order.begin());
        want += isKey ? 'I' : place < latest ? 'B' : 'P';
        latest = std::max(latest, place);
        stream = stream + QzavBuilder{.kind = isKey ? Kind::Key : Kind::Predicted,
                                      .number = static_cast<std::uint32_t>(want.size()),
                                      .extension = isKey ? size : Stream(),
                                      .payload = Stream(at, at + static_cast<std::ptrdiff_t>(frame.size))}
                              .bytes();
    }
    std::string found;
    for (const SeenFrame& frame : parse(stream)) found += "IPB"[frame.info.subType];
    EXPECT_EQ(found, want);
    // Without a B picture in the clip the comparison above would prove nothing about them.
    EXPECT_NE(found.find('B'), found.npos);
}

TEST(QZAVStream, ReadsTheHeader) {
    const SP_TIME when{2024, 5, 17, 13, 45, 59, 0};
    const QzavBuilder frame{
        .number = 77, .payload = {1, 2, 3}, .time = Quzon::Infra::packTime(when), .timeStamp = 4711};
    const auto frames = parse(frame.bytes());
    ASSERT_EQ(frames.size(), 1u);
    const SP_FRAME_INFO& info = frames[0].info;
    EXPECT_EQ(frames[0].payload, frame.payload);
    EXPECT_EQ(frames[0].frame, frame.bytes());
    EXPECT_EQ(info.streamType, StreamType::QZAV);
    EXPECT_EQ(info.number, 77);
    EXPECT_EQ(info.timeStamp, 4711u);
    EXPECT_EQ(std::tuple(info.time.year, info.time.month, info.time.day, info.time.hour, info.time.minute,
                         info.time.second),
              std::tuple(2024, 5, 17, 13, 45, 59));
    EXPECT_EQ(info.payloadPosition, 24);
}

TEST(QZAVStream, TellsWhatKindOfFrameItIs) {
    struct Case {
        std::uint8_t kind, subKind;
        int type, subType;
    };
    // The kind decides the type, and the sub kind the subtype within it. Sub kind 26 of 0xF1 gives
    // 0, whereas 0x55 hands its sub kind on, 9 as 9, but turns 0 into 256, so that the two stay
    // apart.
    for (const Case& c :
         {Case{0xFD, 0, 1, 0}, Case{0xFD, 1, 1, 18}, Case{0xFD, 2, 1, 20}, Case{0xFC, 0, 1, 1},
          Case{0xFC, 1, 1, 19}, Case{0xFE, 0, 1, 2}, Case{0xFB, 0, 1, 8}, Case{0xF0, 0, 2, 0},
          Case{0xF1, 0, 3, 15}, Case{0xF2, 12, 3, 17}, Case{0xF1, 25, 3, 28}, Case{0xF1, 26, 3, 0},
          Case{0x55, 0, 3, 256}, Case{0x55, 9, 3, 9}, Case{0x80, 3, 0, 0}}) {
        SCOPED_TRACE(std::to_string(c.kind) + "/" + std::to_string(c.subKind));
        const SP_FRAME_INFO info = parseOne({.kind = c.kind, .subKind = c.subKind, .payload = Stream(30)});
        EXPECT_EQ(std::pair(info.type, info.subType), std::pair(c.type, c.subType));
    }
}

TEST(QZAVStream, ReadsExtensionRecords) {
    struct Case {
        const char* name;
        std::uint8_t kind;
        Stream extension;
        std::function<std::vector<int>(const SP_FRAME_INFO&)> read;
        std::vector<int> want;
    };
    using Info = const SP_FRAME_INFO&;
    const auto sound = [](Info i) {
        return std::vector{i.encodeType, i.channels, i.bitsPerSample, i.sampleRate, i.audioBitRate};
    };
    const auto picture = [](Info i) {
        return std::vector{i.encodeType, i.width, i.height, i.interlace, i.frameRate};
    };
    // recordOffset counts from the frame's first byte: 24 for a record right behind the header, 28
    // when an unknown one of 4 bytes stands before it. A record 0x89 covers the whole payload,
    // hence the length of 60.
    const auto region = [](Info i) {
        return std::vector<int>{i.encryption.method, int(i.encryption.offset), int(i.encryption.length),
                                int(i.encryption.recordOffset)};
    };
    const Stream unknown = {0x7F, 1, 2,    3, 0xC0, 5, 0,
                            0,    0, 0xC1, 0, 0,    0};  // stepped over: 4, 5 and 4 bytes
    for (const Case& c : {
             // Short pictures give their size in eighths: 90 * 8 = 720 and 72 * 8 = 576. The long
             // form has 16 bits, low byte first: 0x81, 7 is 0x0781 = 1921 and 0x39, 4 is 0x0439 =
             // 1081. An unknown codec such as 16 gives 0 but doesn't stop the rate behind it from
             // being read.
             Case{"short picture", 0xFD, {0x80, 1, 90, 72, 0x81, 0, 12, 25}, picture, {12, 720, 576, 1, 25}},
             Case{"long picture",
                  0xFD,
                  {0x82, 2, 0, 0, 0x81, 7, 0x39, 4, 0x81, 0, 8, 30},
                  picture,
                  {4, 1921, 1081, 0, 30}},
             Case{"MPEG-4 is progressive", 0xFD, {0x80, 2, 1, 1, 0x81, 0, 1, 1}, picture, {1, 8, 8, 2, 1}},
             Case{"behind unknown records", 0xFD, unknown + Stream{0x80, 0, 1, 2}, picture, {0, 8, 16, 2, 0}},
             Case{"codec that nobody knows", 0xFD, {0x81, 0, 16, 255}, picture, {0, 0, 0, 0, 255}},
             Case{"sound", 0xF0, {0x83, 1, 10, 2}, sound, {22, 1, 16, 8000, 0}},
             Case{"sound, rate from the codec", 0xF0, {0x83, 2, 27, 14}, sound, {27, 2, 16, 8000, 40000}},
             Case{"sound, long form", 0xF0, {0x8C, 0, 2, 7, 9, 11, 0, 0}, sound, {7, 2, 8, 48000, 80000}},
             Case{"all encrypted", 0xF0, {0x89, 3, 0, 0}, region, {0, 0, 60, 24}},
             Case{"partly encrypted",
                  0xF0,
                  {0x7F, 0, 0, 0, 0x95, 3, 2, 0, 48, 0, 0, 0},
                  region,
                  {4, 2, 48, 28}},
             Case{"grid of regions",
                  0xFD,
                  Stream{0x99, 0, 1, 2, 64, 0, 48, 0} + Stream(32),
                  [](Info i) {
                      // The table is told by its place in the frame: behind the header and the
                      // record's 8 bytes, 24 + 8 = 32.
                      return std::vector<int>{
                          i.ext.gridColumns,          i.ext.gridRows,     i.ext.gridWidth, i.ext.gridHeight,
                          int(i.ext.gridTableOffset), i.ext.gridTableSize};
                  },
                  {1, 2, 64, 48, 32, 32}},
             Case{"private data",
                  0xFD,
                  {0x9C, 1, 2, 3, 2, 0, 0, 9, 0xAA, 0xBB},
                  [](Info i) {
                      // Three bytes make the word, low byte first: 1, 2, 3 give 0x030201. The two
                      // bytes before the data aren't handed on as they stand: 0 is told as 1 and 9
                      // as 0.
                      return std::vector<int>{int(i.ext.word9C), i.ext.privateLength, i.ext.byte6Of9C,
                                              i.ext.byte7Of9C};
                  },
                  {0x030201, 2, 1, 0}},
             Case{"reference",
                  0xFD,
                  {0xB2, 4, 3, 0},
                  [](Info i) { return std::vector{i.ext.referenceNumber}; },
                  {-2}},
             Case{"key check",
                  0xFD,
                  {0xB3, 8, 1, 2, 3, 4, 5, 6},
                  [](Info i) {
                      // The check value is split around the salt: bytes 1, 2 and 5, 6 join to
                      // 0x06050201, and 3, 4 between them are the salt.
                      return std::vector<int>{int(i.encryption.keyCheck), i.encryption.keySalt[0],
                                              i.encryption.keySalt[1]};
                  },
                  {0x06050201, 3, 4}},
             Case{"variant",
                  0xFD,
                  {0x94, 5, 6, 0},
                  [](Info i) {
                      return std::vector<int>{i.streamType, i.bytes94[0], i.bytes94[1]};
                  },
                  {13, 5, 6}},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(c.read(parseOne({.kind = c.kind, .extension = c.extension, .payload = Stream(60)})),
                  c.want);
    }
}

// A record that needs more than what is left of the extension ends the reading, without making the
// frame bad. What stood before it counts, so the width is 1 * 8 = 8. 0xB1 with 255, for example,
// has just these two bytes, and nothing of it may show up in the result.
TEST(QZAVStream, EndsTheExtensionAtARecordThatClaimsMore) {
    const Stream size = {0x80, 0, 1, 1};
    for (const Stream& liar :
         {Stream{0x99, 0, 255, 255, 1, 0, 1, 0}, Stream{0x9C, 0, 0, 0, 255, 255, 0, 0},
          Stream{0xB0, 200, 0, 0, 0, 0, 0, 255}, Stream{0xB1, 255}, Stream{0xB4, 250, 255, 255},
          Stream{0xB5, 44, 1}, Stream{0xB6, 80, 1}, Stream{0x82}}) {
        SCOPED_TRACE(int{liar[0]});
        const SP_FRAME_INFO info = parseOne({.extension = size + liar, .payload = Stream(30)});
        EXPECT_EQ(info.width, 8);
        EXPECT_EQ(info.status, FrameStatus::Ok);
        EXPECT_EQ(info.ext.gridTableSize, 0);
        EXPECT_FALSE(info.ext.privateData || info.ext.dataB0 || info.ext.dataB1 || info.ext.tableSizeB4);
        EXPECT_EQ(info.encryption.method, 0);
    }
}

// Status 2 tells of a header or trailer that doesn't hold, 5 of a trailer met without a frame to
// it. A case has both where the first frame is dropped and its trailer's mark still stands; with
// the mark itself broken the 5 is missing. Either way frame 2 must come out.
TEST(QZAVStream, FindsTheWayBackAfterDamage) {
    const Stream one = QzavBuilder{.number = 1, .payload = {1}}.bytes(),
                 two = QzavBuilder{.number = 2, .payload = {2}}.bytes();
    const auto with = [&one](std::size_t at, std::uint8_t value) {
        Stream bytes = one;
        bytes[at] = value;
        return bytes;
    };
    const auto withLength = [](std::uint32_t length) {
        Stream bytes = QzavBuilder{.number = 1, .payload = {1}}.bytes();
        putLe(&bytes[12], length);
        // The sum must be made anew after the length is changed, or the header would be refused
        // for its sum and the length never be put to the test.
        bytes[23] = Quzon::Qzav::headerSum(bytes.data());
        return bytes;
    };
    struct Case {
        const char* name;
        Stream stream;
        std::vector<std::pair<int, int>> frames;
    };
    for (const Case& c : {
             // Header and trailer alone take 24 + 8 = 32 bytes, so a length of 31 can't be true,
             // while the empty frame of the last case has just 32.
             Case{"begins in the middle", Stream(one.begin() + 10, one.end()) + two, {{0, 5}, {2, 0}}},
             Case{"header sum", with(23, 0) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"length 0", withLength(0) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"length 31", withLength(31) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"length too large", withLength(20'971'520) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"length 4 GB", withLength(0xFFFFFFFF) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"length beyond the end", withLength(5000) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"trailer", with(one.size() - 8, 'x') + two, {{0, 2}, {2, 0}}},
             Case{"trailer's length", with(one.size() - 1, 1) + two, {{0, 2}, {0, 5}, {2, 0}}},
             Case{"an empty last frame", one + QzavBuilder{.number = 2}.bytes(), {{1, 0}, {2, 0}}},
         }) {
        for (const std::size_t piece : {0u, 1u, 7u}) {
            SCOPED_TRACE(c.name + std::string(" in pieces of ") + std::to_string(piece));
            EXPECT_EQ(numbersAndStatus(parse(c.stream, piece)), c.frames);
        }
    }
}

// Flips each bit of five frames in turn. Four of them must survive; all five may where the bit
// lies in a payload, as nothing compares payloads in this mode, hence at least and not exactly 4.
TEST(QZAVStream, OneWrongBitCostsOneFrame) {
    const Stream extension = {0x80, 0,    1, 1, 0x9C, 1,    1, 1, 2, 0, 0, 0, 7,
                              7,    0xB1, 4, 1, 1,    0x95, 6, 0, 0, 1, 0, 0, 0};
    Stream stream;
    for (std::uint32_t i = 0; i < 5; ++i)
        stream = stream + QzavBuilder{.number = i, .extension = extension, .payload = {1, 2, 3}}.bytes();
    const std::size_t length = stream.size() / 5;
    // A gap notice can have the type Video as well, so it is left out by its status.
    const auto whole = [](const Stream& damaged) {
        const auto frames = parse(damaged);
        return std::ranges::count_if(frames, [](const SeenFrame& f) {
            return f.info.type == FrameType::Video && f.info.status != FrameStatus::NumberGap;
        });
    };
    for (std::size_t at = 0; at < stream.size(); ++at) {
        for (int bit = 0; bit < 8; ++bit) {
            Stream damaged = stream;
            damaged[at] ^= static_cast<std::uint8_t>(1 << bit);
            ASSERT_GE(whole(damaged), 4) << "bit " << bit << " of byte " << at;
        }
        // All frames are equally long, so a stream cut at 2 * length + 5 holds 2 whole ones; what
        // is left of the third must not count.
        ASSERT_EQ(whole({stream.begin(), stream.begin() + static_cast<std::ptrdiff_t>(at)}), at / length)
            << "cut at " << at;
    }
}

TEST(QZAVStream, ReportsMissingFrames) {
    Stream stream;
    for (const std::uint32_t number : {5u, 6u, 6u, 9u})
        stream = stream + QzavBuilder{.kind = Kind::Predicted, .number = number}.bytes();
    // Sound counts on its own, and a second track isn't counted.
    stream = stream + QzavBuilder{.kind = Kind::Audio, .number = 500}.bytes();
    stream =
        stream + QzavBuilder{.kind = Kind::Predicted, .number = 300, .extension = {0x96, 1, 0, 0}}.bytes();
    // From 6 to 9 the frames 7 and 8 are missing: one notice, with status 7, bears the last
    // missing number, 8, and comes before frame 9. The second 6 is no gap.
    const std::vector<std::pair<int, int>> want = {{5, 0}, {6, 0},   {6, 0},  {8, 7},
                                                   {9, 0}, {500, 0}, {300, 0}};
    EXPECT_EQ(numbersAndStatus(parse(stream)), want);
}

TEST(QZAVStream, DescribesFramesByTheirKeyFrame) {
    const auto picture = [](std::uint8_t group, std::uint8_t width) {
        return Stream{0x80, 0, width, 2, 0x81, 0, 12, 25, 0x94, 1, group, 0,
                      0x9B, 7, 7,     7, 7,    0, 0,  0,  0xB1, 4, 1,     1};
    };
    // Predicted frames take what they don't tell from the key frame of their group, the third byte
    // of record 0x94. Frame 3 belongs to group 1, although the key frame of group 2 came later:
    // width 10 * 8 = 80. Its codec of 0 counts as not told and becomes 12, while its own rate of
    // 12 stays.
    const auto frames =
        parse(QzavBuilder{.kind = Kind::Predicted}.bytes() +
              QzavBuilder{.kind = Kind::Key, .extension = picture(1, 10)}.bytes() +
              QzavBuilder{.kind = Kind::Key, .extension = picture(2, 20)}.bytes() +
              QzavBuilder{.kind = Kind::Predicted, .extension = {0x94, 1, 1, 0, 0x81, 0, 0, 12}}.bytes() +
              QzavBuilder{.kind = Kind::Predicted, .extension = {0x94, 1, 2, 0}}.bytes() +
              QzavBuilder{.kind = Kind::Predicted, .subKind = 1, .extension = {0x94, 1, 1, 0}}.bytes());
    ASSERT_EQ(frames.size(), 6u);
    const auto seen = [&frames](std::size_t i) {
        const SP_FRAME_INFO& info = frames[i].info;
        return std::vector<int>{info.encodeType, info.width, info.frameRate, info.ext.bytes9B[0],
                                info.ext.subType};
    };
    EXPECT_EQ(seen(0), (std::vector{0, 0, 0, 0, 1}));
    EXPECT_EQ(seen(3), (std::vector{12, 80, 12, 0, 1}));
    EXPECT_EQ(seen(4), (std::vector{12, 160, 25, 0, 1}));
    // Back at rate 25: what frame 3 told of itself didn't change the key frame's description. The
    // bytes of 9B come along for sub kind 1, but not for the plain predicted frames above.
    EXPECT_EQ(seen(5), (std::vector{12, 80, 25, 7, 19}));
    EXPECT_EQ(frames[5].info.ext.dataB1, nullptr);  // the key frame's bytes are gone
}

TEST(QZAVStream, DecryptsWholeBlocksWhereTheyStand) {
    const Stream key(16, 7), clear = {'t', 'w', 'e', 'n', 't', 'y', ' ', 'b', 'y', 't',
                                      'e', 's', ' ', 'l', 'o', 'n', 'g', '!', '!', '!'};
    Stream secret = clear;
    CSPAes aes;
    std::size_t length = secret.size();
    // Twenty bytes are one block of 16 and a rest of 4. Both sides have to treat that rest alike,
    // or the payload below wouldn't equal the clear text.
    ASSERT_TRUE(aes.SetKey(key.data(), 16) && aes.Encrypt(secret.data(), 20, secret.data(), &length));
    const auto frame = [&](std::uint8_t offset, std::uint32_t claimed) {
        Stream record = {0x95, 0, offset, 0, 0, 0, 0, 0};
        putLe(&record[4], claimed);
        return QzavBuilder{.extension = record, .payload = secret}.bytes();
    };

    CQZAVStream analyser;
    EXPECT_EQ(parseInPieces(analyser, frame(0, 20), 0)[0].payload, secret);
    EXPECT_EQ(analyser.SetDecryptKey(KeyType::Aes, key.data(), 15), ParserResult::BadArgument);
    EXPECT_EQ(analyser.SetDecryptKey(KeyType::Aes, key.data(), 16), ParserResult::Ok);
    const auto decrypted = parseInPieces(analyser, frame(0, 20), 0);
    EXPECT_EQ(decrypted[0].payload, clear);
    // Decryption happens in the frame itself, so the record there must not go on claiming it: its
    // second byte, at 24 + 1, goes from 0 to 0xFF.
    EXPECT_EQ(decrypted[0].frame[25], 0xFF);
    EXPECT_TRUE(decrypted[0].info.encryption.decrypted);
    // Each region ends beyond the 20 bytes of payload, by one in 1 + 20 and 0 + 21. It must be
    // refused as a whole, with the payload untouched, not cut to what fits.
    for (const auto& [offset, claimed] : {std::pair{1, 20u}, {0, 21u}, {200, 0xFFFFFFFFu}}) {
        const auto refused = parseInPieces(analyser, frame(static_cast<std::uint8_t>(offset), claimed), 0);
        EXPECT_EQ(refused[0].info.status, FrameStatus::DecryptionFailed) << claimed;
        EXPECT_EQ(refused[0].payload, secret);
    }
}

TEST(QZAVStream, DecryptsWithAKeyFromTheStream) {
    // Made with the openssl program: a key under the caller's (-sm4-ecb -nopad), the text under it
    // (-sm4-ofb).
    const Stream wrapped = {0xA7, 0x38, 0x51, 0xAA, 0x43, 0x41, 0xE9, 0x68,
                            0xC7, 0x1D, 0xD8, 0xA3, 0xA0, 0xC8, 0x49, 0x7C},
                 secret = {0xB5, 0x29, 0x84, 0xA3, 0x45, 0xC9, 0x89, 0xFF, 0x2B,
                           0x4D, 0xCD, 0x91, 0x87, 0x26, 0x6F, 0x43, 0xC7};
    const std::string clear = "Seventeen letters", owner = "me";
    const auto frame = [&secret](std::uint8_t mode, std::uint8_t length) {
        Stream record(80);
        record[0] = 0xB6;
        record[1] = 80;
        record[2] = mode;
        record[6] = length;
        // OFB needs 16 bytes to start from, here 0x20 to 0x2F. As it only xors the text, 17
        // letters come out whole without being filled up to 32.
        for (std::uint8_t i = 0; i < 16; ++i) record[27 + i] = static_cast<std::uint8_t>(0x20 + i);
        return QzavBuilder{.extension = record, .payload = secret}.bytes();
    };
    Stream keys = {4, 2, 51, 0, 0, 0, 0, 0, 'm', 'e', 1, 49};
    keys.resize(keys.size() + 33);
    const Stream distribution =
        QzavBuilder{.kind = Kind::Data, .subKind = 22, .payload = keys + wrapped}.bytes();

    std::uint8_t callersKey[16];
    for (std::uint8_t i = 0; i < 16; ++i) callersKey[i] = i;
    const SP_KEY_BLOCK block{callersKey, 16, reinterpret_cast<const std::uint8_t*>(owner.data()), 2, nullptr};
    CQZAVStream analyser;
    EXPECT_EQ(analyser.SetDecryptKey(KeyType::RingLast, &block, sizeof(block)), ParserResult::Ok);
    // The first and the third frame are the same bytes: what opens the third is the distribution
    // that came between them, so a key works from there on and not backwards.
    const auto frames =
        parseInPieces(analyser, frame(1, 17) + distribution + frame(1, 17) + frame(3, 17) + frame(1, 18), 0);
    ASSERT_EQ(frames.size(), 5u);
    EXPECT_EQ(frames[0].payload, secret);  // it names another key
    EXPECT_EQ(frames[2].payload, Stream(clear.begin(), clear.end()));
    // Byte 24 + 2 is the record's mode, set from 1 to 0 once the payload is clear.
    EXPECT_EQ(frames[2].frame[26], 0);
    EXPECT_TRUE(frames[2].info.encryption.decrypted);
    EXPECT_EQ(frames[3].payload, secret);  // another cipher
    EXPECT_EQ(frames[4].payload, secret);  // a region outside the payload
    std::vector<int> status;
    for (const SeenFrame& seen : frames) status.push_back(seen.info.status);
    // A missing key or an unknown cipher leaves the frame as it is with status Ok; a region of 18
    // bytes in a payload of 17 is an error.
    EXPECT_EQ(status, (std::vector<int>{0, 0, 0, 0, FrameStatus::DecryptionFailed}));
}

TEST(QZAVStream, TakesPrefixesAndAttachments) {
    const Stream text = {'h', 'i'};
    const auto attachment = [&text](const char* tag, std::uint32_t check, std::uint32_t length) {
        Stream head(12);
        std::copy_n(tag, 4, head.begin());
        putLe(&head[4], check);
        putLe(&head[8], length);
        return head + text;
    };
    const std::uint32_t check = Quzon::Infra::crc32(text);
    struct Case {
        const char* name;
        std::uint8_t subKind;
        Stream payload, left;
        int subType, status;
    };
    for (const Case& c : {
             // A wrong sum or length gives status 8, yet the head is taken off and the tag still
             // tells the subtype. With fewer bytes than a head nothing is taken off. A prefix
             // begins with its own length: 4 takes four bytes and leaves x, whereas 6 is more than
             // the five there are, so the payload stays whole and the status stays 0.
             Case{"text", 6, attachment("TEXT", check, 2), text, 4, 0},
             Case{"picture", 6, attachment("JPEG", check, 2), text, 5, 0},
             Case{"wrong sum", 6, attachment("BMP ", check + 1, 2), text, 6, 8},
             Case{"wrong length", 6, attachment("BMP ", check, 0xFFFFFFFF), text, 6, 8},
             Case{"no room for the head", 6, {'T', 'E', 'X', 'T'}, {'T', 'E', 'X', 'T'}, 0, 8},
             Case{"prefix of kind 21", 18, {4, 1, 2, 3, 'x'}, {'x'}, 21, 0},
             Case{"prefix of kind 22", 17, Stream{12, 0, 1, 0, 2, 0, 3, 0, 0, 0, 4, 0} + text, text, 22, 0},
             Case{"prefix longer than all", 18, {6, 1, 2, 3, 'x'}, {6, 1, 2, 3, 'x'}, 21, 0},
             Case{"no prefix at all", 17, {}, {}, 22, 0},
         }) {
        SCOPED_TRACE(c.name);
        const auto frames =
            parse(QzavBuilder{.kind = Kind::Data, .subKind = c.subKind, .payload = c.payload}.bytes());
        ASSERT_EQ(frames.size(), 1u);
        EXPECT_EQ(frames[0].payload, c.left);
        EXPECT_EQ(std::pair(frames[0].info.subType, frames[0].info.status), std::pair(c.subType, c.status));
    }
}

namespace {

// Whether a recording is as its recorder wrote it: what the analyser says to who asks that.
std::vector<SeenFrame> check(const Stream& stream, std::size_t piece = 0) {
    CQZAVStream analyser;
    analyser.SetParam(kChecksFrames, 1);
    return parseInPieces(analyser, stream, piece);
}

// A frame of one second, with the check value over the first `covered` bytes of its payload.
Stream checkedFrame(std::uint32_t number, std::uint8_t kind = 0, std::size_t covered = 50) {
    using namespace Quzon::Infra;
    // 50 isn't a multiple of 4, so the sums over words meet a rest of two bytes.
    Stream payload(50);
    for (std::size_t i = 0; i < payload.size(); ++i)
        payload[i] = static_cast<std::uint8_t>(number * 31 + i * 7);
    const auto data = std::span(payload).first(covered);
    const std::uint32_t value = kind == 0 ? sumWords32(data) : kind == 1 ? xorWords32(data) : crc32(data);
    Stream extension = {0x88, 0, 0, 0, 0, 0, 0, kind};
    // The value lies at bytes 1 to 4 of the record, and the way it was made at byte 7.
    putLe(&extension[1], value);
    // A shorter cover stands for an encrypted payload: a region of 40 bytes holds two whole
    // blocks, 32 bytes, and the value is over these.
    if (covered < payload.size()) extension = extension + Stream{0x95, 0, 0, 0, 40, 0, 0, 0};
    // The second of the time equals the number, by which tests can tell of which frame a notice is
    // said.
    return QzavBuilder{.kind = Kind::Predicted,
                       .number = number,
                       .extension = extension,
                       .payload = payload,
                       .time = packTime({2024, 3, 15, 9, 0, static_cast<int>(number), 0})}
        .bytes();
}

}  // namespace

TEST(QZAVStream, HoldsPayloadsAgainstTheirCheckValues) {
    constexpr std::size_t kPayload = 24 + 8;
    for (const std::uint8_t kind : {0, 1, 2}) {
        Stream stream = checkedFrame(1, kind);
        EXPECT_EQ(check(stream).at(0).info.status, FrameStatus::Ok) << int{kind};
        // The last byte lies in the rest behind the twelve whole words, which must be covered too.
        stream[kPayload + 49] ^= 1;
        EXPECT_EQ(check(stream).at(0).info.status, FrameStatus::PayloadChecksum) << int{kind};
        EXPECT_EQ(parse(stream).at(0).info.status, FrameStatus::Ok) << "who plays doesn't pay for it";
    }
    // Of 40 bytes to encrypt two blocks were.
    const Stream encrypted = checkedFrame(1, 0, 32);
    const std::string key(32, 'k');
    CQZAVStream analyser;
    analyser.SetParam(kChecksFrames, 1);
    analyser.SetDecryptKey(KeyType::Aes, key.data(), 32);
    // The changes hit the first and the last of the 32 bytes covered. The value was made of the
    // payload as it lies in the stream, so with the key it has to be compared before decryption
    // overwrites the bytes.
    for (const std::size_t changed : {kPayload + 8, kPayload + 8 + 31}) {
        EXPECT_EQ(check(encrypted).at(0).info.status, FrameStatus::Ok) << "without the key";
        EXPECT_EQ(parseInPieces(analyser, encrypted, 0).at(0).info.status, FrameStatus::Ok) << "with it";
        Stream stream = encrypted;
        stream[changed] ^= 0x80;
        EXPECT_EQ(check(stream).at(0).info.status, FrameStatus::PayloadChecksum) << changed;
    }
}

TEST(QZAVStream, TellsDamageFromWhereARecordingWasCut) {
    const Stream whole = checkedFrame(1) + checkedFrame(2) + checkedFrame(3) + checkedFrame(4);
    const std::size_t length = whole.size() / 4;
    const auto without = [&](std::size_t from, std::size_t to) {
        Stream stream = whole;
        stream.erase(stream.begin() + static_cast<std::ptrdiff_t>(from),
                     stream.begin() + static_cast<std::ptrdiff_t>(to));
        return stream;
    };
    const auto changed = [&](std::size_t at) {
        Stream stream = whole;
        stream[at] ^= 4;
        return stream;
    };
    const auto overwritten = [&](std::size_t to) {
        Stream stream = whole;
        std::fill_n(stream.begin(), to, std::uint8_t{0xFF});
        return stream;
    };
    // Statuses, each with the second that it is said of.
    using Found = std::vector<std::pair<int, int>>;
    constexpr int kCut = FrameStatus::Incomplete;
    struct Case {
        const char* name;
        Stream stream;
        Found found;
    };
    // A frame has 24 + 8 + 50 + 8 = 90 bytes. Taking off the first 30 leaves 60 that end in a
    // trailer telling 90, so the recording began inside the frame: Incomplete. With its first byte
    // changed all 90 are there, so it is damage: StrayTrailer. At the end a notice bears the time
    // of the last header that could be read: cut after 20 bytes of the fourth frame it is 3, after
    // 60 it is 4. A step back from 7 to 1 is a new count, not a gap.
    const Case cases[] = {
        {"whole", whole, {{0, 1}, {0, 2}, {0, 3}, {0, 4}}},
        {"begins in a frame", without(0, 30), {{kCut, 0}, {0, 2}, {0, 3}, {0, 4}}},
        {"begins in a trailer", without(0, length - 7), {{0, 2}, {0, 3}, {0, 4}}},
        {"first byte changed", changed(0), {{FrameStatus::StrayTrailer, 0}, {0, 2}, {0, 3}, {0, 4}}},
        {"beginning overwritten", overwritten(length + 30), {{FrameStatus::StrayTrailer, 0}, {0, 3}, {0, 4}}},
        {"up to a trailer", overwritten(length - 3), {{kCut, 2}, {0, 2}, {0, 3}, {0, 4}}},
        {"ends in a header", without(3 * length + 20, 4 * length), {{0, 1}, {0, 2}, {0, 3}, {kCut, 3}}},
        {"ends in a payload", without(3 * length + 60, 4 * length), {{0, 1}, {0, 2}, {0, 3}, {kCut, 4}}},
        {"ends in a trailer", without(4 * length - 2, 4 * length), {{0, 1}, {0, 2}, {0, 3}, {kCut, 4}}},
        {"bytes taken out near the end",
         without(2 * length + 40, 3 * length + 10),
         {{0, 1}, {0, 2}, {FrameStatus::Damaged, 3}, {FrameStatus::StrayTrailer, 3}}},
        {"header changed",
         changed(length + Quzon::Qzav::At::DateTime),
         {{0, 1},
          {FrameStatus::Damaged, 1},
          {FrameStatus::StrayTrailer, 1},
          {FrameStatus::NumberGap, 3},
          {0, 3},
          {0, 4}}},
        {"trailer changed",
         changed(2 * length - 1),
         {{0, 1},
          {FrameStatus::Damaged, 2},
          {FrameStatus::StrayTrailer, 2},
          {FrameStatus::NumberGap, 3},
          {0, 3},
          {0, 4}}},
        {"frame taken out",
         without(length, 2 * length),
         {{0, 1}, {FrameStatus::NumberGap, 3}, {0, 3}, {0, 4}}},
        {"counts anew", checkedFrame(7) + checkedFrame(1), {{0, 7}, {0, 1}}},
    };
    for (const Case& c : cases) {
        for (const std::size_t piece : {0, 1, 45}) {
            Found found;
            for (const SeenFrame& frame : check(c.stream, piece))
                found.emplace_back(frame.info.status, frame.info.time.second);
            EXPECT_EQ(found, c.found) << c.name << ", in pieces of " << piece;
        }
    }
}

// A run of zeros inside a picture of codec 2 is a hole, even if the picture leaves its codec to
// the key frame; in JPEG it isn't one. Between frames zeros count only if something is lost too:
// 5000 of them before picture 2 are padding, before picture 3 they have taken number 2. A jump
// from 1 to 90 without zeros is a pause.
TEST(QZAVStream, TellsWhatZerosHaveTaken) {
    const Stream h264 = {0x81, 0, 2, 25}, jpeg = {0x81, 0, 5, 25};
    const auto picture = [](std::uint32_t number, std::uint8_t kind, const Stream& codec) {
        return QzavBuilder{.kind = kind, .number = number, .extension = codec, .payload = Stream(3000, 7)}
            .bytes();
    };
    const Stream key = picture(1, Kind::Key, h264);
    const Stream sound = QzavBuilder{.kind = Kind::Audio, .payload = Stream(320, 9)}.bytes();
    const Stream second = picture(2, Kind::Predicted, {});
    const Stream whole = key + second + sound + picture(3, Kind::Predicted, {});
    const std::size_t behind = key.size() + second.size();
    // Overwrites and doesn't insert, so offsets worked out from the sizes stay right. The second
    // picture has 24 + 3000 + 8 = 3032 bytes: zeros from 2500 to 3100 take its trailer and run
    // into the sound.
    const auto with = [](Stream stream, std::size_t from, std::size_t zeros) {
        std::fill_n(stream.begin() + static_cast<std::ptrdiff_t>(from), zeros, std::uint8_t{0});
        return stream;
    };
    // Numbers of the frames with a hole. Notices are said of the frame before the next one.
    const struct {
        const char* name;
        Stream stream;
        std::vector<int> pictures, pictureNotices = {}, otherNotices = {};
    } cases[] = {
        {"nothing", whole, {}},
        {"in a key frame", with(whole, 1000, 600), {1}},
        {"in one that doesn't tell its codec", with(whole, key.size() + 1000, 600), {2}},
        {"in a JPEG picture", with(picture(1, Kind::Picture, jpeg), 1000, 600), {}},
        {"a picture cut off at its end", with(whole, key.size() + 2500, 600), {}, {2}},
        {"a picture cut off at its start", with(whole, key.size() - 10, 600), {}, {2}},
        {"sound cut off", with(whole, behind + sound.size() - 20, 20), {}},
        {"sound lost with its headers",
         key + second + with(sound + Stream(512), 100, sound.size() + 412) + picture(3, Kind::Predicted, {}),
         {},
         {},
         {2}},
        {"padding between frames", key + Stream(5000) + second, {}},
        {"whole frames", key + Stream(5000) + picture(3, Kind::Predicted, {}), {}, {2}},
        {"a pause", key + picture(90, Kind::Key, h264), {}},
    };
    for (const auto& c : cases) {
        for (const std::size_t piece : {0, 1, 700}) {
            std::vector<int> pictures, pictureNotices, otherNotices;
            for (const SeenFrame& frame : parse(c.stream, piece)) {
                const bool isNotice = frame.info.status == FrameStatus::NumberGap;
                const bool isPicture = frame.info.type == FrameType::Video;
                // Notices can carry the mark too, so frames are sorted by status first; notices of
                // another type than Video, as for the sound, go to a list of their own.
                if (frame.info.hasHole)
                    (!isNotice   ? pictures
                     : isPicture ? pictureNotices
                                 : otherNotices)
                        .push_back(frame.info.number);
            }
            EXPECT_EQ(pictures, c.pictures) << c.name << ", in pieces of " << piece;
            EXPECT_EQ(pictureNotices, c.pictureNotices) << c.name << ", in pieces of " << piece;
            EXPECT_EQ(otherNotices, c.otherNotices) << c.name << ", in pieces of " << piece;
        }
    }
}

// Some cameras fill up their pictures with zeros. What a rescue tool left may look the same.
TEST(QZAVStream, AsksTheCheckValueWhoseZerosThoseAre) {
    const auto picture = [](std::uint32_t number, std::size_t zeros, std::uint32_t wrong = 0) {
        Stream payload(3000, static_cast<std::uint8_t>(number));
        payload[1700] = 1;  // behind such zeros it looks as if a unit began there
        payload.resize(payload.size() + zeros);
        Stream extension = {0x81, 0, 2, 25, 0x88, 0, 0, 0, 0, 0, 0, 0};
        // Offset 5 is the value's place: 4 bytes of the first record and one into the second. The
        // sum is taken over the filling too, so with wrong at 0 it vouches that the zeros were
        // recorded.
        putLe(&extension[5], Quzon::Infra::sumWords32(payload) + wrong);
        return QzavBuilder{.number = number, .extension = extension, .payload = payload}.bytes();
    };
    const auto record = [&](std::size_t zeros, std::uint32_t wrong = 0) {
        Stream stream;
        for (std::uint32_t number = 1; number <= 9; ++number) stream = stream + picture(number, zeros, wrong);
        return stream;
    };
    const auto withHole = [](Stream stream, std::size_t number) {
        // All nine frames are equally long, so number 5 begins at 4 * length, its payload 24 + 12
        // further on. The check value isn't made anew: the 600 zeros now contradict it, and that
        // is what shows the hole.
        const std::size_t length = stream.size() / 9;
        const auto payload = stream.begin() + static_cast<std::ptrdiff_t>((number - 1) * length + 24 + 12);
        std::fill(payload + 1100, payload + 1700, std::uint8_t{0});
        return stream;
    };
    constexpr std::size_t kBegin = 1000;
    const Stream filled = record(900), cut(filled.begin() + kBegin, filled.end());
    Stream noHeader = filled;
    noHeader[0] ^= 1;
    using Numbers = std::vector<int>;
    // A filling of 900 zeros has a sum that fits, so it is no hole; a hole added to it breaks the
    // sum of that picture alone. With each value wrong by 1 the sums can't tell the two apart, so
    // nothing is reported, not even the real hole in 5.
    const struct {
        const char* name;
        Stream stream;
        Numbers holes;
    } cases[] = {
        {"none", record(0), {}},
        {"in the first picture", withHole(record(0), 1), {1}},
        {"in another", withHole(record(0), 5), {5}},
        {"in the last", withHole(record(0), 9), {9}},
        {"filled up", filled, {}},
        {"filled up, with a hole", withHole(filled, 5), {5}},
        {"values that never fit", withHole(record(900, 1), 5), {}},
        {"begins in a picture that is filled up", cut, {}},
    };
    for (const auto& c : cases) {
        for (const std::size_t piece : {0, 1, 2900}) {
            Numbers holes;
            for (const SeenFrame& frame : parse(c.stream, piece))
                if (frame.info.hasHole) holes.push_back(frame.info.number);
            EXPECT_EQ(holes, c.holes) << c.name << ", in pieces of " << piece;
        }
    }
    // A recording is accused when some frame is neither Ok nor just cut off and has no hole to
    // explain it.
    const auto isAccused = [](const Stream& stream) {
        return std::ranges::any_of(check(stream), [](const SeenFrame& frame) {
            return frame.info.status != FrameStatus::Ok && frame.info.status != FrameStatus::Incomplete &&
                   !frame.info.hasHole;
        });
    };
    EXPECT_FALSE(isAccused(cut));
    EXPECT_TRUE(isAccused(noHeader)) << "no zeros reach to its header";
    Stream trailer = filled;
    // This is the last byte of the first frame, in the trailer behind its filling.
    trailer[filled.size() / 9 - 1] ^= 1;
    EXPECT_TRUE(isAccused(trailer)) << "zeros alone don't make that";
}
