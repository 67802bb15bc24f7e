/*
 * Chooses the software decoder for a codec, and returns null where a hardware decoder is asked for
 * that it doesn't have. Codecs without a class of their own go to FFmpegDecoder.
 */
#include "qzplay/Src/VideoDecode/FFmpegDecoder.h"
#include "qzplay/Src/VideoDecode/H26LDecoder.h"
#include "qzplay/Src/VideoDecode/MjpegDecode.h"
#include "qzplay/Src/VideoDecode/Mpeg4Decoder.h"
#include "qzplay/Src/VideoDecode/Svac2Decode.h"
#include "qzplay/Src/VideoDecode/SvacDecode.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"

namespace qzplay {
namespace {

class DecoderFactory final : public IDecoderFactory {
public:
    std::unique_ptr<IVideoDecode> Create(int encodeType, int decoderType) override {
        // H.264 is refused for every type but Software, while H.265 below is refused only for the
        // two hardware types. The other codecs ignore decoderType.
        if (isH264(encodeType) && decoderType != DecoderType::Software) return nullptr;
        switch (encodeType) {
            case VideoCodec::SVAC:
                return std::make_unique<CQZSvacDecode>();
            case VideoCodec::SVAC2:
                return std::make_unique<CQZSvac2Decode>();
            case VideoCodec::H26L:
                return std::make_unique<H26LDecoder>();
            case VideoCodec::H265:
                if (decoderType == DecoderType::Hardware || decoderType == DecoderType::HardwareFast)
                    return nullptr;
                break;
            case VideoCodec::MJPEG:
                return std::make_unique<MjpegDecode>();
            case VideoCodec::MPEG4:
                return std::make_unique<Mpeg4Decoder>();
            // Unknown codecs get a decoder too: its Open fails when libavcodec has none for them.
            default:
                break;
        }
        return std::make_unique<FFmpegDecoder>();
    }
    bool HasHardware() override { return false; }
};

}  // namespace

// Every caller shares this one object, which adds no state of its own.
IDecoderFactory& DefaultDecoderFactory() {
    // Never destroyed: ports may still play while the process ends.
    static DecoderFactory& factory = *new DecoderFactory;
    return factory;
}

}  // namespace qzplay
