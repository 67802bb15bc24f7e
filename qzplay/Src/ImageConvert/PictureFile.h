#pragma once

#include <cstdint>
#include <span>

namespace qzplay {

// Writes a file that appears whole or not at all: one that was there stays as it was until then. Its folder
// must be there. 1, or 0 with error 25.
int SaveDataToFile(const char* path, std::span<const std::uint8_t> data);

}  // namespace qzplay
