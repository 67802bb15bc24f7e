#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "streamparser/Src/FileAnalzyer/MultiplexFile.h"

namespace Quzon::StreamParser {

// An AVI file. What it keeps once for all frames of a stream goes with each frame that is read back.
class CAVIFile : public CMultiplexFile {
public:
    CAVIFile();

protected:
    int AddFrame(SP_FRAME_INFO& frame) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    struct {
        std::mutex mutex;
        // Headers by frame type and channel. What is in there once stays as it is.
        std::map<std::pair<int, int>, std::vector<std::uint8_t>> data;
    } codecs_;
    std::vector<std::uint8_t> restored_;  // of the reading thread
};

}  // namespace Quzon::StreamParser
