#pragma once

#include <array>
#include <cstdint>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

// ITU-T G.726: speech as the difference from a prediction, in 2 to 5 bits a sample (16 to 40 kbit/s). One
// object decodes one stream; bits that a call leaves over begin the next one.
class G726Decoder {
public:
    static constexpr const char* kVersion = "187325";

    // How code words lie in the bytes: 0 from the highest bit down, 1 from the lowest bit up. 0x10 may be
    // added: 5-bit streams of some encoders forget old predictions as fast as the other rates do.
    // 0; -10 for another size, -11 for another packing. Everything decoded so far is forgotten.
    int setFormat(int codeBits, int packing);

    // 0; -2 for a null pointer or without a format, -3 for no bytes.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    struct Rate;

    // As the standard keeps signals for its multiplications: 6 bits and a power of two.
    struct Float {
        std::int8_t exponent = 0;
        std::int8_t mantissa = 32;
        bool negative = false;
    };
    static Float toFloat(int magnitude, bool negative);
    static int multiply(int coefficient, const Float& signal);

    int decodeWord(unsigned code);
    int stepSize() const;
    bool isTransition(int magnitude) const;
    void adaptPredictor(const Float& difference, int differenceAndZeros);
    void adaptStepSize(int y, unsigned level, bool transition);

    const Rate* rate_ = nullptr;
    int codeBits_ = 0;
    bool lowBitsFirst_ = false;
    int leak_ = 8;
    unsigned bits_ = 0;  // left over, bitCount_ of them
    int bitCount_ = 0;

    // The variables of the standard, in its fixed-point formats.
    struct State {
        int yu = 544;  // fast and slow step size
        int yl = 34816;
        int dms = 0;  // short and long average of the code words' size
        int dml = 0;
        int ap = 0;  // speed control
        bool tone = false;
        std::array<int, 2> a{};     // predictor: two poles over the reconstructed signal,
        std::array<int, 6> b{};     // six zeros over the differences
        std::array<Float, 2> sr{};  // newest first
        std::array<Float, 6> dq{};
        std::array<bool, 2> pk{};  // signs of difference and zeros together
    } state_;
};

}  // namespace codecs
