/*
 * Checks that ScratchMemory starts zeroed, keeps its bytes from one view to the next, and hands
 * out null for ranges it can't map. A view lives apart from its memory: it stays readable after
 * resize and close.
 */
#include "platform/scratch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>

namespace {

TEST(ScratchMemory, KeepsItsBytesBetweenViews) {
    constexpr std::size_t page = 4096;
    platform::ScratchMemory memory;
    EXPECT_EQ(memory.map(0, 1), nullptr);
    ASSERT_TRUE(memory.create(3 * page));

    auto* all = memory.map(0, 3 * page);
    ASSERT_TRUE(all);
    EXPECT_TRUE(std::all_of(all, all + 3 * page, [](std::uint8_t byte) { return byte == 0; }));
    std::fill_n(all, 3 * page, std::uint8_t{7});
    memory.unmap(all);

    auto* last = memory.map(2 * page, page);
    ASSERT_TRUE(last);
    EXPECT_EQ(last[page - 1], 7);

    ASSERT_TRUE(memory.resize(page));  // shorter: the view of the end stays readable
    EXPECT_EQ(last[page - 1], 7);
    memory.close();
    EXPECT_EQ(last[0], 7);

    ASSERT_TRUE(memory.create(page));
    auto* fresh = memory.map(0, page);
    ASSERT_TRUE(fresh);
    // New memory, not the old bytes of 7.
    EXPECT_EQ(fresh[0], 0);
}

TEST(ScratchMemory, RefusesRangesThatAreNotInside) {
    platform::ScratchMemory memory;
    EXPECT_FALSE(memory.create(0));
    ASSERT_TRUE(memory.create(8192));
    // With 8192 bytes, 4096 + 4097 ends one byte too far, and 4096 + SIZE_MAX wraps round to 4095,
    // so a check that only compares the sum would let it through.
    for (const auto& [offset, bytes] : {std::pair<std::size_t, std::size_t>{0, 8193},
                                        {4096, 4097},
                                        {12288, 1},
                                        {4096, SIZE_MAX},
                                        {100, 10},  // not on a page
                                        {0, 0}}) {
        EXPECT_EQ(memory.map(offset, bytes), nullptr) << offset << " " << bytes;
    }
}

}  // namespace
