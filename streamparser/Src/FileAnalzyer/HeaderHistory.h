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
    // What holds from before the first frame.
    void Begin(int encodeType, Bytes headers) { known_.Read(encodeType, headers); }
    // Called on the indexing thread for every frame in the order of the stream.
    void Read(const SP_FRAME_INFO& frame);
    // The two others are called on the reading thread. What is added to a frame holds until the next call.
    void Complete(SP_FRAME_INFO& frame);
    // For files whose frames aren't read for the index: takes in what a key frame brings. All key frames
    // before it have to come first.
    void Learn(const SP_FRAME_INFO& key);

private:
    using Headers = std::vector<std::uint8_t>;
    // The headers that hold at a place, as long as the history is locked; null before the first ones.
    const Headers* Find(std::int64_t position) const;
    void Note(std::int64_t position, Headers headers);

    CStreamHeaders known_;  // of the indexing thread
    Headers noted_;         // the last ones that it has noted
    struct {
        std::mutex mutex;
        // Headers by the place of the first key frame that lacks them, or brings them. Both threads replace
        // some: a file may have two key frames at one place.
        std::map<std::int64_t, Headers> headers;
        std::size_t size = 0;
    } history_;
    Headers completed_;  // of the reading thread
};

}  // namespace Quzon::StreamParser
