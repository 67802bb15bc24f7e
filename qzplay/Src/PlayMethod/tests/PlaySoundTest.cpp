/*
 * Plays sound and pictures together on the clock that the tests advance, and measures how far
 * apart they are heard and seen. Piece n of the sound belongs to picture n, and both last 40 ms.
 * Sources feed the player from a callback while time runs, or from a thread of their own where
 * waiting is tested. The screen notes when a piece was handed to the output, and its soundEnd says
 * when all of that will have been heard. Tests move soundEnd to make the output drift, stall or
 * stand still during a pause.
 */
#include <gtest/gtest.h>

#include <thread>

#include "qzplay/Src/PlayMethod/tests/Player.h"

namespace qzplay {
namespace {

constexpr int kRate = 8000;
// 640 bytes are 320 samples of 16 bits, and 320 / 8000 is 40 ms, the time of one picture. The
// helpers below rely on that.
constexpr std::int64_t kPiece = 40 * kMs;  // 640 bytes of 16 bits, one channel

// Queues one silent piece and returns what AddAudioFrame says, which is above 0 while pieces are
// taken. A piece with marker 1 closes the stream: the tests don't find it among those heard.
int addSound(Player& player, int number, int stamp, int marker = 0) {
    std::uint8_t pcm[640] = {};
    AudioDecodeOutput sound;
    sound.pcm = pcm;
    sound.length = sizeof pcm;
    sound.sampleRate = kRate;
    sound.bits = 16;
    sound.channels = 1;
    FrameNode node;
    node.number = node.frame.number = number;
    node.time = stamp;
    node.frame.type = FrameType::Audio;
    // The frame's own stamp is cut to 16 bits while node.time keeps the whole. Piece 1639, at
    // 65'560 ms, is stamped 24, so the tests of five minutes and of a long step pass the wrap.
    node.frame.timeStamp = static_cast<std::uint16_t>(stamp);
    return player.method.AddAudioFrame(0, node, &sound, marker);
}

// A file whose pictures and sound take turns. Returns what plays the next stretch of it.
auto interleaved(Player& player) {
    // The counter lives in the returned function, so the same one must be used to go on; a new one
    // would begin at 0 again. It holds the player by reference and must not outlive it.
    return [&player, next = 0](std::int64_t time) mutable {
        player.clock.run(time, [&] {
            while (player.hasRoom()) {
                player.decoder.add(0, next);
                addSound(player, next, next * 40);
                ++next;
            }
        });
    };
}

// How much later than its picture the last piece of sound is heard.
std::int64_t soundBehindPicture(const Player& player) {
    // Needs at least one piece heard and one picture shown. Say picture 10 came at 400 ms, and
    // piece 14 is the last, with soundEnd at 600: it begins at 560, as picture 14 would, so the
    // result is 0. A positive result means that the sound is late. It holds at speed 1.
    const Screen::Event sound = player.screen.heard.back();
    const Screen::Event picture = player.screen.shown.back();
    const std::int64_t heardAt = player.screen.soundEnd - kPiece;
    return heardAt - (picture.time + (sound.number - picture.number) * kInterval);
}

TEST(PlaySound, StaysWithThePictures) {
    Player player;
    auto play = interleaved(player);
    play(5000 * kMs);
    EXPECT_EQ(soundBehindPicture(player), 0);
    EXPECT_GE(player.screen.heard.size(), player.screen.shown.size());

    // At speed 4 the output gets more than it can play; then it begins anew, as after ResetBuffer.
    player.method.SetPlaySpeed(4);
    play(3000 * kMs);
    player.method.SetPlaySpeed(1);
    // An end in the past stands for an output that has run empty, so sound has to find its way
    // back to the pictures.
    player.screen.soundEnd = 0;
    play(5000 * kMs);
    EXPECT_LE(std::abs(soundBehindPicture(player)), 40 * kMs);
}

TEST(PlaySound, StaysWithThePicturesOverPauses) {
    Player player;
    auto play = interleaved(player);
    for (int i = 0; i < 5; ++i) {
        // 1013 ms are 25 pictures and 13 ms, so the five pauses fall at different places within a
        // picture.
        play(1013 * kMs);  // within a picture
        player.method.SetPause(1);
        // The output stands still during the pause as well. What it had left is kept and laid
        // behind the present again, or the pause would look like half a second of sound gone by.
        const std::int64_t left = player.screen.soundEnd - player.clock.Now();
        player.clock.run(500 * kMs);
        player.screen.soundEnd = player.clock.Now() + left;
        player.method.SetPause(0);
    }
    play(1000 * kMs);
    EXPECT_LE(std::abs(soundBehindPicture(player)), 20 * kMs);
}

// The clock of a sound card is never quite right, pictures are drawn late now and then, and people pause.
TEST(PlaySound, StaysWithThePicturesForFiveMinutes) {
    // Moves the end of the sound by this much in each second. Over 300 seconds that adds up to
    // 1500 ms, if nobody makes up for it.
    for (const int drift : {-5, 0, 5}) {  // ms a second
        SCOPED_TRACE(drift);
        Player player;
        auto play = interleaved(player);
        std::int64_t most = 0;
        for (int second = 0; second < 300; ++second) {
            play(1000 * kMs);
            player.screen.soundEnd += drift * kMs;
            // Keeps the worst of all seconds, since a good end could hide a bad middle.
            most = std::max(most, std::abs(soundBehindPicture(player)));
            // A late drawing at seconds 10, 30, 50 and so on, and below it a pause at 30, 80, 130
            // and so on, so that at second 30 they come together.
            if (second % 20 == 10) player.clock.spend(70 * kMs);
            if (second % 50 != 30) continue;
            player.method.SetPause(1);
            player.clock.run(500 * kMs);
            // The output rests during the pause, so its end moves along with the clock.
            player.screen.soundEnd += 500 * kMs;
            player.method.SetPause(0);
        }
        EXPECT_LE(most, 40 * kMs);
    }
}

// What comes just when the output is empty is heard as a click.
TEST(PlaySound, NeverRunsDryWhereAGroupOfPicturesBegins) {
    Player player;
    interleaved(player)(5000 * kMs);
    const auto& heard = player.screen.heard;
    ASSERT_GT(heard.size(), 100u);
    // Piece i must be handed over before the i pieces ahead of it have been heard: the tenth after
    // the first, for example, less than 400 ms after it. Coming exactly then is already too late.
    for (std::size_t i = 1; i < heard.size(); ++i)
        EXPECT_LT(heard[i].time, heard[0].time + static_cast<std::int64_t>(i) * kPiece) << i;
}

// Program and transport streams bring pictures long before they are due, and sound just in time.
TEST(PlaySound, LateInTheFileHoldsNoPictureUp) {
    for (const int late : {8, 17}) {  // pictures
        SCOPED_TRACE(late);
        Player player;
        player.clock.run(10'000 * kMs, [&player, late, next = 0]() mutable {
            // When picture n is queued, piece n - late comes behind it. With 17 pictures that is
            // 680 ms, so pictures wait in the queue long before their sound is there.
            for (; player.hasRoom(); ++next) {
                player.decoder.add(0, next);
                if (next >= late) addSound(player, next - late, (next - late) * 40);
            }
        });
        // Ten seconds are 250 pictures; had they been held up for the sound there would be fewer.
        EXPECT_NEAR(static_cast<double>(player.screen.shown.size()), 250, 2);
        const auto& heard = player.screen.heard;
        ASSERT_GT(heard.size(), 200u);
        // If the pieces follow without a gap, the output lasts as long as they do together.
        EXPECT_NEAR(static_cast<double>(player.screen.soundEnd - heard.front().time),
                    static_cast<double>(heard.size() * kPiece), 100 * kMs)
            << "the output ran dry";
    }
}

TEST(PlaySound, FillsTheTimeOfMissingPictures) {
    Player player;
    const std::int64_t start = player.clock.Now();
    player.clock.run(12'000 * kMs, [&player, next = 0]() mutable {
        // While pictures are missing the room for them doesn't run out, so the number of pieces
        // has to stop the loop.
        while (player.hasRoom() && player.method.GetQueuedAudioCount() < 45) {
            // Pictures 50 to 199 are missing, which is 6 seconds. Their sound is there and must be
            // played at its pace.
            if (next < 50 || next >= 200) player.decoder.add(0, next);
            addSound(player, next, next * 40);
            ++next;
        }
    });
    EXPECT_LE(std::abs(soundBehindPicture(player)), 40 * kMs);
    const auto& shown = player.screen.shown;
    const auto after = std::ranges::find(shown, 200, &Screen::Event::number);
    ASSERT_NE(after, shown.end());
    // Picture 200 keeps its place at 200 * 40 = 8000 ms, neither drawn forward over the hole nor
    // pushed back by it.
    EXPECT_NEAR(static_cast<double>(after->time - start), 8'000 * kMs, 250 * kMs);
}

// Three seconds of 25 pictures, then one a second.
TEST(PlaySound, StaysWithThePicturesWhereTheirRateFalls) {
    Player player;
    const std::int64_t start = player.clock.Now();
    player.clock.run(20'000 * kMs, [&player, next = 0]() mutable {
        while (player.hasRoom()) {
            // Pictures 0 to 74, then 75, 100, 125 and so on. The sound goes on in each 40 ms, so
            // the long stays must not make it stop.
            if (next < 75 || next % 25 == 0) player.decoder.add(0, next);
            addSound(player, next, next * 40);
            ++next;
        }
    });
    for (const auto& [time, number] : player.screen.shown)
        EXPECT_NEAR(static_cast<double>(time - start), number * 40 * kMs, 30 * kMs) << number;
    const auto& heard = player.screen.heard;
    // Counted from the start and not from the first piece, so a late beginning would show here
    // too.
    EXPECT_NEAR(static_cast<double>(player.screen.soundEnd - start),
                static_cast<double>(heard.size() * kPiece), 100 * kMs)
        << "the output ran dry";
}

TEST(PlaySound, OfARealTimeStreamHurriesWhenItIsBehind) {
    Player player(0);
    auto play = interleaved(player);
    play(1000 * kMs);
    EXPECT_EQ(player.screen.tempo, 1);
    for (const int behind : {30, 70, 300}) {
        // Puts the output behind, as if it had stood still. Soon after, the tempo must be above 1,
        // and 3 seconds later the sound must be level again to 20 ms.
        player.screen.soundEnd += behind * kMs;
        play(100 * kMs);
        EXPECT_GT(player.screen.tempo, 1) << behind;
        play(3000 * kMs);
        EXPECT_LE(std::abs(soundBehindPicture(player)), 20 * kMs) << behind;
    }
}

// After a pause of the network all comes at once.
TEST(PlaySound, OfARealTimeStreamIsLeftOutWhenItIsFarBehind) {
    Player player(0);
    auto play = interleaved(player);
    play(1000 * kMs);
    // Four seconds are too many to be made up by a faster tempo in the time given, so pieces have
    // to be dropped. The limits narrow from 80 to 40 ms as the rest is made up.
    player.screen.soundEnd += 4000 * kMs;
    play(4000 * kMs);
    EXPECT_LE(std::abs(soundBehindPicture(player)), 80 * kMs);
    play(1000 * kMs);
    EXPECT_LE(std::abs(soundBehindPicture(player)), 40 * kMs);
}

// In program and transport streams it comes in long pieces, when its pictures have been shown.
TEST(PlaySound, OfARealTimeStreamIsNotShortenedBeforeItComes) {
    Player player(0);
    float fastest = 1;
    player.clock.run(10'000 * kMs, [&, next = 0]() mutable {
        for (; player.hasRoom(); ++next) {
            player.decoder.add(0, next);
            // Each tenth picture from 20 on brings ten pieces: picture 20 brings 5 to 14, picture
            // 30 brings 15 to 24. The pieces join without a hole, but come 6 to 15 pictures late.
            if (next < 15 || next % 10 != 0) continue;
            for (int late = 15; late > 5; --late) addSound(player, next - late, (next - late) * 40);
        }
        // The beginning is not judged, as the sound may still be finding its place then.
        if (player.screen.shown.size() > 50) fastest = std::max(fastest, player.screen.tempo);
    });
    // Sound that hasn't come yet must not be taken for sound that is behind; otherwise the tempo
    // would rise and the output would run dry before the next ten pieces.
    EXPECT_EQ(fastest, 1);
    EXPECT_GT(player.screen.heard.size(), 200u);
}

TEST(PlaySound, ThatComesLateHoldsLivePicturesBack) {
    struct Case {
        const char* name;
        int openMode, late;  // pictures that come before it
        bool isStamped, isHeard;
        std::int64_t wait;
    };
    // The last number is the wait expected in ms. Seven pictures late are 7 * 40 = 280. Twenty
    // would be 800, but the wait ends at 360. Pieces with one and the same stamp, sound that
    // nobody hears and the mode of a file give no wait.
    for (const Case& c : {Case{"late", 0, 7, true, true, 280}, Case{"in time", 0, 0, true, true, 0},
                          Case{"later than pictures can wait", 0, 20, true, true, 360},
                          Case{"without stamps", 0, 7, false, true, 0},
                          Case{"not heard", 0, 7, true, false, 0}, Case{"in a file", 2, 7, true, true, 0}}) {
        SCOPED_TRACE(c.name);
        Player player(c.openMode);
        player.screen.hasSound = c.isHeard;
        player.clock.run(4000 * kMs, [&, next = 0]() mutable {
            for (; player.hasRoom(); ++next) {
                player.decoder.add(0, next);
                if (next >= c.late)
                    addSound(player, next - c.late, c.isStamped ? (next - c.late) * 40 : 1000);
            }
        });
        EXPECT_NEAR(static_cast<double>(player.method.GetWaitForSound()), static_cast<double>(c.wait * kMs),
                    2 * kMs);
    }
}

TEST(PlaySound, ABeginningWaitsForThePicture) {
    Player player;
    // The size tells that there are pictures to come, and so the sound waits for the first.
    player.method.SetFrameSize(kWidth, kHeight);
    for (int i = 0; i < 5; ++i) addSound(player, i, i * 40);
    player.clock.run(300 * kMs);
    EXPECT_TRUE(player.screen.heard.empty());
    player.decoder.add(0, 0);
    player.clock.run(0);
    // The picture releases all five pieces without any time going by.
    EXPECT_EQ(player.screen.heard.size(), 5u);

    Player broken;  // its pictures never come
    broken.method.SetFrameSize(kWidth, kHeight);
    // Here 1200 ms of sound are queued, not 200. With that much waiting, sound begins without a
    // picture, or a stream with broken pictures would stay silent.
    for (int i = 0; i < 30; ++i) addSound(broken, i, i * 40);
    broken.clock.run(100 * kMs);
    EXPECT_GT(broken.screen.heard.size(), 3u);
}

TEST(PlaySound, ThatOfThePictureOnTheScreenDoesNotWaitForTheNextOne) {
    Player player;
    player.decoder.add(0, 0);
    player.clock.run(1 * kMs);
    ASSERT_EQ(player.screen.shown.size(), 1u);
    for (int i = 0; i < 5; ++i) addSound(player, i, i * 40);
    player.clock.run(0);
    // The picture is known to stay for 40 ms, which is one piece. More would be a guess until the
    // next picture is there; it then releases the other four.
    EXPECT_EQ(player.screen.heard.size(), 1u) << "as much as the picture stays";
    player.decoder.add(0, 1);
    player.clock.run(40 * kMs);
    EXPECT_EQ(player.screen.heard.size(), 5u);

    Player slow;  // the sound comes while the picture is drawn
    // The pieces come when the drawing has already begun, so the method has to look for sound
    // again afterwards. The result must be the same single piece.
    slow.screen.draw = [&] {
        for (int i = 0; i < 5; ++i) addSound(slow, i, i * 40);
    };
    slow.decoder.add(0, 0);
    slow.clock.run(1 * kMs);
    EXPECT_EQ(slow.screen.heard.size(), 1u);
}

TEST(PlaySound, AloneItKeepsItsPaceAndTheOutputBusy) {
    Player player;
    const std::int64_t start = player.clock.Now();
    int next = 0;
    player.clock.run(20'000 * kMs, [&] {
        // Tops the queue up to 20 pieces, well below the count at which a source has to wait. The
        // test has one thread, which could not go on.
        for (; next < 100 && player.method.GetQueuedAudioCount() < 20; ++next)
            addSound(player, next, next * 40);
        // The closing piece, queued once, since next goes to 101. Its stamp of 4000 ms is where
        // the sound ends.
        if (next == 100) addSound(player, next++, 4000, 1);
    });
    ASSERT_EQ(player.screen.heard.size(), 100u);
    EXPECT_EQ(player.screen.soundEnd, start + 100 * kPiece) << "the output ran dry";
    // Piece n may be handed over up to 6 pieces, or 240 ms, before its time. A longer lead would
    // make pauses and changes of speed slow to be heard.
    for (const auto& [time, number] : player.screen.heard) EXPECT_GE(time, start + (number - 6) * kPiece);
    EXPECT_EQ(player.screen.ended.size(), 1u);
    EXPECT_EQ(player.method.GetPlayedTime(), 4000);
}

// Also where nobody hears it, at speeds at which it can't be understood.
TEST(PlaySound, AloneItKeepsTheSpeedThatIsShown) {
    for (const float speed : {0.5F, 0.8F, 1.5F, 4.0F}) {
        SCOPED_TRACE(speed);
        Player player;
        player.method.SetPlaySpeed(speed);
        const std::int64_t start = player.clock.Now();
        player.clock.run(20'000 * kMs, [&, next = 0]() mutable {
            for (; next < 100 && player.method.GetQueuedAudioCount() < 20; ++next)
                addSound(player, next, next * 40);
            if (next == 100) addSound(player, next++, 4000, 1);
        });
        ASSERT_EQ(player.screen.ended.size(), 1u);
        const auto time = static_cast<double>(player.screen.ended[0] - start);
        // The whole takes 4000 ms divided by the speed: 8000 at 0.5 and 1000 at 4.
        EXPECT_NEAR(time, 4'000 * kMs / speed, 100 * kMs);
    }
}

TEST(PlaySound, EndsWhenAllWasHeard) {
    for (const bool isPaused : {false, true}) {
        SCOPED_TRACE(isPaused);
        Player player;
        // Ten pictures are over after 400 ms, but 50 pieces last 2000. After 1500 ms the last
        // pieces have been handed over and half a second is still to be heard.
        player.clock.run(1'500 * kMs, [&, next = 0]() mutable {
            for (; next < 50 && player.method.GetQueuedAudioCount() < 20; ++next) {
                if (next < 10) player.decoder.add(0, next);
                addSound(player, next, next * 40);
            }
            if (next == 50) addSound(player, next++, 2000, 1);
        });
        // Being at the end and telling of the end differ: the first holds as soon as nothing is
        // left to play, the second waits until the output has finished.
        EXPECT_TRUE(player.method.IsAtEnd()) << "others in step don't wait for the sound";
        EXPECT_TRUE(player.screen.ended.empty());
        if (isPaused) {
            player.method.SetPause(1);
            player.method.SetStepCount(1);
            player.clock.run(0);
            EXPECT_EQ(player.screen.ended.size(), 1u) << "a step reaches it";
        } else {
            player.clock.run(1'000 * kMs);
            // Told at the very moment when the last piece has been heard.
            EXPECT_EQ(player.screen.ended, std::vector{player.screen.soundEnd});
        }
        EXPECT_EQ(player.screen.heard.size(), 50u);
    }
}

// A source that needs longer for a picture than that is shown, with groups of 25 pictures. It works while
// time goes on, in the order of the file: pictures, each with its sound behind it.
class SlowSource {
public:
    SlowSource(Player& player, std::int64_t perPicture, bool leavesOut)
        : player_(player), perPicture_(perPicture), leavesOut_(leavesOut) {}

    // Goes in slices of 2 ms and looks at the clock itself, so that time spent within a slice
    // counts as well.
    void play(std::int64_t time) {
        constexpr std::int64_t kSlice = 2 * kMs;
        for (const std::int64_t end = player_.clock.Now() + time; player_.clock.Now() < end;)
            player_.clock.run(kSlice, [this] { work(); });
    }

private:
    // One round finishes the picture in work and queues its sound, then chooses what to do with
    // the next one. The very first round has nothing to finish and just begins picture 0. With 70
    // ms for a picture that lasts 40, the source falls 30 ms further behind with each.
    void work() {
        while (player_.hasRoom() && player_.clock.Now() >= readyAt_) {
            if (isDecoding_) player_.decoder.add(0, next_);
            // Sound is queued for pictures that are left out, too; that is how the source catches
            // up without a hole in the sound.
            if (isDecoding_ || isLeftOut_) {
                addSound(player_, next_, next_ * 40);
                ++next_;
            }
            // A group begins, and its first picture is decoded in any case. Leaving out therefore
            // starts within a group and lasts until its end, since the later pictures of a group
            // need the earlier ones.
            if (next_ % 25 == 0) {
                isLeftOut_ = false;
            } else if (leavesOut_ && !isLeftOut_ && player_.method.IsSoundShort()) {
                // The source stops decoding if the method agrees to let the sound lead. If it
                // refuses, the pictures go on.
                isLeftOut_ = player_.method.LeadBySound();
            }
            isDecoding_ = !isLeftOut_;
            // A picture that is left out takes no time, so the loop runs through the rest of the
            // group in one call while there is room.
            if (isDecoding_) readyAt_ = player_.clock.Now() + perPicture_;
        }
    }

    Player& player_;
    const std::int64_t perPicture_;
    const bool leavesOut_;
    int next_ = 0;
    std::int64_t readyAt_ = 0;
    bool isDecoding_ = false, isLeftOut_ = false;
};

TEST(PlaySound, IsWholeWherePicturesAreLate) {
    // pieces is the largest number of stretches of unbroken sound, so 1 means that it never stops
    // between. pictures is the least number that must be shown out of the 500 that 20 seconds
    // hold.
    struct Case {
        const char* name;
        std::int64_t perPicture;
        bool leavesOut;
        std::size_t pieces, pictures;
    };
    for (const Case& c : {Case{"a little late", 45 * kMs, true, 1, 250}, Case{"late", 70 * kMs, true, 1, 150},
                          Case{"in groups that are too long", 70 * kMs, false, 60, 250}}) {
        SCOPED_TRACE(c.name);
        Player player(2, BlockBudget::OfMachine(), 0, 25);
        std::size_t pieces = 0;
        std::int64_t apart = 0, longest = 0, farthest = 0;
        SlowSource source(player, c.perPicture, c.leavesOut);
        std::int64_t end = 0;
        std::size_t heard = 0, shown = 0;
        for (int i = 0; i < 10'000; ++i) {
            source.play(2 * kMs);
            if (player.screen.heard.size() > heard) {
                heard = player.screen.heard.size();
                // A new piece whose forerunner ended before this slice began opens another
                // stretch. As end begins at 0, the first piece counts as the first stretch.
                if (end < player.clock.Now() - 2 * kMs) ++pieces;
                end = player.screen.soundEnd;
            }
            if (heard > 0 && player.clock.Now() <= end) {
                const std::int64_t left = end - player.clock.Now();
                // The time in the material that is being heard now: the end of the last piece
                // handed over, less what the output still holds. With piece 9 last and 100 ms left
                // it is 400 - 100 = 300 ms.
                const std::int64_t isHeard = (player.screen.heard.back().number + 1) * kInterval - left;
                const int reached =
                    player.method.GetPlayingFrameRecord().time + player.method.GetTimeInPicture();
                // How far the time that is told runs ahead of what is heard. Ports that keep in
                // step go by the told time.
                farthest = std::max(farthest, reached * kMs - isHeard);
            }
            if (player.screen.shown.size() > shown) {
                shown = player.screen.shown.size();
                if (heard > 0) apart = std::max(apart, std::abs(soundBehindPicture(player)));
                if (shown > 1)
                    longest = std::max(
                        longest, player.screen.shown[shown - 1].time - player.screen.shown[shown - 2].time);
            }
        }
        EXPECT_LE(pieces, c.pieces);
        EXPECT_GE(shown, c.pictures);
        EXPECT_LE(apart, 60 * kMs);
        EXPECT_LE(farthest, 100 * kMs) << "others in step would wait";
        // A group lasts a second, so leaving out the rest of one may hold a picture for about that
        // long, but not over two groups.
        EXPECT_LE(longest, 1'100 * kMs);
    }
}

// Sound that nobody hears is given out long before its time.
TEST(PlaySound, TellsTheTimeUnderASlowPicture) {
    struct Case {
        const char* name;
        int every;  // seconds between two pictures
        bool isHeard, isHeardLater;
        float speed = 1;
    };
    for (const Case& c :
         {Case{"one a second", 1, true, true}, Case{"one a second, muted", 1, false, false},
          Case{"one in ten seconds", 10, true, true}, Case{"one in ten seconds, muted", 10, false, false},
          Case{"heard later", 10, false, true}, Case{"muted later", 10, true, false},
          Case{"faster", 10, false, false, 1.5F}, Case{"no more", 60, true, true},
          Case{"no more, muted", 60, false, false}}) {
        SCOPED_TRACE(c.name);
        Player player;
        player.screen.hasSound = c.isHeard;
        player.method.SetPlaySpeed(c.speed);
        for (int i = 1, next = 0; i < 400; ++i) {
            player.clock.run(100 * kMs, [&] {
                // With no picture queued the source stops at 50 pieces. Beyond that adding sound
                // would wait, and here nobody else would play.
                const auto mayWait = [&] {
                    return player.method.GetQueuedVideoCount() > 0 ||
                           player.method.GetQueuedAudioCount() < 50;
                };
                for (; player.hasRoom() && mayWait(); ++next) {
                    // There are 25 numbers to a second, so every = 10 gives the pictures 0, 250,
                    // 500.
                    if (next % (25 * c.every) == 0) player.decoder.add(0, next);
                    addSound(player, next, next * 40);
                }
            });
            const int time = static_cast<int>(static_cast<float>(100 * i) * c.speed);
            // The stamp of the picture due at that time: at 12'300 ms, with one in ten seconds, it
            // is 10'000.
            const int picture = time / (1000 * c.every) * 1000 * c.every;
            const int told = player.method.GetPlayingFrameRecord().time;
            // The told time may lag by about a second but not fall behind the picture. It may run
            // 50 ms ahead where pictures are far apart; with one a second it stays at the
            // picture's own stamp.
            EXPECT_GE(told, std::max(picture, time - 1'050)) << time;
            EXPECT_LE(told, c.every > 1 ? time + 50 : picture) << time;
            if (i != 250) continue;
            // After 25 seconds play pauses for 3, and somebody may begin or cease to hear it. The
            // time expected is counted by i, which leaves the pause out, so the told time has to
            // go on from where it stood.
            player.method.SetPause(1);
            player.clock.run(3'000 * kMs);
            player.screen.soundEnd += 3'000 * kMs;
            player.screen.hasSound = c.isHeardLater;
            player.method.SetPause(0);
        }
    }
}

TEST(PlaySound, TellsItsEndWhereNobodyHearsIt) {
    Player player;
    player.screen.hasSound = false;
    player.decoder.add(0, 0);
    for (int i = 0; i < 40; ++i) addSound(player, i, i * 40);
    player.decoder.end(0);
    player.clock.run(3'000 * kMs);
    EXPECT_EQ(player.screen.ended.size(), 1u);
    // Forty pieces end at 1600 ms. The told time gets there though the one picture is stamped 0
    // and nobody hears the sound.
    EXPECT_EQ(player.method.GetPlayingFrameRecord().time, 1'600);
}

// Frames are stamped when they come, and wait for each other.
TEST(PlaySound, IsSilentOnlyWhereItIsMissing) {
    struct Case {
        const char* name;
        int lateKeys, bundle, jitter;  // ms
        int missing;                   // pieces
    };
    for (const Case& c :
         {Case{"in time", 0, 40, 0, 0}, Case{"key frames come late", 120, 40, 0, 0},
          Case{"in bundles", 0, 80, 20, 0}, Case{"all of it", 100, 80, 10, 0}, Case{"a hole", 0, 40, 0, 10},
          Case{"a hole, and key frames come late", 120, 40, 0, 10}}) {
        SCOPED_TRACE(c.name);
        Player player(2, BlockBudget::OfMachine(), 0, 50);
        int latest = 0;
        player.decoder.timeOf = [&](int number) {
            const int late = number % 50 == 0 && number > 0 ? c.lateKeys : 0;
            // Stamps don't go back, as each is at least the latest one. With key frames 120 ms
            // late, picture 50 gets 2120 instead of 2000, and 51 to 53 get 2120 as well. The
            // jitter comes from the number, so runs are alike, and with 0 the remainder is 0.
            return latest = std::max(latest, number * 40 + late + number * 7 % (c.jitter + 1));
        };
        player.clock.run(20'000 * kMs, [&, next = 0]() mutable {
            for (; player.hasRoom(); ++next) {
                player.decoder.add(0, next);
                const int pieces = c.bundle / 40;
                // With a bundle of 80 ms, two pieces come behind each second picture, and both
                // carry a stamp of about that moment instead of their own times.
                if ((next + 1) % pieces != 0) continue;
                for (int piece = next + 1 - pieces; piece <= next; ++piece) {
                    // Leaves out pieces 120 to 129, which are 400 ms of real silence.
                    if (piece >= 120 && piece < 120 + c.missing) continue;
                    latest = std::max(latest, next * 40 + piece * 11 % (c.jitter + 1));
                    addSound(player, piece, latest);
                }
            }
        });
        std::int64_t silence = 0, end = player.screen.heard.front().time;
        for (const auto& [time, number] : player.screen.heard) {
            // Adds up the time between the end of one piece and the coming of the next. A piece
            // that comes early joins the queue, so end moves on by a piece either way.
            silence += std::max<std::int64_t>(time - end, 0);
            end = std::max(end, time) + kPiece;
        }
        EXPECT_LE(silence, c.missing * kPiece);
        // Silence must not be lacking either: had the hole been closed up, the sound behind it
        // would be early.
        EXPECT_GE(silence, c.missing * kPiece - 40 * kMs);
        EXPECT_GE(player.screen.shown.size(), 495u);
        EXPECT_LE(std::abs(soundBehindPicture(player)), 40 * kMs);
    }
}

// At 60 pictures a second no more may fit into memory, and they last a fifteenth of one.
TEST(PlaySound, IsNotShortWhereFourPicturesWait) {
    Player player;
    // Gives 16.67 ms a picture in whole numbers: 0, 16, 33, 50.
    player.decoder.timeOf = [](int number) { return number * 50 / 3; };
    for (int i = 0, next = 0, sound = 0; i < 100; ++i) {
        player.clock.run(100 * kMs, [&] {
            // Four pictures are about 67 ms, and the sound queued reaches no further than the last
            // of them. So small a stock must not be taken for a lack of sound, or a source would
            // leave out pictures needlessly.
            for (; player.method.GetQueuedVideoCount() < 4; ++next) {
                player.decoder.add(0, next);
                for (; sound * 40 <= next * 50 / 3; ++sound) addSound(player, sound, sound * 40);
            }
        });
        EXPECT_FALSE(player.method.IsSoundShort()) << i;
    }
    EXPECT_GT(player.screen.heard.size(), 100u);
}

TEST(PlaySound, APieceThatIsNotDueHoldsNoPictureUp) {
    Player player;
    player.clock.run(4'000 * kMs, [&, next = 0]() mutable {
        for (; player.hasRoom(); ++next) {
            player.decoder.add(0, next);
            // The one piece of the stream lies 100 ms ahead when it comes. Pictures have to pass
            // it without waiting for more sound: 100 of them in 4 seconds.
            if (next == 0) addSound(player, next, 100);
        }
    });
    EXPECT_NEAR(static_cast<double>(player.screen.shown.size()), 100, 5);
}

// A record can begin with sound. Somebody opens the output then, and the first picture takes long to decode.
TEST(PlaySound, MayBeShortBeforeThereIsAPicture) {
    Player player;
    player.screen.hasSound = false;
    for (int i = 0; i < 10; ++i) addSound(player, i, i * 40);
    player.clock.run(0);
    // The ten pieces were given out while nobody heard them. Now the output opens and is empty,
    // with nothing queued to fill it, so sound is short although no picture has been shown.
    player.screen.hasSound = true;
    player.screen.soundEnd = 0;
    player.clock.run(40 * kMs);
    EXPECT_TRUE(player.method.IsSoundShort());
    // Sound may take the lead before there is a picture, so that the source can hurry on to more
    // of it.
    EXPECT_TRUE(player.method.LeadBySound());
    addSound(player, 10, 400);
    // Picture 10 and piece 10 belong to the same 400 ms; both must still come out after the lead
    // was given to the sound.
    player.decoder.add(0, 10);
    player.clock.run(1'000 * kMs);
    EXPECT_EQ(player.screen.heard.size(), 11u);
    EXPECT_EQ(player.screen.shown.size(), 1u);
}

// A decoder that is held up brings pictures while the output is being filled with what comes next.
TEST(PlaySound, AloneItMakesNoPictureLate) {
    Player player;
    player.decoder.add(0, 0);
    addSound(player, 0, 0);
    player.clock.run(100 * kMs);
    addSound(player, 1, 40);
    // The wait leaves picture 0 without a successor for long, so by the clock pictures 1 to 3
    // would seem late when they come.
    player.clock.run(500 * kMs);
    // The pictures come in the middle of filling the output. Sound played alone must not have
    // moved the pace on past them: all three are shown.
    player.screen.hear = [&] {
        for (int i = 1; i < 4; ++i) player.decoder.add(0, i);
    };
    for (int i = 2; i < 6; ++i) addSound(player, i, i * 40);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.screen.numbers(), (std::vector{0, 1, 2, 3}));
}

TEST(PlaySound, ASourceWaitsWhileTwoSecondsAreQueued) {
    Player player;
    std::thread source([&] {
        // The call waits while too much is queued, and returns 0 or less once play has stopped,
        // which ends the loop.
        for (int i = 0; addSound(player, i, i * 40) > 0; ++i) {
        }
    });
    while (player.method.GetQueuedAudioCount() <= 50) std::this_thread::yield();
    // Gives the source time to add more, if it would.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // The source may pass 50 pieces, which are 2 seconds, by one, and then waits.
    EXPECT_EQ(player.method.GetQueuedAudioCount(), 51);
    // Stop has to wake the source. If it came after the join, the test would hang, since nobody
    // takes pieces out of the queue.
    player.method.Stop();
    source.join();
}

TEST(PlaySound, StepsAreSilent) {
    Player player;
    player.method.SetPause(1);
    player.method.SetStepCount(1);
    for (int i = 0; i < 30; ++i) addSound(player, i, i * 40);
    player.clock.run(1000 * kMs);
    // A step looks for a picture. Sound alone doesn't fulfil it, and the pieces stay until one
    // comes.
    EXPECT_EQ(player.method.GetQueuedAudioCount(), 30);
    player.decoder.add(0, 0);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.screen.numbers(), std::vector{0});
    // With the picture there, the step drops the sound around it without handing it to the output.
    EXPECT_EQ(player.method.GetQueuedAudioCount(), 0);
    EXPECT_TRUE(player.screen.heard.empty());
}

// A source that waits for sound to be played goes on to the next picture.
TEST(PlaySound, AStepPassesOverAMinuteOfIt) {
    Player player;
    player.decoder.add(0, 0);
    player.clock.run(10 * kMs);
    player.method.SetPause(1);
    // Set by the source's thread and read by this one, hence atomic.
    std::atomic<bool> hasPassed = false;
    std::thread source([&] {
        // 1500 pieces are far more than the 51 that may wait. While play is paused, the calls of
        // PlayOneFrame must make room, or neither thread would get on; each returns 0, as there is
        // no picture to show.
        for (int i = 1; i <= 1500; ++i) addSound(player, i, i * 40);
        hasPassed = true;
    });
    while (!hasPassed) EXPECT_EQ(player.method.PlayOneFrame(), 0);
    source.join();
    player.decoder.add(0, 1501);
    // The step is asked for after the sound has gone by and finds picture 1501 without playing any
    // of it.
    player.method.SetStepCount(1);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.screen.numbers(), (std::vector{0, 1501}));
    EXPECT_TRUE(player.screen.heard.empty());
}

TEST(PlaySound, AloneItStaysWherePlayPausesNearTheEnd) {
    Player player;
    player.method.SetPause(1);
    player.method.SetStepCount(1);
    for (int i = 0; i < 3; ++i) addSound(player, i, i * 40);
    // The closing piece is not counted among the three queued. Paused, a step must not run through
    // the last sound to the end, as there is still something to hear.
    addSound(player, 3, 120, 1);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.method.GetQueuedAudioCount(), 3);
    EXPECT_TRUE(player.screen.ended.empty());
    player.method.SetPause(0);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.screen.heard.size(), 3u);
    EXPECT_EQ(player.screen.ended.size(), 1u);
}

TEST(PlaySound, FromBeforeASeekIsNotHeard) {
    Player player;
    // The seek happens while picture 0 is drawn and its sound is still queued. The piece must be
    // dropped and not played once the drawing is done.
    player.screen.draw = [&] { player.method.ClearQueue(); };
    player.decoder.add(0, 0);
    addSound(player, 0, 0);
    player.clock.run(100 * kMs);
    EXPECT_EQ(player.screen.numbers(), std::vector{0});
    EXPECT_TRUE(player.screen.heard.empty());
}

// Play pauses and is led elsewhere while a piece is being heard.
TEST(PlaySound, FromBeforeASeekTellsNoTime) {
    Player player;
    // While piece 0 is being handed over, play pauses, the queue is cleared, and a piece from 1000
    // ms comes in. When the call returns, the old piece must not write its time over the new one.
    player.screen.hear = [&] {
        player.method.SetPause(1);
        player.method.ClearQueue();
        addSound(player, 25, 1000);
    };
    addSound(player, 0, 0);
    player.clock.run(100 * kMs);
    EXPECT_EQ(player.method.GetPlayingFrameRecord().time, 1000);
}

TEST(PlaySound, ATalkDropsWhatHasPiledUp) {
    Player player(0, BlockBudget::OfMachine(), 99);
    // This player refuses to let sound lead its pictures, with 0 as the result.
    EXPECT_EQ(player.method.SetAVSyncType(1), 0);
    for (int i = 0; i < 12; ++i) addSound(player, i, i * 40);
    player.clock.run(1000 * kMs);
    // Twelve pieces are 480 ms of delay in a conversation. One is played and the others are
    // dropped, so nothing is left in the queue.
    EXPECT_EQ(player.screen.heard.size(), 1u);
    EXPECT_EQ(player.method.GetQueuedAudioCount(), 0);
}

TEST(PlaySound, PicturesFollowTheSoundThatIsHeard) {
    Player player;
    // With this setting the sound leads: pictures wait or hurry for it, where without it the sound
    // is fitted to them.
    ASSERT_EQ(player.method.SetAVSyncType(1), 1);
    int next = 0;
    const auto play = [&](std::int64_t time) {
        player.clock.run(time, [&] {
            for (; player.hasRoom() && player.method.GetQueuedAudioCount() < 10; ++next) {
                player.decoder.add(0, next);
                addSound(player, next, next * 40);
            }
        });
    };
    play(5000 * kMs);
    EXPECT_NEAR(player.screen.shown.size(), 125, 2);
    EXPECT_LT(std::abs(soundBehindPicture(player)), 40 * kMs);

    // The sound is heard 200 ms later from here on. As it leads, the pictures have to slow down
    // until they are level again.
    player.screen.soundEnd += 200 * kMs;  // the output stumbles
    play(5000 * kMs);
    EXPECT_LE(std::abs(soundBehindPicture(player)), 40 * kMs);

    player.method.SetPause(1);
    play(1000 * kMs);
    // Counted when play has already paused for a second, so that what comes later would be sound
    // played during the pause.
    const std::size_t heard = player.screen.heard.size();
    play(1000 * kMs);
    EXPECT_EQ(player.screen.heard.size(), heard);
}

// A real-time stream whose sound leads: it gathers 150 ms first, and what is long past its picture is
// dropped.
TEST(PlaySound, AStreamLedBySoundBeginsWithSoundOfItsTime) {
    Player player(0);
    ASSERT_EQ(player.method.SetAVSyncType(1), 1);
    player.decoder.add(0, 20);
    player.clock.run(0);
    // Three pieces are 120 ms, less than the 150 to be gathered. Piece 19 makes it 160, and the
    // sound begins.
    for (int i = 16; i < 19; ++i) addSound(player, i, i * 40);
    player.clock.run(100 * kMs);
    EXPECT_TRUE(player.screen.heard.empty());
    addSound(player, 19, 19 * 40);
    player.clock.run(0);
    ASSERT_FALSE(player.screen.heard.empty());
    // Picture 20 stands at 800 ms. Pieces 16 and 17 end at 680 and 720 and are dropped as long
    // past; 18, which ends at 760, is near enough.
    EXPECT_EQ(player.screen.heard.front().number, 18);
}

}  // namespace
}  // namespace qzplay
