#pragma once

#include "platform/window.h"
#include "qzplay/Src/PlayGraph/PicturePipeline.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

class CCallBackManager;
class CPlayMethod;
class CVideoRender;

// Where a port shows its pictures, and what becomes of them before: colours, rotation, size. Exported
// functions call under the port's mutex; results are theirs: 1, or 0 and a last error.
class CPlayDisplay {
public:
    struct Stages {
        CCallBackManager& callBacks;
        CPicturePipeline& pipeline;
        CPlayMethod& playMethod;
        CVideoRender& videoRender;
    };
    explicit CPlayDisplay(const Stages& stages) : stages_(stages) {}

    int RefreshPlay();
    // Null rectangles mean the whole picture and the whole window.
    int SetDisplayRegion(int region, const VEXO_RECT* source, const VEXO_RECT* destination,
                         platform::WindowHandle window, int enable);

    int SetRotateAngle(int rightAngles);
    int SetPicQuality(int high);
    int GetPictureQuality(int* high) const;
    // Pictures larger than that get this size; 0 and 0 leave them theirs.
    int ResolutionScale(int width, int height);

    // In the caller's units, from 0 to 128; 64 changes nothing.
    int SetColor(int brightness, int contrast, int saturation, int hue);
    int GetColor(int* brightness, int* contrast, int* saturation, int* hue) const;

private:
    template <typename Edit>
    int Change(Edit edit);

    const Stages stages_;
};

}  // namespace qzplay
