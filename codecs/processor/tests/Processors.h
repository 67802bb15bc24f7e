#pragma once

#include <span>

#include "codecs/processor/Versions.h"

namespace codecs::test {

// All whose versions run here.
inline std::span<const Processor> processors() {
    static constexpr Processor kAll[] = {Processor::Any, Processor::Sse41, Processor::Avx2};
    return std::span(kAll).first(static_cast<std::size_t>(thisProcessor()) + 1);
}

}  // namespace codecs::test
