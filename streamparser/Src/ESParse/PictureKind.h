#pragma once

#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// The VideoSubType of a picture in a codec that has no parser, from its first bits. Where they don't tell,
// each picture counts as standing alone.
int FindPictureKind(int encodeType, Bytes picture);

}  // namespace Quzon::StreamParser
