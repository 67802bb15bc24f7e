#pragma once

#include <thread>

namespace qzplay {

// Ends a thread and waits for it. Called on that thread itself, it doesn't wait: a function of the caller's
// ends the process there, and it will never go on.
inline void EndThread(std::jthread& thread) {
    thread.request_stop();
    if (thread.get_id() == std::this_thread::get_id())
        thread.detach();
    else if (thread.joinable())
        thread.join();
}

}  // namespace qzplay
