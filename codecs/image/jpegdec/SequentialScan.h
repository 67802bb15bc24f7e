#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/image/jpegdec/HuffmanDecoder.h"
#include "codecs/image/jpegdec/InverseDct.h"
#include "codecs/image/jpegdec/OutputPlanes.h"

namespace codecs {

// What a scan of a sequential picture is decoded with; each by the index that the scan header gives.
struct ScanTables {
    const std::array<HuffmanDecoder, 4>& dc;
    const std::array<HuffmanDecoder, 4>& ac;
    const std::array<InverseDct, 4>& dct;  // by component of the frame
    int restartInterval;
};

// Decodes a Huffman-coded scan into the planes: how many bytes it took, or a negative code. Where data are
// missing the picture is grey.
int decodeSequentialScan(const FrameHeader& frame, const ScanHeader& scan, const ScanTables& tables,
                         std::span<const std::uint8_t> data, const OutputPlanes& planes);

}  // namespace codecs
