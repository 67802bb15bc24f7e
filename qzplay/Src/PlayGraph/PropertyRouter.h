#pragma once

#include <atomic>
#include <functional>

#include "infra/Records/Property.h"

namespace qzplay {

// The settings of a play graph: passes each on to the part that owns it. Parts that aren't there answer 0.
class PropertyRouter final : public Property {
public:
    struct Owners {
        Property* pushedStream = nullptr;
        Property* videoDecoder = nullptr;
        Property* videoRender = nullptr;
        Property* recorder = nullptr;
        Property* callbacks = nullptr;
        Property* audioRender = nullptr;
        // Whether a picture stays longer on the screen when others before it are missing.
        std::atomic<int>* intervalFactor = nullptr;
        // Drops all of a pushed stream, wherever it has got to.
        std::function<int()> dropStream = nullptr;
    };
    explicit PropertyRouter(const Owners& owners) : owners_(owners) {}

    int SetInt32(int id, int value) override;
    int SetDouble(int id, double value) override;
    int SetCallBack(int id, AnyFunction function, std::intptr_t user) override;
    int GetInt32(int id, int* value) override;
    int GetDouble(int id, double* value) override;

private:
    const Owners owners_;
};

}  // namespace qzplay
