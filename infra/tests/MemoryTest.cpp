/*
 * Tests two ways of handling memory. Packets share one buffer among copies and parts, and the last
 * of them to go releases it, also across threads. The pool hands out 16-byte aligned ranges from
 * larger blocks, going on behind the newest one and wrapping to room that was given back. The
 * tests look at addresses, contents and release counts.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "infra/Memory/FifoMemPool.h"
#include "infra/Memory/Packet.h"

using Quzon::Memory::CPacket;
using qzplay::CFIFOMemPool;

namespace {

std::vector<std::uint8_t> bytesOf(const CPacket& packet) {
    return {packet.data(), packet.data() + packet.length()};
}

}  // namespace

TEST(Packet, CopiesAndPartsKeepTheBytesAlive) {
    const std::vector<std::uint8_t> digits{0, 1, 2, 3, 4, 5};
    CPacket whole(6, 3);
    // A new packet has its full length, so it must be emptied before append has room.
    EXPECT_TRUE(whole.setLength(0));
    EXPECT_EQ(whole.append(digits), 6u);
    EXPECT_EQ(whole.append(digits), 0u);
    EXPECT_EQ(whole.extra().size(), 3u);
    EXPECT_FALSE(whole.setLength(7));

    CPacket part(whole, 2, 4);
    // Counts from the part: 2 + 1 is byte 3 of the whole. It asks for 5 extra bytes, apart from
    // the whole's 3.
    CPacket partOfPart(part, 1, 2, 5);
    EXPECT_EQ(partOfPart.extra().size(), 5u);
    whole = part;
    part = CPacket();
    EXPECT_EQ(bytesOf(whole), (std::vector<std::uint8_t>{2, 3, 4, 5}));
    whole = CPacket();
    EXPECT_EQ(bytesOf(partOfPart), (std::vector<std::uint8_t>{3, 4}));
}

TEST(Packet, WhatIsNotThereGivesAnEmptyOne) {
    const CPacket ten(10);
    EXPECT_TRUE(CPacket(ten, 9, 1));
    EXPECT_FALSE(CPacket(ten, 10, 0));
    EXPECT_FALSE(CPacket(ten, 5, 6));
    // 5 + SIZE_MAX - 2 wraps to 2, so a check of the sum against 10 would let it through.
    EXPECT_FALSE(CPacket(ten, 5, SIZE_MAX - 2));
    EXPECT_FALSE(CPacket(CPacket(), 0, 0));
    EXPECT_FALSE(CPacket(SIZE_MAX));
    EXPECT_FALSE(CPacket(1, SIZE_MAX));

    CPacket empty;
    EXPECT_EQ(empty.data(), nullptr);
    EXPECT_EQ(empty.append({ten.data(), 1}), 0u);
    EXPECT_FALSE(empty.setLength(0));
}

TEST(Packet, ACallersBufferIsGivenBackOnce) {
    std::uint8_t buffer[4] = {};
    int released = 0;
    {
        CPacket packet(buffer, 4, 0, [&](std::uint8_t* data, std::size_t length) {
            EXPECT_EQ(data, buffer);
            EXPECT_EQ(length, 4u);
            ++released;
        });
        packet.setLength(1);
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([part = CPacket(packet, 0, 1)] {
                for (int n = 0; n < 1000; ++n) CPacket copy(part);
            });
        // The threads may hold the last references now. Their vector was declared after the packet
        // and joins them at the end of this block, before released is read.
        packet = CPacket();
    }
    EXPECT_EQ(released, 1);

    // No room can be had for so many extra bytes, yet the buffer is given back: the release
    // function is called also when the packet comes to nothing.
    CPacket(buffer, 4, SIZE_MAX, [&](std::uint8_t*, std::size_t) { ++released; });
    EXPECT_EQ(released, 2);
}

TEST(FifoMemPool, TakesBehindTheLastAndWraps) {
    CFIFOMemPool pool(160);
    std::uint8_t* a = pool.Alloc(64);
    std::uint8_t* b = pool.Alloc(63);
    EXPECT_EQ(b, a + 64);
    pool.Free(b);
    EXPECT_EQ(pool.Alloc(64), b);  // the newest can be given back at once
    pool.Free(a);
    // Only 32 bytes are left behind b, so 48 wrap to a's place.
    EXPECT_EQ(pool.Alloc(48), a);
    pool.Free(b);
    // The 16 bytes left of a's 64 join the 64 of b.
    EXPECT_EQ(pool.Alloc(64), a + 48);
}

TEST(FifoMemPool, ALargeRequestSetsTheSizeOfLaterBlocks) {
    CFIFOMemPool pool(64);
    EXPECT_NE(pool.Alloc(16), nullptr);
    // The new block takes twice the request, 3200 bytes, so a second 1600 fits right behind.
    std::uint8_t* large = pool.Alloc(1600);
    EXPECT_EQ(pool.Alloc(1600), large + 1600);
    std::uint8_t* next = pool.Alloc(64);  // a third block, of 3200 bytes again
    EXPECT_EQ(pool.Alloc(3136), next + 64);
    EXPECT_EQ(pool.Alloc(SIZE_MAX), nullptr);
}

// Bytes that are live twice would show in somebody's pattern; ranges lost for ever would make it grow.
TEST(FifoMemPool, NeverHandsOutLiveMemoryWhateverTheOrder) {
    struct Live {
        std::uint8_t* address;
        std::size_t length;
        std::uint8_t pattern;
    };
    for (unsigned seed = 0; seed < 20; ++seed) {
        std::mt19937 random(seed);
        const auto below = [&](std::size_t limit) { return random() % limit; };
        CFIFOMemPool pool(4096);
        std::vector<Live> live;
        std::vector<std::uint8_t*> seen;
        for (int step = 0; step < 5000; ++step) {
            if (live.size() < 40 && below(5) < 3) {
                const std::size_t length = 1 + below(300);
                const auto pattern = static_cast<std::uint8_t>(random());
                std::uint8_t* address = pool.Alloc(length);
                ASSERT_EQ(reinterpret_cast<std::uintptr_t>(address) % 16, 0u);
                std::memset(address, pattern, length);
                live.push_back({address, length, pattern});
                seen.push_back(address);
            } else if (!live.empty()) {
                // Two out of three times the oldest goes, otherwise one picked at random, which
                // leaves gaps between live ranges.
                const auto at = live.begin() + static_cast<std::ptrdiff_t>(below(3) ? 0 : below(live.size()));
                ASSERT_TRUE(std::all_of(at->address, at->address + at->length,
                                        [&](std::uint8_t byte) { return byte == at->pattern; }))
                    << "seed " << seed << " step " << step;
                pool.Free(at->address);
                // Giving an address back again must change nothing.
                pool.Free(at->address);
                live.erase(at);
            }
        }
        std::sort(seen.begin(), seen.end());
        seen.erase(std::unique(seen.begin(), seen.end()), seen.end());
        // Addresses are multiples of 16, so a block of 4096 has at most 256 of them, four blocks
        // 1024.
        EXPECT_LE(seen.size(), 4u * 4096 / 16) << "more than four blocks for less than two";
    }
}
