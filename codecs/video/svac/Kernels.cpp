#include "codecs/video/svac/Kernels.h"

#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {

// All kernels are written so that the compiler makes wide instructions of them: one set serves every
// processor.
const Kernels& kernelsFor(int bitDepth, std::uint32_t /*cpuFlags*/) {
    static const Kernels sets[2] = {[] {
                                        Kernels kernels{};
                                        setPredictionKernels<std::uint8_t>(kernels);
                                        setIntraKernels<std::uint8_t>(kernels);
                                        setResidualKernels<std::uint8_t>(kernels);
                                        setDeblockingKernels<std::uint8_t>(kernels);
                                        return kernels;
                                    }(),
                                    [] {
                                        Kernels kernels{};
                                        setPredictionKernels<std::uint16_t>(kernels);
                                        setIntraKernels<std::uint16_t>(kernels);
                                        setResidualKernels<std::uint16_t>(kernels);
                                        setDeblockingKernels<std::uint16_t>(kernels);
                                        return kernels;
                                    }()};
    return sets[bitDepth > 8];
}

}  // namespace codecs::svac
