#pragma once

#include <array>
#include <cstddef>

// Loops over samples, compiled once more for processors with wider instructions.
namespace platform {

// Each can do what those before it can.
enum class Processor { Any, Sse41, Avx2 };
// This one. Found out once.
Processor thisProcessor();

// A function with all that it calls put into it, for each kind of processor. All give the same results.
template <auto kFunction>
struct Versions;
template <typename Result, typename... Arguments, Result (*kFunction)(Arguments...)>
struct Versions<kFunction> {
#ifdef __x86_64__
    [[gnu::flatten, gnu::target("sse4.1")]] static Result sse41(Arguments... arguments) {
        return kFunction(arguments...);
    }
    [[gnu::flatten, gnu::target("avx2")]] static Result avx2(Arguments... arguments) {
        return kFunction(arguments...);
    }
    static constexpr std::array kAll{kFunction, &sse41, &avx2};
#else
    static constexpr std::array kAll{kFunction, kFunction, kFunction};
#endif
};

// To be kept: who calls it often asks for it once.
template <auto kFunction>
constexpr auto versionFor(Processor processor) {
    return Versions<kFunction>::kAll[static_cast<std::size_t>(processor)];
}

}  // namespace platform
