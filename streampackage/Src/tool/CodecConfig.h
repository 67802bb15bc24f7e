#pragma once

#include <cstddef>
#include <vector>

#include "streampackage/Src/tool/BeWriter.h"
#include "streamparser/Src/ESParse/FrameUnits.h"

// What containers keep of H.264 beside the frames, whose units stand behind their lengths in four bytes.

namespace Quzon::StreamPackage {

void PutAvcConfig(BeWriter& out, const StreamParser::ParameterSets& sets);

// Lengths and counts in such records have few bits; no stream needs more.
std::vector<StreamParser::Bytes> FittingSets(std::vector<StreamParser::Bytes> sets, std::size_t most);
void PutParameterSet(BeWriter& out, StreamParser::Bytes set);

}  // namespace Quzon::StreamPackage
