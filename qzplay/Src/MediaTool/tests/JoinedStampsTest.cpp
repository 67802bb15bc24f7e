/*
 * Plays 90 s of pictures and sound, 40 ms apart, through a new CJoinedStamps for each case of a
 * table: gaps, clocks that are set, sound that is ahead or late. Frames are stamped as such a
 * recorder would do it, and Next has to turn that into one even time line. Pictures come before
 * the sound of the same moment, since the first picture gives the zero from which the test counts.
 */
#include "qzplay/Src/MediaTool/JoinedStamps.h"

#include <gtest/gtest.h>

#include <functional>

#include "infra/Utils/PackedTime.h"

namespace qzplay {
namespace {

constexpr int kSecond = 1000, kInterval = 40;  // ms, of pictures and sound
constexpr int kLength = 90 * kSecond;          // longer than 16 bits
constexpr int kChange = 30 * kSecond;

TEST(JoinedStamps, AreOfOneClock) {
    const auto truly = [](int time) { return time; };
    // From kChange on the clock is off by this many seconds while frames keep coming every 40 ms,
    // so the joined stamps must not jump with it.
    const auto setBy = [](int seconds) {
        return [=](int time) { return time < kChange ? time : time + seconds * kSecond; };
    };
    struct Case {
        const char* name;
        std::function<int(int)> clock;  // the recorder's, which also dates the frames
        int pause = 0;                  // in which nothing comes, from kChange on
        std::function<int(int)> stamp = [](int clock) { return clock; };
        int soundPause = 0;  // longer than that of the pictures
        int soundClock = 0;  // its stamps are ahead
        int soundLate = 0;   // it comes so much later than the pictures of its time
        int streamType = StreamType::QZAV;
    };
    const auto same = [](int clock) { return clock; };
    for (const Case& c :
         {Case{"as told", truly}, Case{"5 s are missing", truly, 5 * kSecond},
          Case{"40 s are missing", truly, 40 * kSecond}, Case{"50 s are missing", truly, 50 * kSecond},
          Case{"a pause", setBy(600)}, Case{"set back a little", setBy(-2)}, Case{"set back", setBy(-10)},
          Case{"set back by more than stamps hold", setBy(-3600)},
          Case{"stamps begin anew each second", truly, 0, [](int clock) { return clock % kSecond; }},
          Case{"sound is missing", truly, 0, same, 40 * kSecond},
          Case{"sound counts from 5 s earlier", truly, 0, same, 0, 5 * kSecond},
          Case{"from 5 s later", truly, 0, same, 0, -5 * kSecond},
          Case{"from 32 s earlier", truly, 0, same, 0, 32 * kSecond},
          Case{"from 23 s earlier, and some is missing", truly, 5 * kSecond, same, 12 * kSecond,
               23 * kSecond},
          Case{"from 23 s earlier, and the clock is set", setBy(-3600), 0, same, 0, 23 * kSecond},
          Case{"sound comes 3 s late", truly, 0, same, 0, 0, 3 * kSecond},
          Case{"so it does in a film", truly, 0, same, 0, 0, 3 * kSecond, StreamType::TS}}) {
        SCOPED_TRACE(c.name);
        const std::int64_t start = Quzon::Infra::toSeconds({2024, 3, 15, 9, 0, 0, 0});
        CJoinedStamps stamps;
        std::uint32_t first = 0;
        for (int time = 0; time < kLength; time += kInterval) {
            if (time >= kChange && time < kChange + c.pause) continue;
            for (const int type : {FrameType::Video, FrameType::Audio}) {
                const bool isSound = type == FrameType::Audio;
                if (isSound && time >= kChange && time < kChange + c.soundPause) continue;
                // Late sound is expected at the time when it was made, not when it came; what
                // would be from before the start is left out.
                const int made = isSound ? time - c.soundLate : time;
                if (made < 0) continue;
                // The offset lets the whole seconds of frame.time change between those of the
                // loop: at 680 ms the clock shows 6000.
                const int clock = c.clock(made) + 5320;
                SP_FRAME_INFO frame;
                frame.type = type;
                frame.streamType = c.streamType;
                frame.frameRate = kSecond / kInterval;
                // Numbers follow the loop's time, so missing frames leave a jump in them, while a
                // clock that is set leaves none.
                frame.number = time / kInterval + 1;
                frame.timeStamp = static_cast<std::uint32_t>(c.stamp(clock) + (isSound ? c.soundClock : 0));
                // Only 16 bits remain, so stamps start again after 65,536 ms: 70,000 becomes 4464.
                if (c.streamType == StreamType::QZAV) frame.timeStamp &= UINT16_MAX;
                frame.time = Quzon::Infra::toTime(start + clock / kSecond).value();
                const std::uint32_t stamp = stamps.Next(frame);
                if (time == 0 && type == FrameType::Video) first = stamp;
                // Unsigned subtraction keeps the difference right wherever the first stamp lies.
                ASSERT_EQ(stamp - first, static_cast<std::uint32_t>(made)) << time;
            }
        }
    }
}

}  // namespace
}  // namespace qzplay
