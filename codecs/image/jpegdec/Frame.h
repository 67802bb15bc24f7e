#pragma once

#include <array>
#include <cstdint>

#include "codecs/image/jpeg/Console.h"
#include "codecs/image/jpeg/JpegTables.h"

// What the headers of a picture say, as the parts of the decoder hand it on.
namespace codecs {

inline constexpr Console kDecoderConsole{"JPEGDEC"};

namespace JpegDecError {
enum : int {
    Reserved = -1,  // a frame of a kind that is reserved, or a lossless one at reduced resolution
    NoRoom = -100,
    NoPicture = -101,
    Misplaced = -102,  // a marker that may not stand there
    TooManyTables = -103,
    TablePrecision = -104,
    Combination = -105,
    Precision = -106,
    Size = -107,
    ComponentCount = -108,
    Sampling = -110,
    ComponentTable = -111,
    Interleave = -112,
    Huffman = -113,
    ScanHeader = -116,
    ScanTable = -117,
    ScanComponent = -118,
    Undecodable = -119,
};
}

namespace JpegProcess {
enum : int {
    Baseline = 0,
    Extended = 1,
    Progressive = 2,
    Lossless = 3,
    Arithmetic = 9,
    ArithmeticProgressive = 10,
    JpegLs = 16,
};
}

using QuantisationTable = std::array<std::uint16_t, kBlockSize>;  // row by row

struct FrameComponent {
    int id = 0;
    int horizontal = 1, vertical = 1;  // sampling factors, 1 to 4
    int quantisation = 0;
};

struct FrameHeader {
    int process = JpegProcess::Baseline;
    int precision = 0;
    int width = 0, height = 0;
    int count = 0;
    std::array<FrameComponent, 4> components;
    int maxHorizontal = 1, maxVertical = 1;
    int type = 0;  // JpegPictureType

    bool isLossless() const { return process == JpegProcess::Lossless || process == JpegProcess::JpegLs; }
    bool isSequential() const { return process == JpegProcess::Baseline || process == JpegProcess::Extended; }
};

struct ScanHeader {
    struct Component {
        int index = 0;  // in the frame
        int dcTable = 0, acTable = 0;
    };
    int count = 0;
    std::array<Component, 4> components;
};

}  // namespace codecs
