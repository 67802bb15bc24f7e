#pragma once

// What a port plays and how, by the names that all of its stages use.

namespace qzplay {

namespace OpenMode {
enum : int { RealTimeStream = 0, FileStream = 1, File = 2 };
}

namespace PlayDirection {
enum : int { Forward = 0, Backward = 1 };
}

// How many times as fast as it was recorded.
namespace PlaySpeed {
inline constexpr float Slowest = 1.0F / 64, Fastest = 64;
constexpr bool IsPossible(float speed) { return speed >= Slowest && speed <= Fastest; }
}  // namespace PlaySpeed

// What tells pictures when they are due.
namespace SyncType {
enum : int { Intervals = 0, Sound = 1 };
}

}  // namespace qzplay
