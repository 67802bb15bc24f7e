#pragma once

#include <cstddef>

#include "infra/Records/FrameRecord.h"

namespace Quzon::Infra {

struct LogOrigin {
    int level = 0;
    const char* module = "Unknown";
    const char* file = "Unknown";  // only the part behind the last separator is printed
    const char* function = "";
    int line = 0;
    const char* version = "Unknown";
};

// Writes what stands before a message, "[2024-03-15T09:07:05.123 error VEXOSDK qzplay:123]", and returns
// its length, which is always below the room.
std::size_t writeLogPrefix(char* out, std::size_t room, unsigned printOptions, const LogOrigin& origin,
                           const SP_TIME& now);

}  // namespace Quzon::Infra
