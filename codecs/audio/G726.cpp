/*
 * Rebuilds speech from code words that each tell how far a sample lies from its prediction.
 * decode() cuts the bytes into words; decodeWord() predicts from the last two outputs and six
 * differences, scales the word by the step size, then adapts predictor and step size for the next
 * word. All of this lives in state_, so words must come in order and without gaps, and setFormat()
 * must come before the first decode().
 */
#include "codecs/audio/G726.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace codecs {

// By the size of the code word without its sign: the logarithm of the difference that it stands for, and how
// it moves the step size and the speed control.
struct G726Decoder::Rate {
    std::array<std::int16_t, 16> difference;
    std::array<std::int16_t, 16> scale;
    std::array<std::int8_t, 16> speed;
};

namespace {

constexpr int kZero = -2048;  // too small for any step size

int sign(bool negative, int value) {
    const int mask = -static_cast<int>(negative);  // half of all signs would be mispredicted
    return (value ^ mask) - mask;
}
int wrap16(int value) { return static_cast<std::int16_t>(value); }

}  // namespace

int G726Decoder::setFormat(int codeBits, int packing) {
    static constexpr Rate kRates[] = {
        {{116, 365}, {-22, 439}, {0, 7}},
        {{kZero, 135, 273, 373}, {-4, 30, 137, 582}, {0, 1, 2, 7}},
        {{kZero, 4, 135, 213, 273, 323, 373, 425},
         {-12, 18, 41, 64, 112, 198, 355, 1122},
         {0, 0, 0, 1, 1, 1, 3, 7}},
        {{kZero, -66, 28, 104, 169, 224, 274, 318, 358, 395, 429, 459, 488, 514, 539, 566},
         {14, 14, 24, 39, 40, 41, 58, 100, 141, 179, 219, 280, 358, 440, 529, 696},
         {0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 2, 3, 4, 5, 6, 6}},
    };
    // Both checks come before the reset, so a refused format leaves the old one at work.
    if (codeBits < 2 || codeBits > 5) return -10;
    if (packing & ~0x11) return -11;
    *this = {};
    rate_ = &kRates[codeBits - 2];
    codeBits_ = codeBits;
    lowBitsFirst_ = packing & 1;
    leak_ = codeBits == 5 && !(packing & 0x10) ? 9 : 8;
    return 0;
}

int G726Decoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!rate_ || !bytes || !out.data) return -2;
    if (count <= 0) return -3;
    out.length = 0;
    const unsigned mask = (1u << codeBits_) - 1;
    for (int i = 0; i < count; ++i) {
        // No byte is begun whose samples might not all fit.
        if (out.capacity - out.length < (bitCount_ + 8) / codeBits_ * 2) break;
        // With the lowest bits first, used bits must be shifted out, as the new byte goes right
        // above the rest; in the other order they stay on top and the mask hides them.
        bits_ = lowBitsFirst_ ? bits_ | static_cast<unsigned>(bytes[i]) << bitCount_ : bits_ << 8 | bytes[i];
        for (bitCount_ += 8; bitCount_ >= codeBits_;) {
            bitCount_ -= codeBits_;
            out.put(decodeWord((lowBitsFirst_ ? bits_ : bits_ >> bitCount_) & mask));
            if (lowBitsFirst_) bits_ >>= codeBits_;
        }
    }
    return 0;
}

G726Decoder::Float G726Decoder::toFloat(int magnitude, bool negative) {
    if (magnitude == 0) return {0, 32, negative};
    // 100 has exponent 7 and mantissa 6400 >> 7 = 50, that is 50 / 64 * 128. Mantissas run from 32
    // to 63.
    const int exponent = std::bit_width(static_cast<unsigned>(magnitude));
    return {static_cast<std::int8_t>(exponent), static_cast<std::int8_t>((magnitude << 6) >> exponent),
            negative};
}

int G726Decoder::multiply(int coefficient, const Float& signal) {
    const int value = coefficient >> 2;
    const Float factor = toFloat(value > 0 ? value : -value & 0x1FFF, value < 0);
    // Coefficient 16384 stands for 1. With a signal of 100 the mantissas are 32 and 50, (1600 +
    // 48) >> 4 is 103, and shift 1 gives 206: about twice the product, which decodeWord() halves.
    const int mantissa = (factor.mantissa * signal.mantissa + 48) >> 4;
    const int shift = factor.exponent + signal.exponent - 19;
    const int product = shift >= 0 ? (mantissa << shift) & 0x7FFF : mantissa >> -shift;
    return sign(factor.negative != signal.negative, product);
}

int G726Decoder::decodeWord(unsigned code) {
    const bool negative = code >> (codeBits_ - 1);
    // Negative words count backwards: of 4 bits, 15 is level 0 and 8 is level 7.
    const unsigned level = (negative ? ~code : code) & ((1u << (codeBits_ - 1)) - 1);

    int zeros = 0;
    for (std::size_t i = 0; i < 6; ++i) zeros += multiply(state_.b[i], state_.dq[i]);
    const int all = zeros + multiply(state_.a[1], state_.sr[1]) + multiply(state_.a[0], state_.sr[0]);
    const int predicted = wrap16(all) >> 1;

    const int y = stepSize();
    const int logarithm = rate_->difference[level] + (y >> 2);
    // The logarithm has 7 fractional bits. A first word 7 of 4 bits gives 425 + 136 = 561, which
    // is 4 * 128 + 49, so (49 + 128) << 7 >> 10 = 22, heard as 88. With kZero the sum stays
    // negative, as y >> 2 is at most 1280.
    const int magnitude = logarithm < 0 ? 0 : (((logarithm & 127) + 128) << 7) >> (14 - (logarithm >> 7));
    const int reconstructed = wrap16(predicted + sign(negative, magnitude));

    // Asked before the tone flag and the step size change, as it needs those that the word before
    // left.
    const bool transition = isTransition(magnitude);
    const Float difference = toFloat(magnitude, negative);
    const int differenceAndZeros = wrap16(sign(negative, magnitude) + (wrap16(zeros) >> 1));
    if (transition) {
        state_.a = {};
        state_.b = {};
    } else {
        adaptPredictor(difference, differenceAndZeros);
    }
    state_.tone = !transition && state_.a[1] < -11776;
    adaptStepSize(y, level, transition);

    // Only now, as adaptPredictor() compares the new difference with the six that the prediction
    // used.
    std::copy_backward(state_.dq.begin(), state_.dq.end() - 1, state_.dq.end());
    state_.dq[0] = difference;
    state_.sr[1] = state_.sr[0];
    state_.sr[0] = toFloat(std::abs(reconstructed) & 0x7FFF, reconstructed < 0);
    state_.pk = {differenceAndZeros < 0, state_.pk[0]};
    // The standard's signal has 14 bits; an overdriven one may go beyond them.
    return std::clamp(reconstructed * 4, -32768, 32767);
}

// Between the fast and the slow one, as steady as the signal is.
int G726Decoder::stepSize() const {
    const int slow = state_.yl >> 6;
    const int difference = state_.yu - slow;
    // From 256 on, ap gives all weight to the fast one, 0 gives it to the slow one, and 128 lands
    // in the middle.
    const int weight = std::min(state_.ap >> 2, 64);
    return slow + sign(difference < 0, (std::abs(difference) * weight) >> 6);
}

// Whether a tone of a modem has just changed: the predictor is then worth nothing.
bool G726Decoder::isTransition(int magnitude) const {
    if (!state_.tone) return false;
    const int exponent = state_.yl >> 15;
    const int threshold = exponent > 9 ? 31 << 10 : (32 + ((state_.yl >> 10) & 31)) << exponent;
    return magnitude > (threshold + (threshold >> 1)) >> 1;
}

void G726Decoder::adaptPredictor(const Float& difference, int differenceAndZeros) {
    auto& [a1, a2] = state_.a;
    const bool negative = differenceAndZeros < 0;
    int towards2 = 0;
    int towards1 = 0;
    if (differenceAndZeros != 0) {
        const int limited = std::clamp(a1, -8191, 8191) * 4;
        towards2 = (sign(negative != state_.pk[1], 16384) - sign(negative != state_.pk[0], limited)) >> 7;
        towards1 = sign(negative != state_.pk[0], 192);
    }
    // a2 goes first: the bounds of a1 depend on its new value and keep the two poles stable. At a2
    // = -12288 a1 may reach 27648, at 12288 only 3072.
    a2 = std::clamp(a2 + towards2 - (a2 >> 7), -12288, 12288);
    a1 = std::clamp(a1 + towards1 - (a1 >> 8), a2 - 15360, 15360 - a2);

    // A difference of 0 has no sign to follow, so the zeros only fade.
    const bool silent = difference.exponent == 0;
    for (std::size_t i = 0; i < 6; ++i) {
        int& b = state_.b[i];
        b -= b >> leak_;
        if (!silent) b += sign(difference.negative != state_.dq[i].negative, 128);
    }
}

void G726Decoder::adaptStepSize(int y, unsigned level, bool transition) {
    State& s = state_;
    s.yu = std::clamp(y + ((rate_->scale[level] * 32 - y) >> 5), 544, 5120);
    // yl is kept 64 times as large and settles at 64 * yu: 64 * 544 = 34816, its start value.
    s.yl += s.yu + (-s.yl >> 6);

    const int speed = rate_->speed[level];
    s.dms += (speed * 512 - s.dms) >> 5;
    s.dml += (speed * 2048 - s.dml) >> 7;
    const bool quick = y < 1536 || s.tone || std::abs(s.dms * 4 - s.dml) >= s.dml >> 3;
    // A transition sets 256 at once, which is full weight for the fast step size; otherwise ap
    // moves a sixteenth of the way to 512 or 0.
    s.ap = transition ? 256 : s.ap + ((quick ? 512 - s.ap : -s.ap) >> 4);
}

}  // namespace codecs
