#pragma once

#include <functional>
#include <string>

#include "desktop/vexomodule/ClockSpan.h"

namespace qzplay {
class IFileImpl;
}

namespace VEXO_MODULE {

// When a record begins and ends, as the list of records told it: its path on a recorder's disk does,
// elsewhere its name. 0 where they don't.
ClockSpan ToldSpan(const std::string& path);

// Whether the end of a record is missing, with its first and last pictures at these times: it ends inside a
// frame, or zeros follow, and more than that frame is missing. Recorders that lose their power leave records
// that lack it alone, and nobody needs to hear of that. The reader is a new one. The answer means nothing
// once `isStopped` says so, and comes soon then.
bool IsBrokenOff(
    const std::string& path, qzplay::IFileImpl& reader, const ClockSpan& pictures,
    const std::function<bool()>& isStopped = [] { return false; });

}  // namespace VEXO_MODULE
