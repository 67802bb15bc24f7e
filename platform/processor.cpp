/*
 * Asks the processor once for its vector instructions, the widest first; other architectures than
 * x86-64 get Any.
 */
#include "platform/processor.h"

namespace platform {

Processor thisProcessor() {
    static const Processor processor = [] {
#ifdef __x86_64__
        if (__builtin_cpu_supports("avx2")) return Processor::Avx2;
        if (__builtin_cpu_supports("sse4.1")) return Processor::Sse41;
#endif
        return Processor::Any;
    }();
    return processor;
}

}  // namespace platform
