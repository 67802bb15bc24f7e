#pragma once

#include <cstdint>

namespace platform {

// Time since some moment in the past. It never jumps and is the same for all threads.
std::int64_t microseconds();
std::int64_t milliseconds();

void sleep(std::uint32_t milliseconds);

}  // namespace platform
