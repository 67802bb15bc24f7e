#pragma once

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/StreamAnalzyer/LogicData.h"

namespace Quzon::StreamParser {

// Fills the frame's record from the extension of a QZAV frame. Type, sub type, number and payload length are
// set already; pointers in frame.ext lead into `extension`. A record that claims more than the extension
// holds ends the walk: what stands before it counts.
void ReadQZAVExtension(Bytes extension, SP_FRAME_INFO& frame);

}  // namespace Quzon::StreamParser
