/*
 * Checks which decoded pictures reach the screen after play has begun, jumped or turned round. For
 * each case the choice is begun, told of all frames in the order of decoding, and then asked about
 * the pictures in the order in which they come out. The two orders differ with bidirectional
 * frames, and a damaged frame doesn't come out at all.
 */
#include "qzplay/Src/PlayGraph/PictureChoice.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using namespace qzplay;

constexpr int kKey = VideoSubType::Key, kP = VideoSubType::Predicted, kB = VideoSubType::Bidirectional;
constexpr int kPlay = FrameMode::Play, kDecode = FrameMode::Decode, kTarget = FrameMode::Target;

// A frame is named by its place in the order of decoding.
struct Frame {
    int subType, mode;
};

TEST(PictureChoice, ShowsWhatPlayGoesOnWith) {
    struct Case {
        const char* name;
        int direction;
        std::vector<Frame> decoded;
        std::vector<int> out;  // as their pictures come out
        std::vector<int> shown;
        // Where play goes on from, if a step has left a picture on the screen. That picture is
        // shown again: from 1 the result is 1, 2.
        std::optional<PictureId> from = std::nullopt;
    };
    const int forward = PlayDirection::Forward, backward = PlayDirection::Backward;
    // Being decoded for play isn't enough to be shown. Forward, frame 2 in the case with a
    // bidirectional one is meant for play but comes out before target 1, so it is left out.
    // Backward, the key frame of the next group is decoded just because frame 3 needs it, and
    // stays hidden.
    for (const Case& c : {
             Case{"from the beginning", forward, {{kKey, kPlay}, {kP, kPlay}}, {0, 1}, {0, 1}},
             Case{"not before the target",
                  forward,
                  {{kKey, kDecode}, {kP, kDecode}, {kP, kTarget}, {kP, kPlay}},
                  {0, 1, 2, 3},
                  {2, 3}},
             Case{"the next one for a target that is damaged",
                  forward,
                  {{kKey, kDecode}, {kP, kTarget}, {kP, kPlay}},
                  {0, 2},
                  {2}},
             Case{"no bidirectional one that overtakes the target",
                  forward,
                  {{kKey, kDecode}, {kP, kTarget}, {kB, kPlay}, {kP, kPlay}},
                  {0, 2, 1, 3},
                  {1, 3}},
             Case{"from the picture that a step has left",
                  forward,
                  {{kKey, kPlay}, {kP, kPlay}, {kP, kPlay}},
                  {0, 1, 2},
                  {1, 2},
                  PictureId{1, 1}},
             Case{"a group up to the target",
                  backward,
                  {{kKey, kPlay}, {kP, kPlay}, {kP, kTarget}},
                  {0, 1, 2},
                  {0, 1, 2}},
             Case{"a group with what leads the next one",
                  backward,
                  {{kKey, kPlay}, {kP, kPlay}, {kKey, kDecode}, {kB, kPlay}},
                  {0, 1, 3, 2},
                  {0, 1, 3}},
         }) {
        SCOPED_TRACE(c.name);
        CPictureChoice choice;
        choice.Begin(c.from);
        std::vector<CPictureChoice::Frame> frames;
        for (const Frame& frame : c.decoded) {
            // The place in the order of decoding serves as number, as both parts of the id and as
            // index for the pictures that come out.
            const int number = static_cast<int>(frames.size());
            frames.push_back({number, {number, number}, frame.subType, c.direction, frame.mode});
            // All frames are announced before the first picture is asked about, as a decoder takes
            // in frames ahead of what it gives out.
            choice.OnDecoding(frames.back());
        }
        std::vector<int> shown;
        for (const int number : c.out)
            if (choice.IsShown(frames[static_cast<std::size_t>(number)])) shown.push_back(number);
        EXPECT_EQ(shown, c.shown);
    }
}

}  // namespace
