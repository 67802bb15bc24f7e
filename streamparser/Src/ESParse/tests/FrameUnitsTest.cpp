/*
 * Checks how a stream is cut into units and put together again. unitsOf gathers what TakeUnit
 * yields, and the tests compare those lists, so the length of a start code doesn't matter to them.
 * Parameter sets are looked up in a frame made by hand and in a clip.
 */
#include "streamparser/Src/ESParse/FrameUnits.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/Tools/ParseTools.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;
using Data = std::vector<std::uint8_t>;

namespace {

// TakeUnit has to move frame past the unit it returns, or this loop wouldn't end; an empty unit
// means that none is left.
std::vector<Data> unitsOf(Bytes frame) {
    std::vector<Data> units;
    for (Bytes unit = TakeUnit(frame); !unit.empty(); unit = TakeUnit(frame))
        units.emplace_back(unit.begin(), unit.end());
    return units;
}

}  // namespace

TEST(FrameUnits, EndBeforeTheNextStartCode) {
    const Data frame{9, 0, 0, 0, 1, 0x67, 1, 2, 0, 0, 0, 1, 0x68, 3, 0, 0, 1, 0x65, 4, 0, 0, 0, 0, 1};
    // The 9 ahead of the first start code is dropped, and the last start code, with nothing behind
    // it, yields no unit.
    EXPECT_EQ(unitsOf(frame), (std::vector<Data>{{0x67, 1, 2}, {0x68, 3}, {0x65, 4}}));
    EXPECT_TRUE(unitsOf(Data(10)).empty());
    EXPECT_TRUE(unitsOf({}).empty());
}

TEST(FrameUnits, ComeBackFromTheirLengths) {
    for (const char* name : {"bframes.h264", "plain.h265"}) {
        const Data clip = testkit::readFile(testkit::clip(name));
        Data sample;
        AppendWithLengths(clip, sample);
        AvccToAnnexB(sample);
        EXPECT_EQ(unitsOf(sample), unitsOf(clip)) << name;
    }
}

TEST(FrameUnits, ParameterSetsAreFoundWhateverTheirLength) {
    Data frame{0, 0, 0, 1, 0x67};
    // With 0x67 this makes 300 bytes, more than a one-byte length can tell.
    frame.resize(frame.size() + 299, 0x55);
    const Data rest{0, 0, 0, 1, 0x68, 7, 0, 0, 0, 1, 0x68, 8, 0, 0, 0, 1, 0x68, 7, 0, 0, 1, 0x65, 1};
    frame.insert(frame.end(), rest.begin(), rest.end());
    const ParameterSets sets = FindParameterSets(VideoCodec::H264High, frame);
    ASSERT_EQ(sets.sps.size(), 1u);
    EXPECT_EQ(sets.sps[0].size(), 300u);
    EXPECT_EQ(sets.pps.size(), 2u) << "one of them came twice";
    const ParameterSets h265 =
        FindParameterSets(VideoCodec::H265, testkit::readFile(testkit::clip("plain.h265")));
    EXPECT_EQ(h265.vps.size() + h265.sps.size() + h265.pps.size(), 3u);
}
