// Exported functions that exist in name only: programs that were made for them still load.

#include "qzplay/Src/Exports/GraphCall.h"

using namespace qzplay;
using namespace Quzon::Infra;

// The functions from here to VEXO_ReleaseDDrawDevice ignore their arguments. They look up no port,
// print nothing and store no error, so after a 0 from them the last error code is still that of
// some earlier call.
int VEXO_CloseYuvRender(int) { return 0; }
int VEXO_GetCapsEx(int) { return 0; }
int VEXO_GetColorKey(int) { return 0; }
int VEXO_GetDisplayType(int) { return 0; }
int VEXO_GetOverlayMode(int) { return 0; }
int VEXO_GetVideoPerTimer(int) { return 0; }
int VEXO_SetVideoPerTimer(int) { return 0; }
int VEXO_StartDeNoise(int) { return 0; }
int VEXO_StopDeNoise(int) { return 0; }
// The parameters are unnamed because nothing reads them. intptr_t can hold a number as well as a
// pointer, and a pointer given here is never followed.
int VEXO_EnableRecitfy(int, intptr_t) { return 0; }
int VEXO_SetDDrawDevice(int, intptr_t) { return 0; }
int VEXO_SetDeNoiseParams(int, intptr_t) { return 0; }
int VEXO_SetDisplayType(int, intptr_t) { return 0; }
int VEXO_SetMDThreShold(int, intptr_t) { return 0; }
int VEXO_SetRenderMode(int, intptr_t) { return 0; }
int VEXO_SurfaceChange(int, intptr_t) { return 0; }
int VEXO_ThrowBFrameNum(int, intptr_t) { return 0; }
int VEXO_GetTimerType(int, intptr_t, intptr_t) { return 0; }
int VEXO_OpenYuvRender(int, intptr_t, intptr_t) { return 0; }
int VEXO_SetDDrawDeviceEx(int, intptr_t, intptr_t) { return 0; }
// Whatever is handed over here is dropped: it is not stored and will not be called.
int VEXO_SetMirelleWaterMarkCallBack(int, intptr_t, intptr_t) { return 0; }
int VEXO_SetOverlayMode(int, intptr_t, intptr_t) { return 0; }
int VEXO_SetTimerType(int, intptr_t, intptr_t) { return 0; }
int VEXO_GetMDPosition(int, intptr_t, intptr_t, intptr_t) { return 0; }
int VEXO_SetMDRange(int, intptr_t, intptr_t, intptr_t, intptr_t) { return 0; }
int VEXO_CutFileSegment(int, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t) { return 0; }
int VEXO_GetDDrawDeviceInfo(int, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t) { return 0; }
int VEXO_RenderYuv(int, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t) { return 0; }
int VEXO_GetDDrawDeviceTotalNums(void) { return 0; }
int VEXO_GetFileHeadLength(void) { return 0; }
int VEXO_InitDDrawDevice(void) { return 0; }
// The only one here without a result, so a caller gets no sign that nothing was done.
void VEXO_ReleaseDDrawDevice(void) {}

// The macro logs the text at Info level and then yields 0 through the comma operator, which is why
// it can stand in a return. It stores no error code, unlike notAvailable, which fails with
// VEXO_ERROR_NOT_SUPPORTED. The text names the function by hand, so it has to be changed along
// with the name.
int VEXO_SetMemMinimized(int) { return VEXO_NOT_SUPPORTED("NotSupport VEXO_SetMemMinimized.\n"); }
int VEXO_FisheyeTrancFormTrackFrame(int, intptr_t, intptr_t) {
    return VEXO_NOT_SUPPORTED("NotSupport VEXO_FisheyeTrancFormTrackFrame.\n");
}
int VEXO_FisheyeGetPosition(int, intptr_t, intptr_t, intptr_t, intptr_t) {
    return VEXO_NOT_SUPPORTED("NotSupport VEXO_FisheyeGetPosition.\n");
}
int VEXO_SetFisheyeParams(int, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t) {
    return VEXO_NOT_SUPPORTED("NotSupport VEXO_SetFisheyeParams.\n");
}
// All ten arguments are ignored, including the port, so the log line does not show which port was
// meant.
int VEXO_OldFisheyeEptzUpdate(int, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t,
                              intptr_t, intptr_t) {
    return VEXO_NOT_SUPPORTED("NotSupport VEXO_OldFisheyeEptzUpdate.\n");
}
