/*
 * Lets a caller run its own decoded pictures through a fisheye flattener that exists only between
 * Start and Stop. Process wraps the planes of the picture without copying them and has the flat
 * result laid out as I420 in the caller's buffer. Modes and turned views last from one picture to
 * the next until Stop discards them.
 */
#include "qzplay/Src/ImageProcessor/FisheyeInstance.h"

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

namespace qzplay {
namespace {

// Whether there is all that a picture of its size consists of.
bool isWhole(const VEXO_DECODE_INFO& picture) {
    for (int i = 0; i < 3; ++i) {
        const int share = i ? 2 : 1;
        if (!picture.planes[i] || picture.widths[i] < picture.widths[0] / share ||
            picture.heights[i] < picture.heights[0] / share)
            return false;
    }
    return true;
}

}  // namespace

int CFisheyeInstance::Start(int width, int height) {
    // A second Start succeeds but leaves the running instance and its size as they are.
    if (fisheye_) return 0;
    if (width > 0 && height > 0) fisheye_.emplace().ChangeSize(width, height);
    return fisheye_ ? 0 : -1;
}

int CFisheyeInstance::Stop() {
    if (!fisheye_) return -1;
    fisheye_.reset();
    return 0;
}

int CFisheyeInstance::SetParams(const VEXO_FISHEYE_PARAM* parameters) {
    return fisheye_ && parameters ? fisheye_->SetFisheyeParams(*parameters) : -1;
}

int CFisheyeInstance::GetParams(VEXO_FISHEYE_PARAM* parameters) {
    if (!fisheye_ || !parameters) return -1;
    *parameters = fisheye_->GetFisheyeParams();
    return 0;
}

int CFisheyeInstance::EptzUpdate(const VEXO_FISHEYE_EPTZ* move) {
    return fisheye_ && move ? fisheye_->EptzUpdateMap(*move) : -1;
}

int CFisheyeInstance::Process(const VEXO_DECODE_INFO* picture, unsigned char* buffer, int size) {
    if (!fisheye_ || !picture || !buffer || picture->isSound || !isWhole(*picture)) return -1;
    VideoDecodeOutput source;
    for (int i = 0; i < 3; ++i) {
        source.planes[i] = const_cast<std::uint8_t*>(picture->planes[i]);
        source.strides[i] = picture->strides[i];
        source.widths[i] = picture->widths[i];
        source.heights[i] = picture->heights[i];
    }
    source.fullRange = picture->fullRange != 0;
    int width = source.widths[0], height = source.heights[0];
    // Takes the source size and hands back the output size in the same variables, which is what
    // the buffer has to hold.
    fisheye_->ChangeSize(width, height);
    // The negative size is ruled out first, since the cast would make it huge.
    if (size < 0 || static_cast<std::size_t>(size) < sizeI420(width, height)) return -1;
    VideoDecodeOutput target;
    placeI420(buffer, width, height, target);
    const int result = fisheye_->Process(source, target, 0);
    // Without views the target is pointed at the source's planes and the buffer isn't written, so
    // that counts as a failure.
    return target.planes[0] == buffer ? result : -1;  // else it would have to stay as it is
}

}  // namespace qzplay
