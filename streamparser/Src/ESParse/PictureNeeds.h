#pragma once

#include <optional>

#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// What pictures have to do with each other, for those who must leave some out. Frames in start-code form, of
// any VideoCodec.

// Which others may build on a picture.
struct PictureUse {
    bool isReference = true;  // any of them; so it is, too, where nothing tells
    int layer = 0;            // else only those of higher layers, which follow it at once
};
PictureUse FindPictureUse(int encodeType, Bytes frame);

// Encoders that hardly ever write a key frame renew their pictures bit by bit, and tell where that begins.
// Then all pictures are whole from so many reference pictures later on, whatever was missing before.
std::optional<int> FindRecoveryPoint(int encodeType, Bytes frame);

}  // namespace Quzon::StreamParser
