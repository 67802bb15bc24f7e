#pragma once

#include <cstdint>

// Whether the pictures of a record come as fast as it shall play. Above speed 1 a computer may not be able to
// decode them all. One thread at a time uses it.
class CSpeedCheck {
public:
    // From now on they are due at this speed. 0: nobody wants to know.
    void Begin(float speed);
    float Speed() const { return speed_; }
    // A picture is shown: when it was recorded, in seconds, and what time it is, in µs. True once, when the
    // pictures have been more than a fifth too slow for a while.
    bool IsTooSlow(std::uint32_t second, std::int64_t now);

private:
    float speed_ = 0;
    std::int64_t last_ = 0;     // when the last picture came
    std::int64_t time_ = 0;     // µs in which pictures came
    std::uint32_t second_ = 0;  // of the last picture; 0: none yet
    std::uint32_t begin_ = 0;   // the second with whose first picture the measurement began; 0: it hasn't
};
