#pragma once

#include "streamparser/Src/StreamAnalzyer/LogicData.h"

// The marks by which public formats are known; each is a Format::detect. Formats of recorders know their own.

namespace Quzon::StreamParser {

std::size_t DetectProgramStream(Bytes data);
std::size_t DetectTransportStream(Bytes data);
std::size_t DetectAvi(Bytes data);
std::size_t DetectWave(Bytes data);
std::size_t DetectFlv(Bytes data);
std::size_t DetectMp4(Bytes data);
std::size_t DetectAsf(Bytes data);
std::size_t DetectMp3(Bytes data);
// Two frames with the same header, the second where the first one ends.
std::size_t DetectAac(Bytes data);

// Video without a container, by the first start code that only one codec has.
std::size_t DetectH264(Bytes data);
std::size_t DetectH265(Bytes data);
// How many bytes it takes until so many of its pictures have begun; 0 when there are fewer.
std::size_t CountH264Pictures(Bytes data, int count);
std::size_t CountH265Pictures(Bytes data, int count);
std::size_t DetectMpeg4(Bytes data);
std::size_t DetectMpeg2(Bytes data);
// A sequence header that decoders take, with a parameter set right behind it.
std::size_t DetectSvac(Bytes data);

}  // namespace Quzon::StreamParser
