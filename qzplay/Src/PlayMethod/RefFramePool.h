#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "infra/Records/Picture.h"
#include "platform/clock.h"
#include "qzplay/Src/Common/PlayModes.h"

namespace qzplay {

// The picture buffers that decoders write into. A frame can be handed out again when its decoder has set its
// state to RefState::Free and nobody holds it for display: this is what makes decoding wait for presentation.
//
// Decoding threads ask for frames, presentation holds them and gives them back; all may call at once. Frame 0
// is never handed out.
class CRefFramePool : public IGetRefFrame {
public:
    static constexpr int kCapacity = 85;

    CRefFramePool() = default;
    CRefFramePool(const CRefFramePool&) = delete;
    CRefFramePool& operator=(const CRefFramePool&) = delete;

    // Five frames without a size. A new pool has none at all.
    void Init();
    // A change of size takes all frames from the decoder: it must have let them go.
    int SetFrameSize(int width, int height) override;
    int HasFrameSize() const;
    // Never waits. Null, too, when the pool has just grown by a frame: WaitUntil asks again by itself.
    RefFrame* GetRefFrame(const void* inUse, int allocate) override;
    void ReleaseAllRefs() override;

    // Holds a frame for display or drops one hold. 1, or -1 for a frame that cannot be held or isn't.
    int ChangeRefCount(int index, int add);
    // Whether the picture at this address is in its decoder's own memory, and that picture for somebody who
    // keeps it without the frame.
    bool IsBorrowed(int index, const void* address) const;
    BorrowedPicture TakeBorrowed(int index);
    // 76 frames backward, 16 forward. A change takes all frames from the decoder: flush it first.
    void SetDirectionSize(int backward);
    void SetSyncFlag(int syncType);
    // How many frames may be held for display before the pool stops growing, 2 to 12.
    void SetDisplayBufferCount(int count);
    // At least so many from now on. False when that is no change.
    bool RaiseDisplayBufferCount(int count);
    // Frees all memory. Nobody may use a frame any more.
    void ReleaseAll();

    // Calls `attempt` until it is true: again each time something was given back or Wake was called.
    template <typename Attempt>
    void WaitUntil(Attempt attempt);
    void Wake();
    // Whether somebody waits, and nothing has changed since the last attempt.
    bool IsAwaited() const;
    // How long that was so, in µs.
    std::int64_t Waited() const { return waited_; }

private:
    struct AlignedDelete {
        void operator()(std::uint8_t* memory) const;
    };
    struct Frame {
        RefFrame descriptor;
        std::atomic<int> state{RefState::Free};
        int holds = 0;
        std::unique_ptr<std::uint8_t[], AlignedDelete> memory;
    };

    void Clear(int index);
    bool IsFree(Frame& frame, const void* inUse) const;
    bool Allocate(Frame& frame) const;
    bool GrowIfFewAreHeld(bool inUse);
    void FreeFramesBeyondCount(const void* inUse);
    void Changed();

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::uint64_t changes_ = 0;
    std::atomic<std::int64_t> waited_ = 0;
    std::optional<std::uint64_t> awaited_;  // the change behind those that somebody has seen who waits
    std::array<Frame, kCapacity> frames_;
    int count_ = 0;
    int width_ = 0;   // a multiple of 16
    int height_ = 0;  // the same, at least 32 more than the picture's
    int syncType_ = SyncType::Intervals;
    int displayBuffers_ = 2;
    bool shrunk_ = false;
};

template <typename Attempt>
void CRefFramePool::WaitUntil(Attempt attempt) {
    // A decoder can free a frame by its state alone, which wakes nobody.
    constexpr std::chrono::milliseconds kLookAgain{100};
    std::unique_lock lock(mutex_);
    for (;;) {
        const std::uint64_t seen = changes_;
        lock.unlock();
        if (attempt()) return;
        lock.lock();
        awaited_ = seen;
        const std::int64_t began = platform::microseconds();
        changed_.wait_for(lock, kLookAgain, [&] { return changes_ != seen; });
        waited_ += platform::microseconds() - began;
        awaited_.reset();
    }
}

}  // namespace qzplay
