/*
 * Checks that pictures leaving a decoder in another order than they entered get the right time
 * stamps, and that lost ones are given up. A small Decoder hands frames in through OnFrame and Add
 * and brings chosen ones out through Of, OnPicture and TakeStamp. The tests then compare the
 * stamps, the distance at which a frame is overdue, and the oldest frame still awaited.
 */
#include "qzplay/Src/PlayGraph/AwaitedPictures.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "qzplay/Src/VideoDecode/IVideoDecode.h"

namespace {

using namespace qzplay;

constexpr int kKey = VideoSubType::Key, kP = VideoSubType::Predicted, kB = VideoSubType::Bidirectional;

// A decoder that is told which picture comes out. Frames are named by their place in the order of decoding.
class Decoder {
public:
    void decode(int subType, std::uint32_t stamp) {
        SP_FRAME_INFO frame{};
        frame.subType = subType;
        frame.timeStamp = stamp;
        frame.frameRate = 25;
        // The step from the last stamp is taken unsigned and then made signed, so 40 after 120
        // gives -80. The first frame has no predecessor, which count_ > 0 tells; its step is just
        // its own stamp.
        pictures.OnFrame(frame, static_cast<int>(stamp - last_), count_ > 0);
        last_ = stamp;
        FrameNode node;
        node.number = count_;
        node.frame = frame;
        // Frame n lies in place n % kCapacity, and show() finds it by the same sum. A frame can
        // thus be shown only until kCapacity later ones have been decoded.
        RefFrame& reference = pool_[static_cast<std::size_t>(count_++ % CRefFramePool::kCapacity)];
        reference.index = static_cast<int>(&reference - pool_.data());
        pictures.Add({node, &reference});
    }
    // Gives the time stamp with which it comes out.
    std::uint32_t show(int number, bool isLive = false) {
        VideoDecodeOutput output;
        output.poolIndex = number % CRefFramePool::kCapacity;
        auto& slot = pictures.Of(output);
        pictures.OnPicture(slot, isLive);
        pictures.TakeStamp(slot);
        slot.sequence = -1;
        return slot.node.frame.timeStamp;
    }

    CAwaitedPictures pictures;

private:
    std::array<RefFrame, CRefFramePool::kCapacity> pool_;
    int count_ = 0;
    std::uint32_t last_ = 0;
};

TEST(AwaitedPictures, ComeOutWithTheTimeOfTheirTurn) {
    struct Frame {
        int subType;
        std::uint32_t stamp;
    };
    struct Case {
        const char* name;
        std::vector<Frame> decoded;
        std::vector<int> out;
        std::vector<std::uint32_t> stamps;
    };
    // In the first case picture 2 went in with 80 but comes out second, so it gets 40, and picture
    // 1 gets 120. In the second, picture 2 is lost and its 40 goes with it. In the third, the new
    // 0 must not overtake 5080.
    for (const Case& c : {
             Case{"stamped as they come",
                  {{kKey, 0}, {kP, 40}, {kB, 80}, {kB, 120}, {kP, 160}},
                  {0, 2, 3, 1, 4},
                  {0, 40, 80, 120, 160}},
             {"stamped as they are shown, and one is lost",
              {{kKey, 0}, {kP, 120}, {kB, 40}, {kB, 80}, {kP, 160}},
              {0, 3, 1, 4},
              {0, 80, 120, 160}},
             {"a camera that connects again",
              {{kKey, 5000}, {kP, 5040}, {kB, 5080}, {kKey, 0}, {kP, 40}},
              {0, 2, 1, 3, 4},
              {5000, 5040, 5080, 0, 40}},
         }) {
        SCOPED_TRACE(c.name);
        Decoder decoder;
        for (const Frame& frame : c.decoded) decoder.decode(frame.subType, frame.stamp);
        std::vector<std::uint32_t> stamps;
        for (const int number : c.out) stamps.push_back(decoder.show(number));
        EXPECT_EQ(stamps, c.stamps);
    }
}

// Sound waits for them no longer than that.
TEST(AwaitedPictures, AreOverdueWhenAllBeforeCameSooner) {
    constexpr int kDelay = 3;
    for (const bool isLive : {false, true}) {
        SCOPED_TRACE(isLive);
        Decoder decoder;
        const auto wait = [&] { return decoder.pictures.Newest() - decoder.pictures.Overdue(); };
        int number = 0;
        for (; number < 30; ++number) {
            decoder.decode(kP, 0);
            if (number >= kDelay) decoder.show(number - kDelay, isLive);
            if (number == 20) {
                EXPECT_GT(wait(), 20) << "too few have shown how long it takes";
            }
        }
        EXPECT_EQ(wait(), kDelay + 2);
        for (int late = 0; late < 20; ++late) decoder.decode(kP, 0);
        // number is 30 here, the first of the 20 late frames, and the newest is 49. It comes out
        // 19 behind, which widens the wait to 21 unless the stream is live.
        decoder.show(number, isLive);
        EXPECT_EQ(wait(), isLive ? kDelay + 2 : 19 + 2);
        decoder.pictures.BeginJump();
        EXPECT_GT(wait(), 20 + 2);
    }
}

// What was decoded before a picture comes out before it, but where B pictures overtake.
TEST(AwaitedPictures, AreNoLongerAwaitedBehindLaterOnes) {
    Decoder decoder;
    for (const int subType : {kKey, kP, kB, kP, kP}) decoder.decode(subType, 0);
    VideoDecodeOutput failed;
    failed.poolIndex = kOldestFrame;
    const auto oldest = [&] { return decoder.pictures.OfFailed(failed).node.number; };
    EXPECT_EQ(oldest(), 0);
    decoder.show(0);
    decoder.show(2);
    // Picture 2 is a B picture, so picture 1 may still follow it. Picture 3 is none, and once it
    // is out, 1 is given up.
    EXPECT_EQ(oldest(), 1);
    decoder.show(3);
    EXPECT_EQ(oldest(), 4);
    EXPECT_EQ(decoder.pictures.Find(1), nullptr);
    EXPECT_NE(decoder.pictures.Find(4), nullptr);
}

}  // namespace
