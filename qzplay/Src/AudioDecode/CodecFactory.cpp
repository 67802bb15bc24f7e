/*
 * Turns the encode type of a frame into a new codec object. Decoders that report their own format
 * share the template CStreamCodec; the others have classes of their own, which take what they need
 * from the frame.
 */
#include "codecs/audio/aac/AacDecoder.h"
#include "codecs/audio/amr/AmrDecoder.h"
#include "codecs/audio/g7231/G7231Decoder.h"
#include "codecs/audio/g729/G729Decoder.h"
#include "codecs/audio/mpeg/Mp2Decoder.h"
#include "codecs/audio/mpeg/Mp3Decoder.h"
#include "codecs/audio/vorbis/VorbisDecoder.h"
#include "qzplay/Src/AudioDecode/Codecs.h"
#include "qzplay/Src/AudioDecode/OPUS.h"
#include "qzplay/Src/AudioDecode/StreamCodec.h"

namespace qzplay {

// The caller has to call Open before the first frame: CG726 sets its code size there and COPUS
// binds its library. Each call makes a new object, so two tracks never share decoder state.
std::unique_ptr<IKWAudioDecode> CreateAudioCodec(int encodeType) {
    switch (encodeType) {
        case AudioCodec::PCM8:
            return std::make_unique<CPCM8>();
        case AudioCodec::PCM16:
        // One class serves both codes and looks at the frame's bits to tell 8-bit sound apart.
        case AudioCodec::PCM16Other:
            return std::make_unique<CPCM16>();
        case AudioCodec::Talk:
            return std::make_unique<CTalkAudio>();
        case AudioCodec::G711a:
            return std::make_unique<CG711a>();
        case AudioCodec::G711u:
        case AudioCodec::G711uOther:
            return std::make_unique<CG711u>();
        // The number is the bits of a code word. At 8000 samples a second, 5 bits make 40 kbit/s
        // and 2 bits make 16.
        case AudioCodec::G726_40:
            return std::make_unique<CG726>(5);
        case AudioCodec::G726_32:
            return std::make_unique<CG726>(4);
        case AudioCodec::G726_24:
            return std::make_unique<CG726>(3);
        case AudioCodec::G726_16:
            return std::make_unique<CG726>(2);
        case AudioCodec::ImaAdpcm:
            return std::make_unique<CIMA>();
        case AudioCodec::MsAdpcm:
            return std::make_unique<CMSAdpcm>();
        case AudioCodec::Opus:
            return std::make_unique<COPUS>();
        case AudioCodec::AAC:
            return std::make_unique<CStreamCodec<codecs::AacDecoder>>();
        case AudioCodec::AMR:
            return std::make_unique<CStreamCodec<codecs::AmrDecoder>>();
        // Not a CStreamCodec, because it needs the bit rate and sample rate of the frame.
        case AudioCodec::G722_1:
            return std::make_unique<CG722_1>();
        case AudioCodec::G723_1:
            return std::make_unique<CStreamCodec<codecs::G7231Decoder>>();
        case AudioCodec::G729:
            return std::make_unique<CStreamCodec<codecs::G729Decoder>>();
        case AudioCodec::MP2:
            return std::make_unique<CStreamCodec<codecs::Mp2Decoder>>();
        case AudioCodec::MP3:
            return std::make_unique<CStreamCodec<codecs::Mp3Decoder>>();
        case AudioCodec::OggVorbis:
            return std::make_unique<CStreamCodec<codecs::VorbisDecoder>>();
        default:
            // CAudioDecode::Decode answers this with -1.
            return nullptr;
    }
}

}  // namespace qzplay
