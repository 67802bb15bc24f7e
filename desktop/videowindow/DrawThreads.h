#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

// Threads that scale pictures for the GUI thread, which makes all calls. Where the system has no thread to
// give, that does the work itself: QThreadPool would wait for ever.
class DrawThreads {
public:
    class Work {
    public:
        virtual void Run() noexcept = 0;

    protected:
        ~Work() = default;
    };

    explicit DrawThreads(int most);
    ~DrawThreads() { WaitForDone(); }

    // The work stays where it is until it is done.
    void Start(Work& work);
    void WaitForDone();

private:
    void RunAll(const std::stop_token& stop);

    const std::size_t most_;
    std::mutex mutex_;  // of the next four
    std::condition_variable_any changed_;
    std::condition_variable done_;
    std::deque<Work*> waiting_;
    std::size_t working_ = 0;
    std::vector<std::jthread> threads_;  // last: they use the others
};
