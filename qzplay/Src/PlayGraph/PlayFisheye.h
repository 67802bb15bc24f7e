#pragma once

#include "platform/window.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

class CPictureEffects;
class CPlayMethod;
class CVideoAlgorithmProc;
class CPlayDisplay;
class CVideoRender;

// Flat views of a fisheye camera's pictures, in the port's windows and, other ones, in one more. They show at
// once, also while paused. Results are those of the exported functions: 1, or 0 and a last error.
class CPlayFisheye {
public:
    CPlayFisheye(CPictureEffects& effects, CPlayMethod& playMethod, CVideoRender& videoRender,
                 CPlayDisplay& display)
        : effects_(effects), playMethod_(playMethod), videoRender_(videoRender), display_(display) {}

    // Starts dewarping, which goes on as it is where it runs already. The flat pictures are at most so large.
    int Start(const VEXO_SIZE& largest);
    int Stop();
    int SetParams(VEXO_FISHEYE_PARAM* parameters);
    int GetParams(VEXO_FISHEYE_PARAM* parameters);
    // On any thread.
    int EptzUpdate(const VEXO_FISHEYE_EPTZ* move, int secondRegion);
    // 0 ends it.
    int SetSecondRegion(platform::WindowHandle window, const VEXO_FISHEYE_PARAM* parameters);

private:
    int Finish(int result);
    int EndSecondRegion();

    CPictureEffects& effects_;
    CPlayMethod& playMethod_;
    CVideoRender& videoRender_;
    CPlayDisplay& display_;
    VEXO_SIZE largest_{};
};

}  // namespace qzplay
