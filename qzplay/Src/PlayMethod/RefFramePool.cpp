/*
 * Lends frames to decode into and takes them up again when nobody needs them. GetRefFrame looks
 * for a frame that has a free state and no holds and lies outside the picture in use, and gives it
 * memory of the current size if asked to. If there is none the pool may grow by one, and the
 * caller has to ask again. What could make a frame available ends in Changed, which wakes those
 * who wait.
 */
#include "qzplay/Src/PlayMethod/RefFramePool.h"

#include <algorithm>
#include <new>

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayMethod\\RefFramePool"};

constexpr std::align_val_t kAlignment{64};
constexpr int kMostPixels = 1 << 16;  // a side: keeps all sums below within their types
constexpr int kPadding = 32;          // what decoders may write beyond the picture, both sides together
constexpr int kBorder = 80;           // what the memory has around it on each side, half of it for chroma
constexpr int kSpare = 128;

// A height of 1080 with the padding is 1112, and becomes 1120.
constexpr int RoundUp16(int value) { return (value + 15) / 16 * 16; }

bool Contains(const RefFrame& frame, const void* address) {
    const auto* byte = static_cast<const std::uint8_t*>(address);
    return frame.borrowed.contains(address) ||
           (byte && frame.planes[0] && byte >= frame.planes[0] && byte <= frame.planes[1]);
}

}  // namespace

void CRefFramePool::AlignedDelete::operator()(std::uint8_t* memory) const {
    ::operator delete[](memory, kAlignment);
}

void CRefFramePool::Init() {
    ReleaseAll();
    std::lock_guard lock(mutex_);
    count_ = 5;
}

int CRefFramePool::SetFrameSize(int width, int height) {
    if (width <= 0 || height <= 0 || width > kMostPixels || height > kMostPixels) return -1;
    std::lock_guard lock(mutex_);
    const int newWidth = RoundUp16(width);
    const int newHeight = RoundUp16(height + kPadding);
    if (newWidth == width_ && newHeight == height_) return 1;
    width_ = newWidth;
    height_ = newHeight;
    // This ends the decoder's claim but not the holds: a held frame keeps its old picture, and
    // Allocate replaces the memory when the frame is next given out.
    for (int i = 0; i < count_; ++i) frames_[i].state = RefState::Free;
    Changed();
    return 1;
}

int CRefFramePool::HasFrameSize() const {
    std::lock_guard lock(mutex_);
    return width_ > 0 && height_ > 0;
}

RefFrame* CRefFramePool::GetRefFrame(const void* inUse, int allocate) {
    BorrowedPicture last;  // let go without the lock: it can take a while
    std::lock_guard lock(mutex_);
    if (shrunk_) FreeFramesBeyondCount(inUse);
    // Frame 0 is never given out, and ChangeRefCount refuses it, too.
    for (int i = 1; i < count_; ++i) {
        Frame& frame = frames_[i];
        if (!IsFree(frame, inUse)) continue;
        last = std::move(frame.descriptor.borrowed);
        if (allocate && !Allocate(frame)) {
            QZ_LOG(kLog, LogLevel::Info, "No enough memory for Decode\n");
            return nullptr;
        }
        // Nothing marks the frame as taken here. Until its state changes or it gets a hold, the
        // next call can return the same one.
        return &frame.descriptor;
    }
    if (GrowIfFewAreHeld(inUse != nullptr)) Changed();
    return nullptr;
}

bool CRefFramePool::IsFree(Frame& frame, const void* inUse) const {
    int unused = RefState::Unused;
    // The exchange touches no state but Unused, so a claim that the decoder makes at the same
    // moment isn't overwritten.
    frame.state.compare_exchange_strong(unused, RefState::Free);
    return frame.state == RefState::Free && frame.holds == 0 && !Contains(frame.descriptor, inUse);
}

bool CRefFramePool::Allocate(Frame& frame) const {
    RefFrame& descriptor = frame.descriptor;
    if (frame.memory && descriptor.widths[0] == width_ + kPadding &&
        descriptor.heights[0] == height_ + kPadding) {
        return true;
    }
    // For 1920 x 1120 that is 2080 * 1280 = 2,662,400 bytes of luma and 1040 * 640 = 665,600 for
    // each chroma plane.
    const std::size_t luma = std::size_t(width_ + 2 * kBorder) * std::size_t(height_ + 2 * kBorder);
    const std::size_t chroma = std::size_t(width_ / 2 + kBorder) * std::size_t(height_ / 2 + kBorder);
    // The old memory goes first, so that both needn't fit at once. The planes are cleared with it,
    // or a failure would leave them pointing to freed memory.
    frame.memory.reset();
    for (auto& plane : descriptor.planes) plane = nullptr;
    auto* const memory =
        static_cast<std::uint8_t*>(::operator new[](luma + 2 * chroma + kSpare, kAlignment, std::nothrow));
    if (!memory) return false;
    frame.memory.reset(memory);
    descriptor.planes[0] = memory;
    descriptor.planes[1] = memory + luma;
    descriptor.planes[2] = memory + luma + chroma;
    for (int i = 0; i < 3; ++i) {
        descriptor.widths[i] = (i == 0 ? width_ : width_ / 2) + kPadding;
        descriptor.heights[i] = (i == 0 ? height_ : height_ / 2) + kPadding;
    }
    return true;
}

// Frames that the decoder keeps as references don't count: only those held for display slow decoding down.
bool CRefFramePool::GrowIfFewAreHeld(bool inUse) {
    if (syncType_ == SyncType::Sound) displayBuffers_ = 12;
    const auto first = frames_.begin() + 1;
    const auto held = std::count_if(first, first + std::max(count_ - 1, 0), [](const Frame& frame) {
        return frame.state != RefState::HeldByDecoder;
    });
    // With 5 frames, 2 display buffers and a picture in use, the limit is 3. If the decoder holds
    // one of frames 1 to 4, the other 3 reach it and the pool stays; if it holds two, the pool
    // grows to 6.
    if (count_ == 0 || count_ >= kCapacity || held >= displayBuffers_ + (inUse ? 1 : 0)) return false;
    ++count_;
    return true;
}

void CRefFramePool::ReleaseAllRefs() {
    std::lock_guard lock(mutex_);
    for (int i = 0; i < count_; ++i) frames_[i].state = RefState::Free;
    Changed();
}

int CRefFramePool::ChangeRefCount(int index, int add) {
    std::lock_guard lock(mutex_);
    // A smaller pool takes no new holds on its old frames, but gets back those that it still has.
    if (index < 1 || index >= (add ? count_ : kCapacity)) return -1;
    Frame& frame = frames_[index];
    if (add) {
        ++frame.holds;
        return 1;
    }
    if (frame.holds == 0) return -1;
    // Others are woken just for the last hold, since the frame can't become free before.
    if (--frame.holds == 0) Changed();
    return 1;
}

bool CRefFramePool::IsBorrowed(int index, const void* address) const {
    std::lock_guard lock(mutex_);
    return index > 0 && index < kCapacity && frames_[index].descriptor.borrowed.contains(address);
}

BorrowedPicture CRefFramePool::TakeBorrowed(int index) {
    std::lock_guard lock(mutex_);
    return std::move(frames_.at(static_cast<std::size_t>(index)).descriptor.borrowed);
}

void CRefFramePool::SetDirectionSize(int backward) {
    std::lock_guard lock(mutex_);
    const int count = backward ? 76 : 16;
    if (count == count_) return;
    shrunk_ = count < count_;
    count_ = count;
    // Frames beyond the new count are marked as well, so that IsFree lets their memory go once
    // their holds have ended.
    for (Frame& frame : frames_) frame.state = RefState::Unused;
    Changed();
}

// A picture can still be on its way to a hold, so that memory goes when the next one is asked for, as it
// would be used again then.
void CRefFramePool::FreeFramesBeyondCount(const void* inUse) {
    shrunk_ = false;
    for (int i = count_; i < kCapacity; ++i) {
        Frame& frame = frames_[i];
        if (!frame.memory && !frame.descriptor.borrowed.get()) continue;
        if (!IsFree(frame, inUse)) {
            // A frame still in use sets the flag again, and the next GetRefFrame makes another
            // attempt.
            shrunk_ = true;
            continue;
        }
        Clear(i);
    }
}

void CRefFramePool::SetSyncFlag(int syncType) {
    std::lock_guard lock(mutex_);
    syncType_ = syncType;
}

void CRefFramePool::SetDisplayBufferCount(int count) {
    std::lock_guard lock(mutex_);
    displayBuffers_ = std::clamp(count, 2, 12);
    Changed();
}

bool CRefFramePool::RaiseDisplayBufferCount(int count) {
    std::lock_guard lock(mutex_);
    // From 8, a request for 20 gives 12 and true; repeated, it gives false and wakes nobody.
    if (displayBuffers_ >= std::min(count, 12)) return false;
    displayBuffers_ = std::min(count, 12);
    Changed();
    return true;
}

// Takes the memory even of held frames and forgets their holds, so callers must be through with
// the pictures. A hold given back later gets -1.
void CRefFramePool::ReleaseAll() {
    std::lock_guard lock(mutex_);
    for (int i = 0; i < kCapacity; ++i) {
        Clear(i);
        frames_[i].state = RefState::Free;
        frames_[i].holds = 0;
    }
    width_ = height_ = count_ = 0;
    shrunk_ = false;
    Changed();
}

void CRefFramePool::Clear(int index) {
    Frame& frame = frames_[index];
    frame.memory.reset();
    frame.descriptor = {};
    // Resetting the descriptor also wiped its link to the state, through which its users reach it.
    frame.descriptor.state = &frame.state;
    frame.descriptor.index = index;
}

void CRefFramePool::Wake() {
    std::lock_guard lock(mutex_);
    Changed();
}

bool CRefFramePool::IsAwaited() const {
    std::lock_guard lock(mutex_);
    return awaited_ == changes_;
}

// The caller holds the mutex. Counting up also makes IsAwaited false where it was true.
void CRefFramePool::Changed() {
    ++changes_;
    changed_.notify_all();
}

}  // namespace qzplay
