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

// Seconds since 1970, and from there to the time base of MP4, which begins in 1904.
std::int64_t CurrentTime();
constexpr std::int64_t ToMp4Time(std::int64_t seconds) { return seconds + 2'082'844'800; }

// In local time; 0 stands for now, and is the result when the time cannot be converted.
_QZTIME PackLocalTime(std::int64_t seconds);

// The format tag of WAVE headers for an audio encode type; 0 when there is none.
int WaveFormatTag(int encodeType);

}  // namespace Quzon::StreamPackage
