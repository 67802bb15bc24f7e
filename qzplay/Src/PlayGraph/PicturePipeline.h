#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "platform/surface.h"
#include "qzplay/Src/PlayGraph/PictureCache.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

class CTextOverlay;

// What happens to every decoded picture before anybody sees it: it is turned, its luma is stretched, its
// colours are adjusted, parts of it are hidden, it is made smaller, text is written on it. Most pictures need
// none of that and come through as they are. Any thread may call.
class CPicturePipeline {
public:
    static constexpr int kAsRecorded = -1;
    // Names the parts that nobody shall recognise.
    struct Mosaic {
        VEXO_MosaicCallBack function = nullptr;
        int port = 0;
        std::intptr_t user = 0;
    };
    struct Settings {
        int rotation = kAsRecorded;  // else 0 to 3: by so many right angles, clockwise
        bool stretchLuma = false;
        int brightness = 0;
        int contrast = 128;
        int saturation = 64;
        int hue = 0;
        Mosaic mosaic = {};
        // Larger pictures get this size; 0 leaves them theirs.
        int width = 0;
        int height = 0;
        std::shared_ptr<CTextOverlay> text = nullptr, items = nullptr;

        bool ChangesColour() const {
            return brightness != 0 || contrast != 128 || saturation != 64 || hue != 0;
        }
    };

    Settings Get() const;
    // Pictures before the next key frame keep their rotation: players don't change their size in between.
    void Set(const Settings& settings);
    void OnKeyFrame();

    // The result has bytes of its own where anything changed. False when that failed.
    bool Process(DecodedPicture& picture) const;

    // Whether a picture that has come through lacks the mosaic, which began later. Hide makes up for that:
    // nobody gets to see it without. False when it failed.
    bool LacksMosaic(const VideoDecodeOutput& picture) const;
    bool Hide(DecodedPicture& picture) const;

private:
    static bool HideParts(DecodedPicture& picture, const Settings& settings, bool isLate);
    static bool Write(DecodedPicture& picture, const Settings& settings, bool isOwn);
    bool MakeSmaller(DecodedPicture& picture, int width, int height) const;

    mutable std::mutex mutex_;
    Settings settings_;
    int rotation_ = kAsRecorded;
    mutable std::mutex scalerMutex_;
    mutable platform::Blitter scaler_;
};

}  // namespace qzplay
