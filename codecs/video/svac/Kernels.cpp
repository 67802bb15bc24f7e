/*
 * Puts the complete kernel tables together and picks one by bit depth and processor. Callers get
 * references to tables that last as long as the program.
 */
#include "codecs/video/svac/Kernels.h"

#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {

namespace {

template <typename Sample>
const Kernels& kernelsOf(platform::Processor processor) {
    const auto make = [](platform::Processor of) {
        Kernels kernels{};
        setPredictionKernels<Sample>(kernels, of);
        setIntraKernels<Sample>(kernels, of);
        setResidualKernels<Sample>(kernels, of);
        setDeblockingKernels<Sample>(kernels, of);
        return kernels;
    };
    // Made once for each sample type, with its first use. The processor's value is the index, so
    // the order here has to follow that enum.
    static const std::array sets{make(platform::Processor::Any), make(platform::Processor::Sse41),
                                 make(platform::Processor::Avx2)};
    return sets[static_cast<std::size_t>(processor)];
}

}  // namespace

const Kernels& kernelsFor(int bitDepth, platform::Processor processor) {
    return bitDepth > 8 ? kernelsOf<std::uint16_t>(processor) : kernelsOf<std::uint8_t>(processor);
}

}  // namespace codecs::svac
