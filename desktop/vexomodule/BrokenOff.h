#pragma once

#include <functional>
#include <string>

#include "desktop/vexomodule/ClockSpan.h"

namespace qzplay {
class IFileImpl;
}

namespace VEXO_MODULE {

// Whether the end of a record is missing, with its first and last pictures at these times: it ends inside a
// frame, or zeros follow, and it is shorter than told. The reader is a new one. The answer means nothing once
// `isStopped` says so, and comes soon then.
bool IsBrokenOff(
    const std::string& path, qzplay::IFileImpl& reader, const ClockSpan& pictures,
    const std::function<bool()>& isStopped = [] { return false; });

}  // namespace VEXO_MODULE
