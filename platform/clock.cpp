#include "platform/clock.h"

#include <chrono>
#include <thread>

namespace platform {
namespace {

template <typename Unit>
std::int64_t now() {
    return std::chrono::duration_cast<Unit>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace

std::int64_t microseconds() { return now<std::chrono::microseconds>(); }

std::int64_t milliseconds() { return now<std::chrono::milliseconds>(); }

void sleep(std::uint32_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace platform
