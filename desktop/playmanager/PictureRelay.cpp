#include "desktop/playmanager/PictureRelay.h"

#include <cstddef>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "desktop/base/KWMessageLoopManager.h"

// Blocks for pictures of one size, used again and again: fresh memory costs as much as the copy. They come
// back when the last window lets go of a picture, which can be long after its player has gone.
class CPictureMemory : public std::enable_shared_from_this<CPictureMemory> {
public:
    CPictureMemory() = default;
    ~CPictureMemory() { Drop(std::move(spare_)); }
    CPictureMemory(const CPictureMemory&) = delete;
    CPictureMemory& operator=(const CPictureMemory&) = delete;

    std::shared_ptr<std::uint8_t> Take(std::size_t size) {
        void* block = nullptr;
        std::vector<void*> outgrown;
        {
            const std::lock_guard lock(mutex_);
            if (std::exchange(size_, size) != size) outgrown.swap(spare_);
            if (!spare_.empty()) {
                block = spare_.back();
                spare_.pop_back();
            }
        }
        Drop(std::move(outgrown));
        if (!block) block = ::operator new(size, kAlignment);
        return {static_cast<std::uint8_t*>(block),
                [memory = shared_from_this(), size](std::uint8_t* old) { memory->GiveBack(old, size); }};
    }

private:
    static constexpr std::align_val_t kAlignment{64};
    static constexpr std::size_t kMostSpare = 3;  // the newest, the one on its way, the one that is shown

    static void Drop(std::vector<void*> blocks) {
        for (void* const block : blocks) ::operator delete(block, kAlignment);
    }
    void GiveBack(void* block, std::size_t size) {
        {
            const std::lock_guard lock(mutex_);
            if (size == size_ && spare_.size() < kMostSpare) return spare_.push_back(block);
        }
        ::operator delete(block, kAlignment);
    }

    std::mutex mutex_;
    std::size_t size_ = 0;
    std::vector<void*> spare_;
};

namespace {

constexpr int kRowAlignment = 64;
constexpr std::size_t kReadPastRow = 64;  // by libswscale

// A side of the planes Y, U and V: the last two have half as many rows and columns.
int PartOf(int whole, int plane) { return plane == 0 ? whole : (whole + 1) / 2; }

RENDER_VIDEOINFO CopyOf(const platform::Pixels& picture, CPictureMemory& memory) {
    RENDER_VIDEOINFO copy{.memory = nullptr, .picture = picture};
    std::size_t offsets[3], size = 0;
    for (int i = 0; i < 3; ++i) {
        const int pitch = (PartOf(picture.width, i) + kRowAlignment - 1) / kRowAlignment * kRowAlignment;
        copy.picture.pitches[i] = pitch;
        offsets[i] = size;
        size += static_cast<std::size_t>(pitch) * static_cast<std::size_t>(PartOf(picture.height, i));
    }
    const auto bytes = memory.Take(size + kReadPastRow);
    for (int i = 0; i < 3; ++i) {
        std::uint8_t* to = copy.picture.planes[i] = bytes.get() + offsets[i];
        const std::uint8_t* from = picture.planes[i];
        for (int rows = PartOf(picture.height, i); rows > 0; --rows) {
            std::memcpy(to, from, static_cast<std::size_t>(PartOf(picture.width, i)));
            to += copy.picture.pitches[i];
            from += picture.pitches[i];
        }
    }
    copy.memory = bytes;
    return copy;
}

}  // namespace

CPictureRelay::CPictureRelay(PlayHandle player)
    : player_(player), memory_(std::make_shared<CPictureMemory>()) {}

CPictureRelay::~CPictureRelay() = default;

void CPictureRelay::SetListener(std::weak_ptr<IPlayObjectListener> listener) {
    const std::lock_guard lock(mutex_);
    listener_ = std::move(listener);
}

std::shared_ptr<IPlayObjectListener> CPictureRelay::Listener() const {
    const std::lock_guard lock(mutex_);
    return listener_.lock();
}

void CPictureRelay::Send(const platform::Pixels& picture, std::uint32_t time) {
    {
        const std::lock_guard lock(mutex_);
        if (isStopped_ || listener_.expired()) return;
    }
    RENDER_VIDEOINFO copy;
    try {
        copy = CopyOf(picture, *memory_);
    } catch (const std::bad_alloc&) {
        return;  // the next one may find memory again
    }
    copy.time = time;
    {
        const std::lock_guard lock(mutex_);
        if (isStopped_) return;
        std::swap(newest_, copy);
        if (state_ != idle) return;
        state_ = posted;
    }
    Post();
}

void CPictureRelay::Stop() {
    RENDER_VIDEOINFO unseen;
    const std::lock_guard lock(mutex_);
    isStopped_ = true;
    std::swap(unseen, newest_);
}

// The token goes along: it dies even where the task is dropped.
void CPictureRelay::Post() {
    Token token(this, [self = shared_from_this()](void*) { self->OnTokenGone(); });
    KW_POST_TASK(LumaplayBase::ML_MAIN, shared_from_this(), &CPictureRelay::Task_Show, std::move(token));
}

void CPictureRelay::Task_Show(Token token) {
    RENDER_VIDEOINFO picture;
    std::shared_ptr<IPlayObjectListener> listener;
    {
        const std::lock_guard lock(mutex_);
        std::swap(picture, newest_);
        listener = listener_.lock();
        state_ = shown;
    }
    if (listener && picture)
        listener->OnDDRenderSubWinExFE(player_, std::move(picture), std::move(token), {});
}

void CPictureRelay::OnTokenGone() {
    {
        const std::lock_guard lock(mutex_);
        const bool wasDropped = state_ == posted;  // as the next one would be
        state_ = newest_ && !wasDropped ? posted : idle;
        if (state_ == idle) return;
    }
    Post();
}
