#pragma once

#include <optional>
#include <stop_token>

#include "desktop/vexomodule/RecordExport.h"

namespace VEXO_MODULE {

// IRecordAccess::FindCut by the play library. It reads the whole record unless the order brings its index,
// and up to the piece where that lacks what players need.
std::optional<RecordPiece> FindRecordCut(const ExportOrder& order, const std::stop_token& stop);
// The same for FindLeadIn.
void FindRecordLeadIn(const std::string& path, const std::stop_token& stop, RecordPiece& piece);

}  // namespace VEXO_MODULE
