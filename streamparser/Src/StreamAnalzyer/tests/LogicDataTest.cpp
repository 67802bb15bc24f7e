/*
 * Checks that the input buffer keeps order and offsets over feeding and consuming, gives out bytes
 * only as a whole, and refuses input beyond a limit until it is cleared.
 */
#include "streamparser/Src/StreamAnalzyer/LogicData.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "infra/Records/ParserRecord.h"

using namespace Quzon::StreamParser;

TEST(LogicData, KeepsOrderAndOffsetsWhileItIsFedAndConsumed) {
    std::vector<std::uint8_t> stream(300'000);
    std::iota(stream.begin(), stream.end(), std::uint8_t{0});
    CLogicData input;
    std::size_t fed = 0, consumed = 0;
    for (const std::size_t piece : {1u, 70'000u, 7u, 100'000u, 3u, 129'989u}) {
        ASSERT_EQ(input.InputData(&stream[fed], piece), ParserResult::Ok);
        fed += piece;
        ASSERT_EQ(input.Size(), fed - consumed);
        EXPECT_EQ(input.Offset(0), static_cast<std::int64_t>(consumed));
        const Bytes all = input.All();
        EXPECT_TRUE(
            std::equal(all.begin(), all.end(), stream.begin() + static_cast<std::ptrdiff_t>(consumed)));
        // Two thirds go each time, rounded down: of the first single byte 1 * 2 / 3 = 0, so
        // nothing is consumed and the next piece joins it.
        input.Consume(input.Size() * 2 / 3);
        consumed = static_cast<std::size_t>(input.Offset(0));
    }
    EXPECT_EQ(fed, stream.size());
}

TEST(LogicData, GivesBytesOnlyWhenAllAreThere) {
    CLogicData input;
    EXPECT_EQ(input.InputData("abcdef", 6), ParserResult::Ok);
    EXPECT_EQ(input.GetData(2, 4).size(), 4u);
    EXPECT_TRUE(input.GetData(2, 5).empty());
    EXPECT_TRUE(input.GetData(7, 1).empty());
    // Added to the position, this length would wrap to 0.
    EXPECT_TRUE(input.GetData(1, SIZE_MAX).empty());
    EXPECT_EQ(input.Byte(6), 0);
}

TEST(LogicData, RefusesInputWhileTooMuchWaits) {
    const std::vector<std::uint8_t> piece(8 << 20);
    CLogicData input;
    int fed = 0;
    while (input.InputData(piece.data(), piece.size()) == ParserResult::Ok) ASSERT_LT(++fed, 10);
    EXPECT_EQ(input.InputData(piece.data(), 1), ParserResult::BufferFull);
    // More than the largest frame has to fit, or such a frame could never become whole.
    EXPECT_GT(input.Size(), kLargestFrame);
    input.Clear();
    EXPECT_EQ(input.InputData(piece.data(), 1), ParserResult::Ok);
}
