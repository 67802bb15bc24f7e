// RTP as ffmpeg sends it: what the packets held is what it took.
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

namespace {

using Data = std::vector<std::uint8_t>;
using testkit::inputClip;

// A socket of the file system loses nothing: the sender waits while it is full.
class Receiver {
public:
    // The bind creates the path as an entry of the file system. It must be done before ffmpeg
    // starts, or the sender finds no address to send to.
    explicit Receiver(std::filesystem::path path)
        : path_(std::move(path)), socket_(::socket(AF_UNIX, SOCK_DGRAM, 0)) {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        // One byte less than the field is copied. As the address was zeroed before, its last byte
        // stays the terminator, and a longer path would be cut.
        path_.string().copy(address.sun_path, sizeof(address.sun_path) - 1);
        EXPECT_EQ(::bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
    }
    ~Receiver() {
        ::close(socket_);
        // Closing a socket leaves its name behind. A later bind to the same path, as a test with
        // several clips makes it, would fail on that leftover.
        std::filesystem::remove(path_);
    }
    Receiver(const Receiver&) = delete;
    Receiver& operator=(const Receiver&) = delete;

    // All packets that ffmpeg makes of these arguments.
    std::vector<Data> receive(const std::string& arguments) {
        // ffmpeg needs a thread of its own, since it stops while the socket is full and goes on
        // only as the loop below reads. When it has ended, the shutdown makes recv return 0 once
        // the waiting packets are read. Without that the loop would wait for ever.
        std::thread sender([&] {
            EXPECT_NO_THROW(
                testkit::outputOf("ffmpeg -nostdin -v error " + arguments +
                                  " -f rtp -packetsize 1400 -type datagram unix:" + testkit::quoted(path_)));
            ::shutdown(socket_, SHUT_RD);
        });
        std::vector<Data> packets;
        // A datagram longer than the buffer would lose its end, so 2000 bytes leave room above the
        // 1400 asked for. Each round brings the buffer back to that size, because the last packet
        // shrank it.
        for (Data packet(2000);; packet.resize(2000)) {
            const ssize_t length = ::recv(socket_, packet.data(), packet.size(), 0);
            if (length <= 0) break;
            packet.resize(static_cast<std::size_t>(length));
            packets.push_back(packet);
        }
        sender.join();
        return packets;
    }

private:
    const std::filesystem::path path_;
    const int socket_;
};

// ffmpeg sends its RTCP reports to the same socket, and they have types 200 to 204 in the second
// byte. RTP has a marker bit and seven bits of type there, so 200 could also be type 72 with the
// marker. Payload types in use here must stay clear of 72 to 76.
bool isControl(const Data& packet) { return packet[1] >= 200 && packet[1] <= 204; }

// Runs the packets through a new parser and collects the frames after each one. The payload type
// in the options needn't be set by callers, as it is taken from the packets. Nothing is flushed at
// the end, so tests see just the frames that the packets themselves complete.
std::vector<SeenFrame> framesOf(const std::vector<Data>& packets, SP_RTP_PARAM options) {
    // The mask drops the marker bit: 0xE0 gives 96. At least one packet must be no report,
    // otherwise there is nothing to dereference.
    const int type = (*std::ranges::find_if_not(packets, isControl))[1] & 127;
    (options.encodeType != 0 ? options.payloadType : options.audioPayloadType) = type;
    const int handle = SP_CreateStreamParser(0);
    EXPECT_EQ(SP_SetParam(handle, 0, &options, sizeof(options)), ParserResult::Ok);
    FrameList list;
    for (const Data& packet : packets) {
        // Reports are put in as well: the parser has to refuse them and go on undisturbed with the
        // packets around them.
        EXPECT_EQ(SP_InputData(handle, packet.data(), static_cast<int>(packet.size())),
                  isControl(packet) ? ParserResult::BadArgument : ParserResult::Ok);
        SP_FRAME_INFO frame;
        while (SP_GetOneFrame(handle, &frame) == ParserResult::Ok) list.OnFrame(frame);
    }
    SP_Destroy(handle);
    return std::move(list.frames);
}

// Joined payloads form a plain stream, which can be written to a file for ffmpeg or compared with
// a file's bytes.
Data payloadsOf(const std::vector<SeenFrame>& frames) {
    Data all;
    for (const SeenFrame& frame : frames) all.insert(all.end(), frame.payload.begin(), frame.payload.end());
    return all;
}

class Rtp : public ::testing::Test {
protected:
    std::vector<Data> receive(const std::string& arguments) {
        // The receiver is a temporary, so its socket and path are gone when this returns, and the
        // next call can use the same name.
        return Receiver(folder / "socket").receive(arguments);
    }

    const testkit::TempFolder folder;
};

}  // namespace

TEST_F(Rtp, EveryPictureIsWhole) {
    const std::string picture = "-f lavfi -i testsrc2=size=320x240:rate=25:duration=2 -pix_fmt yuv420p ";
    // The codec of the first pair is made an int so that the array's element type is a pair with
    // int, to which the other codecs convert.
    for (const auto& [encoder, codec] :
         {std::pair{"libx264 -preset ultrafast -bf 2 -g 25", int{VideoCodec::H264}},
          {"libx265 -preset ultrafast -x265-params log-level=none:pools=1:bframes=2", VideoCodec::H265},
          {"mpeg2video -bf 2", VideoCodec::MPEG2}}) {
        SCOPED_TRACE(encoder);
        const auto clip = folder / "clip.ts", path = folder / "received";
        testkit::makeWithFfmpeg(picture + "-c:v " + encoder + " -y", clip);
        const auto frames =
            framesOf(receive("-i " + testkit::quoted(clip) + " -c copy"), {.encodeType = codec});
        testkit::writeFile(path, payloadsOf(frames));
        const auto sums = testkit::pictureSums(clip);
        // Comparing sums of the pictures instead of bytes lets the two files differ in their
        // containers. What counts is that decoding gives the same pictures.
        EXPECT_EQ(testkit::pictureSums(path), sums);
        ASSERT_EQ(frames.size(), sums.size());
        std::vector<int> times;
        for (const SeenFrame& frame : frames) {
            // Frame numbers begin at 1: the list is still empty when the first frame is checked.
            EXPECT_EQ(frame.info.number, std::ssize(times) + 1);
            EXPECT_EQ(frame.info.width, 320);
            EXPECT_EQ(frame.info.frameRate, 25);
            times.push_back(static_cast<int>(frame.info.timeStamp));
        }
        // With B pictures the frames come in the order of decoding, so their times go back and
        // forth. Sorted, 50 pictures at 25 a second must span 49 * 40 = 1960 ms. Where the times
        // begin is left open.
        std::ranges::sort(times);
        EXPECT_EQ(times.back() - times.front(), static_cast<int>(times.size() - 1) * 40);
    }
}

TEST_F(Rtp, EveryPieceOfSoundIsWhole) {
    // The raw file is little endian while RTP carries the samples big endian, so equality below
    // shows that the parser swaps the bytes.
    const auto mp2 = folder / "tone.mp2", m4a = folder / "tone.m4a", pcm = folder / "tone.raw";
    testkit::makeWithFfmpeg(inputClip("tone.aac") + "-c:a mp2", mp2);
    testkit::makeWithFfmpeg(inputClip("tone.aac") + "-c copy", m4a);
    testkit::makeWithFfmpeg(inputClip("pcm_s16le.wav") + "-f s16le", pcm);
    // The field same names the file whose beginning the received payloads must equal.
    struct Case {
        std::string arguments;
        int codec, rate, channels;
        std::filesystem::path same;
    };
    // The M4A holds AAC without ADTS headers, yet its result is compared with an .aac file, so the
    // parser has to put a header before each frame.
    for (const Case& c :
         {Case{"-f alaw -ar 8000 -ac 1 " + inputClip("tone.alaw") + "-c copy", AudioCodec::G711a, 8000, 1,
               testkit::clip("tone.alaw")},
          Case{"-i " + testkit::quoted(mp2) + " -c copy", AudioCodec::MP2, 48000, 1, mp2},
          Case{inputClip("pcm_s16le.wav") + "-c:a pcm_s16be", AudioCodec::PCM16Other, 44100, 2, pcm},
          Case{"-i " + testkit::quoted(m4a) + " -c copy", AudioCodec::AAC, 48000, 1,
               testkit::clip("tone.aac")}}) {
        SCOPED_TRACE(c.arguments);
        const auto frames =
            framesOf(receive(c.arguments),
                     {.audioSampleRate = c.rate, .audioChannels = c.channels, .audioEncodeType = c.codec});
        // ffmpeg never sends the last packet while there is room in it.
        const Data received = payloadsOf(frames), all = testkit::readFile(c.same);
        ASSERT_LE(received.size(), all.size());
        // At most one packet's worth of sound may be absent, and only from the end, since the next
        // check compares from the first byte.
        EXPECT_GE(received.size() + 1400, all.size());
        EXPECT_TRUE(std::equal(received.begin(), received.end(), all.begin()));
        EXPECT_NEAR(frames.back().info.timeStamp, 4000, 200);
    }
}

TEST_F(Rtp, MissingPacketsCostTheirPicturesAlone) {
    // Two slices a picture make it likely that a loss takes just a part of one, which is the case
    // that must not come out as a frame.
    const std::vector<Data> packets = receive(
        "-f lavfi -i testsrc2=size=320x240:rate=25:duration=2 -pix_fmt yuv420p -c:v libx264 -g 5 "
        "-x264-params "
        "slices=2");
    const SP_RTP_PARAM options{.encodeType = VideoCodec::H264, .discardFlag = 1};
    const auto whole = framesOf(packets, options);
    // A fixed seed makes the same packets go missing in each run, so that a failing round can be
    // repeated.
    std::minstd_rand random(1);
    for (int round = 0; round < 50; ++round) {
        SCOPED_TRACE(round);
        std::vector<Data> some;
        std::vector<std::uint32_t> hurt;  // by the time that their packets have
        for (const Data& packet : packets) {
            // The first packet is always kept; of the others about one in twenty is lost.
            if (some.empty() || random() % 20 != 0)
                some.push_back(packet);
            else if (!isControl(packet))
                hurt.push_back(Quzon::Infra::getBe<std::uint32_t>(&packet[4]));
        }
        // Packets of one picture stand together, so removing equal neighbours is enough: two lost
        // packets of a picture count as one hurt picture.
        hurt.erase(std::unique(hurt.begin(), hurt.end()), hurt.end());
        const auto frames = framesOf(some, options);
        EXPECT_GE(frames.size() + hurt.size(), whole.size());
        for (const SeenFrame& frame : frames)
            // Only what stands before a picture may be missing.
            EXPECT_TRUE(std::ranges::any_of(whole, [&](const SeenFrame& one) {
                // The comparison runs from the last byte backwards. A frame with a gap in its
                // middle matches the end of no whole one and fails.
                return one.payload.size() >= frame.payload.size() &&
                       std::equal(frame.payload.rbegin(), frame.payload.rend(), one.payload.rbegin());
            }));
    }
}

// Networks bring some a second time, perhaps behind others.
TEST_F(Rtp, PacketsThatComeTwiceChangeNothing) {
    const std::vector<Data> packets =
        receive("-f lavfi -i testsrc2=size=320x240:rate=25:duration=1 -pix_fmt yuv420p -c:v libx264");
    std::vector<Data> more;
    // Packets 0 to 9 become 0 0 1 2 3 3 4 0 5 6 6 7 8 9 9 5. The index i - 4 can't go below zero,
    // since i is at least 4 there.
    for (std::size_t i = 0; i < packets.size(); ++i) {
        more.push_back(packets[i]);
        if (i % 3 == 0) more.push_back(packets[i]);
        if (i % 5 == 4) more.push_back(packets[i - 4]);
    }
    const SP_RTP_PARAM options{.encodeType = VideoCodec::H264};
    EXPECT_TRUE(framesOf(more, options) == framesOf(packets, options));
}

TEST_F(Rtp, AmrComesAsFilesHaveIt) {
    const Data first{0x14, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17},
        second{0x44, 1, 2, 3, 4, 5};
    // A header of 12 bytes: version 2, type 97, number 1, time 0.
    Data packet{0x80, 97, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0}, wanted = first;
    const Data head = packet;
    // In 0x94 the top bit says that another entry follows; without it the byte is 0x14, the first
    // frame's own header. 0x44 is the last entry.
    packet.insert(packet.end(), {0xF0, 0x94, 0x44});  // a wish, and that another one follows the first
    // All entries stand before the sound, so the frames follow without their header bytes: 15
    // bytes of the first, then 5 of the second. The result must have each header back in front of
    // its own bytes.
    packet.insert(packet.end(), first.begin() + 1, first.begin() + 16);
    packet.insert(packet.end(), second.begin() + 1, second.end());
    wanted.resize(16);
    wanted.insert(wanted.end(), second.begin(), second.end());
    const SP_RTP_PARAM options{
        .audioSampleRate = 8000, .audioChannels = 1, .audioEncodeType = AudioCodec::AMR};
    EXPECT_EQ(payloadsOf(framesOf({packet}, options)), wanted);
    // Some senders leave the wish out.
    packet = head;
    packet.insert(packet.end(), first.begin(), first.begin() + 16);
    EXPECT_EQ(payloadsOf(framesOf({packet}, options)), Data(first.begin(), first.begin() + 16));
}

TEST_F(Rtp, APacketEndsTwoPictures) {
    const int handle = SP_CreateStreamParser(0);
    const SP_RTP_PARAM options{.encodeType = VideoCodec::H264, .payloadType = 96};
    EXPECT_EQ(SP_SetParam(handle, 0, &options, sizeof(options)), ParserResult::Ok);
    // The last packet of the first one is missing.
    for (const Data& packet : {Data{0x80, 96, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0x65, 0x88, 0x84, 1},
                               Data{0x80, 0x80 | 96, 0, 3, 0, 0, 14, 16, 0, 0, 0, 0, 0x41, 0x9A, 0x26, 2}})
        EXPECT_EQ(SP_InputData(handle, packet.data(), static_cast<int>(packet.size())), ParserResult::Ok);
    // Both frames are fetched with no input between them. Each has a start code in front, which
    // the packets don't carry.
    for (const Data& picture :
         {Data{0, 0, 0, 1, 0x65, 0x88, 0x84, 1}, Data{0, 0, 0, 1, 0x41, 0x9A, 0x26, 2}}) {
        SP_FRAME_INFO frame;
        ASSERT_EQ(SP_GetOneFrame(handle, &frame), ParserResult::Ok);
        EXPECT_EQ(Data(frame.payload, frame.payload + frame.payloadLength), picture);
    }
    SP_Destroy(handle);
}

TEST_F(Rtp, WhatIsNoPacketIsRefused) {
    const int handle = SP_CreateStreamParser(0);
    const SP_RTP_PARAM options{.encodeType = VideoCodec::H264, .payloadType = 96};
    EXPECT_EQ(SP_SetParam(handle, 0, &options, sizeof(options)), ParserResult::Ok);
    // A good packet comes first, so that each refusal below is due to the one thing changed since.
    Data packet{0x80, 0x80 | 96, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0x65, 0x88, 0x84};
    const auto put = [&] { return SP_InputData(handle, packet.data(), static_cast<int>(packet.size())); };
    EXPECT_EQ(put(), ParserResult::Ok);
    // The top two bits are the version: 0x40 says 1, where RTP has 2.
    packet[0] = 0x40;
    EXPECT_EQ(put(), ParserResult::BadArgument) << "another version";
    packet[0] = 0x80;
    packet[1] = 97;
    EXPECT_EQ(put(), ParserResult::BadArgument) << "another medium";
    // The type is right again, so only the length is left to object to: 11 bytes are less than the
    // header's 12.
    packet[1] = 96;
    packet.resize(11);
    EXPECT_EQ(put(), ParserResult::BadArgument) << "too short";
    SP_Destroy(handle);
}
