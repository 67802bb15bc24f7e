#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace Quzon::QZFS {

// A hard disk has one head, which needs some 10 ms to get elsewhere. Where many read at once, each a little,
// it does nothing else. So they take turns, and each reads a piece in its turn.
//
// - Who plays or looks something up comes before those who read whole records. These get a share, too, since
//   play follows what they find.
// - Among equals, the one comes next whose place is next on the head's way over the disk. Recorders write all
//   cameras at once: what is read of them at the same time then comes in a row.
//
// A disk that answers as fast as memory has no head, and nobody waits for anybody. Any thread may call.
class CDiskTurns {
public:
    enum class Reader { LooksUp, Plays, ReadsAll };

    // Waits until it is the caller's turn to read from this sector on.
    class Turn {
    public:
        Turn(CDiskTurns& turns, std::uint64_t sector, Reader kind);
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;
        ~Turn();
        void SetEnd(std::uint64_t sector) { end_ = sector; }  // where the head is then

    private:
        CDiskTurns& turns_;
        std::uint64_t end_;
        const bool isInOrder_;  // false: nobody waits for it
        const std::chrono::steady_clock::time_point begin_;
    };

    // Whether it takes time to get from one place to another.
    bool IsSlow() const { return isSlow_; }

    struct Waiting {
        std::uint64_t sector;
        Reader kind;
        int passedBy = 0;  // how often another of its kind came first
        std::condition_variable* reader = nullptr;
    };
    // The one of a kind that comes next; nothing where none waits. `head`: where the last turn ended.
    static std::optional<std::size_t> ChooseNext(std::span<const Waiting> waiting, Reader kind,
                                                 std::uint64_t head);

private:
    bool Begin(std::uint64_t sector, Reader kind);
    void End(bool isInOrder, std::uint64_t head, std::chrono::steady_clock::duration time);
    void CallNext();

    std::mutex mutex_;
    std::vector<Waiting> waiting_;
    bool isTaken_ = false;
    const std::condition_variable* called_ = nullptr;  // whose turn begins
    std::uint64_t head_ = 0;
    std::array<int, 3> passedBy_{};     // by kind: turns of others while it waited
    std::atomic<bool> isSlow_ = false;  // changed under the lock
    int quickReads_ = 0;                // since the last one that took time
};

}  // namespace Quzon::QZFS
