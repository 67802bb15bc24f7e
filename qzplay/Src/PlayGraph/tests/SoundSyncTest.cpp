// A clip that flashes and beeps at the same moments: played, sought, recorded and live.

#include <gtest/gtest.h>

#include <cmath>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/PlayGraph/tests/SyncPlayer.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

// Makes clips that flash and beep once a second and checks that each flash has a beep within 40
// ms, the time of one picture at 25 a second. Flashes and beeps come from a SyncPlayer, for films
// and live streams, or from what ffmpeg decodes of recordings. Either way they are lists of times
// in microseconds, which expectInStep() judges. forEveryClip() makes the clips for the tests of
// playing and recording; the others make or choose their own.
constexpr std::int64_t kInStep = 40'000;

// Only flashes need a partner: a beep may stand alone, as pictures can be left out where sound
// goes on. `least` keeps an empty list from passing.
void expectInStep(const Times& flashes, const Times& beeps, std::size_t least) {
    std::string told = "flashes";
    for (const std::int64_t time : flashes) told += ' ' + std::to_string(time / 1000);
    told += ", beeps";
    for (const std::int64_t time : beeps) told += ' ' + std::to_string(time / 1000);
    EXPECT_GE(flashes.size(), least) << told;
    for (const std::int64_t flash : flashes) {
        const auto isItsOwn = [=](std::int64_t beep) { return std::abs(beep - flash) <= kInStep; };
        EXPECT_TRUE(std::ranges::any_of(beeps, isItsOwn)) << flash / 1000 << " of " << told;
    }
}

// From the start and after a seek.
void expectPlayedInStep(const std::filesystem::path& path) {
    SyncPlayer sync;
    GraphPlayer& player = sync.player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const std::size_t before = sync.flashes().size();
    EXPECT_GE(before, 3);
    ASSERT_EQ(player.position.SetPlayedTimeEx(2'000), 1);
    // The player has already reached its end once. A new flash shows that play goes on after the
    // seek, before the next end is awaited.
    ASSERT_TRUE(player.waitFor([&] { return sync.flashes().size() > before; }));
    ASSERT_TRUE(player.waitForEnd());
    // The lists hold both runs. A whole clip has flashes at 2.6, 3.6, 4.6 and 5.6 s after the
    // seek, and a cut one has fewer, so two more are asked for.
    expectInStep(sync.flashes(), sync.speaker.beeps(), before + 2);
}

// The recording starts before play and stops after its end, so that it holds the whole film. A
// failed ASSERT leaves only this function, and the caller goes on.
void record(const std::filesystem::path& path, int recordType, const std::filesystem::path& to) {
    GraphPlayer player;
    player.open(path);
    auto& recording = player.graph.Get<CPlayRecording>();
    ASSERT_EQ(recording.Start(to.c_str(), recordType, {}), 1);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    EXPECT_EQ(recording.Stop(), 1);
}

// ffmpeg begins with the earlier one of the streams that it decodes: both at once tell how they lie together.
void expectInStepForFfmpeg(const std::vector<std::filesystem::path>& files) {
    const testkit::TempFolder folder;
    const auto outputOf = [&](std::size_t file, const char* kind) {
        return folder.path() / (std::to_string(file) + kind);
    };
    // ffmpeg wants its inputs before its outputs, so the two parts grow apart and are joined at
    // the end. The outputs name their input by its number.
    std::string inputs = "ffmpeg -v error -filter_threads 1", outputs;
    for (std::size_t i = 0; i < files.size(); ++i) {
        const std::string map = " -map " + std::to_string(i);
        inputs += " -threads 1 -i " + testkit::quoted(files[i]);
        // The upper left corner becomes one grey byte for every 5 ms, and sound one signed byte
        // for every 125 µs. Both are made to begin at time 0, so that a place in either file is a
        // time on the same scale.
        outputs += map + ":v -vf crop=16:16:0:0,scale=1:1,format=gray,fps=200:start_time=0 -f rawvideo " +
                   testkit::quoted(outputOf(i, "pictures")) + map +
                   ":a -af aresample=8000:async=1:min_hard_comp=0.01:first_pts=0 -ac 1 -f s8 " +
                   testkit::quoted(outputOf(i, "sound"));
    }
    testkit::outputOf(inputs + outputs);
    for (std::size_t file = 0; file < files.size(); ++file) {
        SCOPED_TRACE(files[file].filename());
        const auto pictures = testkit::readFile(outputOf(file, "pictures"));
        const auto sound = testkit::readFile(outputOf(file, "sound"));
        Times flashes, beeps;
        // A flash is the step from dark to bright, not each bright byte: one of 80 ms has 16 of
        // them. A step at byte 120 is a flash at 600 ms.
        for (std::size_t i = 1; i < pictures.size(); ++i)
            if (pictures[i] > 128 && pictures[i - 1] <= 128)
                flashes.push_back(static_cast<std::int64_t>(i) * 5'000);
        for (std::int64_t i = 0, last = -kSilence; i < std::ssize(sound); ++i) {
            if (std::abs(static_cast<std::int8_t>(sound[static_cast<std::size_t>(i)])) < 12) continue;
            // A tone passes through zero all the time, so quiet samples alone don't end a beep. A
            // new one begins only after more than kSilence without a loud sample, counted from the
            // last loud one: sample 4800 after such a silence is a beep at 600 ms.
            if (i * 125 > last + kSilence) beeps.push_back(i * 125);
            last = i * 125;
        }
        expectInStep(flashes, beeps, 3);
    }
}

void expectRecordedInStep(const std::filesystem::path& path) {
    constexpr std::pair<int, const char*> kTypes[] = {{RecordType::AVI, "AVI"},
                                                      {RecordType::ASF, "ASF"},
                                                      {RecordType::MP4, "MP4"},
                                                      {RecordType::MP4Split, "split MP4"},
                                                      {RecordType::TS, "TS"},
                                                      {RecordType::PS, "PS"},
                                                      {RecordType::AVIEncoded, "encoded AVI"},
                                                      {RecordType::MP4Encoded, "encoded MP4"}};
    const testkit::TempFolder folder;
    std::vector<std::filesystem::path> recorded;
    // The film is played once for each type. The new path in the list is at once the target of the
    // recording, and its name later tells which type failed.
    for (const auto& [type, name] : kTypes) record(path, type, recorded.emplace_back(folder / name));
    expectInStepForFfmpeg(recorded);
}

// The names are those that ffmpeg has for its formats and encoders, as makeClip() puts them into
// its command.
struct Container {
    const char* name;
    const char* sound;
    int between;  // B pictures
};
constexpr Container kContainers[] = {{"mp4", "aac", 2}, {"avi", "pcm_alaw", 0}, {"asf", "pcm_alaw", 2},
                                     {"flv", "aac", 2}, {"mpegts", "aac", 2},   {"vob", "mp2", 2}};

// Pictures 15 and 16 of each 25 are white, from 0.6 to 0.68 s, and the tone sounds for the same 80
// ms. Six seconds thus have six of each, the last at 5.6 s. Between them a black box covers the
// corner that expectInStepForFfmpeg() looks at.
void makeClip(const Container& container, int seconds, const std::filesystem::path& path) {
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=160x120:rate=25 -f lavfi -i "
        "\"aevalsrc=sin(2*PI*1000*t)*lt(mod(t+0.4\\,1)\\,0.08):s=16000\" -vf "
        "\"drawbox=w=80:h=60:color=black:t=fill,drawbox=color=white:t=fill:enable='lt(mod(n+10,25),2)'\" "
        "-pix_fmt yuv420p -threads 1 -c:v libx264 -preset ultrafast -g 25 -bf " +
            std::to_string(container.between) + " -c:a " + container.sound + " -t " +
            std::to_string(seconds) + " -f " + container.name,
        path);
}

// Key pictures stand at whole seconds, so 1.3 s lies within a group. Without -copyinkf ffmpeg
// would leave out the pictures before the next key one, and the cut would begin cleanly.
void cutClip(const Container& container, const std::filesystem::path& whole,
             const std::filesystem::path& cut) {
    testkit::makeWithFfmpeg(
        "-i " + testkit::quoted(whole) + " -ss 1.3 -c copy -copyinkf -f " + container.name, cut);
}

void cutRecord(const std::filesystem::path& whole, const std::filesystem::path& cut) {
    const auto record = testkit::readFile(whole);
    std::size_t at = 0;
    // Steps from frame to frame until a quarter of the file is passed. The cut thus begins with a
    // whole frame, but not necessarily with a key picture.
    while (at < record.size() / 4)
        at += Quzon::Infra::getLe<std::uint32_t>(&record[at + Quzon::Qzav::At::TotalLength]);
    testkit::writeFile(cut, std::span(record).subspan(at));
}

// In every container, whole and cut in the middle of a group of pictures.
template <typename Use>
void forEveryClip(Use use) {
    const testkit::TempFolder folder;
    const auto whole = folder / "whole", cut = folder / "cut", zav = folder / "zav";
    // `cut` is one file for every container, so it has to be made anew before each call.
    const auto useBoth = [&](const char* name, const std::filesystem::path& path) {
        SCOPED_TRACE(name);
        use(path);
        SCOPED_TRACE("cut");
        use(cut);
    };
    for (const Container& container : kContainers) {
        makeClip(container, 6, whole);
        cutClip(container, whole, cut);
        useBoth(container.name, whole);
        // The record is made while `whole` still holds the MP4 clip, as the next round writes over
        // it. The name becomes a string so that its text is compared, not its address.
        if (container.name == std::string("mp4")) record(whole, RecordType::ZAV, zav);
    }
    cutRecord(zav, cut);
    useBoth("zav", zav);
}

TEST(SoundSync, HoldsInEveryContainer) { forEveryClip(expectPlayedInStep); }
TEST(SoundSync, HoldsInRecordings) { forEveryClip(expectRecordedInStep); }
TEST(SoundSync, HoldsInRecordingsOfStalledCameras) { expectRecordedInStep(testkit::clip("stalled.zav")); }

TEST(SoundSync, HoldsAtOtherSpeeds) {
    const testkit::TempFolder folder;
    makeClip({"mp4", "aac", 2}, 6, folder / "clip");
    // Times are those of the clock, not of the film: at 1.5 the beeps come 667 ms apart, but
    // flashes have to be as near to them as at normal speed.
    for (const float speed : {0.8F, 1.5F}) {
        SCOPED_TRACE(speed);
        SyncPlayer sync;
        sync.player.open(folder / "clip");
        sync.player.play();
        sync.player.graph.SetPlaySpeed(speed);
        ASSERT_TRUE(sync.player.waitForEnd());
        expectInStep(sync.flashes(), sync.speaker.beeps(), 6);
    }
}

// One picture takes as long as one and a half are shown. The rest of a group is left out for the sound.
TEST(SoundSync, HoldsWherePicturesAreLate) {
    const testkit::TempFolder folder;
    // A picture is shown for 40 ms at speed 1 and for 50 ms at 0.8, so 60 ms of decoding are too
    // long for both, with and without B pictures.
    for (const auto& [between, speed] : {std::pair{0, 1.0F}, {2, 0.8F}}) {
        SCOPED_TRACE(speed);
        makeClip({"mp4", "aac", between}, 10, folder / "clip");
        SyncPlayer sync;
        sync.decodeSlowly(60'000);
        sync.player.open(folder / "clip");
        sync.player.play();
        sync.player.graph.SetPlaySpeed(speed);
        ASSERT_TRUE(sync.player.waitFor([&] { return sync.speaker.beeps().size() == 10; }));
        // Both checks below use this one copy, since the player isn't stopped and the list could
        // still grow.
        const Times beeps = sync.speaker.beeps();
        // Two of ten flashes are enough, as late pictures may be left out. Those that are shown
        // still have to be in time.
        expectInStep(sync.flashes(), beeps, 2);
        // Sound must not wait for the pictures: the beeps stay 1 s apart, or 1.25 s at a speed of
        // 0.8.
        for (std::size_t i = 1; i < beeps.size(); ++i)
            EXPECT_NEAR(static_cast<double>(beeps[i] - beeps[i - 1]), 1'000'000 / speed, 20'000)
                << "torn at beep " << i;
    }
}

// Nothing comes for five seconds. What was sent meanwhile is lost, or comes at once when they are over. In
// transport streams sound stands far behind its pictures.
TEST(SoundSync, ReturnsToALiveStreamAfterAPause) {
    struct Case {
        const char* container;
        bool isLost;
    };
    for (const auto& [container, isLost] :
         {Case{"flv", true}, {"flv", false}, {"mpegts", true}, {"mpegts", false}}) {
        SCOPED_TRACE(container + std::string(isLost ? ", lost" : ", late"));
        constexpr std::int64_t kSecond = 1'000'000;
        constexpr std::int64_t kLength = 20 * kSecond, kPause = 4 * kSecond, kPauseEnd = 9 * kSecond;
        const testkit::TempFolder folder;
        makeClip({container, "aac", 0}, kLength / kSecond, folder / "clip");
        const auto stream = testkit::readFile(folder / "clip");
        SyncPlayer sync;
        GraphPlayer& player = sync.player;
        ASSERT_EQ(player.graph.OpenStream(10'000'000), 1);
        const std::int64_t start = player.clock.Now();
        std::size_t sent = 0;
        player.clock.callAt(start, [&] {
            const std::int64_t now = player.clock.Now() - start;
            // The part of the stream that a camera would have made by now, at an even rate and 0.2
            // s ahead: 1 % of the bytes at the start. The limit keeps it from passing the end of
            // the stream.
            const auto made = static_cast<std::size_t>(static_cast<std::int64_t>(stream.size()) *
                                                       std::min(now + kSecond / 5, kLength) / kLength);
            const bool isPause = now >= kPause && now < kPauseEnd;
            const auto length = static_cast<int>(made - sent);
            // In the pause nothing is given to the player. If it is lost, `sent` moves on past it;
            // if not, `sent` stays, and the first call after the pause sends five seconds at once.
            // Outside the pause `sent` moves only when the data was taken, so refused data is
            // tried again 20 ms later.
            if (isPause ? isLost : length > 0 && player.stream.InputData(&stream[sent], length) == 1)
                sent = made;
            if (now < kLength) return player.clock.Now() + kSecond / 50;
            // The test waits for this flag and not for an end of play, once the 20 seconds of the
            // stream are over.
            player.note([&] { sync.isPlaying = false; });
            return kNoTick;
        });
        player.play();
        ASSERT_TRUE(player.waitFor([&] { return !sync.isPlaying; }));
        Times flashes = sync.flashes();
        // Flashes up to three seconds after the pause aren't judged, as the player needs time to
        // find its way back. The eight seconds that remain have about eight, of which seven must
        // be there.
        std::erase_if(flashes, [=](std::int64_t flash) { return flash < start + kPauseEnd + 3 * kSecond; });
        expectInStep(flashes, sync.speaker.beeps(), 7);
    }
}

}  // namespace
