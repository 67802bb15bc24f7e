#pragma once

#include <cstdint>

// What the play library asks the system for besides its locks, threads and files.

namespace qzplay {

// From a clock that never jumps; only differences mean something.
std::int64_t KWGetMicroseconds();
// 0: the system's waits are exact to less than a millisecond, whatever was asked for.
unsigned int KWTimeBeginPeriod(unsigned int milliseconds);
// The number of processors, at most `limit`.
int KWGetCpuCount(int limit);

}  // namespace qzplay
