#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "streamparser/Src/ESParse/StreamHeaders.h"

namespace Quzon::StreamParser {

// Which headers hold at each place of a file: a key frame that lacks some gets them when it is read back,
// wherever play begins.
class CHeaderHistory {
public:
    // Called on the indexing thread for every frame in the order of the stream.
    void Read(const SP_FRAME_INFO& frame);
    // Called on the reading thread. What is added holds until the next call. Files whose frames aren't read
    // for the index can bring new headers here.
    void Complete(SP_FRAME_INFO& frame);

private:
    using Headers = std::vector<std::uint8_t>;
    // The headers that hold at a place; null before the first ones.
    const Headers* Find(std::int64_t position) const;
    void Note(std::int64_t position, Headers headers);

    CStreamHeaders known_;  // of the indexing thread
    struct {
        std::mutex mutex;
        // Headers by the place of the first key frame that lacks them, or brings them. They stay as they are.
        std::map<std::int64_t, Headers> headers;
        std::size_t size = 0;
    } history_;
    Headers completed_;  // of the reading thread
};

}  // namespace Quzon::StreamParser
