#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"

namespace qzplay {

// The algorithms that a port's pictures go through, one behind the other. Exported functions switch them on,
// off and over on any thread; they wait for the picture that is being processed.
class CVideoAlgorithmProc {
public:
    // -1 when there is one of its kind.
    template <typename Algorithm>
    int Start(std::unique_ptr<Algorithm> algorithm) {
        const std::lock_guard lock(mutex_);
        std::unique_ptr<IVideoAlgorithm>& slot = algorithms_[Algorithm::kType];
        if (slot) return -1;
        slot = std::move(algorithm);
        ++version_;
        return 0;
    }
    // Calls `change` with the algorithm; -1 when it isn't there.
    template <typename Algorithm, typename Change>
    int SetParams(Change change) {
        const std::lock_guard lock(mutex_);
        IVideoAlgorithm* const algorithm = algorithms_[Algorithm::kType].get();
        if (!algorithm) return -1;
        change(static_cast<Algorithm&>(*algorithm));
        ++version_;
        return 0;
    }
    int Stop(int type);
    int IsStart(int type) const;
    // Another one after each change of the settings.
    unsigned Version() const;

    // Puts a picture through. What comes out is the picture itself where nothing changes it, else it stands
    // in memory of this object until the next call; one thread at a time.
    VideoDecodeOutput Process(const VideoDecodeOutput& picture, int frame);

private:
    bool GetOutputBuffer(IVideoAlgorithm& algorithm, const VideoDecodeOutput& source,
                         VideoDecodeOutput& target);

    mutable std::mutex mutex_;
    std::array<std::unique_ptr<IVideoAlgorithm>, AlgorithmType::Count> algorithms_;
    unsigned version_ = 0;
    std::array<std::vector<std::uint8_t>, 2> buffers_;  // one is read while the other one is written
};

}  // namespace qzplay
