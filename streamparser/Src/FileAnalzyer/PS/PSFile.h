#pragma once

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/FrameJoiner.h"

namespace Quzon::StreamParser {

// A file with a program stream.
class CPSFile : public CFileParseBase {
public:
    CPSFile();

protected:
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    CFrameJoiner joiner_;  // of the reading thread
};

}  // namespace Quzon::StreamParser
