#pragma once

#include <cstdint>

namespace VEXO_MODULE {

// What a recorder's clock showed in a record, in seconds since 1970 on that clock.
struct ClockSpan {
    std::uint32_t start = 0, end = 0;
    bool operator==(const ClockSpan&) const = default;
};

// From the earliest to the latest. The first and the last picture, which `ends` are of, don't tell where the
// clock was set back in between: that takes the index of the file that is open on this port.
ClockSpan FindClockSpan(int port, ClockSpan ends);

}  // namespace VEXO_MODULE
