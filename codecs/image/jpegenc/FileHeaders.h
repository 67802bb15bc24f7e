#pragma once

#include "codecs/image/jpegenc/ForwardDct.h"
#include "codecs/image/jpegenc/HuffmanEncoder.h"
#include "codecs/image/jpegenc/OutputBuffer.h"

namespace codecs {

struct FileOptions {
    int width, height;
    ColourLayout layout;
    const HuffmanTables* tables;  // null for arithmetic coding
    bool oneTableSegment;         // for tables that were made for the picture
};

// Everything before the coded blocks.
void writeHeaders(const FileOptions& file, const ForwardDct& dct, OutputBuffer& out);
void writeEnd(OutputBuffer& out);

}  // namespace codecs
