/*
 * Applies a port's settings to a decoded picture: rotation, luma, colour, mosaic, reduction and
 * text, in this order. A step that changes pixels writes into a new I420 buffer, which then
 * replaces the old one in the picture, so the decoder's bytes are only read. Process works on a
 * copy of the settings, so what Set changes meanwhile counts from the next picture on. Hide adds
 * the mosaic later to pictures that came through before it was set.
 */
#include "qzplay/Src/PlayGraph/PicturePipeline.h"

#include <cstdint>
#include <new>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "qzplay/Src/ImageProcessor/PicturePixels.h"
#include "qzplay/Src/ImageProcessor/TextOverlay.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

constexpr std::size_t kReadBeyond = 64;  // what scalers may read behind the last row

// Puts the picture that `stage` writes in the place of the one it reads.
template <typename Stage>
bool change(DecodedPicture& picture, int width, int height, Stage stage) {
    // The picture is replaced only after the stage has succeeded, with a result above 0. On any
    // failure it is left as it was.
    if (width <= 0 || height <= 0) return false;
    const std::shared_ptr<std::uint8_t[]> bytes(new (std::nothrow)
                                                    std::uint8_t[sizeI420(width, height) + kReadBeyond]);
    if (!bytes) return false;
    // Starts as a copy, so that what the stage doesn't touch, such as the mosaic flag, is carried
    // over.
    VideoDecodeOutput changed = picture.picture;
    placeI420(bytes.get(), width, height, changed);
    if (stage(picture.picture, changed) <= 0) return false;
    changed.poolIndex = picture.picture.poolIndex;
    picture.picture = changed;
    // Shares ownership with the array, which is freed with the last holder. The old bytes may go
    // here, so this has to follow the stage that reads them.
    picture.bytes = std::shared_ptr<void>(bytes, bytes.get());
    return true;
}

template <typename Stage>
bool change(DecodedPicture& picture, Stage stage) {
    return change(picture, picture.picture.widths[0], picture.picture.heights[0], stage);
}

// When the picture was made, in ms from the beginning of its record.
std::int64_t timeOf(const FrameNode& node) {
    if (node.time >= 0) return node.time;
    // Without a time the frame number serves: frame 50 at 25 frames per second gives 2000 ms.
    return static_cast<std::int64_t>(node.frame.number * 1000.0 / frameRateOf(node.frame));
}

}  // namespace

CPicturePipeline::Settings CPicturePipeline::Get() const {
    const std::lock_guard lock(mutex_);
    return settings_;
}

void CPicturePipeline::Set(const Settings& settings) {
    const std::lock_guard lock(mutex_);
    settings_ = settings;
}

void CPicturePipeline::OnKeyFrame() {
    const std::lock_guard lock(mutex_);
    // Set alone doesn't turn anything: a new rotation counts only from this call on.
    rotation_ = settings_.rotation;
}

bool CPicturePipeline::Process(DecodedPicture& picture) const {
    if (picture.picture.kind != PictureKind::Memory) return true;
    // Compared at the end: if the bytes are still these, no step has made a copy yet.
    const void* const decoded = picture.bytes.get();
    Settings settings;
    {
        const std::lock_guard lock(mutex_);
        settings = settings_;
        // Takes the rotation of the last key frame and not that in the settings, which may be
        // newer.
        settings.rotation = rotation_ == kAsRecorded ? picture.node.frame.rotation : rotation_;
    }
    // Such a picture isn't refused; it goes on without being turned.
    if (settings.rotation > 3) QZ_LOG(kLog, LogLevel::Info, "unknown rotateType %d\n", settings.rotation);
    if (settings.rotation >= 1 && settings.rotation <= 3 &&
        !change(picture, [&](const VideoDecodeOutput& from, VideoDecodeOutput& to) {
            return CImageProcessor::RotateAngle(from, to, settings.rotation);
        }))
        return false;
    if (settings.stretchLuma && !change(picture, CImageProcessor::LumaStretch)) return false;
    if (settings.ChangesColour() &&
        !change(picture, [&](const VideoDecodeOutput& from, VideoDecodeOutput& to) {
            return CImageProcessor::AdjustColorI420(from, to, settings.contrast, settings.brightness,
                                                    settings.hue, settings.saturation);
        }))
        return false;
    // The mosaic's regions refer to the turned picture in full size, so hiding comes before the
    // reduction. Text comes last, so it is neither hidden nor made smaller.
    return HideParts(picture, settings, false) && MakeSmaller(picture, settings.width, settings.height) &&
           Write(picture, settings, picture.bytes.get() != decoded);
}

bool CPicturePipeline::HideParts(DecodedPicture& picture, const Settings& settings, bool isLate) {
    const Mosaic& mosaic = settings.mosaic;
    if (!mosaic.function || picture.picture.hasMosaic) return true;
    VEXO_MOSAIC parts{};
    mosaic.function(mosaic.port, picture.node.frame.number, &parts, mosaic.user);
    if (hasRegions(parts)) {
        // In a picture that was made smaller the parts stand elsewhere: all of it is hidden.
        const int width = picture.picture.widths[0], height = picture.picture.heights[0];
        if (isLate && settings.width > 0) parts = {parts.blockSize, 1, {{0, 0, width, height}}};
        const auto hide = [&](const VideoDecodeOutput& from, VideoDecodeOutput& to) {
            return CImageProcessor::MosaicRegions(from, to, parts);
        };
        if (!change(picture, hide)) return false;
    }
    // Also set when no regions were named: the function has been asked, and LacksMosaic shall not
    // report this picture again.
    picture.picture.hasMosaic = true;
    return true;
}

bool CPicturePipeline::LacksMosaic(const VideoDecodeOutput& picture) const {
    const std::lock_guard lock(mutex_);
    return settings_.mosaic.function && !picture.hasMosaic && picture.kind == PictureKind::Memory;
}

bool CPicturePipeline::Hide(DecodedPicture& picture) const {
    // The settings are read a second time here. If the mosaic was taken away in between, HideParts
    // finds no function and changes nothing.
    return !LacksMosaic(picture.picture) || HideParts(picture, Get(), true);
}

// The decoder may still need its pictures as they are.
bool CPicturePipeline::Write(DecodedPicture& picture, const Settings& settings, bool isOwn) {
    if (!settings.text && !settings.items) return true;
    // Overlays draw in place, so a picture that still has the decoder's bytes is copied first.
    if (!isOwn && !change(picture, CImageProcessor::Copy)) return false;
    for (const auto& overlay : {settings.text, settings.items})
        if (overlay) overlay->Draw(picture.picture, timeOf(picture.node));
    return true;
}

bool CPicturePipeline::MakeSmaller(DecodedPicture& picture, int width, int height) const {
    const VideoDecodeOutput& large = picture.picture;
    // Both sides have to fit: for 1280 x 720 a picture of 1920 x 1080 is reduced, but one of 1000
    // x 800 keeps its size, as it is narrower than 1280.
    const bool isSmaller = width > 0 && height > 0 && width <= large.widths[0] && height <= large.heights[0];
    if (!isSmaller || (width == large.widths[0] && height == large.heights[0])) return true;
    return change(picture, width, height, [this](const VideoDecodeOutput& from, VideoDecodeOutput& to) {
        const platform::Pixels source = pixelsOf(from), target = pixelsOf(to);
        // The scaler is shared by all threads that call. Its own mutex keeps a long reduction from
        // holding up Get and Set.
        const std::lock_guard lock(scalerMutex_);
        return int{scaler_.blit(source, whole(source), target, whole(target))};
    });
}

}  // namespace qzplay
