#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "platform/window.h"

// What the play library asks the system for besides its locks, threads and files.

namespace qzplay {

// From a clock that never jumps; only differences mean something.
std::int64_t KWGetMicroseconds();
// 0: the system's waits are exact to less than a millisecond, whatever was asked for.
unsigned int KWTimeBeginPeriod(unsigned int milliseconds);
// The time on the clock on the wall, in units of 100 ns since 1601.
void KWGetLocalFileTime(std::int64_t* time);

// The number of processors, at most `limit`.
int KWGetCpuCount(int limit);

// The folder of the library that `module` lies in, any address of it; null is the program. It ends with a
// '/', and zeros fill the rest. 0 and an empty text when the buffer is too short for it.
int KWGetModuleDirectory(const void* module, char* buffer, int size);
int KWFreeLibrary(void* library);

inline void* KWMemset(void* memory, int value, std::size_t bytes) {
    return std::memset(memory, value, bytes);
}
inline void* KWMemcpy(void* to, const void* from, std::size_t bytes) { return std::memcpy(to, from, bytes); }
// A copy with a zero at its end, which the caller gives to free(). Null for no bytes.
char* KWStrDup(const char* bytes, int length);

int KWIsWindow(platform::WindowHandle window);
// Never waits; 0 when the window is gone or can't take the message.
int KWPostMessage(platform::WindowHandle window, unsigned int message, std::uintptr_t first,
                  std::intptr_t second);

}  // namespace qzplay
