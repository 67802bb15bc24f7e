#pragma once

#include "desktop/base/KWDateTime.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {

// Seconds since 1970, as the play library takes and gives them.

inline VEXO_TIME LibraryTime(std::uint32_t time) {
    const auto date = KW_SOFT_BASE::CKWDateTime::FromTime(time);
    return {date.year, date.month, date.day, date.hour, date.minute, date.second, 0};
}

inline std::uint32_t FromLibraryTime(const VEXO_TIME& time) {
    return KW_SOFT_BASE::CKWDateTime{time.year, time.month, time.day, time.hour, time.minute, time.second}
        .ToTime();
}

}  // namespace VEXO_MODULE
