/*
 * Indexes a transport stream and puts the scattered payload of a frame together when it is read
 * back.
 */
#pragma once

#include <atomic>

#include "streamparser/Src/FileAnalzyer/MultiplexFile.h"

namespace Quzon::StreamParser {

// A file with a transport stream.
class CTSFile : public CMultiplexFile {
public:
    CTSFile();

protected:
    int OnFrame(SP_FRAME_INFO& frame) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    // While false, frames of channel 0 take tables along too.
    std::atomic<bool> hasPictures_ = false;
};

}  // namespace Quzon::StreamParser
