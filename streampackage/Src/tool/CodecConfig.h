#pragma once

#include <cstddef>
#include <vector>

#include "streampackage/Src/tool/Writer.h"
#include "streamparser/Src/ESParse/FrameUnits.h"

// What decoders need before the first picture, as containers keep it beside the frames.

namespace Quzon::StreamPackage {

// Of MPEG-4: what stands before the first picture of a frame, when it describes the pictures.
StreamParser::Bytes Mpeg4Headers(StreamParser::Bytes frame);

// Of H.264, whose units stand behind their lengths in four bytes.
void PutAvcConfig(BeWriter& out, const StreamParser::ParameterSets& sets);

// Lengths and counts in such records have few bits; no stream needs more.
std::vector<StreamParser::Bytes> FittingSets(std::vector<StreamParser::Bytes> sets, std::size_t most);
void PutParameterSet(BeWriter& out, StreamParser::Bytes set);

}  // namespace Quzon::StreamPackage
