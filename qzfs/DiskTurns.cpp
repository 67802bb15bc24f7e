#include "qzfs/DiskTurns.h"

#include <algorithm>
#include <utility>

namespace Quzon::QZFS {

namespace {
using Clock = std::chrono::steady_clock;

// No hard disk reads elsewhere in less, and what has no head seldom takes as long.
constexpr std::chrono::milliseconds kSlow{5};
// A part of what is read of a slow disk stands in memory already.
constexpr int kQuickReads = 1000;
// So many turns others get while one kind waits.
constexpr int kOthers = 3;
// Who reads on and on would always be next.
constexpr int kPassedBy = 64;
}  // namespace

CDiskTurns::Turn::Turn(CDiskTurns& turns, std::uint64_t sector, Reader kind)
    : turns_(turns), end_(sector), isInOrder_(turns.Begin(sector, kind)), begin_(Clock::now()) {}

CDiskTurns::Turn::~Turn() { turns_.End(isInOrder_, end_, Clock::now() - begin_); }

std::optional<std::size_t> CDiskTurns::ChooseNext(std::span<const Waiting> waiting, Reader kind,
                                                  std::uint64_t head) {
    std::optional<std::size_t> next;
    // What lies behind the head is farthest ahead: the head goes over the disk in one direction, and begins
    // again.
    const auto ahead = [&](std::size_t i) { return waiting[i].sector - head; };
    for (std::size_t i = 0; i < waiting.size(); ++i) {
        if (waiting[i].kind != kind) continue;
        if (waiting[i].passedBy >= kPassedBy) return i;
        if (!next || ahead(i) < ahead(*next)) next = i;
    }
    return next;
}

bool CDiskTurns::Begin(std::uint64_t sector, Reader kind) {
    std::unique_lock lock(mutex_);
    if (!isSlow_) return false;
    if (std::exchange(isTaken_, true)) {
        std::condition_variable mine;
        waiting_.push_back({.sector = sector, .kind = kind, .reader = &mine});
        mine.wait(lock, [&] { return called_ == &mine; });
        called_ = nullptr;
    }
    return true;
}

void CDiskTurns::End(bool isInOrder, std::uint64_t head, Clock::duration time) {
    const std::lock_guard lock(mutex_);
    quickReads_ = time < kSlow ? std::min(quickReads_ + 1, kQuickReads) : 0;
    isSlow_ = time >= kSlow || (isSlow_ && quickReads_ < kQuickReads);
    head_ = head;
    if (isInOrder) CallNext();
}

void CDiskTurns::CallNext() {
    isTaken_ = !waiting_.empty();
    if (!isTaken_) return;
    std::optional<std::size_t> chosen;
    for (const Reader kind : {Reader::LooksUp, Reader::Plays, Reader::ReadsAll}) {
        const auto first = ChooseNext(waiting_, kind, head_);
        int& passedBy = passedBy_[static_cast<std::size_t>(kind)];
        passedBy = first ? passedBy + 1 : 0;
        if (first && (!chosen || passedBy > kOthers)) chosen = first;
    }
    const auto next = waiting_.begin() + static_cast<std::ptrdiff_t>(*chosen);
    passedBy_[static_cast<std::size_t>(next->kind)] = 0;
    for (Waiting& other : waiting_) other.passedBy += other.kind == next->kind;
    called_ = next->reader;
    next->reader->notify_one();  // under the lock: it is gone as soon as its reader goes on
    waiting_.erase(next);
}

}  // namespace Quzon::QZFS
