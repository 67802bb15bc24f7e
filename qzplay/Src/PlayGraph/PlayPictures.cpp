/*
 * Turns the picture on the screen, or an I420 picture of the caller's, into a picture file, the
 * same in memory, or bare planes. Current() fetches the last frame and lets only planes in memory
 * through, and Hidden() makes a copy with parts hidden, so that nothing leaves here uncovered.
 * formOf() then chooses format, quality and error, convert() encodes, and the result is saved or
 * copied out. GetLastYUVFrame doesn't encode: it blits into lastYuv_, the one buffer that outlives
 * a call.
 */
#include "qzplay/Src/PlayGraph/PlayPictures.h"

#include <cstddef>
#include <cstring>
#include <memory>

#include "infra/Infra3/PrintLog.h"
#include "platform/surface.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/ImageConvert/ImageConvert.h"
#include "qzplay/Src/ImageConvert/PictureFile.h"
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "qzplay/Src/ImageProcessor/PicturePixels.h"
#include "qzplay/Src/KW_Platform/KWFile.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGraph"};

// With both sides this long an I420 picture takes about 1.61 billion bytes, which still fits in a
// 32-bit int.
constexpr int kLargestSide = 32767;
constexpr std::size_t kReadBeyond = 64;  // what scalers may read behind the last row

// What a VEXO_PICTURE_… stands for.
struct Form {
    int format;
    int quality;
    int error;  // when there can be no such file
};

Form formOf(int kind) {
    switch (kind) {
        case VEXO_PICTURE_JPEG:
            return {PictureFormat::Jpeg, 100, VEXO_ERROR_JPEG};
        case VEXO_PICTURE_JPEG_70:
            return {PictureFormat::Jpeg, 70, VEXO_ERROR_JPEG};
        case VEXO_PICTURE_JPEG_50:
            return {PictureFormat::Jpeg, 50, VEXO_ERROR_JPEG};
        case VEXO_PICTURE_JPEG_30:
            return {PictureFormat::Jpeg, 30, VEXO_ERROR_JPEG};
        case VEXO_PICTURE_JPEG_10:
            return {PictureFormat::Jpeg, 10, VEXO_ERROR_JPEG};
        case VEXO_PICTURE_BMP_24:
            return {PictureFormat::Bmp24, 0, VEXO_ERROR_BMP};
        case VEXO_PICTURE_TIFF:
            return {PictureFormat::Tiff, 0, VEXO_ERROR_PICTURE_FORMAT};
        // Kinds that aren't known end up here too, so callers of formOf() needn't check them: they
        // get a 32-bit BMP.
        default:
            return {PictureFormat::Bmp32, 0, VEXO_ERROR_BMP};
    }
}

VEXO_TIME TimeOf(const FrameNode& node) {
    const SP_TIME& time = node.frame.time;
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, time.millisecond};
}

// The encoded bytes stay in the converter, so the caller has to keep it until it has used Body().
int convert(CImageConvert& converter, const VideoDecodeOutput& picture, int width, int height,
            const Form& form) {
    if (converter.Convert(picture, width, height, form.format, form.quality)) return 1;
    QZ_LOG(kLog, LogLevel::Error, "Convert failed.\n");
    return failWith(form.error);
}

int save(const VideoDecodeOutput& picture, int width, int height, const Form& form, const char* file) {
    // The folder comes first: when it can't be made, no time is spent on encoding.
    if (!CreateMultiDirectory(file)) {
        QZ_LOG(kLog, LogLevel::Error, "Create Directory failed.\n");
        return failWith(VEXO_ERROR_FOLDER);
    }
    CImageConvert converter;
    return convert(converter, picture, width, height, form) && SaveDataToFile(file, converter.Body());
}

}  // namespace

std::shared_ptr<const DecodedPicture> CPlayPictures::Hidden(
    const std::shared_ptr<const ShownPicture>& shown) const {
    // The copy starts with the plane pointers of the shown picture, so it also holds a share in
    // that picture, which keeps the pixels alive as long as the copy is used.
    auto picture = std::make_shared<DecodedPicture>(
        DecodedPicture{shown->node, shown->picture(), std::const_pointer_cast<ShownPicture>(shown), 0});
    if (pipeline_.Hide(*picture)) return picture;
    failWith(VEXO_ERROR_MEMORY);
    return nullptr;
}

// The picture on the screen; null with an error when there is none that can be read.
std::shared_ptr<const DecodedPicture> CPlayPictures::Current() const {
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return nullptr;
    if (shown->picture().kind == PictureKind::Memory) return Hidden(shown);
    const bool isHardware = shown->picture().kind == PictureKind::HardwareSurface;
    failWith(isHardware ? VEXO_ERROR_NO_PICTURE : VEXO_ERROR_FAILED);
    return nullptr;
}

int CPlayPictures::CatchResizePic(const char* file, int width, int height, int kind) const {
    const auto current = Current();
    if (!current) return 0;
    const VideoDecodeOutput& picture = current->picture;
    // A new size needs both sides. For a picture of 1920x1080, 640x0 is saved as 1920x1080,
    // whereas GetPic fills in each side by itself and makes 640x1080 of it.
    const bool isResized = width > 0 && height > 0;
    return save(picture, isResized ? width : picture.widths[0], isResized ? height : picture.heights[0],
                formOf(kind), file);
}

int CPlayPictures::CatchDatedPic(const char* file, int kind, VEXO_TIME* time) const {
    const auto current = Current();
    if (!current) return 0;
    if (!time) return failWith(VEXO_ERROR_ARGUMENT);
    // Time and pixels come from the same `current`, so they match even if play shows another
    // picture meanwhile. The time is filled in before saving and is set even when that fails.
    const VideoDecodeOutput& picture = current->picture;
    *time = TimeOf(current->node);
    return save(picture, picture.widths[0], picture.heights[0], formOf(kind), file);
}

int CPlayPictures::GetPic(const Room& room, int width, int height, int kind, int quality) const {
    const auto current = Current();
    if (!current) return 0;
    const VideoDecodeOutput& picture = current->picture;
    if (!room.buffer || !room.written || width < 0 || height < 0) return failWith(VEXO_ERROR_ARGUMENT);
    // Pictures are only made smaller here, never larger, unlike in CatchResizePic.
    if (width > picture.widths[0] || height > picture.heights[0]) {
        QZ_LOG(kLog, LogLevel::Error, "outImage width:%d or height:%d larger than pic\n", width, height);
        return failWith(VEXO_ERROR_ARGUMENT);
    }
    Form form = formOf(kind);
    // A quality given by the caller wins over that of the kind: VEXO_PICTURE_JPEG_50 with 80 is
    // encoded at 80, with 0 at 50.
    if (quality != 0) form.quality = quality;
    CImageConvert converter;
    if (!convert(converter, picture, width ? width : picture.widths[0], height ? height : picture.heights[0],
                 form))
        return 0;
    const auto body = converter.Body();
    // Only after encoding is the size known. If the room is too small nothing is copied and
    // `written` stays as it was. The negative check must come before the cast, which would turn -1
    // into a huge size.
    if (room.size < 0 || body.size() > static_cast<std::size_t>(room.size)) return failWith(VEXO_ERROR_BMP);
    std::memcpy(room.buffer, body.data(), body.size());
    *room.written = static_cast<int>(body.size());
    return 1;
}

int CPlayPictures::GetLastYUVFrame(VEXO_YUV_FRAME* frame) {
    if (!frame) return failWith(VEXO_ERROR_ARGUMENT);
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return 0;
    // Checked here rather than through Current(), because this function reports another error for
    // pictures that aren't in memory.
    if (shown->picture().kind != PictureKind::Memory) return failWith(VEXO_ERROR_NO_LAST_FRAME);
    const auto hidden = Hidden(shown);
    if (!hidden) return 0;

    const VideoDecodeOutput& picture = hidden->picture;
    VideoDecodeOutput copy = picture;
    // Resizing may move the buffer, and the blit overwrites it, so planes handed out earlier end
    // here. For 1920x1080, I420 takes 2073600 + 2 * 518400 = 3110400 bytes.
    lastYuv_.resize(sizeI420(picture.widths[0], picture.heights[0]));
    placeI420(lastYuv_.data(), picture.widths[0], picture.heights[0], copy);
    const platform::Pixels from = pixelsOf(picture), to = pixelsOf(copy);
    // Source and target have the same size, so this changes only the layout of the pixels.
    // `hidden` must live until it is done, as `from` reads its planes.
    if (!platform::Blitter().blit(from, whole(from), to, whole(to)))
        return failWith(VEXO_ERROR_NO_LAST_FRAME);
    for (int i = 0; i < 3; ++i) {
        // The caller gets pointers into lastYuv_, not pixels of its own.
        frame->planes[i] = copy.planes[i];
        frame->strides[i] = copy.strides[i];
        frame->widths[i] = copy.widths[i];
        frame->heights[i] = copy.heights[i];
    }
    frame->fullRange = copy.fullRange;
    frame->bt709 = copy.bt709;
    frame->time = TimeOf(shown->node);
    return 1;
}

int CPlayPictures::ConvertToFile(const void* yuv, int width, int height, int type, int kind, int quality,
                                 const char* file) {
    // The sides are checked before sizeI420() uses them for the allocation.
    const bool isSize = width > 0 && height > 0 && width <= kLargestSide && height <= kLargestSide;
    if (!yuv || !isSize || type != VEXO_DATA_I420) return failWith(VEXO_ERROR_ARGUMENT);
    std::vector<std::uint8_t> copy(sizeI420(width, height) + kReadBeyond);
    // Only the picture itself is read from the caller, who must supply sizeI420() bytes. The 64
    // bytes behind it exist just in the copy, where they are zero: 1920x1080 copies 3110400 bytes
    // into 3110464.
    std::memcpy(copy.data(), yuv, copy.size() - kReadBeyond);
    VideoDecodeOutput picture;
    placeI420(copy.data(), width, height, picture);
    Form form = formOf(kind);
    if (quality != 0) form.quality = quality;
    return save(picture, width, height, form, file);
}

}  // namespace qzplay
