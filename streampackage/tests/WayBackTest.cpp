// What the writer packs, the demultiplexer must read back unchanged.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>

#include "security/SecurityKey.h"
#include "streampackage/Src/Package.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

using namespace Quzon::StreamPackage;
using Quzon::StreamParser::CLogicData;
using Quzon::StreamParser::CQZAVStream;

namespace {

using Bytes = std::vector<std::uint8_t>;

// Any length, without a start code of any format.
Bytes pattern(std::size_t length) {
    Bytes bytes(length);
    // Values run from 0x40 to 0x7C, so 0x00, 0x01 and 0xFF never occur. The period of 61 isn't a
    // multiple of 16, so data shifted by a cipher block would not compare equal.
    for (std::size_t i = 0; i < length; ++i) bytes[i] = static_cast<std::uint8_t>(0x40 + i % 61);
    return bytes;
}

// Closes the loop between writer and reader: the output callback feeds `input` directly, and the
// fixture itself is the callback that the reader hands its frames to. Tests describe a frame, call
// `pass`, and compare the fields in `read` and the bytes in `payload`.
class WayBackTest : public ::testing::Test, Quzon::StreamParser::IFrameCallBack {
protected:
    WayBackTest() {
        SGCallbacks callbacks;
        callbacks.user = this;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            EXPECT_EQ(static_cast<WayBackTest*>(user)->input.InputData(output->data, output->length), 0);
        };
        writer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    }
    ~WayBackTest() override { SG_DestroyHandle(writer); }

    // The bytes are copied because the frame's pointers are to be used only during this call.
    // `look` runs after the copy, so it can compare with `payload` and also replace it.
    int OnFrame(SP_FRAME_INFO& frame) override {
        read = frame;
        payload.assign(frame.payload, frame.payload + frame.payloadLength);
        ++frames;
        if (look) look(frame);
        return 0;
    }

    // Only points to `payload`, so the caller must keep those bytes alive until the frame is
    // written.
    static SGFrameInfo describe(int type, int subType, int encodeType, const Bytes& payload) {
        SGFrameInfo info;
        info.payload = payload.data();
        info.payloadLength = static_cast<int>(payload.size());
        info.type = type;
        info.subType = subType;
        info.encodeType = encodeType;
        return info;
    }
    static SGFrameInfo picture(int subType, int encodeType, const Bytes& payload) {
        SGFrameInfo info = describe(FrameType::Video, subType, encodeType, payload);
        info.width = 1920;
        info.height = 1080;
        info.frameRate = 25;
        info.interlace = ScanMode::Progressive;
        return info;
    }

    // Writes one frame and reads it back: what comes is in `read` and `payload`.
    void pass(const SGFrameInfo& info) {
        // Reset for each pass, so that the check below finds a frame that is missing as well as
        // one too many.
        frames = 0;
        ASSERT_EQ(SG_InputFrame(writer, &info), SGResult::Ok);
        // Tells the reader that no more bytes are coming, so that it needn't wait for a following
        // frame to finish this one.
        input.SetEnded(true);
        ASSERT_EQ(reader.FlushRemainder(input, *this), 0);
        // A failed ASSERT leaves only this function; the calling test goes on.
        ASSERT_EQ(frames, 1);
        EXPECT_EQ(read.status, FrameStatus::Ok);
        EXPECT_EQ(read.type, info.type);
        EXPECT_EQ(read.subType, info.subType);
    }

    SGHandle writer;
    CLogicData input;
    CQZAVStream reader;
    SP_FRAME_INFO read;  // without its bytes
    Bytes payload;
    int frames = 0;
    // Stays set after a pass. A function that refers to local variables must be replaced before a
    // further pass once these are gone.
    std::function<void(SP_FRAME_INFO&)> look;  // while the bytes are there
};

TEST_F(WayBackTest, VideoOfEverySubTypeAndCodec) {
    // Longer than 65535, so the length doesn't fit in 16 bits.
    const Bytes data = pattern(100'000);
    for (const int encodeType : {1, 2, 4, 9, 11, 12, 35, 129})
        for (const int subType : {0, 1, 2, 8, 18, 19, 20}) {
            SCOPED_TRACE(std::to_string(encodeType) + "/" + std::to_string(subType));
            SGFrameInfo info = picture(subType, encodeType, data);
            // 30000 / 1001 is about 29.97 and differs from the frame rate of 25 on purpose: both
            // values must come back, neither worked out from the other.
            info.rateNumerator = 30000;
            info.rateDenominator = 1001;
            info.bytes94 = {1, 7};
            info.timeStamp = 40;
            pass(info);
            EXPECT_EQ(payload, data);
            EXPECT_EQ(read.encodeType, encodeType);
            EXPECT_EQ(read.width, 1920);
            EXPECT_EQ(read.height, 1080);
            EXPECT_EQ(read.frameRate, 25);
            EXPECT_EQ(read.interlace, ScanMode::Progressive);
            EXPECT_EQ(read.timeStamp, 40u);
            EXPECT_EQ(read.rateNumerator, 30000);
            EXPECT_EQ(read.rateDenominator, 1001);
            EXPECT_EQ(read.bytes94[1], 7);
        }
    const SGFrameInfo jpeg = picture(VideoSubType::KeyJpeg, VideoCodec::MJPEG, data);
    pass(jpeg);
    EXPECT_EQ(read.encodeType, VideoCodec::MJPEG);
}

TEST_F(WayBackTest, SoundOfEveryFormat) {
    const Bytes data = pattern(320);
    std::span<const int> types;
    // The writer itself names the sound formats it takes, so a format added there is tested here
    // without further change.
    ASSERT_EQ(writer->GetPacketCapacityC(1, &types), SGResult::Ok);
    for (const int encodeType : types)
        for (const int rate : {8000, 44100, 64000}) {
            SCOPED_TRACE(std::to_string(encodeType) + " at " + std::to_string(rate));
            SGFrameInfo info = describe(FrameType::Audio, 0, encodeType, data);
            info.sampleRate = rate;
            info.channels = 2;
            info.audioBitRate = 64000;
            pass(info);
            EXPECT_EQ(payload, data);
            EXPECT_EQ(read.encodeType, encodeType);
            EXPECT_EQ(read.sampleRate, rate);
            EXPECT_EQ(read.channels, 2);
            EXPECT_EQ(read.audioBitRate, 64000);
        }
}

TEST_F(WayBackTest, DataOfEveryKind) {
    // Kinds 0 to 32 without a gap, then the last that fits in a byte and the first that doesn't.
    std::vector<int> kinds(33);
    std::iota(kinds.begin(), kinds.end(), 0);
    kinds.insert(kinds.end(), {255, 256});
    for (const int kind : kinds)
        for (const std::size_t length : {1u, 20'000u}) {
            SCOPED_TRACE(std::to_string(kind) + ", bytes " + std::to_string(length));
            const Bytes data = pattern(length);
            SGFrameInfo info = describe(FrameType::Data, kind, 0, data);
            // Both prefixes are filled in for every kind, to show that the first comes back with
            // kind 21 and with no other.
            info.prefix21 = {1, 2, 3};
            info.prefix22 = {0x102, 0x304, 5, 6, 0x7080900};
            pass(info);
            EXPECT_EQ(payload, data);
            EXPECT_EQ(read.prefix21 == info.prefix21, kind == 21);
            if (kind != 22) continue;
            EXPECT_EQ(read.prefix22.first, 0x102);
            EXPECT_EQ(read.prefix22.second, 0x304);
            EXPECT_EQ(read.prefix22.third, 5);
            EXPECT_EQ(read.prefix22.fourth, 6);
            EXPECT_EQ(read.prefix22.fifth, 0x7080900u);
        }
}

TEST_F(WayBackTest, RecordsForAlgorithms) {
    // The table has 16 bytes for each of the 3 * 2 regions.
    const Bytes data = pattern(50), regions = pattern(6 * 16), user = pattern(30);
    SGFrameInfo info = picture(VideoSubType::Key, VideoCodec::H264, data);
    info.frame = regions.data();
    info.frameLength = static_cast<int>(regions.size());
    info.ext.gridColumns = 3;
    info.ext.gridRows = 2;
    info.byte8B = 9;
    info.ext.bytes91 = {0, 0, 4};
    info.ext.byte9A = 5;
    info.ext.words9A = {600, 700, 800};
    info.bytes96 = {2, 1};
    info.ext.dataB1 = user.data();
    info.ext.lengthB1 = 30;
    // The table and the user bytes are reached through pointers of the frame, so they are compared
    // during the callback and not after `pass`.
    look = [&](SP_FRAME_INFO& frame) {
        // The offset of the table counts from the start of the whole frame, not from its payload.
        EXPECT_TRUE(std::equal(regions.begin(), regions.end(), frame.frame + frame.ext.gridTableOffset));
        ASSERT_EQ(frame.ext.lengthB1, 30);
        EXPECT_TRUE(std::equal(user.begin(), user.end(), frame.ext.dataB1));
    };
    pass(info);
    EXPECT_EQ(read.ext.gridColumns, 3);
    EXPECT_EQ(read.ext.gridRows, 2);
    // No grid size was given, so the size of the picture comes back.
    EXPECT_EQ(read.ext.gridWidth, 1920);
    EXPECT_EQ(read.ext.gridHeight, 1080);
    EXPECT_EQ(read.ext.gridTableSize, 6 * 16);
    EXPECT_EQ(read.byte8B, 9);
    EXPECT_EQ(read.ext.bytes91[2], 4);
    EXPECT_EQ(read.ext.byte9A, 5);
    EXPECT_EQ(read.ext.words9A, info.ext.words9A);
    // The reader also gathers the values in one array: three from `bytes91`, one from `byte9A`,
    // three from `words9A`, and zeros in the rest.
    EXPECT_EQ(read.fisheye, (std::array{0, 0, 4, 5, 600, 700, 800, 0, 0}));
    EXPECT_EQ(read.bytes96, info.bytes96);
}

// The key is in the demultiplexer, or only later in the port.
TEST_F(WayBackTest, EncryptedFramesOfEveryType) {
    const char* const key = "0123456789abcdef0123456789abcdef";
    ASSERT_EQ(writer->SetEncrypt(0, key, 32), SGResult::Ok);
    struct Case {
        int type, subType, encodeType;
        std::size_t length;
        std::uint16_t offset;
        std::uint32_t encrypt;
    };
    // The round without a key in the reader must come first: once the key is set, the reader
    // decrypts all that follows.
    for (const bool late : {true, false}) {
        if (!late) {
            ASSERT_EQ(reader.SetDecryptKey(KeyType::Aes, key, 32), 0);
        }
        // The cases go to the edges of the encrypted range. A length of 0xFFFFFFFF means up to the
        // end, though adding the offset of 100 in 32 bits would wrap to 99. An offset of 5000 in
        // 5000 bytes leaves nothing to encrypt. 329 bytes are 20 AES blocks and 9 bytes over.
        for (const Case& c : {
                 Case{FrameType::Video, VideoSubType::Key, VideoCodec::H265, 200'000, 0, 200'000},
                 Case{FrameType::Video, VideoSubType::Predicted, VideoCodec::H265, 5000, 100, 3000},
                 Case{FrameType::Video, VideoSubType::Predicted, VideoCodec::H265, 5000, 100, 0xFFFFFFFF},
                 Case{FrameType::Video, VideoSubType::Predicted, VideoCodec::H265, 5000, 5000, 16},
                 Case{FrameType::Audio, 0, AudioCodec::G711a, 329, 0, 329},
                 Case{FrameType::Data, 10, 0, 64, 0, 64},
                 Case{FrameType::Data, 21, 0, 64, 16, 32},
                 Case{FrameType::Data, 22, 0, 64, 0, 64},
                 Case{FrameType::Data, 5, 0, 6000, 0, 6000},
             }) {
            if (late && c.subType == 5) continue;  // its head is taken off by who decrypts
            SCOPED_TRACE(std::to_string(c.type) + "/" + std::to_string(c.subType) + ", bytes " +
                         std::to_string(c.offset) + "+" + std::to_string(c.encrypt) + (late ? ", late" : ""));
            const Bytes data = pattern(c.length);
            SGFrameInfo info = describe(c.type, c.subType, c.encodeType, data);
            info.encryptOffset = c.offset;
            info.encryptLength = c.encrypt;
            // Refers to variables of this case and is therefore set anew before each pass. With
            // the key in the reader the frame arrives decrypted; without it, it is marked as
            // encrypted and decrypted here.
            look = [&](SP_FRAME_INFO& frame) {
                // A range that starts at or behind the end encrypts nothing, and the frame must
                // then be marked as plain.
                const bool encrypted = c.offset < c.length;
                EXPECT_EQ(frame.encryption.method, encrypted ? 1 : 0);
                EXPECT_EQ(frame.encryption.decrypted, encrypted && !late);
                if (!encrypted || !late) return;
                // `payload` was copied before this call and still holds the encrypted bytes.
                EXPECT_NE(payload, data);
                qzplay::SecurityKey port;
                port.Set(key, 32);
                EXPECT_EQ(port.Decrypt(frame), 1);
                // Taken again after decrypting, so that the comparison below is the same for both
                // rounds.
                payload.assign(frame.payload, frame.payload + frame.payloadLength);
            };
            pass(info);
            EXPECT_EQ(payload, data);
        }
    }
}

}  // namespace
