#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "qzplay/Src/PlayGraph/PicturePipeline.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// The picture that a port shows, as a file or in memory of the caller's. Exported functions call under the
// port's mutex; those that are const may come at any moment. Results are theirs: 1, or 0 and a last error.
class CPlayPictures {
public:
    CPlayPictures(const CPlayMethod& playMethod, const CPicturePipeline& pipeline)
        : playMethod_(playMethod), pipeline_(pipeline) {}

    // `kind` is a VEXO_PICTURE_…. A width or height of 0 leaves the picture its size.
    int CatchPicEx(const char* file, int kind) const { return CatchResizePic(file, 0, 0, kind); }
    int CatchResizePic(const char* file, int width, int height, int kind) const;
    int CatchDatedPic(const char* file, int kind, VEXO_TIME* time) const;

    // A picture file in the caller's buffer.
    struct Room {
        void* buffer;
        int size;
        int* written;
    };
    // Kinds that have a quality get this one; 0 is that of the kind.
    int GetPic(const Room& room, int width, int height, int kind, int quality = 0) const;

    // The planes hold until the next call.
    int GetLastYUVFrame(VEXO_YUV_FRAME* frame);

    // Pictures of the caller's, as callbacks give them: VEXO_DATA_I420.
    static int ConvertToFile(const void* yuv, int width, int height, int type, int kind, int quality,
                             const char* file);

private:
    // The picture with its parts hidden; null when that failed.
    std::shared_ptr<const DecodedPicture> Hidden(const std::shared_ptr<const ShownPicture>& shown) const;
    std::shared_ptr<const DecodedPicture> Current() const;

    const CPlayMethod& playMethod_;
    const CPicturePipeline& pipeline_;
    std::vector<std::uint8_t> lastYuv_;
};

}  // namespace qzplay
