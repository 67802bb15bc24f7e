#include "codecs/video/svac/Kernels.h"

#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {

namespace {

template <typename Sample>
const Kernels& kernelsOf(Processor processor) {
    const auto make = [](Processor of) {
        Kernels kernels{};
        setPredictionKernels<Sample>(kernels, of);
        setIntraKernels<Sample>(kernels, of);
        setResidualKernels<Sample>(kernels, of);
        setDeblockingKernels<Sample>(kernels, of);
        return kernels;
    };
    static const std::array sets{make(Processor::Any), make(Processor::Sse41), make(Processor::Avx2)};
    return sets[static_cast<std::size_t>(processor)];
}

}  // namespace

const Kernels& kernelsFor(int bitDepth, Processor processor) {
    return bitDepth > 8 ? kernelsOf<std::uint16_t>(processor) : kernelsOf<std::uint8_t>(processor);
}

}  // namespace codecs::svac
