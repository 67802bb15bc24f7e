#pragma once

#include <span>

#include "codecs/video/svac/tests/BitWriter.h"
#include "codecs/video/svac/tests/Syntax.h"

namespace svactest {

// The macroblocks of one slice in codes of whole bits.
void writeCodeSlice(BitWriter& bits, std::span<const MacroblockSyntax> macroblocks);

}  // namespace svactest
