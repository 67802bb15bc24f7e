/*
 * Answers questions about time, processors, libraries and windows, mostly by handing them to the
 * platform layer and turning the answers into plain numbers and raw buffers. The functions keep no
 * state of their own here.
 */
#include "qzplay/Src/KW_Platform/KWSystem.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <string>

#include "platform/clock.h"
#include "platform/library.h"
#include "platform/thread.h"

namespace qzplay {

std::int64_t KWGetMicroseconds() { return platform::microseconds(); }

unsigned int KWTimeBeginPeriod(unsigned int) { return 0; }

void KWGetLocalFileTime(std::int64_t* time) {
    constexpr std::int64_t from1601To1970 = 11'644'473'600;  // seconds
    timespec now{};
    // Carries the zone's offset from UTC in tm_gmtoff; a zone one hour east adds 3600 seconds.
    std::tm local{};
    ::clock_gettime(CLOCK_REALTIME, &now);
    ::localtime_r(&now.tv_sec, &local);
    *time = (now.tv_sec + local.tm_gmtoff + from1601To1970) * 10'000'000 + now.tv_nsec / 100;
}

int KWGetCpuCount(int limit) { return std::min(platform::processorCount(), limit); }

int KWGetModuleDirectory(const void* module, char* buffer, int size) {
    if (!buffer || size <= 0) return 0;
    const std::string folder = platform::moduleFolder(module);
    // Done before the length is checked, so a refusal leaves an empty text. An equal length is
    // refused too, for want of a closing zero.
    std::fill_n(buffer, size, '\0');
    if (folder.size() >= static_cast<std::size_t>(size)) return 0;
    std::copy(folder.begin(), folder.end(), buffer);
    return 1;
}

int KWFreeLibrary(void* library) { return platform::freeLibrary(library); }

char* KWStrDup(const char* bytes, int length) {
    if (!bytes || length <= 0) return nullptr;
    // The extra byte from calloc is the closing zero; zeros among the bytes are copied as well.
    auto* copy = static_cast<char*>(std::calloc(static_cast<std::size_t>(length) + 1, 1));
    if (copy) std::copy_n(bytes, length, copy);
    return copy;
}

int KWIsWindow(platform::WindowHandle window) { return platform::findWindow(window) != nullptr; }

int KWPostMessage(platform::WindowHandle window, unsigned int message, std::uintptr_t first,
                  std::intptr_t second) {
    const auto found = platform::findWindow(window);
    return found && found->post(message, first, second);
}

}  // namespace qzplay
