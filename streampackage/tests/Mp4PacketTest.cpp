// Bare streams become MP4 files, and must be the same to ffmpeg and to the demultiplexer.
#include "streampackage/Src/mp4packet/Mp4Packet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "streampackage/tests/Recorded.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Quzon::StreamPackage::CMp4Packet;
using Quzon::StreamParser::indexedFrames;

// Runs one muxer from WriteHeader to Finish, with its output gathered in memory. WriteHeader
// already runs in the constructor, so put and write can be called at once, and write may follow
// single calls of put.
struct Writer {
    explicit Writer(int type, SGHeaderInfo header = {}) : muxer(file.callbacks(), type) {
        EXPECT_EQ(muxer.WriteHeader(&header), SGResult::Ok);
    }
    // frameToMux leaves the time stamp at its default, so it is set here, together with the
    // rotation. The payload isn't copied: info points into frame, which must live until InputData
    // returns.
    int put(const SeenFrame& frame) {
        SGFrameInfo info = frameToMux(frame.info, frame.payload);
        info.timeStamp = frame.info.timeStamp;
        info.rotation = rotation;
        return muxer.InputData(info);
    }
    // A failed ASSERT leaves just this function. The caller goes on and then reads whatever an
    // earlier write has left at path.
    void write(const std::vector<SeenFrame>& frames, const std::filesystem::path& path) {
        for (const SeenFrame& frame : frames) ASSERT_EQ(put(frame), SGResult::Ok);
        ASSERT_EQ(muxer.Finish(), SGResult::Ok);
        testkit::writeFile(path, file.bytes);
    }

    // Must stand before muxer: the constructor takes callbacks from it, and these hold its
    // address. For the same reason a Writer can't be copied or moved once it is made, which is why
    // the tests loop over pointers to writers.
    MuxedFile file;
    CMp4Packet muxer;
    int rotation = 0;
};

// However long the start codes are.
Bytes unitsOf(const SeenFrame& frame) {
    // Pictures of H.264 and H.265 are compared unit by unit, with lengths in place of start codes,
    // so 00 00 01 and 00 00 00 01 before the same unit count as equal. Other payloads must match
    // byte for byte.
    if (frame.info.type != FrameType::Video ||
        !(isH264(frame.info.encodeType) || frame.info.encodeType == VideoCodec::H265))
        return frame.payload;
    Bytes units;
    Quzon::StreamParser::AppendWithLengths(frame.payload, units);
    return units;
}

// The last frame of a file, without a look at the others.
Bytes lastFrameOf(const std::filesystem::path& path) {
    const int handle = SP_CreateFileHandle(0, path.c_str());
    // Shared with the callback, which may run on another thread, hence the atomic flag. It lies on
    // this stack, so the function may not return before the end has been told.
    struct State {
        std::int64_t last = -1;
        std::atomic<bool> ended = false;
    } state;
    const auto onFrame = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO* index, int, void* user) {
        auto& to = *static_cast<State*>(user);
        // A null frame tells the end of the file. Until then the entry is overwritten again and
        // again, so the last one remains.
        if (frame) {
            to.last = index->entry;
        } else {
            to.ended = true;
            to.ended.notify_all();
        }
        return -1;
    };
    // Waits only if parsing has started, as otherwise nobody would set the flag. If the end came
    // before the wait, wait(false) returns at once.
    if (SP_FileParser(handle, onFrame, nullptr, &state) == ParserResult::Ok) state.ended.wait(false);
    SP_FRAME_INFO frame;
    Bytes bytes;
    // The bytes are copied out before the handle is destroyed. If no frame is found the result
    // stays empty, and the comparison in the test fails.
    if (SP_GetFrameByIndex(handle, static_cast<int>(state.last), &frame) == ParserResult::Ok)
        bytes.assign(frame.payload, frame.payload + frame.payloadLength);
    SP_Destroy(handle);
    return bytes;
}

class Mp4Packet : public ::testing::Test {
protected:
    // Made anew for each test by gtest, and before path, which is built from it.
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "ours.mp4";
};

}  // namespace

TEST_F(Mp4Packet, PlayersSeeEveryPictureAndHearTheSame) {
    struct Case {
        int type;
        // The format is the one ffmpeg writes sound in without decoding it: adts puts the AAC
        // headers back that the clip had, alaw gives bare samples. Both can then be compared with
        // the payloads that went in.
        const char *video, *sound, *format;
    };
    for (const Case& c : {Case{SGContainer::MP4Small, "bframes.h264", "tone.aac", "adts"},
                          Case{SGContainer::MOVSmall, "bframes.h265", "tone.aac", "adts"},
                          Case{SGContainer::MP4Split, "opengroups.h264", "pcm_alaw.wav", "alaw"},
                          Case{SGContainer::MP4, "bframes.m4v", "tone.aac", "adts"},
                          Case{SGContainer::MP4, "bframes.h264", "pcm_alaw.wav", "alaw"},
                          Case{SGContainer::MOV, "bframes.m2v", "pcm_alaw.wav", "alaw"}}) {
        SCOPED_TRACE(std::string(c.video) + " as " + std::to_string(c.type));
        const std::vector<SeenFrame> frames = recorded(c.video, c.sound);
        Writer(c.type).write(frames, path);

        EXPECT_EQ(testkit::pictureSums(path), testkit::pictureSums(testkit::clip(c.video)));
        // One line a packet, in the order of the file, such as "0.080000,K__". The n-th line thus
        // belongs to the n-th picture that was put in.
        std::istringstream packets(
            told("ffprobe -v error -select_streams v -show_entries packet=pts_time,flags -of csv=p=0 " +
                 testkit::quoted(path)));
        std::vector<double> times;
        for (const SeenFrame& frame : frames) {
            if (frame.info.type != FrameType::Video) continue;
            std::string packet;
            ASSERT_TRUE(std::getline(packets, packet));
            // stod stops at the comma, so the flags behind it do no harm.
            times.push_back(std::stod(packet));
            EXPECT_EQ(packet.find('K') != std::string::npos, isKeyFrame(frame.info)) << packet;
        }
        // With B pictures the display times go up and down in file order. Sorted, they must be 0,
        // 0.04, 0.08 and so on, so a delay for reordering may not show in the first one.
        std::ranges::sort(times);
        for (std::size_t i = 0; i < times.size(); ++i)
            ASSERT_NEAR(times[i], static_cast<double>(i) * 0.04, 1e-5);

        Bytes sound;
        for (const SeenFrame& frame : frames)
            if (frame.info.type == FrameType::Audio)
                sound.insert(sound.end(), frame.payload.begin(), frame.payload.end());
        EXPECT_TRUE(testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                      " -map 0:a -c copy -f " + c.format + " -") == sound);

        const std::vector<SeenFrame> back = indexedFrames(path);
        ASSERT_EQ(back.size(), frames.size());
        // Tracks are compared one by one: how sound and pictures alternate in the file is left to
        // the muxer.
        for (const int track : {int{FrameType::Video}, int{FrameType::Audio}}) {
            const auto isOther = [=](const SeenFrame& frame) { return frame.info.type != track; };
            std::vector<SeenFrame> in = frames, out = back;
            std::erase_if(in, isOther);
            std::erase_if(out, isOther);
            EXPECT_TRUE(std::ranges::equal(in, out, {}, unitsOf, unitsOf)) << track;
        }
    }
}

// A player of 25 pictures a second, and sound in pieces of 40 ms.
TEST_F(Mp4Packet, SoundStaysInStepBehindAHole) {
    struct Case {
        const char* name;
        std::uint32_t from, to;  // ms without sound
    };
    for (const Case& c : {Case{"a hole", 4000, 7000}, Case{"it begins late", 0, 3000}}) {
        SCOPED_TRACE(c.name);
        std::vector<SeenFrame> all = recorded("opengroups.h264", "pcm_alaw.wav"), heard;
        // The erase below still reads the type of the frames moved from here, so a move may take
        // the payload but must leave info as it was.
        for (SeenFrame& frame : all)
            if (frame.info.type == FrameType::Audio) heard.push_back(std::move(frame));
        std::erase_if(all, [](const SeenFrame& frame) { return frame.info.type == FrameType::Audio; });
        std::vector<double> times;
        // Sound is repeated at 0, 4, 8 and 12 s. Frames are taken by value because their stamps
        // are changed: a piece at 120 ms becomes 4120 in the second round and falls into the hole,
        // but must be 8120 in the third.
        for (std::uint32_t start = 0; start < 14'000; start += 4'000)
            for (SeenFrame frame : heard) {
                const std::uint32_t time = frame.info.timeStamp += start;
                if (time >= c.from && time < c.to) continue;
                times.push_back(time / 1000.0);
                all.push_back(frame);
            }
        // Pictures stand first in the list, and a stable sort keeps them ahead of sound with the
        // same stamp.
        std::ranges::stable_sort(all, {}, [](const SeenFrame& frame) { return frame.info.timeStamp; });
        Writer(SGContainer::MP4).write(all, path);
        const std::vector<double> ours = probed(path, "a", "pts_time");
        // One packet for each piece, or the first and last times below wouldn't belong to the same
        // pieces.
        ASSERT_EQ(ours.size(), times.size());
        // With the hole, sound begins together with the pictures and must do so exactly. Where it
        // begins late, 0.2 s are allowed. A muxer that closed the gap would be 3 s off.
        EXPECT_NEAR(ours.front(), times.front(), c.from == 0 ? 0.2 : 0);
        EXPECT_NEAR(ours.back(), times.back(), 0.2);
    }
}

TEST_F(Mp4Packet, WhatTheReceiverRefusesIsNotInTheFile) {
    const auto frames = recorded("plain.h264", "tone.aac");
    Writer none(SGContainer::MP4), all(SGContainer::MP4);
    for (Writer* const writer : {&none, &all}) {
        // The receiver takes 100 bytes and writes that shorter length back, from which the muxer
        // learns that the frame didn't fit.
        writer->file.room = 100;
        EXPECT_EQ(writer->put(frames[0]), SGResult::Failure);
        writer->file.room = SIZE_MAX;
    }
    none.write({}, path);
    EXPECT_TRUE(indexedFrames(path).empty());
    // The refused frame is put in again here. Were it still in the tables, the count below would
    // be one too high.
    all.write(frames, path);
    EXPECT_EQ(indexedFrames(path).size(), frames.size());
}

TEST_F(Mp4Packet, TellsExactRatesAndHowPicturesAreTurned) {
    Writer writer(SGContainer::MP4);
    writer.rotation = 1;
    writer.write(indexedFrames(testkit::clip("cropped.h264")), path);
    // Rates must come out as the exact fraction, not as a rounded 29.97, and a rotation of 1 as
    // -90 degrees.
    EXPECT_EQ(
        told("ffprobe -v error -show_entries stream=r_frame_rate,avg_frame_rate:stream_side_data=rotation "
             "-of default=nw=1:nk=1 " +
             testkit::quoted(path)),
        "30000/1001\n30000/1001\n-90\n");
}

TEST_F(Mp4Packet, ReservedSpaceTakesTheTables) {
    const auto frames = indexedFrames(testkit::clip("bframes.h264"));
    for (const int type : {int{SGContainer::MP4Small}, int{SGContainer::MP4Split}, int{SGContainer::MP4}}) {
        Writer plain(type), reserved(type, {.reservedSpace = 8000}), tooSmall(type, {.reservedSpace = 80});
        plain.write(frames, path);
        // Taken before the next writers replace the file at path. Packets are hashed without
        // decoding, so the sum doesn't depend on where the tables stand.
        const std::string sums =
            told("ffmpeg -nostdin -v error -i " + testkit::quoted(path) + " -c copy -f md5 -");
        for (Writer* const writer : {&reserved, &tooSmall}) {
            writer->write(frames, path);
            EXPECT_EQ(told("ffmpeg -nostdin -v error -i " + testkit::quoted(path) + " -c copy -f md5 -"),
                      sums);
        }
        // Tables that don't fit go elsewhere and the 80 bytes remain, so the file grows by just
        // these. Where they fit, they use up part of the 8000, so it grows by less.
        EXPECT_EQ(tooSmall.file.bytes.size(), plain.file.bytes.size() + 80);
        EXPECT_LT(reserved.file.bytes.size(), plain.file.bytes.size() + 8000);
        EXPECT_LT(std::ranges::search(reserved.file.bytes, std::string_view("moov")).begin(),
                  reserved.file.bytes.begin() + 8100);
    }
}

// Only what isn't a picture is written: the file has holes in place of the others.
TEST_F(Mp4Packet, FindsTheLastPictureBeyondFourGigabytes) {
    // 320 times 16 MiB are 5 GiB, so the last picture begins beyond 4,294,967,296, where an offset
    // of 32 bits ends.
    constexpr std::size_t kLarge = 16 << 20, kCount = 320;
    const std::unique_ptr<void, void (*)(void*)> large(std::calloc(kLarge, 1), std::free);  // never touched
    const Bytes small = testkit::readFile(testkit::clip("picture.jpg"));
    for (const int type : {int{SGContainer::MP4Small}, int{SGContainer::MP4Split}, int{SGContainer::MP4}}) {
        SCOPED_TRACE(type);
        std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out | std::ios::trunc);
        SGCallbacks callbacks;
        callbacks.user = &file;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            // Relies on the muxer handing over a large payload in one piece. The length stays as
            // it is, which tells the muxer that all was taken; the next write seeks past the gap.
            if (output->length == kLarge) return;
            auto& to = *static_cast<std::fstream*>(user);
            to.seekp(output->position);
            to.write(reinterpret_cast<const char*>(output->data), output->length);
        };
        CMp4Packet muxer(callbacks, type);
        ASSERT_EQ(muxer.WriteHeader(nullptr), SGResult::Ok);
        SP_FRAME_INFO picture;
        picture.type = FrameType::Video;
        picture.subType = VideoSubType::KeyJpeg;
        picture.encodeType = VideoCodec::MJPEG;
        // At one picture a second the first is at 0 s, the 320 fillers at 1 to 320 s and the last
        // at 321 s, which is where ffprobe looks below.
        picture.frameRate = 1;
        picture.width = 350;
        picture.height = 286;
        const SGFrameInfo one = frameToMux(picture, small);
        SGFrameInfo filler = one;
        filler.payload = static_cast<const std::uint8_t*>(large.get());
        filler.payloadLength = kLarge;
        ASSERT_EQ(muxer.InputData(one), SGResult::Ok);
        for (std::size_t i = 0; i < kCount; ++i) ASSERT_EQ(muxer.InputData(filler), SGResult::Ok);
        ASSERT_EQ(muxer.InputData(one), SGResult::Ok);
        ASSERT_EQ(muxer.Finish(), SGResult::Ok);
        // Flushes what the stream still buffers before others open the file.
        file.close();
        EXPECT_EQ(
            told(
                "ffprobe -v error -read_intervals 321%+#1 -show_entries packet=data_hash -show_data_hash MD5 "
                "-of csv=p=0 " +
                testkit::quoted(path)),
            "MD5:" + Quzon::Infra::md5Hex(small) + "\n");
        EXPECT_TRUE(lastFrameOf(path) == small);
    }
}
