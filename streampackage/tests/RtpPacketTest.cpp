// Bare streams become RTP packets, and must be the same to ffmpeg and to the demultiplexer.
#include "streampackage/Src/rtppacket/RtpPacket.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fstream>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "streampackage/tests/Recorded.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RTPStream.h"

namespace {

using namespace Quzon::StreamPackage;
using Bytes = std::vector<std::uint8_t>;

// Gathers what the muxer puts out, one entry in `units` for each output call. The muxer holds a
// pointer to this object, so a Sender must stay where it was built.
struct Sender {
    explicit Sender(RtpOptions options) : muxer(callbacks(), std::move(options)) {}

    // Runs while the members are still being built, and therefore only stores `this` without
    // touching the muxer.
    SGCallbacks callbacks() {
        SGCallbacks callbacks;
        callbacks.user = this;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            static_cast<Sender*>(user)->units.emplace_back(output->data, output->data + output->length);
        };
        return callbacks;
    }
    int put(const SeenFrame& frame) { return muxer.InputData(frameToMux(frame.info, frame.payload)); }

    std::vector<Bytes> units;
    // Declared after `units`, so that the list exists before the muxer can write to it and is
    // still there while the muxer is destroyed.
    CRtpPacket muxer;
};

// Sends all frames through one muxer and gives back bare RTP packets. With `hasLength`, each unit
// must start with a 16-bit big-endian length that doesn't count its own two bytes; it is checked
// and then cut off.
std::vector<Bytes> packetsOf(const std::vector<SeenFrame>& frames, const RtpOptions& options,
                             bool hasLength) {
    Sender sender(options);
    for (const SeenFrame& frame : frames) EXPECT_EQ(sender.put(frame), SGResult::Ok);
    for (Bytes& unit : sender.units) {
        // Checked before the length is cut off, so the limit includes those two bytes. A
        // `largestUnit` of 0 means 1000 here.
        EXPECT_LE(unit.size(), options.largestUnit > 0 ? options.largestUnit : 1000);
        if (!hasLength) continue;
        EXPECT_EQ(Quzon::Infra::getBe<std::uint16_t>(unit.data()), unit.size() - 2);
        unit.erase(unit.begin(), unit.begin() + 2);
    }
    // A member isn't moved by a plain return; without the move the whole list would be copied.
    return std::move(sender.units);
}

// How many bytes wait for whoever opened this port; nothing while nobody has.
std::optional<unsigned> waitingAt(int port) {
    // Linux lists its open IPv4 UDP sockets here, one a line. The heading doesn't match the
    // pattern below and is skipped.
    std::ifstream table("/proc/net/udp");
    std::string line;
    while (std::getline(table, line)) {
        unsigned number = 0, local = 0, address = 0, remote = 0, remotePort = 0, state = 0, sent = 0,
                 received = 0;
        // The row number is decimal, all the rest hexadecimal. A row like "12: 0100007F:4E20
        // 00000000:0000 07 00000000:00000300" gives port 0x4E20 = 20000 and 0x300 = 768 waiting
        // bytes.
        if (std::sscanf(line.c_str(), " %u: %x:%x %x:%x %x %x:%x", &number, &address, &local, &remote,
                        &remotePort, &state, &sent, &received) == 8 &&
            static_cast<int>(local) == port)
            return received;
    }
    // Not the same as 0: a port that is open but has an empty queue gives 0. Both `send` and
    // `freePorts` depend on the difference.
    return std::nullopt;
}

// To a port of this machine, never more at a time than the receiver has room for.
class Channel {
public:
    Channel() : socket_(::socket(AF_INET, SOCK_DGRAM, 0)) {}
    ~Channel() { ::close(socket_); }
    // The destructor closes the socket, so a copy would close the same descriptor a second time.
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    // Waits while much is on its way, until somebody listens or all is over.
    void send(const Bytes& packet, int port, const std::atomic<bool>& isDone) {
        constexpr unsigned kMuch = 20'000;
        // UDP drops what finds no room or no listener, hence the wait. `isDone` has to end it too:
        // once the receiver is gone its port is no longer listed, and the loop would never finish.
        while (!isDone) {
            const auto waiting = waitingAt(port);
            if (waiting && *waiting <= kMuch) break;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_port = htons(static_cast<std::uint16_t>(port));
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        ::sendto(socket_, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&to),
                 sizeof(to));
    }

private:
    const int socket_;
};

// Two free ports one behind the other, the first one even.
int freePorts() {
    // The process number spreads the start over even ports from 20000 to 59996, so that tests
    // running side by side seldom meet: process 12345 starts at 20000 + 2345 * 4 = 29380. Steps of
    // two keep the port even, as RTP by custom takes an even port and RTCP the next one.
    for (int port = 20'000 + ::getpid() % 10'000 * 4; port < 65'000; port += 2)
        if (!waitingAt(port) && !waitingAt(port + 1)) return port;
    // No pair was free; 0 is never a port from the search.
    return 0;
}

class RtpPacketTest : public ::testing::Test {
protected:
    const testkit::TempFolder folder;
};

}  // namespace

// Photos go over a real UDP socket to ffmpeg, which stores what it receives; the pictures in its
// file must equal those in the source.
TEST_F(RtpPacketTest, OthersSeeEveryPhoto) {
    const auto photos = folder / "photos.mjpeg";
    // The standard Huffman tables are asked for because RTP packets for JPEG don't carry any: the
    // receiver puts in the standard ones.
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=320x240:duration=1 -pix_fmt yuvj420p -c:v mjpeg -huffman default -f mjpeg",
        photos);
    std::vector<SeenFrame> jpegs;
    const Bytes all = testkit::readFile(photos);
    for (std::size_t at = 0, next; at < all.size(); at = next) {
        // Cuts the stream behind each end-of-image marker FF D9. `next` is one past the photo:
        // with the marker in bytes 998 and 999 it stops at 1000, where the next photo starts.
        // Starting at `at + 2` keeps both bytes looked at inside the current photo.
        for (next = at + 2; next < all.size() && !(all[next - 2] == 0xFF && all[next - 1] == 0xD9);) ++next;
        SeenFrame& frame = jpegs.emplace_back();
        frame.payload.assign(all.begin() + static_cast<std::ptrdiff_t>(at),
                             all.begin() + static_cast<std::ptrdiff_t>(next));
        frame.info.type = FrameType::Video;
        frame.info.subType = VideoSubType::KeyJpeg;
        frame.info.encodeType = VideoCodec::MJPEG;
    }
    const int port = freePorts();
    const auto session = folder / "session.sdp", received = folder / "received";
    // ffmpeg learns the port and the format from this description; 26 is the fixed RTP payload
    // type of JPEG and must match `pictureType` below.
    std::ofstream(session) << "v=0\no=- 0 0 IN IP4 127.0.0.1\ns=-\nc=IN IP4 127.0.0.1\nt=0 0\nm=video "
                           << port << " RTP/AVP 26\n";
    std::atomic<bool> isDone = false;
    // ffmpeg has to listen while this thread sends. A UDP stream has no end, so the number of
    // frames tells ffmpeg when to stop. An exception that left the thread would end the whole test
    // program, so it is turned into a failed check.
    std::thread receiver([&] {
        EXPECT_NO_THROW(testkit::outputOf(
            "ffmpeg -nostdin -y -v error -protocol_whitelist file,udp,rtp -analyzeduration 200000 -i " +
            testkit::quoted(session) + " -c copy -frames:v " + std::to_string(jpegs.size()) + " -f mjpeg " +
            testkit::quoted(received) + " 2>&1"));
        // Set after a failure of ffmpeg as well, or the sending loop would wait for a port that
        // nobody opens.
        isDone = true;
    });
    Channel channel;
    for (const Bytes& packet : packetsOf(jpegs, {.pictureType = 26}, false))
        channel.send(packet, port, isDone);
    // The file is complete only when ffmpeg has ended.
    receiver.join();
    EXPECT_EQ(testkit::pictureSums(received), testkit::pictureSums(photos));
}

// Each clip is packed and parsed again, with the usual limit and with a small one that forces many
// more cuts. Sound must come back byte for byte, video with the same number of frames and the same
// pictures.
TEST_F(RtpPacketTest, TheDemultiplexerFindsTheSameFrames) {
    using Quzon::StreamParser::indexedFrames;
    const auto loud = folder / "loud.aac", mp2 = folder / "tone.mp2";
    // At 400 kbit/s a frame of 1024 samples takes about 400000 / 8 * 1024 / 48000 = 1067 bytes,
    // more than the usual unit of 1000, so frames have to be split.
    testkit::makeWithFfmpeg("-f lavfi -i anoisesrc=sample_rate=48000:duration=2 -ac 2 -c:a aac -b:a 400k",
                            loud);
    testkit::makeWithFfmpeg(testkit::inputClip("tone.aac") + "-c:a mp2 -b:a 384k -ac 2", mp2);
    struct Case {
        std::filesystem::path path;
        int clock;
    };
    // A clock of 0 marks video; for sound it is the rate of the RTP time stamps.
    for (const Case& c :
         {Case{testkit::clip("opengroups.h264"), 0}, Case{testkit::clip("plain.h265"), 0}, Case{loud, 48000},
          Case{testkit::clip("pcm_s16le.wav"), 44100}, Case{testkit::clip("pcm_alaw.wav"), 8000}}) {
        for (const std::uint32_t largest : {0, 300}) {
            SCOPED_TRACE(testing::Message() << c.path << " in " << largest);
            const auto frames = indexedFrames(c.path);
            const SP_FRAME_INFO& first = frames[0].info;
            const bool isSound = c.clock > 0;
            const auto packets = packetsOf(frames,
                                           {.pictureType = 96,
                                            .soundType = 97,
                                            .soundClock = static_cast<std::uint32_t>(c.clock),
                                            .largestUnit = largest},
                                           first.encodeType != VideoCodec::H265);
            Quzon::StreamParser::CRTPStream stream;
            // Payload types match those given to the muxer. The codec of the kind that isn't in
            // the clip is set to 0.
            for (const auto& [name, value] : {std::pair{"rtp_payload_type", 96},
                                              {"rtp_encode_type", isSound ? 0 : first.encodeType},
                                              {"rtp_audio_payload_type", 97},
                                              {"rtp_audio_encode_type", isSound ? first.encodeType : 0},
                                              {"rtp_audio_sample", first.sampleRate},
                                              {"rtp_audio_channels", first.channels}})
                stream.SetParam(name, value);
            FrameList list;
            Quzon::StreamParser::CLogicData input;
            for (const Bytes& packet : packets) {
                input.InputData(packet.data(), packet.size());
                ASSERT_EQ(stream.ParseData(input, list), ParserResult::Ok);
            }
            // Payloads are joined before comparing, so sound may come back with other frame
            // borders than it was sent with.
            Bytes sent, received;
            for (const SeenFrame& frame : frames)
                sent.insert(sent.end(), frame.payload.begin(), frame.payload.end());
            for (const SeenFrame& frame : list.frames)
                received.insert(received.end(), frame.payload.begin(), frame.payload.end());
            if (isSound) {
                EXPECT_TRUE(received == sent);
                continue;
            }
            // Start codes may have got longer.
            ASSERT_EQ(list.frames.size(), frames.size());
            testkit::writeFile(folder / "received", received);
            EXPECT_EQ(testkit::pictureSums(folder / "received"), testkit::pictureSums(c.path));
        }
    }
}

TEST_F(RtpPacketTest, UnitsAreCutAsReceiversExpect) {
    SeenFrame frame;
    frame.info.type = FrameType::Video;
    frame.info.encodeType = VideoCodec::H264;
    frame.info.frameRate = 25;
    // The lengths count the header byte, which is why the filler is one byte shorter. The three
    // units are a sequence parameter set, a picture parameter set and a key picture.
    for (const auto& [header, length] : {std::pair{0x67, 10}, {0x68, 4}, {0x65, 3000}}) {
        frame.payload.insert(frame.payload.end(), {0, 0, 0, 1, static_cast<std::uint8_t>(header)});
        frame.payload.resize(frame.payload.size() + static_cast<std::size_t>(length) - 1, 0x55);
    }
    Sender sender({});
    EXPECT_EQ(sender.put(frame), SGResult::Ok);
    // The two small units take a packet each. Of the key picture 2999 bytes follow its header, and
    // a packet of 1000 has room for 1000 - 2 - 12 - 2 = 984 of them behind length, RTP header and
    // fragment header, so it takes four.
    ASSERT_EQ(sender.units.size(), 6u);
    for (std::size_t i = 0; i < 6; ++i) {
        // Two bytes of length come first, so index 3 is the second byte of the RTP header. Only
        // the last packet of a picture has the marker bit 0x80; the low bits are payload type 0.
        EXPECT_EQ(sender.units[i][3], i == 5 ? 0x80 : 0) << "marker";
        EXPECT_EQ(sender.units[i][5], i + 1) << "sequence";
    }
    EXPECT_EQ(sender.put(frame), SGResult::Ok);
    // Unit 6 opens the second picture. Its time stamp has moved on by 90000 / 25 = 3600 ticks.
    EXPECT_EQ(Quzon::Infra::getBe<std::uint32_t>(&sender.units[6][6]), 3600u);

    const std::uint8_t extension[] = {1, 2, 3, 4, 5};
    EXPECT_EQ(sender.muxer.SetExtraData(extension, 5), SGResult::Ok);
    EXPECT_EQ(sender.put(frame), SGResult::Ok);
    // The extension follows 2 + 12 bytes. Its head ends with the length in words of four bytes: 5
    // bytes are filled up with zeros to 8, hence 2.
    const Bytes head(&sender.units[12][14], &sender.units[12][26]);
    EXPECT_EQ(head, (Bytes{0, 0, 0, 2, 1, 2, 3, 4, 5, 0, 0, 0}));

    frame.info.type = FrameType::Audio;
    frame.info.encodeType = AudioCodec::G711a;
    EXPECT_EQ(sender.put(frame), SGResult::Failure) << "the clock of the sound isn't known";
    // A packet stream has neither header nor tail, and asking for one is an error.
    EXPECT_EQ(sender.muxer.WriteHeader(nullptr), SGResult::Failure);
    EXPECT_EQ(sender.muxer.Finish(), SGResult::Failure);
}

// Two channels of 16 bits make 4 bytes a sample. A unit of 1000 leaves 986 bytes behind the 14 of
// length and RTP header, which is no multiple of 4, so a cut at the very limit would split a
// sample.
TEST_F(RtpPacketTest, PacketsHoldWholeSamples) {
    SeenFrame frame;
    frame.info.type = FrameType::Audio;
    frame.info.encodeType = AudioCodec::PCM16Other;
    frame.info.sampleRate = 48000;
    frame.info.channels = 2;
    frame.payload.resize(4000);
    Sender sender({.soundClock = 48000});
    EXPECT_EQ(sender.put(frame), SGResult::Ok);
    ASSERT_GT(sender.units.size(), 1u);
    constexpr std::size_t kHead = 14;
    for (const Bytes& unit : sender.units) EXPECT_EQ((unit.size() - kHead) % 4, 0u);
}

// Each picture breaks one limit of JPEG over RTP: the width is sent in one byte as a multiple of
// 8, so 2040 is the most; colour at full resolution has no type; Huffman tables of its own can't
// be sent along.
TEST_F(RtpPacketTest, JpegThatCannotBeSentIsRefused) {
    const char* const picture = "-f lavfi -i testsrc2=size=";
    for (const char* arguments :
         {"2048x16 -pix_fmt yuvj420p -huffman default", "64x48 -pix_fmt yuvj444p -huffman default",
          "64x48 -pix_fmt yuvj420p -huffman optimal"}) {
        SCOPED_TRACE(arguments);
        const auto path = folder / "picture.jpg";
        testkit::makeWithFfmpeg(std::string(picture) + arguments + " -frames:v 1 -y", path);
        SeenFrame frame;
        frame.info.type = FrameType::Video;
        frame.info.encodeType = VideoCodec::MJPEG;
        frame.payload = testkit::readFile(path);
        Sender sender({});
        EXPECT_EQ(sender.put(frame), SGResult::Failure);
        for (std::size_t length = 1; length < 700; length += 7) {
            frame.payload.resize(length);
            EXPECT_EQ(sender.put(frame), SGResult::Failure);
        }
    }
}
