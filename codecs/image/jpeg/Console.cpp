/*
 * Prints the sender's line and then the caller's formatted text, to which it adds no line end. The
 * code given to error isn't printed, only handed back.
 */
#include "codecs/image/jpeg/Console.h"

#include <cstdarg>
#include <cstdio>

namespace codecs {

int Console::error(int code, const char* format, ...) const {
    std::va_list arguments;
    va_start(arguments, format);
    std::printf("Quzon %s error ret:\n", name_);
    std::vprintf(format, arguments);
    va_end(arguments);
    return code;
}

void Console::warn(const char* format, ...) const {
    std::va_list arguments;
    va_start(arguments, format);
    std::printf("Quzon %s warning:\n", name_);
    std::vprintf(format, arguments);
    va_end(arguments);
}

}  // namespace codecs
