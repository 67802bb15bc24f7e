#pragma once

#include <string>

#include "desktop/vexomodule/ClockSpan.h"

namespace VEXO_MODULE {

// When a record begins and ends, as the list of records told it: its path on a recorder's disk does,
// elsewhere its name. 0 where they don't.
ClockSpan ToldSpan(const std::string& path);

// Whether a record lacks more of that than its last frame, with its first and last pictures at these times.
// Recorders that lose their power leave records that lack it alone, and nobody needs to hear of that.
bool IsShorterThanTold(const std::string& path, const ClockSpan& pictures);

}  // namespace VEXO_MODULE
