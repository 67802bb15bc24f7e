/*
 * Checks that CPackedFrames gives back each frame exactly as it was added, both for an orderly
 * recording and for random field values. Each set is read right after each Add, then once more by
 * number, and at last in part through Visit.
 */
#include "streamparser/Src/FileAnalzyer/PackedFrames.h"

#include <gtest/gtest.h>

#include <random>

#include "infra/Records/FrameRecord.h"

using namespace Quzon::StreamParser;

namespace {

using Frame = CPackedFrames::Frame;

// Pictures and sound, as cameras send them.
std::vector<Frame> recording(int seconds) {
    std::vector<Frame> frames;
    std::mt19937 random(1);
    std::int64_t position = 1000;
    for (int i = 0; i < 50 * seconds; ++i) {
        // Fifty entries make a second, pictures and sound in turn. Among the pictures `subType` is
        // 0 at entries 0, 100, 200 and so on, and 1 at the others.
        const bool isPicture = i % 2 == 0;
        Frame frame{.type = static_cast<std::uint8_t>(isPicture ? FrameType::Video : FrameType::Audio)};
        frame.subType = isPicture && i % 100 > 0;
        frame.format = isPicture;
        frame.position = position;
        frame.headerLength = 40;
        frame.payloadLength = isPicture ? static_cast<int>(random() % 30000) : 320;
        frame.length = frame.headerLength + frame.payloadLength + 8;
        frame.number = i;
        frame.timeStamp = static_cast<std::uint32_t>(i) * 20;
        // Whole seconds stand above the lowest ten bits: entry 120 lies in second 2 and gets 2 <<
        // 10 = 2048.
        frame.time = static_cast<std::uint64_t>(i / 50) << 10;
        position += frame.length;
        frames.push_back(frame);
    }
    return frames;
}

// What no camera sends.
std::vector<Frame> nonsense() {
    std::vector<Frame> frames;
    std::mt19937_64 random(2);
    const auto fill = [&](auto& value) {
        // The cast cuts the random number to the width of each field, so signed fields also turn
        // negative and lengths don't fit the positions.
        value = static_cast<std::remove_cvref_t<decltype(value)>>(random());
    };
    for (int i = 0; i < 1000; ++i) {
        Frame f{.type = static_cast<std::uint8_t>(random() % 4)};
        fill(f.status), fill(f.subType), fill(f.format), fill(f.position), fill(f.length),
            fill(f.headerLength);
        fill(f.payloadLength), fill(f.number), fill(f.timeStamp), fill(f.time);
        fill(f.encryptionOffset), fill(f.encryptionLength);
        frames.push_back(f);
    }
    return frames;
}

}  // namespace

TEST(PackedFrames, GiveBackWhatTheyGot) {
    // Both sets hold 1000 frames, 50 * 20 and 1000, so the visit from 777 to 900 below lies within
    // either.
    for (const auto& frames : {recording(20), nonsense()}) {
        CPackedFrames packed;
        for (const Frame& frame : frames) {
            packed.Add(frame);
            ASSERT_EQ(packed.Read(packed.Count() - 1), frame);
        }
        ASSERT_EQ(packed.Count(), frames.size());
        for (std::size_t i = 0; i < frames.size(); ++i) ASSERT_EQ(packed.Read(i), frames[i]);
        std::size_t next = 777;
        packed.Visit(next, [&](std::size_t entry, const Frame& frame) {
            EXPECT_EQ(entry, next);
            EXPECT_EQ(frame, frames[next++]);
            // False ends the visit: after entry 899 `next` is 900, and no further entry may come.
            return next < 900;
        });
        EXPECT_EQ(next, 900u);
    }
}
