#pragma once

#include <memory>

#include "qzplay/include/vexo.h"

namespace qzplay {

class CTextOverlay;

// The texts that callers want on pictures, ready to be drawn. Null, with a last error, when the font can't be
// read.
std::shared_ptr<CTextOverlay> MakeText(const VEXO_OSD_TEXT& text);
std::shared_ptr<CTextOverlay> MakeText(const VEXO_OSD_ITEMS& items);

}  // namespace qzplay
