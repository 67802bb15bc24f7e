/*
 * Runs the dewarping of fisheye pictures as an algorithm among the picture effects, with a second,
 * separate set of algorithms for the extra window. Start must come first: it fixes the largest
 * size, which the second region takes over, and the other calls fail while nothing is dewarped.
 * Changes go through changeFisheye to the running algorithm, then through Finish, which reports
 * and asks for a refresh.
 */
#include "qzplay/Src/PlayGraph/PlayFisheye.h"

#include <memory>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/ImageProcessor/FisheyeProc.h"
#include "qzplay/Src/PlayGraph/PictureEffects.h"
#include "qzplay/Src/PlayGraph/PlayDisplay.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"
#include "qzplay/Src/VideoRender/VideoRender.h"

namespace qzplay {
namespace {

// -1 also when the pictures aren't dewarped.
template <typename Change>
int changeFisheye(CVideoAlgorithmProc& algorithms, Change change) {
    // Stays -1 if SetParams finds no fisheye algorithm and so never runs the lambda; otherwise it
    // is what the change itself returned.
    int result = -1;
    algorithms.SetParams<CFisheyeProc>([&](CFisheyeProc& fisheye) { result = change(fisheye); });
    return result;
}

}  // namespace

int CPlayFisheye::Finish(int result) {
    if (result < 0) return failWith(VEXO_ERROR_STATE);
    playMethod_.RefreshSoon();
    return 1;
}

int CPlayFisheye::Start(const VEXO_SIZE& largest) {
    if (!CFisheyeProc::CanMake(largest)) return failWith(VEXO_ERROR_ARGUMENT);
    // Start is refused if dewarping runs already, which isn't an error for the caller. The size is
    // kept only for an algorithm that really began, so largest_ goes on matching the one that
    // runs.
    if (effects_.Algorithms().Start(std::make_unique<CFisheyeProc>(largest)) >= 0) largest_ = largest;
    return Finish(0);
}

int CPlayFisheye::Stop() { return Finish(effects_.Algorithms().Stop(AlgorithmType::Fisheye)); }

int CPlayFisheye::SetParams(VEXO_FISHEYE_PARAM* parameters) {
    if (!parameters || !CFisheyeProc::Knows(*parameters)) return failWith(VEXO_ERROR_ARGUMENT);
    return Finish(changeFisheye(
        effects_.Algorithms(), [=](CFisheyeProc& fisheye) { return fisheye.SetFisheyeParams(*parameters); }));
}

int CPlayFisheye::GetParams(VEXO_FISHEYE_PARAM* parameters) {
    if (!parameters) return failWith(VEXO_ERROR_ARGUMENT);
    // Only reads, hence no Finish and no refresh. The 0 replaces the -1 that would mean nothing is
    // dewarped.
    const int result = changeFisheye(effects_.Algorithms(), [=](CFisheyeProc& fisheye) {
        *parameters = fisheye.GetFisheyeParams();
        return 0;
    });
    return result >= 0 ? 1 : failWith(VEXO_ERROR_STATE);
}

int CPlayFisheye::EptzUpdate(const VEXO_FISHEYE_EPTZ* move, int secondRegion) {
    if (!move) return failWith(VEXO_ERROR_ARGUMENT);
    return Finish(changeFisheye(secondRegion ? effects_.SecondAlgorithms() : effects_.Algorithms(),
                                [=](CFisheyeProc& fisheye) { return fisheye.EptzUpdateMap(*move); }));
}

// Returns only what the algorithm's Stop says, so ending a second region that isn't there becomes
// a state error in SetSecondRegion.
int CPlayFisheye::EndSecondRegion() {
    videoRender_.SetSecondRegion(false);
    videoRender_.DelWindow(CVideoRender::kSecondRegion);
    return effects_.SecondAlgorithms().Stop(AlgorithmType::Fisheye);
}

int CPlayFisheye::SetSecondRegion(platform::WindowHandle window, const VEXO_FISHEYE_PARAM* parameters) {
    if (!window) return Finish(EndSecondRegion());
    if (!parameters || !CFisheyeProc::Knows(*parameters)) return failWith(VEXO_ERROR_ARGUMENT);
    // The second view depends on the first: largest_ is set by Start alone.
    if (!effects_.Algorithms().IsStart(AlgorithmType::Fisheye)) return failWith(VEXO_ERROR_STATE);
    if (!platform::findWindow(window)) return failWith(VEXO_ERROR_WINDOW);  // the one before stays
    CVideoAlgorithmProc& algorithms = effects_.SecondAlgorithms();
    // The result is ignored: an algorithm left from an earlier call goes on, and just gets the new
    // parameters below.
    algorithms.Start(std::make_unique<CFisheyeProc>(largest_));
    const int result = Finish(changeFisheye(
        algorithms, [=](CFisheyeProc& fisheye) { return fisheye.SetFisheyeParams(*parameters); }));
    videoRender_.SetSecondRegion(true);
    // Finish or SetDisplayRegion has set the last error if one of them fails.
    if (result && display_.SetDisplayRegion(CVideoRender::kSecondRegion, nullptr, nullptr, window, 1))
        return 1;
    // From here a failure takes down the whole second region, even one shown before this call,
    // unlike the checks above, which leave it.
    EndSecondRegion();
    return 0;
}

}  // namespace qzplay
