#pragma once

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "codecs/video/svac2/Frame.h"

namespace codecs::svac2 {

// The decoded pictures that others may still be predicted from.
class ReferenceBuffer {
public:
    using Picture = std::shared_ptr<const Frame>;

    Picture find(int order) const {
        const auto found = std::ranges::find(pictures_, order, orderOf);
        return found != pictures_.end() ? *found : nullptr;
    }
    // To be taken where the right one is missing.
    Picture nearest(int order) const {
        const auto found = std::ranges::min_element(
            pictures_, {}, [=](const Picture& picture) { return std::abs(picture->order - order); });
        return found != pictures_.end() ? *found : nullptr;
    }

    // Intra pictures release none, and a stream can have them alone: the oldest one makes room.
    void add(Picture picture) {
        constexpr std::size_t kMost = 8;
        if (pictures_.size() == kMost) pictures_.pop_back();
        pictures_.insert(pictures_.begin(), std::move(picture));
    }
    void remove(int order) {
        const auto found = std::ranges::find(pictures_, order, orderOf);
        if (found != pictures_.end()) pictures_.erase(found);
    }
    void clear() { pictures_.clear(); }

private:
    static int orderOf(const Picture& picture) { return picture->order; }

    std::vector<Picture> pictures_;  // the newest one first: orders can come again
};

}  // namespace codecs::svac2
