#pragma once

#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

namespace Quzon::StreamParser {

// Another maker's frames, built like those of QZAV. Callers bring the key; a frame that fails a check is
// handed on and says which.
class CZUVEStream : public CQZAVStream {
public:
    CZUVEStream();
    static std::size_t Detect(Bytes data);
};

}  // namespace Quzon::StreamParser
