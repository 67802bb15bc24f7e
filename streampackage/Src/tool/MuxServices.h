#pragma once

#include <cstdint>
#include <mutex>

#include "infra/Records/DiskRecord.h"
#include "security/SPAes.h"

// Small things that every muxer needs.

namespace Quzon::StreamPackage {

using CAes = StreamParser::CSPAes;
using CSGMutex = std::recursive_mutex;
using CSGAutoMutexLock = std::lock_guard<CSGMutex>;

// Now, in the seconds of SGFrameInfo::wallClock, and as frames carry these. 0 is what cannot be converted.
std::int64_t CurrentClock();
_QZTIME PackClock(std::int64_t wallClock);

// Headers of files tell when they were made in seconds of the system. From there to the time base of MP4,
// which begins in 1904.
std::int64_t CurrentTime();
std::int64_t ToSystemTime(std::int64_t wallClock);
constexpr std::int64_t ToMp4Time(std::int64_t seconds) { return seconds + 2'082'844'800; }

// The format tag of WAVE headers for an audio encode type; 0 when there is none.
int WaveFormatTag(int encodeType);

}  // namespace Quzon::StreamPackage
