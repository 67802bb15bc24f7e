#pragma once

#include <thread>

namespace qzplay {

// Which of its owner's threads this is: set where they begin. Their get_id() may not be asked while another
// thread starts or ends them, as when the process ends meanwhile.
inline thread_local const std::jthread* thisThread = nullptr;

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
