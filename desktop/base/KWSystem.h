#pragma once

#include <cstdint>

#include "platform/clock.h"

namespace KW_SOFT_BASE {

struct CKWSystem {
    // Opens a file or folder in the program that the user has chosen for its kind. 0 when nothing could be
    // started; what that program makes of it is not known.
    static int ShellOpen(const char* path);
    static void Sleep(std::uint32_t milliseconds) { platform::sleep(milliseconds); }
};

}  // namespace KW_SOFT_BASE
