/*
 * Compares CRingBuffer with a std::deque through random writes and reads on one thread, then
 * passes numbers in order between two threads. Before Create and after Free a write has to be
 * refused.
 */
#include "qzplay/Src/KW_Platform/RingBuffer.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <thread>
#include <vector>

namespace {

using qzplay::CRingBuffer;

TEST(RingBuffer, GivesBytesBackInOrderOrNotAtAll) {
    constexpr unsigned int capacity = 13;
    CRingBuffer ring;
    EXPECT_EQ(ring.Write("a", 1), 0);
    ASSERT_EQ(ring.Create(capacity), 1);

    std::deque<std::uint8_t> model;
    std::mt19937 random(1);
    std::uint8_t next = 0;
    for (int step = 0; step < 20'000; ++step) {
        // 0 to 14 bytes, so some pieces are empty and some are too long even for an empty buffer.
        std::vector<std::uint8_t> piece(random() % (capacity + 2));
        if (random() % 2) {
            for (auto& byte : piece) byte = next++;
            // Refused bytes don't enter the model, and `next` goes on without them, so a piece
            // written in part would show.
            const bool fits = piece.size() <= capacity - model.size();
            ASSERT_EQ(ring.Write(piece.data(), piece.size()), fits);
            if (fits) model.insert(model.end(), piece.begin(), piece.end());
        } else {
            const bool enough = piece.size() <= model.size();
            ASSERT_EQ(ring.Read(piece.data(), piece.size()), enough ? static_cast<int>(piece.size()) : 0);
            if (!enough) continue;
            ASSERT_TRUE(std::equal(piece.begin(), piece.end(), model.begin()));
            model.erase(model.begin(), model.begin() + static_cast<std::ptrdiff_t>(piece.size()));
        }
    }
    ring.Free();
    EXPECT_EQ(ring.Write("a", 1), 0);
}

TEST(RingBuffer, OneThreadWritesWhileAnotherReads) {
    constexpr unsigned int pieces = 5'000;
    CRingBuffer ring;
    // 402 isn't a multiple of four, so some numbers lie across the end of the storage.
    ASSERT_EQ(ring.Create(402), 1);
    std::jthread writer([&ring] {
        for (unsigned int i = 0; i < pieces;) {
            if (ring.Write(&i, sizeof i))
                ++i;
            else
                std::this_thread::yield();
        }
    });
    for (unsigned int i = 0, got = 0; i < pieces;) {
        if (!ring.Read(&got, sizeof got)) {
            std::this_thread::yield();
            continue;
        }
        ASSERT_EQ(got, i++);
    }
}

}  // namespace
