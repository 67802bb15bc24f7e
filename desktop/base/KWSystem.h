#pragma once

#include <cstdint>
#include <functional>

#include "platform/clock.h"

namespace KW_SOFT_BASE {

struct CKWSystem {
    // Opens a file or folder in the program that the user has chosen for its kind, which starts with the
    // environment that this one was started with. GUI thread only. 0 when nothing could be started. Whether
    // there is such a program is known only later: when it turns out that nothing opened the file,
    // `whenRefused` is called.
    static int ShellOpen(const char* path, std::function<void()> whenRefused = {});
    static void Sleep(std::uint32_t milliseconds) { platform::sleep(milliseconds); }
};

}  // namespace KW_SOFT_BASE
