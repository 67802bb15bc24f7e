#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "codecs/image/jpegenc/Samples.h"
#include "platform/processor.h"

namespace codecs {

// The levels of a block. A place counts in the order in which they are coded.
struct CodedBlock {
    std::array<std::int16_t, kBlockSize> levels;  // row by row
    std::uint64_t used;  // a bit for each place whose level is not zero, the first lowest

    int at(int place) const { return levels[kRasterOfZigzag[static_cast<std::size_t>(place)]]; }
    // One more than the last place whose level is not zero.
    int end() const { return std::bit_width(used); }
};

// From samples to levels, in the ways that fdct_mode and qmode name.
class ForwardDct {
public:
    ForwardDct(int dctMode, int qualityMode, int quality,
               platform::Processor processor = platform::thisProcessor());

    // What is taken from the samples before.
    int levelShift() const { return isMpegScale_ ? 0 : 128; }
    // As it goes into the file: 0 for luma, 1 for chroma.
    const std::array<std::uint8_t, kBlockSize>& quantisation(int table) const {
        return coded_[static_cast<std::size_t>(table)];
    }
    void transform(const SampleBlock& samples, int table, CodedBlock& to) const {
        transform_(*this, samples, table, to);
    }

private:
    // Division by multiplication: ((|c| + correction) * reciprocal) >> shift.
    struct Divisors {
        std::array<std::uint32_t, kBlockSize> reciprocals, corrections, shifts;
        void set(std::size_t place, std::uint32_t divisor);
    };

    static void transformBlock(const ForwardDct& dct, const SampleBlock& samples, int table, CodedBlock& to);
    void quantiseExactly(const SampleBlock& in, const Divisors& by, SampleBlock& out) const;
    void quantiseByMpegScale(const SampleBlock& in, SampleBlock& out) const;

    void (*transform_)(const ForwardDct&, const SampleBlock&, int, CodedBlock&);
    int mode_;
    bool isMpegScale_;
    std::array<std::array<std::uint8_t, kBlockSize>, 2> coded_{};
    std::array<Divisors, 2> divisors_{};
    std::array<std::array<std::int32_t, kBlockSize>, 2> multipliers_{};
    std::array<std::array<float, kBlockSize>, 2> floats_{};
};

}  // namespace codecs
