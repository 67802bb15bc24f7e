#pragma once

#include <cstdint>

#include "qzplay/include/vexo.h"

namespace qzplay {

class CPicturePipeline;
class CPictureEffects;
class CPlayMethod;
class CPlayPosition;
struct PlayState;

// Effects on a port's pictures, switched on and off by the caller. They show at once, also while paused.
// Exported functions call under the port's mutex; results are theirs: 1, or 0 and a last error.
class CPlayEffects {
public:
    struct Stages {
        const PlayState& state;
        CPicturePipeline& pipeline;
        CPictureEffects& effects;
        CPlayMethod& playMethod;
        CPlayPosition& position;
    };
    explicit CPlayEffects(const Stages& stages) : stages_(stages) {}

    // Play has stopped: the caller's function may go now.
    void Reset() { EndMosaic(); }

    // `light` is the luma of the fog, unless it is to be looked for.
    int StartDeHaze();
    int SetDehazeParams(int light, int autoLight);
    int StartEdgeEnhance(int level);
    int StartVideoStable();
    int Stop(int type);  // an AlgorithmType

    // A VEXO_MOSAIC_….
    int StartMosaic(int type, VEXO_MosaicCallBack function, std::intptr_t user);
    int StopMosaic();

    // 0 to 6; 0 ends it.
    int SplitProc(int mode);
    int SplitProcUpdate(const VEXO_RECT* areas);

    // Null takes the text away.
    int SetYUVOSDInfo(const VEXO_OSD_TEXT* text);
    int SetYUVOSDInfoEx(const VEXO_OSD_ITEMS* items);

private:
    int Finish(int result);
    template <typename Edit>
    void Change(Edit edit);
    bool EndMosaic();

    const Stages stages_;
};

}  // namespace qzplay
