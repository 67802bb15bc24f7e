/*
 * Keeps the views of the chosen mode, turns and zooms them on command, and draws them into one
 * output picture. Modes, sizes and moves only change the views; Process then aims one map at each
 * view and lets it fill its place. Views are limited again after each change, so maps get only
 * angles within bounds. A caller asks ChangeSize for the output size first, since Process refuses
 * a target of another size.
 */
#include "qzplay/Src/ImageProcessor/FisheyeProc.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/ImageProcessor/FisheyeViews.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\ImageProcessor\\FisheyeProc"};

constexpr int kAsRecorded = 1;
constexpr VEXO_SIZE kUnknownSource{352, 288};
constexpr int kSmallestSide = 16;
constexpr double kWindow = 8191;
constexpr double kZoomStep = 0.025;  // of the angle, for each unit

// In 128ths of a degree. Numbers of callers can be anything.
int angleOf(double value) { return static_cast<int>(std::clamp(value, -360.0 * kDegree, 360.0 * kDegree)); }

// The picture under the mouse goes along: `x` and `y` in pixels.
void dragView(VEXO_FISHEYE_VIEW& view, double x, double y) {
    // View angles per radian.
    constexpr double kUnit = 180 * kDegree / std::numbers::pi;
    // How far the eye is from the window, in pixels: a view 640 wide with an angle of 90 degrees
    // gives 320 / tan(45°) = 320.
    const double distance = (view.place.right - view.place.left) / 2.0 / std::tan(view.angle / 2 / kUnit);
    // A camera that looks down turns its picture around more than it shifts it.
    const double horizontal = std::max(std::cos(view.tilt / kUnit), 0.3);
    // Dragging to the right turns the view to the left, and dragging down turns it up, so that the
    // picture follows the mouse.
    view.pan -= angleOf(x / distance / horizontal * kUnit);
    view.tilt += angleOf(y / distance * kUnit);
}

}  // namespace

// The size that the caller wants, but no larger than allowed, and with even sides.
VEXO_SIZE CFisheyeProc::outputSize() const {
    const VEXO_SIZE size = wanted_.width > 0 && wanted_.height > 0 ? wanted_
                           : source_.width > 0                     ? source_
                                                                   : kUnknownSource;
    // One factor for both sides keeps the shape: 2048 by 2048 within 1280 by 1024 is halved to
    // 1024 by 1024.
    const double scale =
        std::min({1.0, double(largest_.width) / size.width, double(largest_.height) / size.height});
    const auto even = [scale](int side) {
        // Even sides let chroma, with half as many samples, cover the picture exactly.
        return std::max(static_cast<int>(std::lround(side * scale)) & ~1, kSmallestSide);
    };
    return {even(size.width), even(size.height)};
}

// Has to run whenever the mode or the output size may have changed. Places come first, because the
// limits of a wall panorama depend on the shape of its place.
void CFisheyeProc::place() {
    const VEXO_SIZE size = outputSize();
    PlaceViews(calibration_, size.width, size.height, views_);
    for (VEXO_FISHEYE_VIEW& view : views_) LimitView(mount_, view);
}

bool CFisheyeProc::CanMake(VEXO_SIZE size) {
    const auto isSide = [](int side) { return side > 0 && side <= FisheyeMap::kLargestSide; };
    return isSide(size.width) && isSide(size.height);
}

bool CFisheyeProc::Knows(const VEXO_FISHEYE_PARAM& parameters) {
    const VEXO_SIZE& size = parameters.output;
    const bool keepsSize = size.width <= 0 || size.height <= 0;
    return IsFisheyeMode(parameters.mainMountMode, parameters.mainCalibrateMode) &&
           (keepsSize || CanMake(size));
}

int CFisheyeProc::SetFisheyeParams(const VEXO_FISHEYE_PARAM& parameters) {
    const int mount = parameters.mainMountMode, calibration = parameters.mainCalibrateMode;
    if (!Knows(parameters)) {
        QZ_LOG(kLog, LogLevel::Error,
               "SetFisheyeParams failed, mainMountMode:%d,mainCalibrateMode:%d,%d * %d\n", mount, calibration,
               parameters.output.width, parameters.output.height);
        return -1;
    }
    // An empty size keeps the one that was asked for earlier.
    if (parameters.output.width > 0 && parameters.output.height > 0) wanted_ = parameters.output;
    if (mount != mount_ || calibration != calibration_) {
        mount_ = mount;
        calibration_ = calibration;
        views_ = FisheyeViews(mount, calibration);
        // Process pairs maps and views by index, so both lists have to change together.
        maps_.resize(views_.size());
    }
    place();
    return 0;
}

VEXO_FISHEYE_PARAM CFisheyeProc::GetFisheyeParams() const {
    VEXO_FISHEYE_PARAM parameters{.mainMountMode = mount_,
                                  .mainCalibrateMode = calibration_,
                                  .output = views_.empty() ? source_ : outputSize(),
                                  .source = source_,
                                  .count = static_cast<int>(views_.size()),
                                  .views = {}};
    std::ranges::copy(views_, parameters.views);
    return parameters;
}

VEXO_FISHEYE_VIEW* CFisheyeProc::flatView(int target) {
    // Counts flat views only: with a panorama first, target 0 is the second view. A number out of
    // range finds none.
    for (VEXO_FISHEYE_VIEW& view : views_)
        if (!view.panorama && target-- == 0) return &view;
    return nullptr;
}

template <typename Turn>
void CFisheyeProc::turnAll(Turn turn) {
    for (VEXO_FISHEYE_VIEW& view : views_) {
        turn(view);
        LimitView(mount_, view);
    }
}

int CFisheyeProc::EptzUpdateMap(const VEXO_FISHEYE_EPTZ& move) {
    const int angle = angleOf(move.value);
    switch (move.command) {
        case 0:
            return 0;
        case VEXO_EPTZ_UP:
        case VEXO_EPTZ_DOWN:
            // The signs match those of dragView: down raises the tilt and right lowers the pan.
            turnAll([=](auto& view) { view.tilt += move.command == VEXO_EPTZ_DOWN ? angle : -angle; });
            return 0;
        case VEXO_EPTZ_LEFT:
        case VEXO_EPTZ_RIGHT:
        case VEXO_EPTZ_ROTATE:
            turnAll([=](auto& view) { view.pan += move.command == VEXO_EPTZ_LEFT ? angle : -angle; });
            return 0;
        default:
            break;
    }
    // The commands above turn all views; the rest act on one flat view and fail without it.
    VEXO_FISHEYE_VIEW* const view = flatView(move.target);
    if (!view) return -1;
    // From 1 down to 0.5, so dividing by it is fine. A value of 4 gives 0.9: zooming in takes 80
    // degrees to 72, and zooming out takes them back.
    const double zoom = 1 - std::clamp(move.value, 0, 20) * kZoomStep;
    const VEXO_SIZE size = outputSize();
    switch (move.command) {
        case VEXO_EPTZ_ZOOM_IN:
            view->angle = static_cast<int>(view->angle * zoom);
            break;
        case VEXO_EPTZ_ZOOM_OUT:
            view->angle = static_cast<int>(view->angle / zoom);
            break;
        case VEXO_EPTZ_MOVE:
            // A move of 8191 is the whole width or height of the output.
            dragView(*view, move.x / kWindow * size.width, move.y / kWindow * size.height);
            break;
        default:
            return -1;
    }
    LimitView(mount_, *view);
    return 0;
}

void CFisheyeProc::ChangeSize(int& width, int& height) {
    // Views are placed anew because the output follows the source while no size is asked for.
    if (width != source_.width || height != source_.height) {
        source_ = {width, height};
        place();
    }
    // Without views the picture passes through, so the caller's size stays.
    if (views_.empty()) return;
    const VEXO_SIZE size = outputSize();
    width = size.width;
    height = size.height;
}

int CFisheyeProc::Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int /*frame*/) {
    if (views_.empty()) {
        // Modes 26 to 30 can be set but have no views, so they fail here; only mode 1 hands the
        // source on.
        if (calibration_ != kAsRecorded) return -1;
        target = source;
        return 0;
    }
    // The smaller and the larger side, whichever way the picture lies.
    const auto [width, height] = std::minmax(source.widths[0], source.heights[0]);
    const VEXO_SIZE size = outputSize();
    if (width < kSmallestSide || height > FisheyeMap::kLargestSide || target.widths[0] != size.width ||
        target.heights[0] != size.height)
        return -1;
    for (std::size_t i = 0; i < views_.size(); ++i) {
        // Costs little for a view that hasn't changed, as the map then keeps its positions.
        maps_[i].Aim(mount_, views_[i], source.widths[0], source.heights[0]);
        maps_[i].Draw(source, target);
    }
    return 0;
}

}  // namespace qzplay
