#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

// ITU-T G.722.1 and its Annex C: sound up to 7 kHz at 16,000 samples a second, or up to 14 kHz at 32,000, in
// frames of 20 ms. One object decodes one stream; what a call leaves of a frame begins the next one.
class G7221Decoder {
public:
    struct Config {
        int bitRate = 0;
        int bandwidth = 0;  // 7000 or 14000 Hz
        // Bits 0 to 3: 0 for frames as they are, 1 for ITU-T G.192, which has a word for each bit and can
        // tell lost frames. Bits 4 to 7: 1 when the two bytes of each word are exchanged.
        int format = 0;
    };
    // 0; -5 for another bandwidth, -4 for a bit rate that it doesn't have, -3 and -8 for another format. In
    // any case everything decoded so far is forgotten.
    int configure(const Config& config);

    // Input comes in words of 16 bits, low byte first; an odd last byte is lost.
    // 0; -2 for a null pointer or without a configuration, -7 for no bytes.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    static constexpr int kMostLines = 640;
    using Lines = std::array<float, kMostLines>;

    bool isWhole() const { return gathered_ == static_cast<int>(frame_.size()); }
    bool unpackSoftBits();
    bool readLines(Lines& lines);
    void transform(const Lines& lines, AudioCodecBuffer& out);
    void addNoise(int category, std::span<float> region);
    unsigned random();

    int regions_ = 0;  // 0: not configured
    int samples_ = 0;  // a frame
    int words_ = 0;    // a frame, packed
    bool hasSoftBits_ = false;
    bool swapsBytes_ = false;

    std::vector<std::uint16_t> frame_;  // as it comes in
    int gathered_ = 0;

    std::array<std::uint16_t, 4> seeds_{1, 1, 1, 1};
    Lines lastLines_{};  // of the last sound frame, until they have served in place of a lost one
    Lines overlap_{};    // the later half of the last transform
};

}  // namespace codecs
