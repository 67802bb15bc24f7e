#pragma once

#include <span>

#include "platform/processor.h"

namespace platform::test {

// All whose versions run here.
inline std::span<const Processor> processors() {
    static constexpr Processor kAll[] = {Processor::Any, Processor::Sse41, Processor::Avx2};
    return std::span(kAll).first(static_cast<std::size_t>(thisProcessor()) + 1);
}

}  // namespace platform::test
