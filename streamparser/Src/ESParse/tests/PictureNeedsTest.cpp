/*
 * Checks two answers about a frame: whether other pictures build on it, with its layer, and after
 * how many pictures decoding is whole again. The frames are made by hand: join puts start codes
 * before units, and UnitWriter writes the recovery messages bit by bit. Both tests run through
 * tables that pair a frame with the expected answer.
 */
#include "streamparser/Src/ESParse/PictureNeeds.h"

#include <gtest/gtest.h>

#include <initializer_list>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/tests/UnitWriter.h"

using namespace Quzon::StreamParser;

namespace {

using Data = std::vector<std::uint8_t>;

// Puts a three-byte start code before each unit, so {0x65, 0x88} becomes 0 0 1 0x65 0x88. Nothing
// is escaped here; units that need it must come from UnitWriter::unit().
Data join(std::initializer_list<Data> units) {
    Data all;
    for (const Data& unit : units) {
        all.insert(all.end(), {0, 0, 1});
        all.insert(all.end(), unit.begin(), unit.end());
    }
    return all;
}

constexpr int kH264 = VideoCodec::H264High, kH265 = VideoCodec::H265, kMpeg4 = VideoCodec::MPEG4;

}  // namespace

TEST(PictureNeeds, TellWhetherOthersBuildOnAPicture) {
    // Sets that stand ahead of a picture must not be taken for it: 0x67 has reference bits of its
    // own, yet the frame with 0x01 behind it counts as not used.
    const Data parameters{0x67, 1, 2}, set{0x40, 1, 2};
    const struct {
        const char* name;
        int codec;
        Data frame;
        bool isReference;
        // Stays 0 for the cases without layers. In H.265 it is the low three bits of the second
        // header byte, so {0, 2} gives 2.
        int layer = 0;
    } cases[] = {
        {"H.264, a key frame", kH264, join({parameters, {0x65, 0x88}}), true},
        {"H.264, used", kH264, join({{0x41, 0x9A}}), true},
        {"H.264, not used", kH264, join({parameters, {0x01, 0x9E}}), false},
        {"H.265, a key frame", kH265, join({set, {19 << 1, 1}}), true, 1},
        {"H.265, not used", kH265, join({{0, 1}}), false, 1},
        {"H.265, used by the next layer alone", kH265, join({{0, 2}}), false, 2},
        {"MPEG-4, predicted", kMpeg4, join({{0xB6, 0x50}}), true},
        {"MPEG-4, bidirectional", kMpeg4, join({{0xB6, 0x90}}), false},
        {"a codec that isn't known so well", VideoCodec::SVAC, join({{4, 0}}), true},
        {"no picture", kH264, Data(700), true},
    };
    for (const auto& c : cases) {
        const PictureUse use = FindPictureUse(c.codec, c.frame);
        EXPECT_EQ(use.isReference, c.isReference) << c.name;
        EXPECT_EQ(use.layer, c.layer) << c.name;
    }
}

TEST(PictureNeeds, TellWhereAllIsWholeAgain) {
    const auto message = [](std::uint32_t type, const Data& content) {
        UnitWriter out;
        // The size goes into a single byte, so content must stay below 255 bytes.
        out.bits(8, type).bits(8, static_cast<std::uint32_t>(content.size()));
        for (const std::uint8_t byte : content) out.bits(8, byte);
        return out;
    };
    // The header comes by value, so h264 and h265 can start several units without growing.
    const auto unit = [](UnitWriter header, const Data& messages) {
        for (const std::uint8_t byte : messages) header.bits(8, byte);
        return header.unit();
    };
    // 37 is written as 00000100110, then come the flags 1000; filled up, the content is 0x04 0xD0.
    const Data in37 = message(6, UnitWriter().ue(37).bits(4, 8).plain()).plain();
    const Data in12 = message(6, UnitWriter().se(12).bits(2, 2).plain()).plain();
    const Data before = message(6, UnitWriter().se(-2).bits(2, 2).plain()).plain();
    // The 40 zeros make unit() insert emulation-prevention bytes, which the message's length
    // doesn't count. A reader has to drop them before it skips to the second message.
    Data behindText = message(5, Data(40, 0)).plain();
    behindText.insert(behindText.end(), in37.begin(), in37.end());
    const UnitWriter h264 = UnitWriter().bits(8, 6), h265 = UnitWriter().bits(16, 39 << 9 | 1);
    const struct {
        const char* name;
        int codec;
        Data frame;
        // Empty means that no recovery point was found, which differs from 0, the answer for a
        // point before its picture.
        std::optional<int> want;
    } cases[] = {
        {"H.264", kH264, join({unit(h264, in37), {0x41, 0x9A}}), 37},
        {"behind another message", kH264, join({unit(h264, behindText), {0x41, 0x9A}}), 37},
        {"H.265", kH265, join({unit(h265, in12), {2, 1}}), 12},
        {"H.265, before its picture", kH265, join({unit(h265, before), {2, 1}}), 0},
        {"nothing", kH264, join({{0x41, 0x9A}}), {}},
        {"cut short", kH264, join({{6, 6}}), {}},
        {"endless", kH264, join({Data(30, 0xFF)}), {}},
    };
    for (const auto& c : cases) EXPECT_EQ(FindRecoveryPoint(c.codec, c.frame), c.want) << c.name;
}
