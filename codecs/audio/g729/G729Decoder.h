#pragma once

#include "codecs/audio/Acelp.h"
#include "codecs/audio/AudioCodecBuffer.h"
#include "codecs/audio/g729/ComfortNoise.h"
#include "codecs/audio/g729/PostFilter.h"
#include "codecs/audio/g729/Spectrum.h"

namespace codecs {

// ITU-T G.729 with Annex B: speech at 8 kbit/s, and pauses that hardly take any. Gives the same samples as
// the standard's own decoder. One object decodes one stream.
class G729Decoder {
public:
    // Frames of 10 bytes (speech), the last one of 10 or 2 bytes (a pause begins or its noise changes). No
    // bytes are a frame as well: the pause goes on. Each gives 80 samples. 0; -2 for a null pointer, -3 when
    // the last frame has another length, which leaves it out.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    using Word16 = fixed::Word16;
    static constexpr int kFrame = 2 * acelp::kSubframe;

    void decodeFrame(std::span<const std::uint8_t> frame, AudioCodecBuffer& out);
    // The pitch lag of the first subframe.
    int decodeSpeech(const std::uint8_t* bytes);
    int decodePause(std::span<const std::uint8_t> frame);

    void setFilters(const acelp::Lsp& pairs);
    void excite(int subframe, int lag, int thirds, unsigned fields);
    Word16 codeGain(const acelp::Code& code, int factor);
    void synthesize(int subframe);
    Word16* excitation(int subframe) {
        return &excitation_[acelp::kPastExcitation + subframe * acelp::kSubframe];
    }
    Word16* speech(int subframe) { return &speech_[acelp::kOrder + subframe * acelp::kSubframe]; }

    g729::Spectrum spectrum_;
    g729::ComfortNoise noise_;
    g729::PostFilter postFilter_;
    acelp::HighPass highPass_;

    // Each begins with what the frame before left.
    std::array<Word16, acelp::kPastExcitation + kFrame> excitation_{};
    std::array<Word16, acelp::kOrder + kFrame> speech_{};

    acelp::Lsp noisePairs_{31441, 27566, 21458, 13612, 4663, -4663, -13612, -21458, -27566, -31441};
    acelp::Lsp pairs_ = acelp::kStartPairs;
    std::array<acelp::Filter, 2> filters_{};  // of the subframes
    acelp::EnergyHistory energies_{-14336, -14336, -14336, -14336};
    int lag_ = 60;
    Word16 sharpness_ = 3277;
};

}  // namespace codecs
