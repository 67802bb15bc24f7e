#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"

namespace Quzon::StreamParser {

// An FLV file. What its headers hold goes with each frame behind them that is read back.
class CFLVFile : public CFileParseBase {
public:
    CFLVFile();

protected:
    int AddFrame(SP_FRAME_INFO& frame) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    using Header = std::vector<std::uint8_t>;
    struct {
        std::mutex mutex;
        // Headers by frame type, and by the place of the first frame that they hold for. They stay as they
        // are.
        std::map<int, std::map<std::int64_t, Header>> data;
        std::size_t size = 0;
    } headers_;
    std::vector<std::uint8_t> restored_;  // of the reading thread
};

}  // namespace Quzon::StreamParser
