#pragma once

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"

namespace qzplay {

// One call of an exported function for what its port plays.
using Call = PortCall<CPlayGraph>;

// For functions that exist in name only.
#define VEXO_NOT_SUPPORTED(format) (QZ_LOG(::qzplay::kExportLog, ::Quzon::Infra::LogLevel::Info, format), 0)

}  // namespace qzplay
