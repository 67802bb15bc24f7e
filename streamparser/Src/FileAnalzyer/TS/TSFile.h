#pragma once

#include <atomic>

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/FrameJoiner.h"

namespace Quzon::StreamParser {

// A file with a transport stream.
class CTSFile : public CFileParseBase {
public:
    CTSFile();

protected:
    int OnFrame(SP_FRAME_INFO& frame) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    std::atomic<bool> hasPictures_ = false;
    CFrameJoiner joiner_;  // of the reading thread
};

}  // namespace Quzon::StreamParser
