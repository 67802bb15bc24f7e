#pragma once

#include "codecs/video/svac2/LoopFilters.h"

namespace codecs::svac2 {

// Runs the loop filters behind the LCUs that were decoded, so far behind that they find all they need.
class FilterQueue {
public:
    void begin(const PictureState& picture, bool isNew) { filters_.begin(picture, isNew); }
    // The LCU has just been decoded.
    void follow(const PictureState& picture, int lcuRow, int lcuColumn);

private:
    LoopFilters filters_;
};

}  // namespace codecs::svac2
