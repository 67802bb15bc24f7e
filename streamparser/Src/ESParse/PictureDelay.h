#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

// How many pictures a decoder has to hold back, so that all come out in the order in which they are shown.
// Many H.264 encoders don't tell it in their headers: the places of the first pictures do.
class CPictureDelay {
public:
    // Wants each picture once, in the order of the stream, from a key frame on.
    void Add(const SP_FRAME_INFO& picture);
    // The next one stands elsewhere in the stream.
    void Jump() { places_.clear(); }
    // So many are enough for those that came.
    int Count() const { return count_; }
    // Whether more pictures aren't expected to change that.
    bool IsCertain() const { return isCertain_; }
    // A decoder has learnt it from pictures that came later.
    void Raise(int count);

private:
    void Begin(const SP_FRAME_INFO& first);

    std::unique_ptr<CESParser> parser_;
    std::vector<DisplayPlace> places_;
    int pictures_ = 0;
    int count_ = 0;
    bool isCertain_ = false;
};

}  // namespace Quzon::StreamParser
