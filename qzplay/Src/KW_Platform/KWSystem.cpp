#include "qzplay/Src/KW_Platform/KWSystem.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/thread.h"

namespace qzplay {

std::int64_t KWGetMicroseconds() { return platform::microseconds(); }

unsigned int KWTimeBeginPeriod(unsigned int) { return 0; }

int KWGetCpuCount(int limit) { return std::min(platform::processorCount(), limit); }

}  // namespace qzplay
