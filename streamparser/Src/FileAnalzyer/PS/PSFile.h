/*
 * Adds to the common ordering of frames what a program stream needs: a rate learned ahead, and
 * payloads joined from packets.
 */
#pragma once

#include "streamparser/Src/FileAnalzyer/MultiplexFile.h"

namespace Quzon::StreamParser {

// A file with a program stream.
class CPSFile : public CMultiplexFile {
public:
    CPSFile();

protected:
    int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;
};

}  // namespace Quzon::StreamParser
