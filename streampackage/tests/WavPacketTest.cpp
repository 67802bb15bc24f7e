/*
 * Drives the WAV muxer through its C interface and reads the resulting header back as 32-bit
 * little-endian fields. A header is written before the format is known; the first frame fills the
 * format in, and the tailer sets the final sizes. Frames are accepted only after the header, and a
 * frame of another codec is refused.
 */
#include <gtest/gtest.h>

#include <vector>

#include "infra/Utils/ByteReader.h"
#include "streampackage/tests/MuxedFile.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Quzon::Infra::getLe;

class WavPacketTest : public ::testing::Test {
protected:
    WavPacketTest() {
        const SGCallbacks callbacks = written.callbacks();
        handle = SG_CreateHandle(SGContainer::WAV, &callbacks);
    }
    ~WavPacketTest() override { SG_DestroyHandle(handle); }

    int put(int encodeType, int rate, int channels, int bits, const Bytes& payload,
            int type = FrameType::Audio) {
        SGFrameInfo frame;
        frame.type = type;
        frame.encodeType = encodeType;
        frame.sampleRate = rate;
        frame.channels = channels;
        frame.bitsPerSample = bits;
        frame.payload = payload.data();
        frame.payloadLength = static_cast<int>(payload.size());
        return SG_InputFrame(handle, &frame);
    }
    // `at` throws when the file is too short, so a missing header fails the test instead of
    // reading past the end.
    std::uint32_t field(std::size_t at) const { return getLe<std::uint32_t>(&file.at(at)); }

    MuxedFile written;
    // Refers to `written`, which therefore has to be declared first.
    Bytes& file = written.bytes;
    SGHandle handle = nullptr;
};

}  // namespace

TEST_F(WavPacketTest, KeepsTheFirstFrame) {
    const Bytes payload(320, 7);
    EXPECT_EQ(put(AudioCodec::G711a, 8000, 1, 8, payload), SGResult::Failure) << "no header yet";
    ASSERT_EQ(SG_CreateHeader(handle, nullptr), SGResult::Ok);
    EXPECT_EQ(file.size(), 44u);
    // While the length is unknown, both sizes hold the largest values that still keep their
    // distance: 0xFFFFFFD4 + 36 = 0xFFFFFFF8.
    EXPECT_EQ(field(4), 0xFFFFFFF8);
    EXPECT_EQ(field(40), 0xFFFFFFD4);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(put(AudioCodec::G711a, 8000, 1, 8, payload), SGResult::Ok);
    EXPECT_EQ(put(AudioCodec::MP3, 8000, 1, 8, payload), SGResult::Unsupported);
    EXPECT_EQ(put(VideoCodec::H264High, 0, 0, 0, payload, FrameType::Video), SGResult::Unsupported);
    ASSERT_EQ(SG_CreateTailer(handle), SGResult::Ok);
    // Three frames of 320 bytes behind the header of 44; the refused ones left nothing. The outer
    // size counts 36 bytes of header more than the data: 960 + 36 = 996.
    EXPECT_EQ(file.size(), 44u + 960);
    EXPECT_EQ(field(4), 996u);
    EXPECT_EQ(field(40), 960u);
}

// The expected values are those after the first frame. A-law is told as 8 bits even when the frame
// claims 16.
TEST_F(WavPacketTest, DescribesEachFormat) {
    struct Case {
        const char* name;
        int encodeType;
        int rate, channels, bits;
        std::uint32_t tag, byteRate, block, toldBits;
    };
    for (const Case& c : {Case{"A-law", AudioCodec::G711a, 8000, 1, 16, 6, 8000, 1, 8},
                          Case{"mu-law", AudioCodec::G711uOther, 8000, 2, 8, 7, 16000, 2, 8},
                          Case{"8 bits", AudioCodec::PCM8, 8000, 1, 8, 1, 8000, 1, 8},
                          Case{"16 bits", AudioCodec::PCM16Other, 44100, 2, 16, 1, 176400, 4, 16},
                          Case{"AAC", AudioCodec::AAC, 48000, 2, 16, 0xFF, 192000, 1536, 16}}) {
        SCOPED_TRACE(c.name);
        ASSERT_EQ(SG_CreateHeader(handle, nullptr), SGResult::Ok);
        ASSERT_EQ(put(c.encodeType, c.rate, c.channels, c.bits, Bytes(8)), SGResult::Ok);
        // Two 16-bit fields are read as one number: the format tag comes first and so lands in the
        // low half, the channels in the high half. Block size and bits below work alike.
        EXPECT_EQ(field(20), static_cast<std::uint32_t>(c.channels) << 16 | c.tag);
        EXPECT_EQ(field(24), c.rate);
        EXPECT_EQ(field(28), c.byteRate);
        EXPECT_EQ(field(32), c.toldBits << 16 | c.block);
        // The format is settled by the first frame, so each case needs a new muxer. The last
        // handle is left to the destructor of the fixture.
        SG_DestroyHandle(handle);
        SGCallbacks callbacks;
        callbacks.user = &file;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            // Only writes to the start of the file are kept, which is where the header is.
            // `copy_n` doesn't enlarge the vector; it relies on the first case having filled it
            // through the callbacks of the fixture.
            if (output->position == 0)
                std::copy_n(output->data, output->length, static_cast<Bytes*>(user)->begin());
        };
        handle = SG_CreateHandle(SGContainer::WAV, &callbacks);
    }
}
