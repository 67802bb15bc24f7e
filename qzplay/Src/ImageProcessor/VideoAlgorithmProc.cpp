/*
 * Runs the started effects over a picture in the order of their type numbers, each on the result
 * of the one before. Two buffers take turns as targets, and the picture returned may point into
 * one of them, so it holds only until the next Process. One mutex covers effects, version and
 * buffers.
 */
#include "qzplay/Src/ImageProcessor/VideoAlgorithmProc.h"

#include <algorithm>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\ImageProcessor\\VideoAlgorithmProc"};

constexpr std::size_t kReadBeyond = 64;  // what scalers may read behind the last row

}  // namespace

// Waits for a running Process, so no effect is destroyed while at work. The version changes only
// if there was something to stop.
int CVideoAlgorithmProc::Stop(int type) {
    const std::lock_guard lock(mutex_);
    std::unique_ptr<IVideoAlgorithm>& slot = algorithms_[static_cast<std::size_t>(type)];
    if (!slot) return -1;
    slot.reset();
    ++version_;
    return 0;
}

int CVideoAlgorithmProc::IsStart(int type) const {
    const std::lock_guard lock(mutex_);
    return algorithms_[static_cast<std::size_t>(type)] != nullptr;
}

unsigned CVideoAlgorithmProc::Version() const {
    const std::lock_guard lock(mutex_);
    return version_;
}

bool CVideoAlgorithmProc::GetOutputBuffer(IVideoAlgorithm& algorithm, const VideoDecodeOutput& source,
                                          VideoDecodeOutput& target) {
    // The target must be the buffer the source doesn't lie in; resizing it then can't move the
    // source's samples. The first effect writes buffer 0, a second reads that and writes buffer 1.
    const bool isInFirst = !buffers_[0].empty() && source.planes[0] == buffers_[0].data();
    std::vector<std::uint8_t>& buffer = buffers_[isInFirst ? 1 : 0];
    int width = source.widths[0], height = source.heights[0];
    algorithm.ChangeSize(width, height);
    if (width <= 0 || height <= 0) return false;
    buffer.resize(sizeI420(width, height) + kReadBeyond);
    // Copies the other fields first; placeI420 must follow, or the planes would still be the
    // source's.
    target = source;
    placeI420(buffer.data(), width, height, target);
    return true;
}

VideoDecodeOutput CVideoAlgorithmProc::Process(const VideoDecodeOutput& picture, int frame) {
    const std::lock_guard lock(mutex_);
    VideoDecodeOutput current = picture;
    bool isAny = false;
    for (int type = 0; type < AlgorithmType::Count; ++type) {
        IVideoAlgorithm* const algorithm = algorithms_[static_cast<std::size_t>(type)].get();
        if (!algorithm || picture.kind != PictureKind::Memory) continue;
        isAny = true;
        VideoDecodeOutput next;
        if (!GetOutputBuffer(*algorithm, current, next)) {
            QZ_LOG(kLog, LogLevel::Error, "Process VideoAlgorithm failed, GetFreeBuffer failed.\n");
            return current;
        }
        // A failed effect is left out: the next one gets the same input.
        if (algorithm->Process(current, next, frame) >= 0) {
            current = next;
        } else {
            QZ_LOG(kLog, LogLevel::Error, "Process VideoAlgorithm failed. type:%d\n", type);
        }
    }
    // Without effects the result is the caller's own picture, so the memory can go.
    if (!isAny) buffers_ = {};
    return current;
}

}  // namespace qzplay
