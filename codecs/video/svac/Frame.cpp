#include "codecs/video/svac/Frame.h"

#include <mutex>
#include <new>

namespace codecs::svac {

namespace {

constexpr std::size_t kAlignment = 32;  // of rows; as many bytes stand between them and around the planes
constexpr std::size_t kRowsAround = 4;

}  // namespace

void Frame::Free::operator()(std::uint8_t* memory) const {
    ::operator delete[](memory, std::align_val_t{kAlignment});
}

Frame::Frame(const FrameFormat& format) : format_(format) {
    std::size_t size = kAlignment;
    std::array<std::size_t, 3> origins{};
    for (std::size_t i = 0; i < static_cast<std::size_t>(planeCount()); ++i) {
        Plane& plane = planes_[i];
        plane.width = i == 0 ? format.width : format.width / 2;
        plane.height = i > 0 && format.chroma == Chroma::Yuv420 ? format.height / 2 : format.height;
        const std::size_t row = static_cast<std::size_t>(plane.width) * format.sampleSize();
        const std::size_t stride = (row + 2 * kAlignment - 1) / kAlignment * kAlignment;
        plane.stride = static_cast<std::ptrdiff_t>(stride);
        origins[i] = size + kRowsAround * stride;
        size += (static_cast<std::size_t>(plane.height) + 2 * kRowsAround) * stride;
    }
    memory_.reset(new (std::align_val_t{kAlignment}) std::uint8_t[size + kAlignment]);
    for (std::size_t i = 0; i < static_cast<std::size_t>(planeCount()); ++i)
        planes_[i].data = memory_.get() + origins[i];
    motion.resize(static_cast<std::size_t>(format.width / 16) * (format.height / 16) * 4);
}

// Oldest first, so that each one rests for as long as it can.
struct FramePool::Idle {
    static constexpr std::size_t kMost = 6;

    Idle() { frames.reserve(kMost); }

    std::mutex mutex;
    FrameFormat format;
    std::vector<std::unique_ptr<Frame>> frames;
};

FramePool::FramePool() : idle_(std::make_shared<Idle>()) {}

std::shared_ptr<Frame> FramePool::take(const FrameFormat& format) try {
    std::unique_ptr<Frame> frame;
    {
        const std::lock_guard lock(idle_->mutex);
        if (idle_->format != format) {
            idle_->frames.clear();
            idle_->format = format;
        }
        if (!idle_->frames.empty()) {
            frame = std::move(idle_->frames.front());
            idle_->frames.erase(idle_->frames.begin());
        }
    }
    if (!frame) frame = std::make_unique<Frame>(format);
    return {frame.release(), [idle = idle_](Frame* used) {
                std::unique_ptr<Frame> owned(used);
                const std::lock_guard lock(idle->mutex);
                if (idle->format == owned->format() && idle->frames.size() < Idle::kMost)
                    idle->frames.push_back(std::move(owned));
            }};
} catch (const std::bad_alloc&) {
    return nullptr;
}

}  // namespace codecs::svac
