/*
 * Splits an elementary stream into coded frames with libavcodec's parser, and keeps a picture pool
 * whose frames are judged free or not by their state alone. The parser decodes nothing here: it
 * finds the frame borders and tells the picture type and display order. The frames own their
 * bytes, and their payload pointers are set in a second pass once the list has stopped growing.
 */
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"

#include <algorithm>
#include <memory>
#include <stdexcept>

#include "testkit/Testkit.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace qzplay::test {
namespace {

AVCodecID codecOf(int encodeType) {
    switch (encodeType) {
        case VideoCodec::H264:
            return AV_CODEC_ID_H264;
        case VideoCodec::H265:
            return AV_CODEC_ID_HEVC;
        case VideoCodec::MPEG4:
            return AV_CODEC_ID_MPEG4;
        case VideoCodec::MPEG2:
            return AV_CODEC_ID_MPEG2VIDEO;
        case VideoCodec::MJPEG:
            return AV_CODEC_ID_MJPEG;
        default:
            throw std::runtime_error("no parser for this codec");
    }
}

// One deleter serves both unique_ptrs. avcodec_free_context wants the address of a pointer, so it
// gets that of the parameter.
struct Freer {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
};

}  // namespace

std::vector<CodedFrame> readClip(const std::string& path, int encodeType, int width, int height) {
    std::vector<std::uint8_t> bytes = testkit::readFile(path);
    const std::size_t length = bytes.size();
    // The parser may read past the end of its input, so zeros follow the stream; `length` keeps
    // the true size.
    bytes.resize(length + AV_INPUT_BUFFER_PADDING_SIZE);
    const std::unique_ptr<AVCodecContext, Freer> context(
        avcodec_alloc_context3(avcodec_find_decoder(codecOf(encodeType))));
    const std::unique_ptr<AVCodecParserContext, Freer> parser(av_parser_init(codecOf(encodeType)));

    std::vector<CodedFrame> frames;
    std::size_t at = 0;
    for (bool more = true; more;) {
        std::uint8_t* frame = nullptr;
        int size = 0;
        more = at < length;  // the last call, with nothing, gives what is left
        at += static_cast<std::size_t>(av_parser_parse2(parser.get(), context.get(), &frame, &size,
                                                        bytes.data() + at, static_cast<int>(length - at), 0,
                                                        0, 0));
        // The parser has taken bytes but has no whole frame yet.
        if (size == 0) continue;
        CodedFrame& coded = frames.emplace_back();
        // Copied at once: `frame` may lead into the parser's own buffer, which the next call can
        // overwrite.
        coded.bytes.assign(frame, frame + size);
        coded.displayOrder = parser->output_picture_number;
        coded.info.type = FrameType::Video;
        // B pictures count as predicted too; displayOrder tells them apart.
        coded.info.subType = parser->key_frame == 1 || parser->pict_type == AV_PICTURE_TYPE_I
                                 ? VideoSubType::Key
                                 : VideoSubType::Predicted;
        coded.info.encodeType = encodeType;
        coded.info.number = static_cast<int>(frames.size()) - 1;
        coded.info.width = width;
        coded.info.height = height;
        coded.info.frameRate = 25;
        coded.info.interlace = ScanMode::Progressive;
    }
    // A copied CodedFrame still points into the bytes of the one it was copied from.
    for (CodedFrame& coded : frames) {
        coded.info.payload = coded.bytes.data();
        coded.info.payloadLength = static_cast<int>(coded.bytes.size());
    }
    return frames;
}

TestPool::TestPool() {
    for (int i = 0; i < kFrames; ++i) {
        frames_[i].index = i;
        frames_[i].state = &states_[i];
        states_[i] = RefState::Free;
    }
}

// Does not mark the frame as taken: the same one comes again until its state changes. A frame is
// also passed over while its buffer is lent out to `inUse`. Null when none fits.
RefFrame* TestPool::GetRefFrame(const void* inUse, int) {
    for (RefFrame& frame : frames_) {
        if (*frame.state != RefState::Free || frame.borrowed.contains(inUse)) continue;
        frame.borrowed.reset();
        return &frame;
    }
    return nullptr;
}

void TestPool::ReleaseAllRefs() {
    for (auto& state : states_) state = RefState::Free;
}

int TestPool::held() const {
    return static_cast<int>(std::count(std::begin(states_), std::end(states_), RefState::HeldByDecoder));
}

}  // namespace qzplay::test
