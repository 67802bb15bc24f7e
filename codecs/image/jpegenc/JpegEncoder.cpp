#include "codecs/image/jpegenc/JpegEncoder.h"

#include <algorithm>
#include <cstdio>
#include <new>
#include <vector>

#include "codecs/image/jpeg/Console.h"
#include "codecs/image/jpegenc/ArithmeticEncoder.h"
#include "codecs/image/jpegenc/FileHeaders.h"
#include "codecs/image/jpegenc/ForwardDct.h"
#include "codecs/image/jpegenc/HuffmanEncoder.h"
#include "codecs/image/jpegenc/LosslessEncoder.h"

namespace codecs {
namespace {

constexpr Console kConsole{"JPEGENC"};
constexpr char kSource[] = "jpegenc/JpegEncoder.cpp";
constexpr int kLargestSide = 65535;  // what a file can say
constexpr std::uint64_t kLargestMemory = 0x7FFFFFDF;

// What no encoder of this kind could mean.
int checkValues(const jpg_enc_param& p) {
    constexpr int kCode = JpegEncError::Argument;
    if (p.csp < 0 || p.csp > 15)
        return kConsole.error(kCode, "%s:%d: csp:%d (0-14).\n", kSource, __LINE__, p.csp);
    if (p.bitdepth != 8 && p.bitdepth != 12)
        return kConsole.error(kCode, "%s:%d: bitdepth:%d (8 or 12).\n", kSource, __LINE__,
                              static_cast<int>(p.bitdepth));
    const auto width = static_cast<std::int32_t>(p.maxwidth), height = static_cast<std::int32_t>(p.maxheight);
    if (height < 0 || width < 0 || p.rcmode > 1) {
        return kConsole.error(kCode, "%s:%d: maxheight:%d,maxwidth:%d,rcmode:%d.\n", kSource, __LINE__,
                              height, width, static_cast<int>(p.rcmode));
    }
    if (p.fdct_mode < 0 || p.fdct_mode > 5)
        return kConsole.error(kCode, "%s:%d: fdct_mode:%d.\n", kSource, __LINE__, p.fdct_mode);
    const int type = p.encode_type;
    if (type < 0 || type == 4 || type == 8 || type == 12 || type > 18)
        return kConsole.error(kCode, "%s:%d: encode_type:%d.\n", kSource, __LINE__, type);
    if (p.qmode > 1)
        return kConsole.error(kCode, "%s:%d: qmode:%d.\n", kSource, __LINE__, static_cast<int>(p.qmode));
    return 0;
}

// What this one doesn't do.
int checkSupport(const jpg_enc_param& p) {
    constexpr int kCode = JpegEncError::Unsupported;
    if (p.csp > JpegColourSpace::JPEG_PIX_TYPE_GRAY)
        return kConsole.error(kCode, "%s:%d: csp:%d > JPEG_PIX_TYPE_GRAY(11).\n", kSource, __LINE__, p.csp);
    if (p.bitdepth != 8 || p.rcmode != 0 || p.memmode != 0) {
        return kConsole.error(
            kCode,
            "%s:%d: bitdepth:%d(only support 8),rcmode:%d(only support JPEG_CQP:0),memmode:%d(only "
            "support 0).\n",
            kSource, __LINE__, static_cast<int>(p.bitdepth), static_cast<int>(p.rcmode),
            static_cast<int>(p.memmode));
    }
    if (p.fdct_mode > 3 || p.enable_dqt_flag != 0 || p.restart_interval_dc_diff != 0) {
        return kConsole.error(kCode,
                              "%s:%d: fdct_mode:%d((only support 0-3)),enable_dqt_flag:%d(only support "
                              "0),restart_interval_dc_diff:%d(only support 0).\n",
                              kSource, __LINE__, p.fdct_mode, static_cast<int>(p.enable_dqt_flag),
                              static_cast<int>(p.restart_interval_dc_diff));
    }
    const bool isKnown =
        p.encode_type == JpegEncodeType::Baseline || p.encode_type == JpegEncodeType::Lossless ||
        p.encode_type == JpegEncodeType::Arithmetic || p.encode_type == JpegEncodeType::JpegLs;
    if (!isKnown || (p.qmode == 0 && p.fdct_mode != 1 && p.fdct_mode != 2)) {
        return kConsole.error(kCode, "%s:%d: encode_type:%d,qmode:%d,fdct_mode:%d.\n", kSource, __LINE__,
                              p.encode_type, static_cast<int>(p.qmode), p.fdct_mode);
    }
    return 0;
}

int check(const jpg_enc_param* params) {
    if (!params)
        return kConsole.error(JpegEncError::Argument, "%s:%d:jpg_enc_param NULL\n", kSource, __LINE__);
    if (const int code = checkValues(*params); code < 0)
        return kConsole.error(code, "%s:%d:init params error:return:%d\n", kSource, __LINE__, code);
    if (const int code = checkSupport(*params); code < 0)
        return kConsole.error(code, "%s:%d:init params not support :return:%d\n", kSource, __LINE__, code);
    return 0;
}

int clampedQuality(const jpg_enc_param& p) { return std::clamp(p.quality, 1, p.qmode ? 100 : 31); }

bool isLossless(const jpg_enc_param& p) {
    return p.encode_type == JpegEncodeType::Lossless || p.encode_type == JpegEncodeType::JpegLs;
}

// Whether tables are made for each picture, which takes all its blocks at once.
bool keepsWholeImage(const jpg_enc_param& p) {
    return p.fdct_mode == 0 && p.optimise == 1 && p.encode_type == JpegEncodeType::Baseline;
}

}  // namespace

class JpegEncoder {
public:
    // Throws std::bad_alloc for pictures that are too large to be kept whole.
    explicit JpegEncoder(const jpg_enc_param& params);

    int encode(const jpg_enc_picture& picture, OutputBuffer& out);

private:
    int checkPlanes(const jpg_enc_picture& picture) const;
    template <typename Take>
    void forEachBlock(const std::array<Component, 3>& components, Take take) const;
    template <typename Encoder>
    void encodeDirectly(const std::array<Component, 3>& components, Encoder& encoder,
                        const OutputBuffer& out) const;
    void encodeWholeImage(const std::array<Component, 3>& components, FileOptions& file, OutputBuffer& out);

    jpg_enc_param params_;
    ColourLayout layout_;
    ForwardDct dct_;
    std::vector<CodedBlock> blocks_;  // of a whole image, where it is kept
};

JpegEncoder::JpegEncoder(const jpg_enc_param& params)
    : params_(params),
      layout_(layoutOf(params.csp)),
      dct_(params.fdct_mode, static_cast<int>(params.qmode), clampedQuality(params)) {
    if (!keepsWholeImage(params)) return;
    constexpr std::uint64_t kMostBlocks = 12;  // in 16 x 16 pixels
    const auto units = [](std::uint32_t size) { return (std::uint64_t{size} + 15) / 16; };
    const std::uint64_t blocks = units(params.maxwidth) * units(params.maxheight) * kMostBlocks;
    if (blocks * sizeof(CodedBlock) > kLargestMemory) throw std::bad_alloc();
    blocks_.resize(static_cast<std::size_t>(blocks));
}

int JpegEncoder::checkPlanes(const jpg_enc_picture& picture) const {
    const bool isPacked = params_.csp == JpegColourSpace::Packed;
    if (picture.width <= 0 || picture.height <= 0 || picture.width > kLargestSide ||
        picture.height > kLargestSide || picture.yStride < picture.width * (isPacked ? 3 : 1) ||
        static_cast<std::uint32_t>(picture.width) > params_.maxwidth ||
        static_cast<std::uint32_t>(picture.height) > params_.maxheight || !picture.y)
        return JpegEncError::Argument;
    const bool hasChroma = layout_.count > 1 && !isPacked;
    if (hasChroma && !picture.u && params_.csp != JpegColourSpace::InterleavedVU)
        return kConsole.error(JpegEncError::Argument, "%s:%d: U_ptr:%x is NULL.\n", kSource, __LINE__, 0U);
    if (hasChroma && !picture.v && params_.csp != JpegColourSpace::InterleavedUV)
        return kConsole.error(JpegEncError::Argument, "%s:%d: V_ptr:%x is NULL.\n", kSource, __LINE__, 0U);
    return 0;
}

// In the order of the file; take(block, component) gives false to end it.
template <typename Take>
void JpegEncoder::forEachBlock(const std::array<Component, 3>& components, Take take) const {
    const int width = 8 * layout_.horizontal, height = 8 * layout_.vertical;
    SampleBlock samples;
    CodedBlock coded;
    for (int y = 0; y < components[0].height; y += height) {
        for (int x = 0; x < components[0].width; x += width) {
            for (int i = 0; i < layout_.count; ++i) {
                const int across = i ? 1 : layout_.horizontal, down = i ? 1 : layout_.vertical;
                for (int block = 0; block < across * down; ++block) {
                    cutBlock(components[static_cast<std::size_t>(i)],
                             x / width * across * 8 + block % across * 8,
                             y / height * down * 8 + block / across * 8, dct_.levelShift(), samples);
                    dct_.transform(samples, i ? 1 : 0, coded);
                    if (!take(coded, i)) return;
                }
            }
        }
    }
}

template <typename Encoder>
void JpegEncoder::encodeDirectly(const std::array<Component, 3>& components, Encoder& encoder,
                                 const OutputBuffer& out) const {
    forEachBlock(components, [&](const CodedBlock& block, int component) {
        encoder.encode(block, component);
        return !out.isFull();
    });
    encoder.finish();
}

void JpegEncoder::encodeWholeImage(const std::array<Component, 3>& components, FileOptions& file,
                                   OutputBuffer& out) {
    HuffmanCounter counter;
    std::size_t count = 0;
    forEachBlock(components, [&](const CodedBlock& block, int component) {
        counter.count(block, component);
        blocks_[count++] = block;
        return true;
    });
    const HuffmanTables tables = counter.tables();
    file.tables = &tables;
    file.oneTableSegment = true;
    writeHeaders(file, dct_, out);

    HuffmanEncoder encoder(tables, 0, out);
    const auto lumaBlocks = static_cast<std::size_t>(layout_.horizontal * layout_.vertical);
    const std::size_t unit = lumaBlocks + static_cast<std::size_t>(layout_.count - 1);
    for (std::size_t i = 0; i < count && !out.isFull(); ++i) {
        const std::size_t place = i % unit;
        encoder.encode(blocks_[i], place < lumaBlocks ? 0 : static_cast<int>(place - lumaBlocks) + 1);
    }
    encoder.finish();
}

int JpegEncoder::encode(const jpg_enc_picture& picture, OutputBuffer& out) {
    if (const int code = checkPlanes(picture); code < 0) return code;
    const std::array<Component, 3> components = componentsOf(picture, params_.csp, params_.convertRange != 0);
    if (isLossless(params_)) return encodeLossless(params_, components, out);
    if (params_.csp == JpegColourSpace::Packed) return JpegEncError::Unsupported;

    const int predictor = 128 - dct_.levelShift();
    const HuffmanTables standard = standardHuffmanTables();
    FileOptions file{picture.width, picture.height, layout_, &standard, false};
    if (keepsWholeImage(params_)) {
        encodeWholeImage(components, file, out);
    } else if (params_.encode_type == JpegEncodeType::Arithmetic) {
        file.tables = nullptr;
        writeHeaders(file, dct_, out);
        ArithmeticEncoder encoder(predictor, out);
        encodeDirectly(components, encoder, out);
    } else {
        writeHeaders(file, dct_, out);
        HuffmanEncoder encoder(standard, predictor, out);
        encodeDirectly(components, encoder, out);
    }
    writeEnd(out);
    return out.isFull() ? int{JpegEncError::NoRoom} : static_cast<int>(out.size());
}

int QZ_JPEGENC_Open(JpegEncoder** encoder, const jpg_enc_param* params) {
    if (!encoder) return JpegEncError::Argument;
    *encoder = nullptr;
    if (const int code = check(params); code < 0) return code;
    try {
        *encoder = new JpegEncoder(*params);
        return 0;
    } catch (const std::bad_alloc&) {
        return kConsole.error(JpegEncError::Memory, "%s:%d:Error: malloc jpegencoder\n", kSource, __LINE__);
    }
}

int QZ_JPEGENC_SetParams(JpegEncoder* encoder, const jpg_enc_param* params) {
    if (!encoder) return check(nullptr);
    if (const int code = check(params); code < 0) return code;
    try {
        *encoder = JpegEncoder(*params);
        return 0;
    } catch (const std::bad_alloc&) {
        return kConsole.error(JpegEncError::Memory, "%s:%d:Error: malloc jpegencoder\n", kSource, __LINE__);
    }
}

int QZ_JPEGENC_Encode(JpegEncoder* encoder, const jpg_enc_picture* picture, const jpg_enc_stream* stream) {
    if (!encoder || !picture || !stream || !stream->buffer || stream->size <= 0)
        return JpegEncError::Argument;
    OutputBuffer out({stream->buffer, static_cast<std::size_t>(stream->size)});
    return encoder->encode(*picture, out);
}

void QZ_JPEGENC_Close(JpegEncoder* encoder) {
    if (!encoder) std::printf("[QZ_JPEGENC]:NULL pointer\n");
    delete encoder;
}

}  // namespace codecs
