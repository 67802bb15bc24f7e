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
    constexpr std::size_t kKnown = 8;
    const auto signOf = [](const std::int16_t* samples) {
        std::uint64_t sign = 0;
        for (std::size_t i = 0; i < kKnown; ++i)
            sign = sign * 0x9E3779B97F4A7C15 + static_cast<std::uint16_t>(samples[i]);
        return sign;
    };
    static const auto places = [&] {
        std::vector<std::int16_t> samples;
        for (std::int64_t i = 0; i < std::int64_t{60} * kRate; ++i) samples.push_back(testkit::sampleAt(i));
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
                ++at;
                continue;
            }
            std::size_t length = 0;
            while (at + length < samples.size() &&
                   samples[at + length] ==
                       testkit::sampleAt(place->second + static_cast<std::int64_t>(length)))
                ++length;
            const auto ms = [](std::int64_t samples) { return samples * 1000 / kRate; };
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
        EXPECT_EQ(heard.substr(0, heard.rfind(' ')), "0-10000 at");
    }
}

// A camera whose cable was cut goes on listening. Nothing of that is lost, and time goes on with it.
TEST(HeardRecord, GoesOnWithoutPictures) {
    struct Case {
        float speed;
        int from, to;  // seconds without pictures
    };
    constexpr int kSeconds = 50;
    const testkit::TempFolder folder;
    for (const Case& c :
         {Case{1, 5, 45}, {1, 5, kSeconds}, {0.8F, 5, 9}, {0.8F, 5, kSeconds}, {1.2F, 5, kSeconds}}) {
        SCOPED_TRACE(std::to_string(c.speed) + " from " + std::to_string(c.from) + " to " +
                     std::to_string(c.to));
        std::set<int> dark;
        for (int second = c.from; second < c.to; ++second) dark.insert(second);
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(25, kSeconds, dark));
        SyncPlayer sync;
        GraphPlayer& player = sync.player;
        player.open(folder / "record.zav");
        const std::int64_t start = player.clock.Now();
        const auto secondNow = [&] {
            VEXO_TIME_STATE told{};
            player.info.QueryInfo(VEXO_QUERY_TIME_EX, &told, sizeof told, nullptr);
            return told.time.second;
        };
        int most = 0;  // by which the time that is told is wrong
        player.clock.callAt(start + 1'000'000, [&, next = start + 1'000'000]() mutable {
            const double played = static_cast<double>(next - start) / 1e6 * c.speed;
            if (played < kSeconds) most = std::max(most, std::abs(secondNow() - static_cast<int>(played)));
            return next += 1'000'000;
        });
        player.play();
        player.graph.SetPlaySpeed(c.speed);
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_LE(most, 1);
        EXPECT_GE(secondNow(), kSeconds - 2);
        const auto heard = sync.speaker.heard();
        if (c.speed == 1) {
            EXPECT_EQ(tell(heard, start), "0-50000 at 0");
        }
        ASSERT_EQ(heard.size(), 1U);
        EXPECT_NEAR(static_cast<double>(heard[0].samples.size()) / kRate, kSeconds / c.speed, 0.1);
    }
}

TEST(HeardRecord, IsHeardFromAMomentWithoutPictures) {
    const testkit::TempFolder folder;
    for (const int end : {14, 20}) {  // of the time without pictures
        std::set<int> dark;
        for (int second = 8; second < end; ++second) dark.insert(second);
        testkit::writeFile(folder / "record.zav", testkit::recordWithSound(25, 20, dark));
        for (const int target : {9, 12}) {
            SCOPED_TRACE("to " + std::to_string(target) + ", dark up to " + std::to_string(end));
            SyncPlayer sync;
            GraphPlayer& player = sync.player;
            player.open(folder / "record.zav");
            const std::int64_t start = player.clock.Now();
            int told = 0;
            player.clock.callAt(start + 3'500'000, [&, hasJumped = false]() mutable {
                if (std::exchange(hasJumped, true)) {
                    CPlayInfo::TimeInfo info;
                    player.info.GetTimeInfo(&info);
                    told = static_cast<int>(info.current % 60);
                    return kNoTick;
                }
                const VEXO_TIME time{2024, 3, 15, 9, 0, target, 0};
                EXPECT_EQ(player.position.SetPlayedAbsTime(&time), 1);
                return start + 4'000'000;
            });
            player.play();
            ASSERT_TRUE(player.waitForEnd());
            EXPECT_EQ(tell(sync.speaker.heard(), start),
                      "0-3500 at 0, " + std::to_string(target) + "000-20000 at 3500");
            EXPECT_EQ(told, target);
        }
    }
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
            EXPECT_EQ(tell(sync.speaker.heard(), start), "0-7500 at 0, " + std::to_string(target) +
                                                             "000-16000 at " + std::to_string(kJump + pause));
        }
    }
}

}  // namespace
