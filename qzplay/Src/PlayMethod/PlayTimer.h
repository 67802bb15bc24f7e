#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <limits>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

// The one clock that drives presentation. A playing port has no thread of its own: it registers, is ticked
// by a few workers that all ports share, and tells with each tick when it wants the next one.

namespace qzplay {

constexpr std::int64_t kNoTick = std::numeric_limits<std::int64_t>::max();

// What is ticked. The two ticks may run at the same time, but neither of them twice at once. Each returns the
// time at which the next one is wanted: a time in the past is "at once", kNoTick is "when woken".
//
// An object that unregisters inside its own tick and registers again can be ticked anew before that tick
// ends.
class IPlayTimer {
public:
    virtual ~IPlayTimer() = default;
    virtual std::int64_t OnVideoTick() = 0;
    virtual std::int64_t OnAudioTick() = 0;
};

// Where a port gets its time and its ticks from. Tests bring their own and step through time by hand.
class IPlayClock {
public:
    virtual ~IPlayClock() = default;
    virtual std::int64_t Now() = 0;  // microseconds
    // An id from 0, or -1. The first ticks follow at once.
    virtual int Register(IPlayTimer* object) = 0;
    // 1, or -1 for an id that nobody holds. No tick runs once it has returned, except the one from which it
    // was called.
    virtual int Unregister(int id) = 0;
    // That tick follows at once: there is something new to present. Cheap, never waits for a tick.
    virtual void WakeVideo(int id) = 0;
    virtual void WakeAudio(int id) = 0;
};

// Workers that call one kind of tick. One of them sleeps until the earliest time wanted; before it calls a
// port it lets another one watch the time, so that a port with a long tick holds up nobody else. Where there
// is less time than the ports want they take turns.
class TickWorkers {
public:
    using Tick = std::int64_t (IPlayTimer::*)();

    TickWorkers(Tick tick, int workers) : tick_(tick), workerCount_(workers) {}
    TickWorkers(const TickWorkers&) = delete;
    TickWorkers& operator=(const TickWorkers&) = delete;
    // Every member has been removed. Joins what is left.
    ~TickWorkers();

    // The first member starts the workers, the last one to go stops them. False when the system has no
    // threads to give.
    bool Add(int id, IPlayTimer* object);
    void Remove(int id);
    void Wake(int id);
    // Joins the workers that nobody could join earlier because they were inside a tick.
    void Reap();

private:
    struct Member {
        int id;
        IPlayTimer* object;
        std::int64_t due = 0;
        bool woken = false;        // during its tick: the time that the tick returns is out of date
        std::thread::id caller{};  // of the tick in progress
    };
    struct Worker {
        std::thread thread;
        bool calling = false;
        bool ended = false;
    };
    using Workers = std::vector<std::unique_ptr<Worker>>;

    bool Start();
    Workers Dismiss();
    static void Join(Workers workers);
    void Run(Worker& self, unsigned shift);
    void Call(std::unique_lock<std::mutex>& lock, Worker& self, const std::shared_ptr<Member>& member);
    void WaitForWork(std::unique_lock<std::mutex>& lock, Worker& self, std::int64_t now);
    void Alert();
    std::int64_t EarliestDue() const;

    const Tick tick_;
    const int workerCount_;

    std::mutex mutex_;                              // never held during a tick
    std::vector<std::shared_ptr<Member>> members_;  // the last one called comes last
    std::condition_variable watching_;              // the watcher sleeps here
    std::condition_variable idle_;                  // and the others here
    std::condition_variable tickEnded_;
    const Worker* watcher_ = nullptr;  // the one that sleeps until a time
    std::int64_t watchedUntil_ = 0;
    unsigned shift_ = 0;  // workers of an earlier one end
    Workers workers_;
    Workers retired_;
};

// The play timer of the process. Its threads exist only while something is registered. Any thread may call,
// also from inside a tick.
class CPlayTimer : public IPlayClock {
public:
    static constexpr int kSlots = 512;
    static constexpr int kMostWorkers = 16;

    static CPlayTimer& GetInstance();
    // Whether the calling thread is inside a tick of this object.
    static bool IsTicking(const IPlayTimer& object);

    explicit CPlayTimer(int processors);

    std::int64_t Now() override;
    int Register(IPlayTimer* object) override;
    int Unregister(int id) override;
    void WakeVideo(int id) override { video_.Wake(id); }
    void WakeAudio(int id) override { audio_.Wake(id); }

private:
    enum class Slot { Free, Taken, Leaving };

    std::mutex mutex_;
    std::array<Slot, kSlots> slots_{};
    TickWorkers video_;
    TickWorkers audio_;
};

}  // namespace qzplay
