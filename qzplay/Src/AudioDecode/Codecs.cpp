/*
 * Fits the sample decoders to the frame interface: each Decode checks the payload against the room
 * in out, has the samples written straight to out.pcm and corrects the format fields where the
 * output differs from the frame. Only the sign of the result tells the caller whether there is
 * sound; the number of bytes is in out.length. CAudioDecode turns a result of 0 or less into -2.
 */
#include "qzplay/Src/AudioDecode/Codecs.h"

#include <algorithm>
#include <cstring>

#include "codecs/audio/Adpcm.h"
#include "codecs/audio/G711.h"
#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioDecode\\Codecs"};

// Nothing is copied: the decoder writes through this view into out.pcm, and the caller has to
// carry the length back to out.
codecs::AudioCodecBuffer samplesOf(const AudioDecodeOutput& out) {
    return {.data = out.pcm, .capacity = out.capacity};
}

int copySamples(const SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    if (frame.payloadLength >= out.capacity) return -1;
    std::memcpy(out.pcm, frame.payload, static_cast<std::size_t>(frame.payloadLength));
    out.length = frame.payloadLength;
    // The capacity, not the length, so that an empty payload still counts as success, with
    // out.length 0. A payload as large as the buffer is refused here, though signSamples takes it.
    return out.capacity;
}

// Flipping the top bit is the same as subtracting 128: 0x80 becomes 0, 0xFF becomes 127 and 0x00
// becomes -128.
int signSamples(const SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    if (frame.payloadLength > out.capacity) return -1;
    std::transform(frame.payload, frame.payload + frame.payloadLength, out.pcm,
                   [](std::uint8_t sample) { return static_cast<std::uint8_t>(sample ^ 0x80); });
    out.length = frame.payloadLength;
    return out.capacity;
}

int decodeG711(const SP_FRAME_INFO& frame, AudioDecodeOutput& out, decltype(codecs::decodeALaw) decode) {
    // Each byte becomes a sample of two bytes. With a buffer of 524288 bytes, 262143 bytes of
    // payload still pass and 262144 don't.
    if (frame.payloadLength >= out.capacity / 2) return -1;
    codecs::AudioCodecBuffer samples = samplesOf(out);
    decode(frame.payload, frame.payloadLength, samples);
    out.length = samples.length;
    out.bits = 16;
    return out.length;
}

}  // namespace

int CPCM8::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) { return signSamples(frame, out); }

int CPCM16::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    return frame.bitsPerSample == 8 ? signSamples(frame, out) : copySamples(frame, out);
}

int CTalkAudio::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) { return copySamples(frame, out); }

int CG711a::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    return decodeG711(frame, out, codecs::decodeALaw);
}

int CG711u::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    return decodeG711(frame, out, codecs::decodeMuLaw);
}

int CG726::Open() {
    QZ_LOG(kLog, LogLevel::Trace, "g726DecGetVersion:%s\n", codecs::G726Decoder::kVersion);
    return decoder_.setFormat(codeBits_, 0) == 0 ? 1 : -1;
}

int CG726::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    // Set before decoding, so the frame says 16 even when the decoder then fails.
    out.bits = frame.bitsPerSample = 16;
    codecs::AudioCodecBuffer samples = samplesOf(out);
    if (decoder_.decode(frame.payload, frame.payloadLength, samples) != 0 || samples.length == 0) return -1;
    out.length = samples.length;
    return out.length;
}

int CIMA::Open() {
    QZ_LOG(kLog, LogLevel::Trace, "adpcmGetVersion:%s\n", codecs::kAdpcmVersion);
    return 1;
}

int CIMA::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    codecs::AudioCodecBuffer samples = samplesOf(out);
    if (!codecs::decodeImaBlock(payloadOf(frame), frame.channels, samples)) return -1;
    out.length = samples.length;
    out.bits = 16;
    // A block that decodes is a success whatever its length, unlike in the codecs that return
    // out.length.
    return 1;
}

int CG722_1::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    // 32000 selects the bandwidth of 14000 and output at 32000. Any other rate, such as 8000, gets
    // 7000 and output at 16000.
    const bool isWide = frame.sampleRate == 32000;
    if (frame.audioBitRate != bitRate_ || frame.sampleRate != sampleRate_) {
        codecs::G7221Decoder::Config config{.bitRate = frame.audioBitRate,
                                            .bandwidth = isWide ? 14000 : 7000};
        int result = decoder_.configure(config);
        if (result != 0) {
            config.bitRate = 32000;  // both bandwidths have it
            result = decoder_.configure(config);
        }
        if (result != 0) {
            QZ_LOG(kLog, LogLevel::Error, "G7221 SetFormat failed.\n");
            return -1;
        }
        // Keeps what the frame said, not the bit rate that was used instead. Otherwise a stream
        // with a rate that the decoder refuses would be configured anew at each frame.
        bitRate_ = frame.audioBitRate;
        sampleRate_ = frame.sampleRate;
    }
    codecs::AudioCodecBuffer samples = samplesOf(out);
    decoder_.decode(frame.payload, frame.payloadLength, samples);
    out.length = samples.length;
    out.sampleRate = isWide ? 32000 : 16000;
    out.bits = 16;
    out.channels = 1;
    return out.length;
}

int CMSAdpcm::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    if (frame.payloadLength >= out.capacity) return -1;
    // Only logged: the block still goes to the decoder, and the length that it reports decides the
    // result.
    if (frame.payloadLength > 0 && frame.payload[0] >= codecs::kMicrosoftPredictors)
        QZ_LOG(kLog, LogLevel::Info, "ERROR: block_predictor[0] = %d\n\n", frame.payload[0]);
    codecs::AudioCodecBuffer samples = samplesOf(out);
    codecs::decodeMicrosoftBlock(payloadOf(frame), frame.channels, samples);
    out.length = samples.length;
    out.bits = 16;
    return out.length;
}

}  // namespace qzplay
