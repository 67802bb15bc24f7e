#pragma once

#include "desktop/base/KWDateTime.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {

// The play library is asked for dates by their fields alone. The seconds that it also gives depend on the
// time zone of the computer; those of CKWDateTime don't.

inline VEXO_TIME LibraryTime(std::uint32_t time) {
    const auto date = KW_SOFT_BASE::CKWDateTime::FromTime(time);
    return {date.year, date.month, date.day, date.hour, date.minute, date.second, 0};
}

inline std::uint32_t FromLibraryTime(const VEXO_TIME& time) {
    return KW_SOFT_BASE::CKWDateTime{time.year, time.month, time.day, time.hour, time.minute, time.second}
        .ToTime();
}

}  // namespace VEXO_MODULE
