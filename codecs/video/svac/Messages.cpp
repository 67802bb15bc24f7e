/*
 * Writes a warning to the log the first time a format comes, and nothing for it later.
 */
#include "codecs/video/svac/Messages.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "infra/Infra3/PrintLog.h"

namespace codecs::svac {

namespace {
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "codecs/video/svac"};
}

void Messages::tell(const char* format, ...) {
    // Pointers are compared, not letters, so a literal counts by its address.
    if (std::ranges::find(told_, format) != told_.end()) return;
    told_.push_back(format);
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    QZ_LOG(kLog, Quzon::Infra::LogLevel::Warn, "%s\n", text);
}

}  // namespace codecs::svac
