/*
 * Runs the ticks of registered objects on shared threads, with one group of workers for video and
 * one for audio. Register takes a slot and adds the object to both groups. Workers loop in Run,
 * where they call a member that is due or sleep in WaitForWork, and the time a tick returns sets
 * the next call. A group's mutex is free during ticks and joins, since a worker needs it to
 * finish.
 */
#include "qzplay/Src/PlayMethod/PlayTimer.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "platform/clock.h"
#include "platform/thread.h"

namespace qzplay {
namespace {
thread_local const IPlayTimer* ticking = nullptr;  // by this thread
}

TickWorkers::~TickWorkers() {
    Workers left;
    {
        std::lock_guard lock(mutex_);
        left = Dismiss();
        std::ranges::move(retired_, std::back_inserter(left));
        retired_.clear();
    }
    Join(std::move(left));
}

bool TickWorkers::Add(int id, IPlayTimer* object) {
    Reap();
    std::lock_guard lock(mutex_);
    if (members_.empty() && !Start()) return false;
    members_.push_back(std::make_shared<Member>(Member{id, object}));
    Alert();
    return true;
}

void TickWorkers::Remove(int id) {
    Workers dismissed;
    {
        std::unique_lock lock(mutex_);
        const auto found = std::ranges::find(members_, id, &Member::id);
        if (found == members_.end()) return;
        // This copy and the one in Run keep the member alive after the erase, which comes before
        // the wait so that no worker picks it again.
        const std::shared_ptr<Member> member = *found;
        members_.erase(found);
        // The calling thread cannot wait for the tick that it is in.
        tickEnded_.wait(lock, [&] {
            return member->caller == std::thread::id() || member->caller == std::this_thread::get_id();
        });
        // Asked after the wait, which frees the mutex: a member added in the meantime keeps the
        // workers.
        if (members_.empty()) dismissed = Dismiss();
    }
    Join(std::move(dismissed));
}

void TickWorkers::Wake(int id) {
    std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(members_, id, &Member::id);
    if (found == members_.end()) return;
    (*found)->due = 0;
    (*found)->woken = true;
    // A worker inside the tick looks at the members again by itself afterwards, and woken makes
    // Call set due to 0 whatever the tick returned.
    if ((*found)->caller == std::thread::id()) Alert();
}

// Makes one worker look at the members again.
void TickWorkers::Alert() { (watcher_ ? watching_ : idle_).notify_one(); }

void TickWorkers::Reap() {
    Workers ended;
    {
        std::lock_guard lock(mutex_);
        const auto first =
            std::ranges::partition(retired_, [](const auto& worker) { return !worker->ended; });
        std::ranges::move(first, std::back_inserter(ended));
        retired_.erase(first.begin(), first.end());
    }
    Join(std::move(ended));
}

bool TickWorkers::Start() {
    try {
        for (int i = 0; i < workerCount_; ++i) {
            workers_.push_back(std::make_unique<Worker>());
            Worker& worker = *workers_.back();
            // The shift is copied here, under the mutex. Read in the new thread it could already
            // be a later one, and a dismissed worker would go on.
            worker.thread = std::thread([this, &worker, shift = shift_] { Run(worker, shift); });
        }
    } catch (const std::system_error&) {
        workers_.pop_back();
    }
    return !workers_.empty();
}

// Ends all workers and returns those to join. One that is inside a tick is left for later: the tick belongs
// to an object that went during it, and may be the caller's own.
TickWorkers::Workers TickWorkers::Dismiss() {
    ++shift_;
    // Workers of the next shift may run before the old watcher wakes, and would otherwise leave
    // the time to it.
    watcher_ = nullptr;
    watching_.notify_all();
    idle_.notify_all();
    Workers free;
    for (auto& worker : workers_) (worker->calling ? retired_ : free).push_back(std::move(worker));
    workers_.clear();
    return free;
}

void TickWorkers::Join(Workers workers) {
    for (const auto& worker : workers) worker->thread.join();
}

void TickWorkers::Run(Worker& self, unsigned shift) {
    std::unique_lock lock(mutex_);
    while (shift == shift_) {
        const std::int64_t now = platform::microseconds();
        const auto ready = std::ranges::find_if(members_, [&](const auto& member) {
            return member->due <= now && member->caller == std::thread::id();
        });
        if (ready != members_.end()) {
            const std::shared_ptr<Member> member = *ready;
            // With A, B, C and A due, the order becomes B, C, A. The iterator then points to
            // another member, which is why the copy is taken first.
            std::rotate(ready, ready + 1, members_.end());  // where time is short, all others come first
            Call(lock, self, member);
        } else {
            WaitForWork(lock, self, now);
        }
    }
    self.ended = true;
}

void TickWorkers::Call(std::unique_lock<std::mutex>& lock, Worker& self,
                       const std::shared_ptr<Member>& member) {
    member->caller = std::this_thread::get_id();
    member->woken = false;
    self.calling = true;
    // Nobody may be watching the time now, so an idle worker is woken to look after the other
    // members.
    if (members_.size() > 1 && !watcher_) idle_.notify_one();
    lock.unlock();
    ticking = member->object;
    const std::int64_t next = (member->object->*tick_)();
    // The object may be gone if it unregistered inside its tick, so from here on just the member
    // is touched.
    ticking = nullptr;
    lock.lock();
    self.calling = false;
    member->caller = {};
    member->due = member->woken ? 0 : next;
    tickEnded_.notify_all();
}

void TickWorkers::WaitForWork(std::unique_lock<std::mutex>& lock, Worker& self, std::int64_t now) {
    const std::int64_t due = EarliestDue();
    if (watcher_) {
        // A tick that has just ended may want a time earlier than the one the watcher sleeps
        // until, which must then be worked out anew.
        if (due < watchedUntil_) watching_.notify_one();
        idle_.wait(lock);
        return;
    }
    watcher_ = &self;
    watchedUntil_ = due;
    if (due == kNoTick) {
        watching_.wait(lock);
    } else {
        watching_.wait_for(lock, std::chrono::microseconds(due - now));
    }
    // After Dismiss a worker of the next shift may have taken over the watch, and that has to
    // stay.
    if (watcher_ == &self) watcher_ = nullptr;
}

std::int64_t TickWorkers::EarliestDue() const {
    std::int64_t earliest = kNoTick;
    for (const auto& member : members_) {
        if (member->caller == std::thread::id()) earliest = std::min(earliest, member->due);
    }
    return earliest;
}

// Never destroyed: ports that are still open when the process ends stop after everything else has gone.
CPlayTimer& CPlayTimer::GetInstance() {
    static CPlayTimer* const timer = [] {
        std::atexit([] {
            GetInstance().video_.Reap();
            GetInstance().audio_.Reap();
        });
        return new CPlayTimer(platform::processorCount());
    }();
    return *timer;
}

bool CPlayTimer::IsTicking(const IPlayTimer& object) { return ticking == &object; }

// 4 processors give 4 video workers, 32 give 16, and so does a count of 0. Audio ticks of all
// ports share one worker and run one after another.
CPlayTimer::CPlayTimer(int processors)
    : video_(&IPlayTimer::OnVideoTick, processors > 0 ? std::min(processors, kMostWorkers) : kMostWorkers),
      audio_(&IPlayTimer::OnAudioTick, 1) {}

std::int64_t CPlayTimer::Now() { return platform::microseconds(); }

int CPlayTimer::Register(IPlayTimer* object) {
    if (!object) return -1;
    int id = 0;
    {
        std::lock_guard lock(mutex_);
        const auto slot = std::ranges::find(slots_, Slot::Free);
        if (slot == slots_.end()) return -1;
        *slot = Slot::Taken;
        id = static_cast<int>(slot - slots_.begin());
    }
    const bool video = video_.Add(id, object);
    if (video && audio_.Add(id, object)) return id;
    if (video) video_.Remove(id);
    std::lock_guard lock(mutex_);
    slots_[static_cast<std::size_t>(id)] = Slot::Free;
    return -1;
}

int CPlayTimer::Unregister(int id) {
    if (id < 0 || id >= kSlots) return -1;
    Slot& slot = slots_[static_cast<std::size_t>(id)];
    {
        std::lock_guard lock(mutex_);
        if (slot != Slot::Taken) return -1;
        // Leaving turns away a second Unregister and keeps the slot from being given out again.
        // Were it free already, a new object could get this id and be removed in place of the old
        // one.
        slot = Slot::Leaving;
    }
    video_.Remove(id);
    audio_.Remove(id);
    std::lock_guard lock(mutex_);
    slot = Slot::Free;
    return 1;
}

}  // namespace qzplay
