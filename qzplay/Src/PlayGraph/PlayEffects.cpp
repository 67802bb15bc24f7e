/*
 * Switches effects on and off along two paths. Algorithms such as dehazing or splitting are
 * objects started, changed and stopped in the picture effects, after which Finish turns their
 * result into the caller's and asks for a refresh. Texts and the mosaic that goes everywhere are
 * settings of the pipeline, which Change replaces as a whole before it has the picture shown
 * again. The mosaic can be in either place, so starting one kind ends the other.
 */
#include "qzplay/Src/PlayGraph/PlayEffects.h"

#include <algorithm>
#include <memory>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/ImageProcessor/DeHazeProc.h"
#include "qzplay/Src/ImageProcessor/EdgeEnhanceProc.h"
#include "qzplay/Src/ImageProcessor/SplitProc.h"
#include "qzplay/Src/ImageProcessor/StableProc.h"
#include "qzplay/Src/PlayGraph/PictureEffects.h"
#include "qzplay/Src/PlayGraph/PicturePipeline.h"
#include "qzplay/Src/PlayGraph/PictureText.h"
#include "qzplay/Src/PlayGraph/PlayPosition.h"

namespace qzplay {

// `result` is that of the algorithms.
int CPlayEffects::Finish(int result) {
    // A negative result, for instance from changing an algorithm that isn't running, becomes a
    // state error, and nothing is refreshed.
    if (result < 0) return failWith(VEXO_ERROR_STATE);
    stages_.playMethod.RefreshSoon();
    return 1;
}

// The settings are in place before ShowAgain, so that the picture shown again can be made with
// them. As Get and Set are separate, this too relies on the port's mutex.
template <typename Edit>
void CPlayEffects::Change(Edit edit) {
    CPicturePipeline::Settings settings = stages_.pipeline.Get();
    edit(settings);
    stages_.pipeline.Set(settings);
    stages_.position.ShowAgain();
}

int CPlayEffects::StartDeHaze() {
    return Finish(stages_.effects.Algorithms().Start(std::make_unique<CDeHazeProc>()));
}

int CPlayEffects::SetDehazeParams(int light, int autoLight) {
    // The algorithm gets 0 for a light it has to find itself. A caller's 0, or less, therefore
    // does the same as autoLight; 300 becomes 255.
    return Finish(stages_.effects.Algorithms().SetParams<CDeHazeProc>(
        [=](CDeHazeProc& algorithm) { algorithm.SetLight(autoLight ? 0 : std::clamp(light, 0, 255)); }));
}

int CPlayEffects::StartEdgeEnhance(int level) {
    CVideoAlgorithmProc& algorithms = stages_.effects.Algorithms();
    // Tries to change the level of an enhancer that runs already; a negative result means there
    // was none to change, and one is started with that level.
    const int changed =
        algorithms.SetParams<CEdgeEnhanceProc>([=](auto& algorithm) { algorithm.SetLevel(level); });
    return Finish(changed >= 0 ? 0 : algorithms.Start(std::make_unique<CEdgeEnhanceProc>(level)));
}

int CPlayEffects::StartVideoStable() {
    return Finish(stages_.effects.Algorithms().Start(std::make_unique<CStableProc>()));
}

int CPlayEffects::Stop(int type) { return Finish(stages_.effects.Algorithms().Stop(type)); }

// Ends both kinds, wherever they are, and tells whether there was one. The pipeline is touched
// only if it holds a function, so that Reset, on every stop of play, doesn't ask for a picture
// without need.
bool CPlayEffects::EndMosaic() {
    const bool wasShown = stages_.effects.StopMosaic();
    if (!stages_.pipeline.Get().mosaic.function) return wasShown;
    Change([](auto& settings) { settings.mosaic = {}; });
    return true;
}

int CPlayEffects::StartMosaic(int type, VEXO_MosaicCallBack function, std::intptr_t user) {
    if (!function || (type != VEXO_MOSAIC_SHOWN && type != VEXO_MOSAIC_EVERYWHERE))
        return failWith(VEXO_ERROR_ARGUMENT);
    // The new one begins before the old one ends: no picture comes through in between.
    if (type == VEXO_MOSAIC_EVERYWHERE) {
        // Takes the place of an earlier function in the pipeline in a single Set.
        Change([&](auto& settings) { settings.mosaic = {function, stages_.state.port, user}; });
        stages_.effects.StopMosaic();
    } else {
        stages_.effects.StartMosaic(function, user);
        if (stages_.pipeline.Get().mosaic.function) Change([](auto& settings) { settings.mosaic = {}; });
    }
    return Finish(0);
}

// Without a mosaic to end, the caller gets a state error.
int CPlayEffects::StopMosaic() { return Finish(EndMosaic() ? 0 : -1); }

int CPlayEffects::SplitProc(int mode) {
    if (mode < 0 || mode > CSplitProc::kModes) return failWith(VEXO_ERROR_ARGUMENT);
    CVideoAlgorithmProc& algorithms = stages_.effects.Algorithms();
    // The result doesn't matter: there may be no split yet. A new mode needs a new object, so the
    // areas set for the old one go with it.
    algorithms.Stop(AlgorithmType::Split);
    return Finish(mode == 0 ? 0 : algorithms.Start(std::make_unique<CSplitProc>(mode)));
}

int CPlayEffects::SplitProcUpdate(const VEXO_RECT* areas) {
    if (!areas) return failWith(VEXO_ERROR_ARGUMENT);
    return Finish(stages_.effects.Algorithms().SetParams<CSplitProc>(
        [=](CSplitProc& split) { split.SetAreas(areas); }));
}

int CPlayEffects::SetYUVOSDInfo(const VEXO_OSD_TEXT* text) {
    const auto overlay = text && text->parts ? MakeText(*text) : nullptr;
    // MakeText has left the last error, and the text set before stays. A text without parts isn't
    // an error: it takes the old one away, as null does.
    if (!overlay && text && text->parts) return 0;
    Change([&](auto& settings) { settings.text = overlay; });
    return 1;
}

int CPlayEffects::SetYUVOSDInfoEx(const VEXO_OSD_ITEMS* items) {
    constexpr int kMostItems = 32;
    if (items && (items->count < 0 || items->count > kMostItems)) return failWith(VEXO_ERROR_ARGUMENT);
    // An empty list, or one without a font file or items, clears what was there instead of
    // failing.
    const bool isAny = items && items->count > 0 && items->fontFile && items->items;
    const auto overlay = isAny ? MakeText(*items) : nullptr;
    if (!overlay && isAny) return 0;
    // A field apart from that of SetYUVOSDInfo: setting or clearing one leaves the other.
    Change([&](auto& settings) { settings.items = overlay; });
    return 1;
}

}  // namespace qzplay
