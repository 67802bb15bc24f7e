// The sound of files, most of which hold nothing else, indexed and read back as the play library does it.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <string>
#include <vector>

#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/ParserMethod/tests/IndexedFile.h"
#include "testkit/Testkit.h"

namespace {

using Data = std::vector<std::uint8_t>;

struct Sound {
    std::size_t frames = 0;
    SP_FRAME_INFO first, last;  // without their bytes
    Data payloads;              // one behind the other
    // The time stamp tells where the last frame begins, so its own length is added: 1024 samples
    // at 48,000 Hz are 21.3 ms more. At least one frame must have been read, which callers assert
    // first.
    double Seconds(int samplesOfLast) const {
        return last.timeStamp / 1000.0 + static_cast<double>(samplesOfLast) / last.sampleRate;
    }
};

Sound readSound(const std::filesystem::path& path) {
    Sound sound;
    forIndexedFrames(path, [&sound](const SP_FRAME_INFO& frame) {
        sound.payloads.insert(sound.payloads.end(), frame.payload, frame.payload + frame.payloadLength);
        // The count is tested before it grows, so a file with a single frame has it as both first
        // and last.
        if (sound.frames++ == 0) sound.first = frame;
        sound.last = frame;
    });
    return sound;
}

// By somebody else: the file's sound, and how many packets that is.
Data soundOf(const std::filesystem::path& path) {
    // Copying into the data format writes the packets' bytes one after another, with no container
    // and no decoding. This is what the joined payloads must equal.
    return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                             " -map 0:a -c copy -f data -");
}
std::size_t packetsOf(const std::filesystem::path& path) {
    // The output is set to be the bare number. If ffprobe prints none, stoul throws and the test
    // fails.
    const Data text = testkit::outputOf(
        "ffprobe -v error -count_packets -show_entries stream=nb_read_packets -of csv=p=0 " +
        testkit::quoted(path));
    return std::stoul(std::string(text.begin(), text.end()));
}

}  // namespace

TEST(SoundFiles, GiveEveryByteAtItsTime) {
    struct Case {
        const char* name;
        int streamType, encodeType, sampleRate, channels, bits;
        int samples;  // of the last frame
    };
    // The last column follows from the format: an ADPCM block of 1024 bytes, for example, has a
    // head of 4 with one sample in it and 1020 bytes with two samples each, 2041 together.
    for (const Case& c :
         {Case{"tone.aac", StreamType::AAC, AudioCodec::AAC, 48000, 1, 16, 1024},
          Case{"tone44100.mp3", StreamType::MP3, AudioCodec::MP3, 44100, 1, 16, 1152},
          Case{"tone22050.mp3", StreamType::MP3, AudioCodec::MP3, 22050, 1, 16, 576},
          Case{"pcm_s16le.wav", StreamType::WAV, AudioCodec::PCM16Other, 44100, 2, 16, 1024},
          Case{"pcm_u8.wav", StreamType::WAV, AudioCodec::PCM16Other, 8000, 1, 8, 4096},
          Case{"pcm_alaw.wav", StreamType::WAV, AudioCodec::G711a, 8000, 1, 8, 4096},
          Case{"pcm_mulaw.wav", StreamType::WAV, AudioCodec::G711uOther, 8000, 1, 8, 4096},
          Case{"adpcm_ima_wav.wav", StreamType::WAV, AudioCodec::ImaAdpcm, 8000, 1, 16, 2041}}) {
        SCOPED_TRACE(c.name);
        const auto path = testkit::clip(c.name);
        const Sound sound = readSound(path);
        ASSERT_GT(sound.frames, 0u);
        EXPECT_TRUE(sound.payloads == soundOf(path));
        // PCM has no frames of its own, and two readers may cut it differently. Only the bytes are
        // compared for WAV, the count for the others as well.
        if (c.streamType != StreamType::WAV) {
            EXPECT_EQ(sound.frames, packetsOf(path));
        }
        const SP_FRAME_INFO& first = sound.first;
        EXPECT_EQ(first.streamType, c.streamType);
        EXPECT_EQ(first.encodeType, c.encodeType);
        EXPECT_EQ(first.sampleRate, c.sampleRate);
        EXPECT_EQ(first.channels, c.channels);
        EXPECT_EQ(first.bitsPerSample, c.bits);
        EXPECT_EQ(first.timeStamp, 0u);
        const bool isWave = c.streamType == StreamType::WAV;
        const double frame = static_cast<double>(c.samples) / c.sampleRate;
        // For WAV the end is compared with the clip's 4 seconds, for the others with the count of
        // frames times their length. One frame of tolerance means 4096 / 8000 = 0.512 s for the
        // 8-bit clips and 21 ms for AAC.
        EXPECT_NEAR(sound.Seconds(c.samples), isWave ? 4 : static_cast<double>(sound.frames) * frame, frame);
    }
}

// Shows that rounding doesn't add up. A frame lasts 21.333 ms; if each one advanced the time by 21
// ms, the 168,750 frames of an hour would end 56 seconds early. The tolerance is 2 ms for the
// whole file.
TEST(SoundFiles, AnHourIsAnHour) {
    const Data clip = testkit::readFile(testkit::clip("tone.aac"));
    const testkit::TempFolder folder;
    Data hour;
    // ADTS frames each have their own header, so copies of the clip joined together are again a
    // valid file.
    for (int i = 0; i < 900; ++i) hour.insert(hour.end(), clip.begin(), clip.end());
    testkit::writeFile(folder / "hour.aac", hour);
    const Sound sound = readSound(folder / "hour.aac");
    ASSERT_GT(sound.frames, 0u);
    EXPECT_NEAR(sound.Seconds(1024), static_cast<double>(sound.frames) * 1024 / 48000, 0.002);
    EXPECT_GT(sound.Seconds(1024), 3600);
}

TEST(SoundFiles, BeginBehindWhatIsNoSound) {
    const testkit::TempFolder folder;
    // Puts a head before the clip and a tail behind it. The tail ends in three bytes that look
    // like the header of an MP3 frame but have no frame after them. The callers compare with the
    // bare clip, so neither end may get into the payloads.
    const auto readBehind = [&](Data head, const char* name, std::size_t from) {
        const Data clip = testkit::readFile(testkit::clip(name));
        head.insert(head.end(), clip.begin() + static_cast<std::ptrdiff_t>(from), clip.end());
        const Data tail{'T', 'A', 'G', 0xFF, 0xFB, 0x90};
        head.insert(head.end(), tail.begin(), tail.end());
        testkit::writeFile(folder / "sound", head);
        return readSound(folder / "sound").payloads;
    };
    // Bytes of 0xFF have all bits of a sync word set, so the search must look at more than those
    // to find the first real frame.
    EXPECT_TRUE(readBehind(Data(100, 0xFF), "tone.aac", 0) == soundOf(testkit::clip("tone.aac")));
    // A tag of 4 KiB, whose text looks like sound.
    Data tag{'I', 'D', '3', 4, 0, 0, 0, 0, 0x20, 0};
    // The tag's size has seven bits in each byte, so 0x20 in the last but one means 32 * 128 =
    // 4096. It doesn't count the tag's own 10 bytes of header.
    tag.resize(10 + 4096, 0xFF);
    EXPECT_TRUE(readBehind(tag, "tone44100.mp3", 0) == soundOf(testkit::clip("tone44100.mp3")));
    // Without one it isn't taken for sound.
    const Data mp3 = testkit::readFile(testkit::clip("tone44100.mp3"));
    // The second half starts wherever the middle falls, with neither a tag nor the beginning of
    // the file to tell what it is.
    testkit::writeFile(folder / "bare", std::span(mp3).subspan(mp3.size() / 2));
    EXPECT_EQ(readSound(folder / "bare").frames, 0u);
}

TEST(SoundFiles, FramesCanHaveAnyLengthThatAHeaderTells) {
    using namespace Quzon::StreamParser;
    const Data config{0x11, 0x88};  // AAC LC, 48,000 Hz, one channel
    Data file;
    // ADTS tells a frame's length in 13 bits and counts the 7 bytes of header: 8184 + 7 = 8191 is
    // the most it can say. The others are frames hardly longer than their header.
    for (const std::size_t length : {8184, 1, 6, 8184, 1}) {
        std::array<std::uint8_t, kAdtsHeaderSize> header;
        ASSERT_EQ(BuildAdtsHeader(config, length, header), 0);
        file.insert(file.end(), header.begin(), header.end());
        // The filling has no 0xFF in it, so no sync word can be found inside a frame, and a wrong
        // step shows as a wrong count.
        file.resize(file.size() + length, 0x55);
    }
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "sound", file);
    const Sound sound = readSound(folder / "sound");
    EXPECT_EQ(sound.frames, 5u);
    // The payloads equal the file, headers included.
    EXPECT_TRUE(sound.payloads == file);
}

TEST(SoundFiles, SurviveDamage) {
    const testkit::TempFolder folder;
    std::minstd_rand random(3);
    for (const char* name : {"tone.aac", "tone22050.mp3", "pcm_s16le.wav", "adpcm_ima_wav.wav"}) {
        const Data clip = testkit::readFile(testkit::clip(name));
        for (int round = 0; round < 40; ++round) {
            SCOPED_TRACE(name + std::string(", round ") + std::to_string(round));
            // The rounds go through these five lengths in turn: nothing, next to nothing, the
            // whole clip and a random part of it.
            const std::size_t lengths[] = {0, 1, 6, clip.size(), 1 + random() % clip.size()};
            Data damaged(clip.begin(), clip.begin() + static_cast<std::ptrdiff_t>(lengths[round % 5]));
            // Every five rounds bring one flip more, up to 7. Odd ones hit the first 60 bytes,
            // where a file's headers are, the others any place. Round 38 takes the whole clip with
            // 7 flips, and numbers 7, 5, 3 and 1 fall in that beginning.
            for (int flips = round / 5; flips > 0 && !damaged.empty(); --flips)
                damaged[random() % std::min<std::size_t>(damaged.size(), flips % 2 ? 60 : damaged.size())] ^=
                    static_cast<std::uint8_t>(1u << random() % 8);
            testkit::writeFile(folder / "sound", damaged);
            // Whatever the damage says, no more sound may come out than the file has bytes.
            // Reading a part twice would break this.
            EXPECT_LE(readSound(folder / "sound").payloads.size(), damaged.size());
        }
    }
}

TEST(SoundFiles, ACutOneGivesWhatIsThere) {
    const Data clip = testkit::readFile(testkit::clip("pcm_alaw.wav"));
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "sound", std::span(clip).first(10'000));
    const Sound sound = readSound(folder / "sound");
    const Data whole = soundOf(testkit::clip("pcm_alaw.wav"));
    // What the clip has beyond its sound is its header, so that much is taken off the 10,000
    // bytes. The header still tells the full length, and the reader must stop at the end of the
    // file instead.
    EXPECT_EQ(sound.payloads.size(), 10'000 - (clip.size() - whole.size()));
    EXPECT_TRUE(std::equal(sound.payloads.begin(), sound.payloads.end(), whole.begin()));
}

// Compressed sound of two tracks in one decoder is noise.
TEST(SoundFiles, ASecondTrackAsksForADecoderOfItsOwn) {
    const testkit::TempFolder folder;
    // Each container tells its tracks apart in its own way, but the frames must come out with the
    // same index and mark.
    for (const char* format : {"mp4", "avi", "mpegts", "vob"}) {
        SCOPED_TRACE(format);
        testkit::makeWithFfmpeg("-f lavfi -i testsrc2=size=160x120:rate=25:duration=2 " +
                                    testkit::inputClip("tone.aac") + testkit::inputClip("tone44100.mp3") +
                                    "-map 0 -map 1 -map 2 -c:v mpeg2video -c:a mp2 -f " + format,
                                folder / "clip");
        std::array<int, 2> frames{};
        forIndexedFrames(folder / "clip", [&frames](const SP_FRAME_INFO& frame) {
            if (frame.type != FrameType::Audio) return;
            // A track index of 2 or more makes at() throw instead of counting outside the array.
            ++frames.at(frame.channelIndex);
            if (frame.channelIndex == 1) {
                EXPECT_EQ(frame.bytes96[1], 2);
            }
        });
        // Without a frame of the second track the check above would never have run.
        EXPECT_GT(frames[1], 0);
    }
}
