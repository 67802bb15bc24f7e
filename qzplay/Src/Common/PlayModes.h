#pragma once

// What a port plays and how, by the names that all of its stages use.

namespace qzplay {

namespace OpenMode {
enum : int { RealTimeStream = 0, FileStream = 1, File = 2 };
}

namespace PlayDirection {
enum : int { Forward = 0, Backward = 1 };
}

// What tells pictures when they are due.
namespace SyncType {
enum : int { Intervals = 0, Sound = 1 };
}

}  // namespace qzplay
