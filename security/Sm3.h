#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "qzplay/include/vexo_sm.h"

// SM3 (GB/T 32905) and what is made of it. Contexts are those of the exported interface and lie in the
// caller's memory. The library calls these and never its exports: other libraries of a program may have
// functions of the same names.

namespace Quzon::Security {

using Sm3Digest = std::array<std::uint8_t, 32>;

void sm3Start(SM3Context& context);
void sm3Update(SM3Context& context, std::span<const std::uint8_t> data);
Sm3Digest sm3Finish(SM3Context& context);
// One block of 64 bytes.
void sm3Compress(std::uint32_t (&state)[8], const std::uint8_t* block);

// Of all parts, one behind the other.
Sm3Digest sm3Of(std::initializer_list<std::span<const std::uint8_t>> parts);

void sm3HmacStart(SM3HmacContext& context, std::span<const std::uint8_t> key);
Sm3Digest sm3HmacFinish(SM3HmacContext& context);

// The key derivation of GB/T 32918: fills `out`.
void sm3DeriveKey(std::span<const std::uint8_t> secret, std::span<std::uint8_t> out);

// Fills `out` with bytes that nobody can guess. Weak ones would give keys away: without a random source the
// process ends.
void randomBytes(std::span<std::uint8_t> out);

}  // namespace Quzon::Security
