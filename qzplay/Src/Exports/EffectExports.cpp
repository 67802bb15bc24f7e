// Exported functions for what algorithms do to pictures. Those that aren't here yet check what they will
// check then.

#include "qzplay/Src/Exports/GraphCall.h"
#include "qzplay/Src/ImageProcessor/FisheyeProc.h"

using namespace qzplay;
using namespace Quzon::Infra;

// ---- Fisheye pictures ----

int VEXO_StartFisheye(int port) {
    return Call(port).enter().forward(of(&CPlayFisheye::Start), CFisheyeProc::kLargestOutput);
}

int VEXO_StartFisheyeEx(int port, int startType, int functionType,
                        const VEXO_FISHEYE_CHANNELS* /*channels*/) {
    return Call(port)
        .enter(".port:%d, startType:%d, funcType:%d", port, startType, functionType)
        .forward(of(&CPlayFisheye::Start), CFisheyeProc::kLargestOutput);
}

int VEXO_StartFisheyeMPTZ(int port, int startType, int functionType,
                          const VEXO_FISHEYE_CHANNELS* /*channels*/, int channelCount,
                          const VEXO_SIZE* largest) {
    return Call(port)
        .enter(".port:%d, startType:%d, funcType:%d, ptzChannelNum:%d", port, startType, functionType,
               channelCount)
        .forward(of(&CPlayFisheye::Start), largest ? *largest : CFisheyeProc::kLargestOutput);
}

int VEXO_OptFisheyeParams(int port, unsigned operation, VEXO_FISHEYE_PARAM* parameters) {
    return Call(port)
        .enter(".port:%d, operatetype:%u, mainMountMode:%d, mainCalibrateMode:%d", port, operation,
               parameters ? parameters->mainMountMode : 0, parameters ? parameters->mainCalibrateMode : 0)
        .check(operation <= VEXO_FISHEYE_GET)
        .forward(of(operation == VEXO_FISHEYE_SET ? &CPlayFisheye::SetParams : &CPlayFisheye::GetParams),
                 parameters);
}

int VEXO_FisheyeEptzUpdate(int port, const VEXO_FISHEYE_EPTZ* move, int secondRegion) {
    return Call(port)
        .enter(".port:%d, bSecondRegion:%d", port, secondRegion)
        .ask(of(&CPlayFisheye::EptzUpdate), move, secondRegion);
}

int VEXO_FisheyeSecondRegion(int port, uintptr_t window, const VEXO_FISHEYE_PARAM* parameters, int enable) {
    return Call(port)
        .enter(".port:%d, wnd:%#lx, enable:%d", port, window, enable)
        .forward(of(&CPlayFisheye::SetSecondRegion), enable ? window : 0, parameters);
}

int VEXO_StopFisheye(int port) { return Call(port).enter().forward(of(&CPlayFisheye::Stop)); }

int VEXO_FisheyeTrancFormCoordinate(const VEXO_FISHEYE_PARAM* /*parameters*/, const void* /*point*/,
                                    void* /*result*/) {
    return ExportCall().enter(".").run([] { return failWith(VEXO_ERROR_NOT_SUPPORTED); });
}

int VEXO_FisheyeTrancFormCurve(const VEXO_FISHEYE_PARAM* /*parameters*/, const void* /*points*/,
                               int /*count*/, void* /*results*/, int* /*resultCount*/) {
    return ExportCall().enter(".").run([] { return failWith(VEXO_ERROR_NOT_SUPPORTED); });
}

// ---- Clearer pictures ----

int VEXO_StartDeHaze(int port) { return Call(port).enter().forward(of(&CPlayEffects::StartDeHaze)); }
int VEXO_StopDeHaze(int port) {
    return Call(port).enter().forward(of(&CPlayEffects::Stop), AlgorithmType::DeHaze);
}
int VEXO_SetDehazeParams(int port, int light, int autoLight, int autoRun) {
    return Call(port)
        .enter(".port:%d, ALightValue:%d, AutoLightOn:%d, AutoRun:%d", port, light, autoLight, autoRun)
        .forward(of(&CPlayEffects::SetDehazeParams), light, autoLight);
}

int VEXO_StartEdgeEnhance(int port, int level, int mode) {
    return Call(port)
        .enter(".port:%d, level:%d, algMode:%d", port, level, mode)
        .forward(of(&CPlayEffects::StartEdgeEnhance), level);
}
int VEXO_StopEdgeEnhance(int port) {
    return Call(port).enter().forward(of(&CPlayEffects::Stop), AlgorithmType::EdgeEnhance);
}

int VEXO_StartVideoStable(int port) {
    return Call(port).enter().forward(of(&CPlayEffects::StartVideoStable));
}
int VEXO_StopVideoStable(int port) {
    return Call(port).enter().forward(of(&CPlayEffects::Stop), AlgorithmType::Stable);
}

int VEXO_StartIVSE(int port) { return Call(port).enter().forward(notAvailable); }
int VEXO_StopIVSE(int port) { return Call(port).enter().forward(notAvailable); }
int VEXO_SetIVSEParams(int port, const VEXO_IVSE_PARAM* /*parameters*/, int enable) {
    return Call(port).enter(".port:%d, enable:%d", port, enable).forward(notAvailable);
}

// ---- Parts of pictures ----

int VEXO_StartMosaic(int port, int type, VEXO_MosaicCallBack function, intptr_t user) {
    return Call(port)
        .enter(".port:%d, type:%d", port, type)
        .forward(of(&CPlayEffects::StartMosaic), type, function, user);
}
int VEXO_StopMosaic(int port) { return Call(port).enter().forward(of(&CPlayEffects::StopMosaic)); }

int VEXO_SplitProc(int port, int mode) {
    return Call(port).enter(".port:%d, mode:%d", port, mode).forward(of(&CPlayEffects::SplitProc), mode);
}
int VEXO_SplitProcUpdate(int port, const VEXO_RECT* areas) {
    return Call(port).enter().forward(of(&CPlayEffects::SplitProcUpdate), areas);
}

// ---- Text and drawings on pictures ----

int VEXO_SetYUVOSDInfo(int port, const VEXO_OSD_TEXT* text) {
    return Call(port).forward(of(&CPlayEffects::SetYUVOSDInfo), text);
}
int VEXO_SetYUVOSDInfoEx(int port, const VEXO_OSD_ITEMS* items) {
    return Call(port).forward(of(&CPlayEffects::SetYUVOSDInfoEx), items);
}
int VEXO_RenderPrivateData(int port, int on, int /*reserved*/) {
    return Call(port).enter(".port:%d, on:%d", port, on).forward(notAvailable);
}
