/*
 * Each set function fills its part of a Kernels table for one sample type and processor, and
 * kernelsOf() calls them all. The helpers below let kernels work in samples although pointers and
 * strides count bytes.
 */
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "codecs/video/svac/Kernels.h"

// Where the kernels come from. Sample is uint8_t for 8 bits or uint16_t for 10.
namespace codecs::svac {

template <typename Sample>
void setPredictionKernels(Kernels& kernels, platform::Processor processor);
template <typename Sample>
void setIntraKernels(Kernels& kernels, platform::Processor processor);
template <typename Sample>
void setResidualKernels(Kernels& kernels, platform::Processor processor);
template <typename Sample>
void setDeblockingKernels(Kernels& kernels, platform::Processor processor);

template <typename Sample>
inline constexpr int kLargest = sizeof(Sample) == 1 ? 255 : 1023;

// Brings a result back into the range of samples: for 10 bits, -5 becomes 0 and 1030 becomes 1023.
template <typename Sample>
Sample clipped(int value) {
    return static_cast<Sample>(std::clamp(value, 0, kLargest<Sample>));
}

template <typename Sample>
Sample* samplesAt(std::uint8_t* bytes) {
    return reinterpret_cast<Sample*>(bytes);
}
template <typename Sample>
const Sample* samplesAt(const std::uint8_t* bytes) {
    return reinterpret_cast<const Sample*>(bytes);
}
// For pointers that step by samples: 128 bytes are 64 samples of 10 bits.
template <typename Sample>
std::ptrdiff_t inSamples(std::ptrdiff_t stride) {
    return stride / static_cast<std::ptrdiff_t>(sizeof(Sample));
}

}  // namespace codecs::svac
