// What is heard of recorders' records, sample by sample: from the beginning, after jumps, and where the
// camera has taken few pictures or none.

#include <gtest/gtest.h>

#include <set>
#include <unordered_map>

#include "qzplay/Src/PlayGraph/tests/SyncPlayer.h"
#include "testkit/RecordWithSound.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

constexpr int kRate = testkit::kSoundRate;

// "1000-3000 at 0": ms of the record, and when they were heard.
std::string tell(std::vector<Speaker::Stretch> heard, std::int64_t start) {
    // Eight samples in a row are enough of a sign to look up the place in the record from which
    // they come.
    constexpr std::size_t kKnown = 8;
    const auto signOf = [](const std::int16_t* samples) {
        std::uint64_t sign = 0;
        // Unsigned numbers wrap around here, which is well defined. The cast keeps a negative
        // sample from filling the upper bits.
        for (std::size_t i = 0; i < kKnown; ++i)
            sign = sign * 0x9E3779B97F4A7C15 + static_cast<std::uint16_t>(samples[i]);
        return sign;
    };
    // Made at the first call and kept for the later ones, as 80 seconds are many samples. The
    // longest record below has 75 seconds. Where the same eight samples come twice, `emplace`
    // keeps the earlier place.
    static const auto places = [&] {
        std::vector<std::int16_t> samples;
        for (std::int64_t i = 0; i < std::int64_t{80} * kRate; ++i) samples.push_back(testkit::sampleAt(i));
        std::unordered_map<std::uint64_t, std::int64_t> found;
        for (std::size_t i = 0; i + kKnown <= samples.size(); ++i)
            found.emplace(signOf(&samples[i]), static_cast<std::int64_t>(i));
        return found;
    }();
    std::string told;
    for (const auto& [begin, samples] : heard) {
        for (std::size_t at = 0; at + kKnown <= samples.size();) {
            const auto place = places.find(signOf(&samples[at]));
            if (place == places.end()) {
                // Nothing of the record begins at this sample, as in silence, so the search goes
                // on one sample later.
                ++at;
                continue;
            }
            std::size_t length = 0;
            // From the place that was found, the stretch lasts as long as each sample is the one
            // that has to follow. One sample lost or put in ends it, and what comes behind is told
            // as a stretch of its own. So a text with a single stretch means that the sound ran
            // through without a break.
            while (at + length < samples.size() &&
                   samples[at + length] ==
                       testkit::sampleAt(place->second + static_cast<std::int64_t>(length)))
                ++length;
            const auto ms = [](std::int64_t samples) { return samples * 1000 / kRate; };
            // `begin` is in µs, `at` counts samples from there. A stretch that begins 500'000 µs
            // after `start` and is recognised half a second of samples later is told as "at 1000".
            told += (told.empty() ? "" : ", ") + std::to_string(ms(place->second)) + "-" +
                    std::to_string(ms(place->second + static_cast<std::int64_t>(length))) + " at " +
                    std::to_string((begin - start) / 1000 + ms(static_cast<std::int64_t>(at)));
            at += length;
        }
    }
    return told;
}

TEST(HeardRecord, BeginsWithItsFirstSample) {
    struct Case {
        int rate, piece;   // pictures a second, ms of sound
        int decoding = 0;  // µs a picture
    };
    const testkit::TempFolder folder;
    for (const Case& c : {Case{1, 40},
                          {1, 1000},
                          {1, 1000, 20'000},
                          {5, 200},
                          {5, 40, 20'000},
                          {5, 200, 20'000},
                          {12, 40},
                          {25, 40}}) {
        SCOPED_TRACE(std::to_string(c.rate) + " pictures a second, pieces of " + std::to_string(c.piece) +
                     " ms, decoded in " + std::to_string(c.decoding) + " µs");
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(c.rate, 10, {}, c.piece));
        SyncPlayer sync;
        if (c.decoding > 0) sync.decodeSlowly(c.decoding);
        sync.player.open(folder / "record.zav");
        const std::int64_t start = sync.player.clock.Now();
        sync.player.play();
        ASSERT_TRUE(sync.player.waitForEnd());
        const std::string heard = tell(sync.speaker.heard(), start);
        // When the sound began may differ with the speed of decoding, so the number behind "at" is
        // cut off: "0-10000 at 40" becomes "0-10000 at". What must hold is that all ten seconds
        // came in one piece.
        EXPECT_EQ(heard.substr(0, heard.rfind(' ')), "0-10000 at");
    }
}

// A camera whose cable was cut goes on listening. Nothing of that is lost, and time goes on with it.
TEST(HeardRecord, GoesOnWithoutPictures) {
    struct Case {
        float speed;
        int from, to;  // seconds without pictures
        int rate = 25;
    };
    constexpr int kSeconds = 50;
    const testkit::TempFolder folder;
    // Where `to` is the length of the record, the pictures don't come back at all and sound alone
    // leads to the end.
    for (const Case& c : {Case{1, 5, 45},
                          {1, 5, kSeconds},
                          {1, 5, 20, 1},
                          {1, 5, 45, 5},
                          {1, 5, 20, 12},
                          {0.8F, 5, 9},
                          {0.8F, 5, kSeconds},
                          {1.2F, 5, kSeconds}}) {
        SCOPED_TRACE(std::to_string(c.speed) + " from " + std::to_string(c.from) + " to " +
                     std::to_string(c.to) + ", " + std::to_string(c.rate) + " pictures a second");
        std::set<int> dark;
        for (int second = c.from; second < c.to; ++second) dark.insert(second);
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(c.rate, kSeconds, dark));
        SyncPlayer sync;
        GraphPlayer& player = sync.player;
        player.open(folder / "record.zav");
        const std::int64_t start = player.clock.Now();
        // This is the second within its minute, which is the whole time as long as records here
        // stay shorter than 60 seconds.
        const auto secondNow = [&] {
            VEXO_TIME_STATE told{};
            player.info.QueryInfo(VEXO_QUERY_TIME_EX, &told, sizeof told, nullptr);
            return told.time.second;
        };
        int most = 0;  // by which the time that is told is wrong
        // Called once for each second of the clock, with `next` being the time of the call. At
        // speed 0.8 the third call has 3 s on the clock and 2.4 s played, so second 2 is expected.
        // It runs on the thread of the clock while no tick is under way.
        player.clock.callAt(start + 1'000'000, [&, next = start + 1'000'000]() mutable {
            const double played = static_cast<double>(next - start) / 1e6 * c.speed;
            // Behind the end of the record the time stands still, so nothing is compared there.
            if (played < kSeconds) most = std::max(most, std::abs(secondNow() - static_cast<int>(played)));
            return next += 1'000'000;
        });
        player.play();
        player.graph.SetPlaySpeed(c.speed);
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_LE(most, 1);
        EXPECT_GE(secondNow(), kSeconds - 2);
        const auto heard = sync.speaker.heard();
        // At another speed the samples aren't those of the record any more, so `tell` wouldn't
        // find them. There the length has to do.
        if (c.speed == 1) {
            EXPECT_EQ(tell(heard, start), "0-50000 at 0");
        }
        ASSERT_EQ(heard.size(), 1U);
        // 50 seconds at 0.8 have to last 62.5 seconds, and at 1.2 about 41.7.
        EXPECT_NEAR(static_cast<double>(heard[0].samples.size()) / kRate, kSeconds / c.speed, 0.1);
    }
}

TEST(HeardRecord, PicturesComeBackWithTheirSound) {
    const testkit::TempFolder folder;
    for (const int rate : {1, 5, 12, 25}) {
        for (const int gap : {2, 3, 5, 15}) {
            SCOPED_TRACE(std::to_string(rate) + " pictures a second, none for " + std::to_string(gap) + " s");
            std::set<int> dark;
            for (int second = 4; second < 4 + gap; ++second) dark.insert(second);
            // Four seconds with pictures, the gap, and three seconds with pictures again: a gap of
            // 2 makes 9 seconds.
            testkit::writeFile(folder / "record.zav", testkit::recordWithSound(rate, gap + 7, dark));
            SyncPlayer sync;
            sync.player.open(folder / "record.zav");
            const std::int64_t start = sync.player.clock.Now();
            sync.player.play();
            ASSERT_TRUE(sync.player.waitForEnd());
            EXPECT_EQ(tell(sync.speaker.heard(), start), "0-" + std::to_string(gap + 7) + "000 at 0");
            // Every other picture is a bright one.
            const Times flashes = sync.flashes();
            // Pictures stop at 4 seconds, so the first flash from there on belongs to those that
            // have come back.
            const auto first = std::ranges::lower_bound(flashes, start + 4'000'000);
            ASSERT_NE(first, flashes.end());
            const std::int64_t late = *first - start - (4 + gap) * 1'000'000;
            EXPECT_GE(late, -40'000);
            // The first picture behind the gap may be a dark one, and then the flash comes one
            // picture later. At 5 pictures a second that allows 200 ms, and 40 ms on top.
            EXPECT_LE(late, 1'000'000 / rate + 40'000);
        }
    }
}

// Whoever jumps there begins at that moment, however he names it.
TEST(HeardRecord, IsHeardFromAMomentWithoutPictures) {
    struct Call {
        const char* name;
        int (*jump)(GraphPlayer& player, int second);
    };
    // The record begins at nine o'clock, so second 67 is 9:01:07.
    const auto byDate = [](GraphPlayer& player, int second) {
        const VEXO_TIME time{2024, 3, 15, 9, second / 60, second % 60, 0};
        return player.position.SetPlayedAbsTime(&time);
    };
    const auto byTime = [](GraphPlayer& player, int second) {
        return player.position.SetPlayedTimeEx(second * 1000);
    };
    const auto byPart = [](GraphPlayer& player, int second) {
        const int whole = player.graph.Get<CFileStreamSource>().GetFileTimeMs();
        // One ms is added so that rounding in `float` doesn't end just before the second that is
        // meant.
        return player.position.SetPlayPos(static_cast<float>(second * 1000 + 1) / static_cast<float>(whole));
    };
    struct Case {
        int rate, end, seconds;  // pictures a second; of the time without them; of the record
        std::vector<int> targets;
    };
    const testkit::TempFolder folder;
    // All targets lie in the dark time, which begins at second 8. Those from 60 on also cross into
    // the next minute.
    for (const Case& c : {Case{25, 14, 20, {9, 12}},
                          {25, 20, 20, {9, 12}},
                          {1, 23, 30, {9, 20}},
                          {5, 68, 75, {9, 67}},
                          {12, 68, 75, {40}},
                          {25, 68, 75, {40}}}) {
        std::set<int> dark;
        for (int second = 8; second < c.end; ++second) dark.insert(second);
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(c.rate, c.seconds, dark));
        for (const int target : c.targets) {
            for (const Call& call : {Call{"date", byDate}, {"time", byTime}, {"part", byPart}}) {
                if (call.jump == byPart && c.end == c.seconds)
                    continue;  // parts count up to the last picture
                SCOPED_TRACE("by " + std::string(call.name) + " to " + std::to_string(target) +
                             ", dark up to " + std::to_string(c.end) + ", " + std::to_string(c.rate) +
                             " pictures a second");
                SyncPlayer sync;
                GraphPlayer& player = sync.player;
                player.open(folder / "record.zav");
                const std::int64_t start = player.clock.Now();
                int told = 0;
                // The first call, at 3.5 s, jumps and asks to be called again half a second later.
                // The second call reads the time. By then half a second has been played from the
                // target, so the second that is told must still be the target's own.
                player.clock.callAt(start + 3'500'000, [&, hasJumped = false]() mutable {
                    if (std::exchange(hasJumped, true)) {
                        CPlayInfo::TimeInfo info;
                        player.info.GetTimeInfo(&info);
                        told = static_cast<int>(info.current % 60);
                        return kNoTick;
                    }
                    EXPECT_EQ(call.jump(player, target), 1);
                    return start + 4'000'000;
                });
                player.play();
                ASSERT_TRUE(player.waitForEnd());
                // For target 9 in a record of 20 seconds: "0-3500 at 0, 9000-20000 at 3500". The
                // sound goes on at the very moment of the jump, without waiting for a picture.
                EXPECT_EQ(tell(sync.speaker.heard(), start), "0-3500 at 0, " + std::to_string(target) +
                                                                 "000-" + std::to_string(c.seconds) +
                                                                 "000 at 3500");
                EXPECT_EQ(told, target % 60);
            }
        }
    }
}

// Plays up to a pause after so many ms, does something there, and tells what is heard from then on.
template <typename Act>
std::string heardBehindPause(const std::filesystem::path& record, int pause, Act act) {
    SyncPlayer sync;
    GraphPlayer& player = sync.player;
    player.open(record);
    const std::int64_t start = player.clock.Now();
    bool isPaused = false;
    // This is called between two ticks, so nothing is being shown or heard and a plain pause is
    // enough. With kNoTick it isn't called again.
    player.clock.callAt(start + pause * 1000, [&] {
        player.position.Pause(1);
        player.note([&] { isPaused = true; });
        return kNoTick;
    });
    player.play();
    // `act` belongs to the thread of the test and must find play at rest, so it waits for the
    // pause.
    EXPECT_TRUE(player.waitFor([&] { return isPaused; }));
    act(player.position);
    player.position.Pause(0);
    EXPECT_TRUE(player.waitForEnd());
    const std::string heard = tell(sync.speaker.heard(), start);
    const std::size_t last = heard.rfind(", ");
    // Of "0-12100 at 0, 7000-13000 at 12100" this leaves "7000-13000". If the sound ran on without
    // a jump there is one stretch, and it is given whole, with its "at".
    return last == std::string::npos ? heard : heard.substr(last + 2, heard.rfind(" at") - last - 2);
}

TEST(HeardRecord, GoesOnWithThePictureThatIsShown) {
    struct Case {
        const char* name;
        int (*go)(CPlayPosition& position);
        int time = -1;  // ms that are heard first, where the picture doesn't tell
    };
    const testkit::TempFolder folder;
    for (const int rate : {1, 5, 12, 25}) {
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(rate, 13, {8, 9, 10}));
        for (const Case& c :
             {Case{"a step back", [](CPlayPosition& position) { return position.OneByOneBack(); }},
              {"a jump by time", [](CPlayPosition& position) { return position.SetPlayedTimeEx(7000); }},
              {"a jump into the dark", [](CPlayPosition& position) { return position.SetPlayedTimeEx(9200); },
               9200},
              {"a step back over it", [](CPlayPosition& position) {
                   // Second 11 is where pictures begin again, so the step back from there has to
                   // lead over three dark seconds.
                   position.SetPlayedTimeEx(11'000);
                   return position.OneByOneBack();
               }}}) {
            SCOPED_TRACE(std::string(c.name) + ", " + std::to_string(rate) + " pictures a second");
            int shown = 0;
            const std::string heard =
                heardBehindPause(folder / "record.zav", 12'100, [&](CPlayPosition& position) {
                    EXPECT_EQ(c.go(position), 1);
                    // Asked while still paused, as the time goes on afterwards. In the dark no
                    // picture tells it, so the target itself counts.
                    shown = c.time < 0 ? position.GetPlayedTimeEx() : c.time;
                });
            constexpr int kPiece = 40;  // that of the picture stands behind it
            // The time is rounded up to the next whole piece: 7917 gives 7920, while 7000 stays as
            // it is.
            EXPECT_EQ(heard, std::to_string((shown + kPiece - 1) / kPiece * kPiece) + "-13000");
        }
    }
}

TEST(HeardRecord, AStepLeadsOverATimeWithoutPictures) {
    const testkit::TempFolder folder;
    std::set<int> dark;
    for (int second = 8; second < 68; ++second) dark.insert(second);
    testkit::writeFile(folder / "record.zav", testkit::recordWithSound(25, 70, dark));
    const auto step = [](int result, int time) {
        // The values are copied, since the function that is returned is called after `step` has
        // ended.
        return [=](CPlayPosition& position) {
            EXPECT_EQ(position.OneByOne(), result);
            EXPECT_NEAR(position.GetPlayedTimeEx(), time, 100);
        };
    };
    // The pause lies in the dark at 10.5 s, and the next picture is the one at 68 s.
    EXPECT_EQ(heardBehindPause(folder / "record.zav", 10'500, step(1, 68'000)), "68000-70000");
    // Where none follows, the rest of the sound isn't left out for it.
    testkit::writeFile(folder / "record.zav", testkit::recordWithSound(25, 60, dark));
    const std::string heard = heardBehindPause(folder / "record.zav", 10'500, step(0, 10'500));
    // Whether the sound went on in the same stretch or in a new one is left open, so just its end
    // is compared.
    EXPECT_EQ(heard.substr(heard.find('-'), 6), "-60000") << heard;
}

TEST(HeardRecord, GoesOnWhereAJumpLeads) {
    const testkit::TempFolder folder;
    for (const int rate : {1, 5, 12, 25}) {
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(rate, 16));
        for (const auto& [distance, pause] :
             {std::pair{-6, 0}, {-1, 0}, {1, 0}, {6, 0}, {-1, 2000}, {4, 2000}}) {
            SCOPED_TRACE(std::to_string(rate) + " pictures a second, by " + std::to_string(distance) +
                         ", pause " + std::to_string(pause));
            SyncPlayer sync;
            GraphPlayer& player = sync.player;
            player.open(folder / "record.zav");
            const std::int64_t start = player.clock.Now();
            constexpr int kJump = 7'500;
            const int target = 7 + distance;
            // With a pause this is called twice: first it pauses and jumps, and `pause` ms later
            // it lets play go on. Without one, the first call jumps in full play and gives
            // kNoTick, so there is no second.
            player.clock.callAt(start + kJump * 1000, [&, hasJumped = false]() mutable {
                if (std::exchange(hasJumped, true)) {
                    player.position.Pause(0);
                    return kNoTick;
                }
                if (pause > 0) player.position.Pause(1);
                const VEXO_TIME time{2024, 3, 15, 9, 0, target, 0};
                EXPECT_EQ(player.position.SetPlayedAbsTime(&time), 1);
                return pause > 0 ? start + (kJump + pause) * 1000 : kNoTick;
            });
            player.play();
            ASSERT_TRUE(player.waitForEnd());
            // A distance of -1 with a pause of 2000 leads to second 6: "0-7500 at 0, 6000-16000 at
            // 9500". The pause moves the moment at which the sound goes on, but not the place.
            EXPECT_EQ(tell(sync.speaker.heard(), start), "0-7500 at 0, " + std::to_string(target) +
                                                             "000-16000 at " + std::to_string(kJump + pause));
        }
    }
}

}  // namespace
