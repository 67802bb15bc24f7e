#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>
#include <vector>

namespace codecs {

// Gives out frames, and takes back the memory of those that nobody refers to any more, on any thread. They
// may outlive the pool. A Frame is made of its format, and tells it.
template <typename Frame>
class FramePool {
public:
    using Format = std::remove_cvref_t<decltype(std::declval<const Frame&>().format())>;

    // Its samples are old ones. Throws std::bad_alloc.
    std::shared_ptr<Frame> take(const Format& format) {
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
                    // One that was shown for long can be of a format from before.
                    if (idle->format == owned->format() && idle->frames.size() < Idle::kMost)
                        idle->frames.push_back(std::move(owned));
                }};
    }

private:
    // Oldest first, so that each one rests for as long as it can.
    struct Idle {
        static constexpr std::size_t kMost = 6;

        Idle() { frames.reserve(kMost); }

        std::mutex mutex;
        Format format;
        std::vector<std::unique_ptr<Frame>> frames;
    };
    const std::shared_ptr<Idle> idle_ = std::make_shared<Idle>();
};

}  // namespace codecs
