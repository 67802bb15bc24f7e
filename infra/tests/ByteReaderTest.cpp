/*
 * Checks that integers read from bytes come out right in both byte orders, through a reader that
 * moves along a vector and through free functions on a fixed array. The reader remembers a read
 * past the end.
 */
#include "infra/Utils/ByteReader.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "infra/Records/DiskRecord.h"
#include "infra/Records/FrameRecord.h"
#include "infra/Records/Picture.h"
#include "infra/Records/Property.h"
#include "infra/Records/Sound.h"

using namespace Quzon::Infra;

TEST(ByteReader, GivesZerosPastTheEndAndRemembers) {
    struct Case {
        const char* name;
        std::vector<std::uint8_t> in;
        std::uint32_t little, big;
        bool ok;
    };
    for (const Case& c : {Case{"whole", {1, 2, 0, 0x80}, 0x80000201, 0x01020080, true},
                          Case{"cut short", {1, 2}, 0, 0, false}}) {
        SCOPED_TRACE(c.name);
        ByteReader little(c.in), big(c.in);
        EXPECT_EQ(little.le<std::uint32_t>(), c.little);
        EXPECT_EQ(big.be<std::uint32_t>(), c.big);
        EXPECT_EQ(little.ok(), c.ok);
        // The whole case has used up its four bytes by now, so this read fails and ok() turns from
        // true to false.
        EXPECT_EQ(little.u8(), 0);
        EXPECT_FALSE(little.ok());
    }
}

TEST(ByteReader, FixedFieldsComeBackInBothOrders) {
    std::array<std::uint8_t, 8> bytes{};
    putLe<std::uint64_t>(bytes.data(), 0x8102030405060788);
    EXPECT_EQ(bytes[0], 0x88);
    EXPECT_EQ(getLe<std::uint64_t>(bytes.data()), 0x8102030405060788);
    putBe<std::uint16_t>(bytes.data(), 0xFEDC);
    EXPECT_EQ(bytes[0], 0xFE);
    EXPECT_EQ(getBe<std::uint16_t>(bytes.data()), 0xFEDC);
}
