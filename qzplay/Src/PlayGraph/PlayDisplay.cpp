/*
 * Checks what callers ask of the display and hands it on: windows and regions to the renderer,
 * colours, rotation, size and quality to the picture pipeline. Nothing is remembered here: Change
 * copies the pipeline's settings, edits the copy and sets it whole, and the getters read from the
 * same settings. Arguments that are refused leave a last error and change nothing.
 */
#include "qzplay/Src/PlayGraph/PlayDisplay.h"

#include <optional>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"
#include "qzplay/Src/VideoRender/VideoRender.h"

namespace qzplay {
namespace {

// Keeps a missing rectangle apart from an empty one, so that null can be passed on to the renderer
// as null.
std::optional<platform::Rect> rectOf(const VEXO_RECT* rect) {
    if (!rect) return std::nullopt;
    return platform::Rect{rect->left, rect->top, rect->right, rect->bottom};
}

}  // namespace

int CPlayDisplay::RefreshPlay() {
    return stages_.playMethod.RefreshSoon() ? 1 : failWith(VEXO_ERROR_NO_FRAME);
}

int CPlayDisplay::SetDisplayRegion(int region, const VEXO_RECT* source, const VEXO_RECT* destination,
                                   platform::WindowHandle window, int enable) {
    if (region < 0 || region >= CVideoRender::kRegions) return failWith(VEXO_ERROR_ARGUMENT);
    // Looked at before the window is, so a region can be given up with whatever handle the caller
    // passes.
    if (!enable) {
        stages_.videoRender.DelWindow(region);
        return 1;
    }
    if (window && !platform::findWindow(window)) return failWith(VEXO_ERROR_WINDOW);
    const auto from = rectOf(source), to = rectOf(destination);
    // The pointers lead into local copies that are gone when this function returns.
    if (stages_.videoRender.SetDisplayRegion(window, region, from ? &*from : nullptr, to ? &*to : nullptr) <
        0)
        return 0;
    // When it let go the window before, the region may have forgotten who draws on it.
    stages_.videoRender.SetDrawCallback(&stages_.callBacks, region);
    return 1;
}

// Get and Set are two steps. The port's mutex has to be held over both, or of two changes at once
// the later Set would undo the earlier one.
template <typename Edit>
int CPlayDisplay::Change(Edit edit) {
    CPicturePipeline::Settings settings = stages_.pipeline.Get();
    edit(settings);
    stages_.pipeline.Set(settings);
    return 1;
}

int CPlayDisplay::SetRotateAngle(int rightAngles) {
    // Quarter turns clockwise or not are the pipeline's matter; here 3, three right angles, is the
    // most, and kAsRecorded the least.
    if (rightAngles < CPicturePipeline::kAsRecorded || rightAngles > 3) return failWith(VEXO_ERROR_ARGUMENT);
    return Change([=](auto& settings) { settings.rotation = rightAngles; });
}

int CPlayDisplay::SetPicQuality(int high) {
    return Change([=](auto& settings) { settings.stretchLuma = high != 0; });
}

int CPlayDisplay::GetPictureQuality(int* high) const {
    if (!high) return failWith(VEXO_ERROR_ARGUMENT);
    *high = stages_.pipeline.Get().stretchLuma;
    return 1;
}

int CPlayDisplay::ResolutionScale(int width, int height) {
    // Both are 0 or neither is: 0 by 720 is refused, 0 by 0 passes.
    if (width < 0 || height < 0 || (width == 0) != (height == 0)) return failWith(VEXO_ERROR_ARGUMENT);
    return Change([=](auto& settings) {
        settings.width = width;
        settings.height = height;
    });
}

int CPlayDisplay::SetColor(int brightness, int contrast, int saturation, int hue) {
    return Change([=](auto& settings) {
        // Moves the caller's scale so that 64 becomes neutral: 4 * 64 - 256 = 0, while 0 gives
        // -256 and 128 gives 256.
        settings.brightness = 4 * brightness - 256;
        settings.contrast = 2 * contrast;
        settings.saturation = saturation;
        // Degrees from -180 to 180, 64 giving 0. The division drops the fraction: 1 gives 45 / 16
        // = 2, so -178.
        settings.hue = 45 * hue / 16 - 180;
    });
}

int CPlayDisplay::GetColor(int* brightness, int* contrast, int* saturation, int* hue) const {
    if (!brightness || !contrast || !saturation || !hue) return failWith(VEXO_ERROR_ARGUMENT);
    // Undoes SetColor's sums. The hue needs the added 22 because SetColor dropped a fraction: -178
    // gives (2 * 16 + 22) / 45 = 1, the value that was set, where 32 / 45 would give 0.
    const CPicturePipeline::Settings settings = stages_.pipeline.Get();
    *brightness = (settings.brightness + 256) / 4;
    *contrast = settings.contrast / 2;
    *saturation = settings.saturation;
    *hue = ((settings.hue + 180) * 16 + 22) / 45;  // rounded
    return 1;
}

}  // namespace qzplay
