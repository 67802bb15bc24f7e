#pragma once

#include <array>
#include <cstdint>

#include "codecs/image/jpegenc/ForwardDct.h"
#include "codecs/image/jpegenc/OutputBuffer.h"

namespace codecs {

// The conditioning that the standard begins with, as DAC segments hold it.
constexpr int kDcConditioning = 0x10;  // lower bound 0, upper bound 1
constexpr int kAcConditioning = 5;

// The arithmetic coding of sequential pictures (ITU-T T.81, Annexes D and F).
class ArithmeticEncoder {
public:
    ArithmeticEncoder(int predictor, OutputBuffer& out) : out_(out) { predictors_.fill(predictor); }

    void encode(const CodedBlock& block, int component);
    void finish();

private:
    using State = std::uint8_t;  // which estimate, and in the top bit the more probable decision

    void encodeFirst(int level, std::size_t component);
    void encodeOthers(const CodedBlock& block, std::array<State, 256>& states);
    // The size of `rest` and the bits below it; gives the top bit of it.
    void encodeBits(State* state, int top, int rest);

    void decide(State& state, bool decision);
    void shiftOut();
    void flushPending(int carry);
    void putZeros();

    OutputBuffer& out_;
    std::array<int, 3> predictors_;
    std::array<std::size_t, 3> contexts_{};  // by the last difference
    std::array<std::array<State, 64>, 2> dcStates_{};
    std::array<std::array<State, 256>, 2> acStates_{};

    std::uint32_t base_ = 0;
    std::uint32_t interval_ = 0x10000;
    int toShift_ = 11;
    int pending_ = -1;  // the last byte, which may still be carried into
    int stackedFF_ = 0;
    int stackedZeros_ = 0;
};

}  // namespace codecs
