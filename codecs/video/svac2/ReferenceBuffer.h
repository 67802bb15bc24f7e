#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>

#include "codecs/video/svac2/Frame.h"

namespace codecs::svac2 {

// The decoded pictures that others may still be predicted from.
class ReferenceBuffer {
public:
    using Picture = std::shared_ptr<const Frame>;

    Picture find(int order) const {
        const std::size_t at = indexOf(order);
        return at < pictures_.size() ? pictures_[at] : nullptr;
    }
    // To be taken where the right one is missing.
    Picture nearest(int order) const {
        Picture best;
        for (const Picture& picture : pictures_)
            if (picture && (!best || std::abs(picture->order - order) < std::abs(best->order - order)))
                best = picture;
        return best;
    }

    // False: there is no room.
    bool add(Picture picture) {
        const auto free = std::ranges::find(pictures_, nullptr);
        if (free == pictures_.end()) return false;
        *free = std::move(picture);
        return true;
    }
    void remove(int order) {
        const std::size_t at = indexOf(order);
        if (at < pictures_.size()) pictures_[at] = nullptr;
    }
    void clear() { pictures_ = {}; }

private:
    std::size_t indexOf(int order) const {
        std::size_t at = 0;
        while (at < pictures_.size() && !(pictures_[at] && pictures_[at]->order == order)) ++at;
        return at;
    }

    std::array<Picture, 8> pictures_;
};

}  // namespace codecs::svac2
