#pragma once

#include <cstdint>
#include <deque>

namespace qzplay {

// Tells when a track has come ahead of its time stamps: some of it is missing, or its clock is slower than it
// says. Recorders stamp coarsely and in bursts, so that a single frame says little. What all frames of a
// second lack is missing, and where stamps were exact, three in a row tell it.
class CStampLag {
public:
    // `late`: how much later the frame came than it would be heard or seen. `now` goes on with each. Both in
    // µs. How much is to be added before it, so that it never comes noticeably early.
    std::int64_t Next(std::int64_t now, std::int64_t late);

private:
    struct Seen {
        std::int64_t time, late;
    };
    std::deque<Seen> seen_;  // a second, and the last one before that
};

}  // namespace qzplay
