/*
 * Drives the packaging library, mostly through its C calls, and checks the bytes and result codes
 * that come back. The fixture opens a ZAV handle whose output callback copies what is written into
 * frame and counts it in frames; its tests describe a frame, feed it with SG_InputFrame and look
 * at both. The later tests do without the fixture: one opens a handle of another ZAV container,
 * the others use small muxers derived from CPackage.
 */
#include "streampackage/Src/zavpacket/ZavPacket.h"

#include <gtest/gtest.h>

#include <new>

#include "infra/Utils/ByteReader.h"
#include "streampackage/Src/StreamPackageAPI.h"

using namespace Quzon::StreamPackage;
using Quzon::Infra::getLe;

namespace {

using Bytes = std::vector<std::uint8_t>;

class ZavPacketTest : public ::testing::Test {
protected:
    ZavPacketTest() {
        SGCallbacks callbacks;
        callbacks.user = this;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            auto* const test = static_cast<ZavPacketTest*>(user);
            // Each output replaces the one before. After a refused call frame still holds older
            // bytes, so refusals are checked by the result and by frames.
            test->frame.assign(output->data, output->data + output->length);
            ++test->frames;
        };
        handle = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    }
    ~ZavPacketTest() override { SG_DestroyHandle(handle); }

    // The result points into the fixture's payload, which must not be resized while the
    // description is in use. Picture size and rate are set for video alone.
    SGFrameInfo describe(int type, int subType, int encodeType) {
        SGFrameInfo info;
        info.payload = payload.data();
        info.payloadLength = static_cast<int>(payload.size());
        info.type = type;
        info.subType = subType;
        info.encodeType = encodeType;
        if (type == FrameType::Video) {
            info.width = 720;
            info.height = 576;
            info.frameRate = 25;
        }
        return info;
    }
    // Needs a frame already written. The header is 24 bytes long, and its byte 22 gives the length
    // of the records behind it.
    Bytes extension() const { return {frame.begin() + 24, frame.begin() + 24 + frame.at(22)}; }

    Bytes payload = {1, 2, 3, 4, 5};
    SGHandle handle = nullptr;
    Bytes frame;  // the last one written
    int frames = 0;
};

// A predicted frame ahead of the first key frame is refused. It must not use up a number either:
// the key frame that follows is number 1.
TEST_F(ZavPacketTest, VideoBeginsWithAKeyFrame) {
    EXPECT_EQ(SG_CreateHeader(handle, nullptr), SGResult::Ok);
    SGFrameInfo info = describe(FrameType::Video, VideoSubType::Predicted, VideoCodec::H264);
    EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Failure);
    EXPECT_EQ(frames, 0);
    info.subType = VideoSubType::Key;
    for (int number = 1; number <= 10; ++number) {
        ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
        EXPECT_EQ(getLe<std::uint32_t>(&frame[8]), static_cast<std::uint32_t>(number));
        // The caller sets no time stamp, so the muxer works it out from the frame rate: 1000 / 25
        // = 40 ms each, 0 for the first frame and 360 for the tenth.
        EXPECT_EQ(getLe<std::uint16_t>(&frame[20]), (number - 1) * 40);
        info.subType = VideoSubType::Predicted;
    }
    EXPECT_EQ(SG_CreateTailer(handle), SGResult::Ok);
    EXPECT_EQ(frames, 10);
}

TEST_F(ZavPacketTest, LaysOutAFrameByteForByte) {
    SGFrameInfo info = describe(FrameType::Video, VideoSubType::Key, VideoCodec::H264High);
    info.number = 0x01020304;
    info.timeStamp = 0x12345;
    info.interlace = ScanMode::Progressive;
    info.wallClock = 1721037600;
    ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
    // 53 is the whole frame: 24 header bytes, 16 of records, 5 of payload and 8 of tail. The tail
    // repeats it.
    Bytes want = {'Q', 'Z', 'A', 'V', 0xFD, 0, 1, 0, 4, 3, 2, 1, 53, 0, 0, 0};
    const _QZTIME time = PackClock(1721037600);
    for (int shift = 0; shift < 32; shift += 8) want.push_back(static_cast<std::uint8_t>(time >> shift));
    // The field holds the low 16 bits of the time stamp, so 0x12345 becomes 0x2345. The last zero
    // keeps the place of the checksum, which is taken once the bytes before it stand.
    want.insert(want.end(), {0x45, 0x23, 16, 0});
    want[23] = Quzon::Qzav::headerSum(want.data());
    // Width and height fit one byte each as eighths: 720 / 8 = 0x5A and 576 / 8 = 0x48. The 25 is
    // the frame rate.
    want.insert(want.end(), {0x80, 0, 0x5A, 0x48, 0x81, 0, 8, 25, 0x88, 6, 2, 3, 4, 0, 0, 0});
    want.insert(want.end(), payload.begin(), payload.end());
    want.insert(want.end(), {'q', 'z', 'a', 'v', 53, 0, 0, 0});
    EXPECT_EQ(frame, want);
}

TEST_F(ZavPacketTest, WritesTheRecordsThatAFrameNeeds) {
    SGHeaderInfo header;
    header.noChecksum = true;
    ASSERT_EQ(SG_CreateHeader(handle, &header), SGResult::Ok);

    SGFrameInfo info = describe(FrameType::Audio, 0, AudioCodec::AAC);
    info.sampleRate = 8000;
    info.channels = 1;
    ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
    EXPECT_EQ(extension(), (Bytes{0x83, 1, 0x1A, 2}));

    info = describe(FrameType::Video, VideoSubType::Key, VideoCodec::H265);
    info.width = 1921;
    info.height = 1080;
    ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
    // 1921 is no multiple of 8, so the size takes a longer record with two 16-bit numbers, low
    // byte first: 0x0781 and 0x0438.
    EXPECT_EQ(extension(), (Bytes{0x82, 2, 0, 0, 0x81, 7, 0x38, 4, 0x81, 0, 12, 25}));
    info.subType = VideoSubType::Predicted;
    ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
    // Nothing has changed since the key frame, so the predicted one carries no records, just 24
    // header bytes, payload and 8 tail bytes.
    EXPECT_EQ(extension(), Bytes());
    EXPECT_EQ(frame.size(), payload.size() + 32);
    info.frameRate = 12;
    ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
    EXPECT_EQ(extension(), (Bytes{0x81, 0, 12, 12}));

    // 8 + 15 × 16 bytes leave room for one short record more; the longer one before it is left out.
    const Bytes regions(15 * 16, 9);
    info.frameRate = 25;
    info.frame = regions.data();
    info.frameLength = static_cast<int>(regions.size());
    info.ext.gridColumns = 5;
    info.ext.gridRows = 3;
    info.rateNumerator = 25;
    info.bytes94 = {1, 2};
    ASSERT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
    // The records' length has one byte, so 255 is the limit: 248 bytes for the regions plus 4 make
    // 252.
    EXPECT_EQ(extension().size(), 252u);
    EXPECT_EQ(Bytes(frame.begin() + 24, frame.begin() + 32), (Bytes{0x99, 0, 5, 3, 0x81, 7, 0x38, 4}));
    EXPECT_EQ(Bytes(frame.begin() + 24 + 248, frame.begin() + 24 + 252), (Bytes{0x94, 1, 2, 0}));
}

TEST_F(ZavPacketTest, RefusesWhatItCannotPack) {
    SGFrameInfo info = describe(FrameType::Video, VideoSubType::Key, VideoCodec::SVAC2);
    EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Unsupported);
    info = describe(4, 0, 0);
    EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Unsupported);
    info = describe(FrameType::Data, 10, 0);
    info.payloadLength = 0;
    EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Failure);
    info = describe(FrameType::Data, 10, 0);
    // The buffer holds five bytes, so this length has to be refused before the payload is read.
    info.payloadLength = INT32_MAX;
    EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Failure) << "no reader would take it";
    info = describe(FrameType::Data, 10, 0);
    info.size = 255;
    EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Failure);
    EXPECT_EQ(SG_InputFrame(handle, nullptr), SGResult::Failure);
    EXPECT_EQ(SG_InputFrame(nullptr, &info), SGResult::NullHandle);
    EXPECT_EQ(frames, 0);

    EXPECT_EQ(handle->SetEncrypt(0, payload.data(), 5), SGResult::Failure);
    EXPECT_EQ(handle->SetEncrypt(1, payload.data(), 16), SGResult::Failure);
    const SGCallbacks callbacks;
    for (const int type : {7, 23, 26, -1}) EXPECT_EQ(SG_CreateHandle(type, &callbacks), nullptr) << type;
}

// One vector serves both calls, so each must replace what it holds rather than append. The order
// of the numbers counts too.
TEST_F(ZavPacketTest, ListsItsEncodeTypesInBothNumberings) {
    std::vector<int> types;
    ASSERT_EQ(handle->GetPacketCapacityCPP(0, &types), SGResult::Ok);
    EXPECT_EQ(types, (std::vector{2, 1, 5, 3, 6, 7, 13, 4}));
    ASSERT_EQ(handle->GetPacketCapacityCPP(1, &types), SGResult::Ok);
    EXPECT_EQ(types, (std::vector{28, 31, 33, 38, 30, 25, 41, 32, 37, 36, 35, 34, 22, 39, 40}));
    EXPECT_EQ(handle->GetPacketCapacityCPP(2, &types), SGResult::Failure);
}

// The size that the caller states decides whether output2 is used: with 23 it is passed over, with
// 24 it is called once for the frame.
TEST(SGInterface, OldCallersHaveNoSecondOutput) {
    for (const std::uint32_t size : {23u, 24u}) {
        int described = 0;
        SGCallbacks callbacks;
        callbacks.size = size;
        callbacks.user = &described;
        callbacks.output2 = [](SGOutputInfo* output, const SGFrameDescription* frame, void* user) {
            EXPECT_EQ(output->size, 28u);
            EXPECT_EQ(frame->type, 'A');
            EXPECT_EQ(frame->encodeType, 28);
            ++*static_cast<int*>(user);
        };
        const SGHandle handle = SG_CreateHandle(SGContainer::ZAVToo, &callbacks);
        const std::uint8_t sound[320] = {};
        SGFrameInfo info;
        info.payload = sound;
        info.payloadLength = sizeof(sound);
        info.type = FrameType::Audio;
        info.encodeType = AudioCodec::G711a;
        EXPECT_EQ(SG_InputFrame(handle, &info), SGResult::Ok);
        EXPECT_EQ(described, size == 24 ? 1 : 0);
        EXPECT_EQ(SG_DestroyHandle(handle), SGResult::Ok);
    }
}

// The least that a muxer is.
class Plain : public CPackage {
public:
    using CPackage::CPackage;
    // Deliver returns how many bytes were taken, and position moves on by just that, so the next
    // write begins where they end.
    int InputData(const SGFrameInfo& frame) override {
        position += Deliver(payloadOf(frame), SGSeek::FromStart, position);
        return SGResult::Ok;
    }
    bool IsFrameSupported(const SGFrameInfo&) const override { return true; }
    std::int64_t position = 0;

protected:
    std::span<const int> VideoTypes() const override { return {}; }
    std::span<const int> AudioTypes() const override { return {}; }
};

TEST(SGInterface, WhatTheCallerDidNotTakeIsNotCounted) {
    const Bytes data(10);
    SGFrameInfo frame;
    frame.payload = data.data();
    frame.payloadLength = 10;
    SGCallbacks callbacks;
    Plain muxer(callbacks);
    muxer.InputData(frame);
    EXPECT_EQ(muxer.position, 10) << "nobody listens: all is taken";
    muxer.SetOutputCallback(
        [](SGOutputInfo* output, void*) {
            EXPECT_EQ(output->position, 10);
            // The callback tells what it took by lowering length: 4 of 10 bytes, so position goes
            // from 10 to 14.
            output->length = 4;
        },
        nullptr);
    muxer.InputData(frame);
    EXPECT_EQ(muxer.position, 14);
}

// An exception from the muxer must not cross the C interface. Feeding a frame turns it into
// OutOfMemory, header and tailer into Failure.
TEST(SGInterface, AMuxerWithoutMemoryFailsTheCallAlone) {
    class Greedy : public Plain {
    public:
        using Plain::Plain;
        int Prepare() override { throw std::bad_alloc(); }
        int InputData(const SGFrameInfo&) override { throw std::bad_alloc(); }
        int Finish() override { throw std::bad_alloc(); }
    };
    Greedy muxer{SGCallbacks()};
    const SGFrameInfo frame;
    EXPECT_EQ(SG_CreateHeader(&muxer, nullptr), SGResult::Failure);
    EXPECT_EQ(SG_InputFrame(&muxer, &frame), SGResult::OutOfMemory);
    EXPECT_EQ(SG_CreateTailer(&muxer), SGResult::Failure);
}

}  // namespace
