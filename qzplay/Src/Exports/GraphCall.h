#pragma once

#include <functional>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"

namespace qzplay {

// One call of an exported function for what its port plays.
using Call = PortCall<CPlayGraph>;

// An operation of one of the graph's parts, as `forward` and `ask` take it:
//
//   int VEXO_OneByOne(int port) { return Call(port).enter().forward(of(&CPlayPosition::OneByOne)); }
template <typename Part, typename Operation>
auto of(Operation Part::*operation) {
    return [operation](CPlayGraph& graph, const auto&... arguments) {
        return std::invoke(operation, graph.Get<Part>(), arguments...);
    };
}

// What a port answers to functions that nothing stands behind yet:
//
//   int VEXO_StartFisheye(int port) { return Call(port).enter().forward(notAvailable); }
inline int notAvailable(CPlayGraph&) { return failWith(VEXO_ERROR_NOT_SUPPORTED); }

// For functions that exist in name only.
#define VEXO_NOT_SUPPORTED(format) (QZ_LOG(::qzplay::kExportLog, ::Quzon::Infra::LogLevel::Info, format), 0)

}  // namespace qzplay
