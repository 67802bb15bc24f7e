#include "desktop/videowindow/DrawThreads.h"

#include <algorithm>
#include <system_error>

DrawThreads::DrawThreads(int most) : most_(static_cast<std::size_t>(std::max(most, 0))) {
    threads_.reserve(most_);
}

void DrawThreads::Start(Work& work) {
    std::size_t wanted = 0;
    {
        const std::lock_guard lock(mutex_);
        wanted = working_ + waiting_.size() + 1;
    }
    if (threads_.size() < std::min(wanted, most_)) {
        try {
            threads_.emplace_back([this](const std::stop_token& stop) { RunAll(stop); });
        } catch (const std::system_error&) {
            // The others do it.
        }
    }
    if (threads_.empty()) return work.Run();
    {
        const std::lock_guard lock(mutex_);
        waiting_.push_back(&work);
    }
    changed_.notify_one();
}

void DrawThreads::WaitForDone() {
    std::unique_lock lock(mutex_);
    done_.wait(lock, [this] { return waiting_.empty() && working_ == 0; });
}

void DrawThreads::RunAll(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); })) {
        Work* const work = waiting_.front();
        waiting_.pop_front();
        ++working_;
        lock.unlock();
        work->Run();
        lock.lock();
        --working_;
        if (waiting_.empty() && working_ == 0) done_.notify_all();
    }
}
