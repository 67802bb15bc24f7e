// Every exported function that takes a port, on ports that aren't open and on ports that don't exist.

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <regex>
#include <set>
#include <string>
#include <thread>

#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

// What one call leaves behind: its return value and the last error of the thread that made it. The
// result is a double so that functions returning int and functions returning a floating point
// number fit into one table. An int converts without loss, so comparing for equality stays exact.
struct Answer {
    double result;
    int error;  // 0: none is stored
    // EXPECT_EQ needs this. Both fields must agree, so a function that returns the right value but
    // stores another error still fails.
    bool operator==(const Answer&) const = default;
};
// Found by the test library through the namespace of Answer. A mismatch then reads like "1, error
// 0" instead of a dump of bytes.
std::ostream& operator<<(std::ostream& out, const Answer& answer) {
    return out << answer.result << ", error " << answer.error;
}

// With 0 and NULL for all other arguments. On a new thread, because success leaves the error of the thread as
// it was.
template <typename Result, typename... Arguments>
Answer call(Result (*function)(int, Arguments...), int port) {
    // Captured by reference below. That works because the thread is joined before this frame
    // returns, and the join also makes its writes visible here.
    Answer answer{};
    std::thread([&] {
        // Arguments is deduced from the function pointer, and Arguments{} makes a zero or a null
        // pointer of each type. A function with further parameters therefore needs no other code
        // here, but its first parameter has to be an int and its result has to convert to double.
        answer.result = static_cast<double>(function(port, Arguments{}...));
        // Has to stay on this thread and after the call. The last error belongs to a thread, so
        // reading it behind the join would give that of the test's own thread.
        answer.error = VEXO_GetLastErrorEx();
    }).join();
    return answer;
}

// Expands to two initializers, the name as text and a function that takes just the port, so it
// fills the first two fields of a row. The lambda captures nothing, which lets it convert to the
// plain function pointer of the table. The text is compared with the header further down, so the
// name has to be written exactly as declared there.
#define PORT_CALL(function) #function, [](int port) { return call(function, port); }

constexpr bool kAnyPort = true;  // doesn't look at the port
// A row holds what the function answers on a port that exists but isn't open. Fields left out mean
// no error and a function that looks at its port: {PORT_CALL(VEXO_Pause), 1} expects 1 without an
// error on port 5, but 0 with VEXO_ERROR_PORT on port -1. The rows run from top to bottom on the
// same two ports, so settings made by one row can still be in place for the rows below it.
const struct {
    const char* name;
    Answer (*call)(int port);
    // Not a mark of success by itself. VEXO_GetPlayedTimeEx answers 0 without an error, and
    // VEXO_PlaySound answers 1 while an error is stored, so the error is always compared too.
    double result;
    int error = 0;
    // Comes last, so a row that sets it has to spell out the error as well, even when that is 0.
    // With it, the expected answer is the same for ports that don't exist.
    bool anyPort = false;
} kCalls[] = {
    {PORT_CALL(VEXO_GetLastError), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_ReleasePort), 1, 0, kAnyPort},
    {PORT_CALL(VEXO_OpenFile), 0, VEXO_ERROR_OPEN},
    {PORT_CALL(VEXO_SetFileStart), 1},
    {PORT_CALL(VEXO_CloseFile), 0, VEXO_ERROR_CLOSED},
    {PORT_CALL(VEXO_DestroyFile), 0, VEXO_ERROR_CLOSED},
    {PORT_CALL(VEXO_Play), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_Stop), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_Pause), 1},
    {PORT_CALL(VEXO_SetPlaySpeed), 0, VEXO_ERROR_SPEED},
    {PORT_CALL(VEXO_Fast), 1},
    {PORT_CALL(VEXO_Slow), 1},
    {PORT_CALL(VEXO_ChangeRate), 0, VEXO_ERROR_SPEED},
    {PORT_CALL(VEXO_SetPlayDirection), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_OneByOne), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_OneByOneBack), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_BackOne), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_Back), 0, VEXO_ERROR_NOT_SUPPORTED, kAnyPort},
    {PORT_CALL(VEXO_SetPlayPos), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_SetPlayedTimeEx), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_SetCurrentFrameNum), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_SetPlayedAbsTime), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_SetPlayPosByFileOffset), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetPlayPos), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_SeekToShown), 1},
    {PORT_CALL(VEXO_HasPictureAt), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_IsSeeking), 0},
    {PORT_CALL(VEXO_GetPlayedTime), 1},
    {PORT_CALL(VEXO_GetPlayedTimeEx), 0},
    {PORT_CALL(VEXO_GetFileTime), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetFrameDate), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetPlayedFrames), 0},
    {PORT_CALL(VEXO_GetFileTotalFrames), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetCurrentFrameNum), 0},
    {PORT_CALL(VEXO_GetCurrentFrameRate), 25},
    {PORT_CALL(VEXO_GetCurrentFrameRateEx), 25},
    {PORT_CALL(VEXO_GetRealFrameBitRate), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_GetPictureSize), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_QueryInfo), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_GetKeyFramePos), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetNextKeyFramePos), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetKeyFramePosByAbsTime), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_GetNextKeyFramePosByAbsTime), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_GetRefValue), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetShortRefValue), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_GetIRefValue), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_SetRefValue), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StartFileFrameDetect), 0, VEXO_ERROR_NO_FILE},
    {PORT_CALL(VEXO_StopFileFrameDetect), 1},
    {PORT_CALL(VEXO_OpenStream), 1},
    {PORT_CALL(VEXO_OpenStreamEx), 1},
    {PORT_CALL(VEXO_CloseStream), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_CloseStreamEx), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_DestroyStream), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_SetStreamOpenMode), 1},
    {PORT_CALL(VEXO_GetStreamOpenMode), 0},
    {PORT_CALL(VEXO_InputData), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_InputVideoData), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_InputAudioData), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_Flush), 1},
    {PORT_CALL(VEXO_GetBufferValue), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_ResetBuffer), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_GetSourceBufferRemain), 0},
    {PORT_CALL(VEXO_ResetSourceBuffer), 0},
    {PORT_CALL(VEXO_SetSourceBufCallBack), 1},
    {PORT_CALL(VEXO_SetPlayMethod), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_SetDelayTime), 1},
    {PORT_CALL(VEXO_AdjustFluency), 1},
    {PORT_CALL(VEXO_SetCacheMode), 1},
    {PORT_CALL(VEXO_SetAudioPlayMethod), 1},
    {PORT_CALL(VEXO_SetDisplayBuf), 1},
    {PORT_CALL(VEXO_ResetSourceBufFlag), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetDisplayBuf), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetDecCallBack), 1},
    {PORT_CALL(VEXO_SetDecCallBackEx), 1},
    {PORT_CALL(VEXO_SetDecodeCallBack), 1},
    {PORT_CALL(VEXO_SetMultiFrameDecCallBack), 1},
    {PORT_CALL(VEXO_SetDecCBStream), 0},
    {PORT_CALL(VEXO_SetDisplayCallBack), 1},
    {PORT_CALL(VEXO_SetVisibleDecCallBack), 1},
    {PORT_CALL(VEXO_SetVisibleDecodeCallBack), 1},
    {PORT_CALL(VEXO_SetDoubleVisibleDecCallBack), 1},
    {PORT_CALL(VEXO_SetAudioCallBack), 1},
    {PORT_CALL(VEXO_SetDecodeDataProcessCallBack), 1},
    {PORT_CALL(VEXO_RigisterDrawFun), 1},
    {PORT_CALL(VEXO_RigisterDrawFunEx), 1},
    {PORT_CALL(VEXO_SetDemuxCallBack), 1},
    {PORT_CALL(VEXO_SetEncTypeChangeCallBack), 1},
    {PORT_CALL(VEXO_SetEncTypeChangeCallBackEx), 1},
    {PORT_CALL(VEXO_SetDigitalSignCallBack), 1},
    {PORT_CALL(VEXO_SetDecInfoCallBack), 1},
    {PORT_CALL(VEXO_Set264EncodeInfoCallBack), 1},
    {PORT_CALL(VEXO_SetFileRefCallBack), 1},
    {PORT_CALL(VEXO_SetFileRefCallBackEx), 1},
    {PORT_CALL(VEXO_SetFileIndexProgressCallBack), 1},
    {PORT_CALL(VEXO_SetFileTimeDoneCallBack), 1},
    {PORT_CALL(VEXO_SetFileEndCallBack), 1},
    {PORT_CALL(VEXO_SetPercentCallBack), 1},
    {PORT_CALL(VEXO_SetPlayRange), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_SetAnalyzePositionCallback), 1},
    {PORT_CALL(VEXO_SetOSDInfoCallBack), 1},
    {PORT_CALL(VEXO_SetFishEyeInfoCallBack), 1},
    {PORT_CALL(VEXO_SetMultiSensorCallBack), 1},
    {PORT_CALL(VEXO_SetDataCallBack), 1},
    {PORT_CALL(VEXO_SetGPSCallBack), 1},
    {PORT_CALL(VEXO_SetIVSCallBack), 1},
    {PORT_CALL(VEXO_SetWaterMarkCallBack), 1},
    {PORT_CALL(VEXO_SetWaterMarkCallBackEx), 1},
    {PORT_CALL(VEXO_SetStatisticCallBack), 1, 0, kAnyPort},
    {PORT_CALL(VEXO_SetFileEndMsg), 1},
    {PORT_CALL(VEXO_SetEncChangeMsg), 1},
    {PORT_CALL(VEXO_SetVerifyCallBack), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetMultiFrameCallBack), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetEngine), 1},
    {PORT_CALL(VEXO_SetDecodeThreadNum), 1},
    {PORT_CALL(VEXO_SetDecodeStrategy), 1},
    {PORT_CALL(VEXO_ChooseFrame), 1},
    {PORT_CALL(VEXO_SetAVSyncType), 1},
    {PORT_CALL(VEXO_EnableLargePicAdjustment), 1},
    {PORT_CALL(VEXO_GetPossibleSpeed), 0},
    {PORT_CALL(VEXO_SetPrivacyRecover), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_SetInt32), 0},
    {PORT_CALL(VEXO_GetInt32), 0},
    {PORT_CALL(VEXO_SetSecurityKey), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_SetSecurityKeyEx), 0},
    {PORT_CALL(VEXO_SetDecodeKey), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_CatchPic), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_CatchPicEx), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_CatchDatedPic), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_CatchResizePic), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_GetPicBMP), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_GetPicBMPEx), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_GetPicJPEG), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_GetPicTIFF), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_GetLastYUVFrame), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StartDataRecord), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StartDataRecordEx), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_SetSegmentRecordData), 0},
    {PORT_CALL(VEXO_WriteData), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StopDataRecord), 1},
    {PORT_CALL(VEXO_StartAVIConvert), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StopAVIConvert), 1},
    {PORT_CALL(VEXO_StartAVIResizeConvert), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StopAVIResizeConvert), 1},
    {PORT_CALL(VEXO_SetupPrepareTime), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StartPrepareRecord), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StopPrepareRecord), 0, VEXO_ERROR_FAILED},
    {PORT_CALL(VEXO_PlaySound), 1, VEXO_ERROR_PORT},
    {PORT_CALL(VEXO_PlaySoundShare), 1},
    {PORT_CALL(VEXO_StopSoundShare), 0, VEXO_ERROR_SOUND_NOT_SHARED},
    {PORT_CALL(VEXO_SetVolume), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_GetVolume), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_AdjustWaveAudio), 1},
    {PORT_CALL(VEXO_SetAudioRenderScaling), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_GetAudioRenderScaling), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_ChooseAudio), 1},
    {PORT_CALL(VEXO_GetAudioChooseState), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_GetAudioChannels), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_EnableAudioChannel), 1},
    {PORT_CALL(VEXO_SetSEnhanceMode), 1},
    {PORT_CALL(VEXO_SetFileInfoFrameCallback), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_InitThirdPartyLibrary), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_RefreshPlay), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_RefreshPlayEx), 0, VEXO_ERROR_NO_FRAME},
    {PORT_CALL(VEXO_SetDisplayRegion), 1},
    {PORT_CALL(VEXO_SetDisplayRegionEx), 1},
    {PORT_CALL(VEXO_SetColor), 1},
    {PORT_CALL(VEXO_GetColor), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_SetRotateAngle), 1},
    {PORT_CALL(VEXO_SetPicQuality), 1},
    {PORT_CALL(VEXO_GetPictureQuality), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_ResolutionScale), 1},
    {PORT_CALL(VEXO_VerticalSyncEnable), 1},
    {PORT_CALL(VEXO_AntiAliasEnable), 1},
    {PORT_CALL(VEXO_ViewResolutionChanged), 1},
    {PORT_CALL(VEXO_CleanScreen), 1},
    {PORT_CALL(VEXO_Scale), 1},
    {PORT_CALL(VEXO_Translate), 1},
    {PORT_CALL(VEXO_SetIdentity), 1},
    {PORT_CALL(VEXO_GetScale), 0},
    {PORT_CALL(VEXO_GetTranslateX), 0},
    {PORT_CALL(VEXO_GetTranslateY), 0},
    {PORT_CALL(VEXO_SetViewProportion), 0},
    {PORT_CALL(VEXO_SetStereoPerspectiveFovy), 1},
    {PORT_CALL(VEXO_SetStereoEyeMoveDistance), 1},
    {PORT_CALL(VEXO_SetStereoRotate), 1},
    {PORT_CALL(VEXO_SetStereoView), 1},
    {PORT_CALL(VEXO_SetStereoViewMode), 1},
    {PORT_CALL(VEXO_SetCalibratMode), 1},
    {PORT_CALL(VEXO_OptFisheyeParams), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_FisheyeEptzUpdate), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_FisheyeSecondRegion), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_StopFisheye), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_StartFisheye), 1},
    {PORT_CALL(VEXO_StartFisheyeEx), 1},
    {PORT_CALL(VEXO_StartFisheyeMPTZ), 1},
    {PORT_CALL(VEXO_SetDehazeParams), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_StopDeHaze), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_StartDeHaze), 1},
    {PORT_CALL(VEXO_StartIVSE), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_SetIVSEParams), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_StopIVSE), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_StopEdgeEnhance), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_StartEdgeEnhance), 1},
    {PORT_CALL(VEXO_StopVideoStable), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_StartVideoStable), 1},
    {PORT_CALL(VEXO_StartMosaic), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_StopMosaic), 0, VEXO_ERROR_STATE},
    {PORT_CALL(VEXO_SplitProc), 1},
    {PORT_CALL(VEXO_SplitProcUpdate), 0, VEXO_ERROR_ARGUMENT},
    {PORT_CALL(VEXO_SetYUVOSDInfo), 1},
    {PORT_CALL(VEXO_SetYUVOSDInfoEx), 1},
    {PORT_CALL(VEXO_RenderPrivateData), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_SetDisplayScale), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_GetDoubleRegion), 0},
    {PORT_CALL(VEXO_OutsideRender), 0, VEXO_ERROR_NOT_SUPPORTED},
    {PORT_CALL(VEXO_CloseYuvRender), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetCapsEx), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetColorKey), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetDisplayType), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetOverlayMode), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetVideoPerTimer), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetVideoPerTimer), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_StartDeNoise), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_StopDeNoise), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_EnableRecitfy), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetDDrawDevice), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetDeNoiseParams), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetDisplayType), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetMDThreShold), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetRenderMode), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SurfaceChange), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_ThrowBFrameNum), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetTimerType), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_OpenYuvRender), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetDDrawDeviceEx), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetMirelleWaterMarkCallBack), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetOverlayMode), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetTimerType), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetMDPosition), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetMDRange), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_CutFileSegment), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_GetDDrawDeviceInfo), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_RenderYuv), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetMemMinimized), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_FisheyeTrancFormTrackFrame), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_FisheyeGetPosition), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_SetFisheyeParams), 0, 0, kAnyPort},
    {PORT_CALL(VEXO_OldFisheyeEptzUpdate), 0, 0, kAnyPort},
};

TEST(PortExports, AnswerForPortsThatAreNotOpen) {
    // Gives port 6 a history before the loop. A closed port has to answer just like port 5, so
    // state that survives closing shows up as a difference between the two.
    EXPECT_EQ(VEXO_OpenStream(6, nullptr, 0, 1 << 20), 1);
    EXPECT_EQ(VEXO_CloseStream(6), 1);
    for (const auto& each : kCalls) {
        SCOPED_TRACE(each.name);
        // The same answer serves ports 5 and 6, and also the impossible ports when the row has
        // kAnyPort.
        const Answer closed{each.result, each.error};
        for (const int port : {5, 6}) {  // never used, and closed
            EXPECT_EQ(each.call(port), closed) << port;
            // Undoes what the row may have started, because some of them succeed. Without this,
            // VEXO_PlaySoundShare would leave its sound shared, and the next row,
            // VEXO_StopSoundShare, would no longer get VEXO_ERROR_SOUND_NOT_SHARED. Results are
            // ignored, since for many rows there is nothing to stop. Errors stored here stay on
            // this thread and don't reach the answers, which come from threads of their own.
            VEXO_StopSound();
            VEXO_StopSoundShare(port);
            VEXO_CloseStream(port);
        }
        // One number below the ports and two above them. A function that checks its port must
        // answer 0 with VEXO_ERROR_PORT whatever it says on a closed one. Nothing gets opened, so
        // there is nothing to undo. The parentheses around the choice are needed: the comma inside
        // Answer{...} would otherwise split the arguments of the macro.
        for (const int port : {-1, 512, 600})
            EXPECT_EQ(each.call(port), (each.anyPort ? closed : Answer{0, VEXO_ERROR_PORT})) << port;
    }
}

// What is wrong with the other arguments comes first.
TEST(PortExports, SomeCheckArgumentsBeforeThePort) {
    // Port 600 is wrong too, so the stored error tells which check ran first. The two calls of
    // VEXO_SetColor differ in one place each from values that are accepted: 129 where the other
    // has 64, and ~0U where the other has 64. The last call passes a null pointer.
    const std::function<int(int port)> calls[] = {
        [](int port) { return VEXO_SetColor(port, 0, 129, 64, 64, 64); },
        [](int port) { return VEXO_SetColor(port, 0, 64, 64, 64, ~0U); },
        [](int port) { return VEXO_OptFisheyeParams(port, 2, nullptr); },
    };
    for (const auto& call : calls) {
        // By the table this stores VEXO_ERROR_PORT. Without it, a call that fails but stores
        // nothing would pass from the second round on, thanks to the VEXO_ERROR_ARGUMENT left by
        // the round before. It works because these calls share the thread of the test.
        VEXO_StopSoundShare(600);  // leaves another error
        EXPECT_EQ(call(600), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_ARGUMENT);
    }
}

// A new function wants a line there.
TEST(PortExports, AreAllInTheTable) {
    // Reads the header as text while the test runs, so the list of functions comes from the
    // declarations themselves and not from a second list kept by hand.
    const auto bytes = testkit::readFile(VEXO_HEADER);
    const std::string header(bytes.begin(), bytes.end());
    // Captures the word right before "(int port", so "VEXO_API int F(int port)" gives F. The part
    // before the name may not cross a parenthesis, which keeps a match within one declaration, and
    // it is lazy because a greedy one would leave just the last letter for the name. The comma or
    // parenthesis at the end rules out longer parameter names. A function whose first parameter is
    // called something else isn't found.
    const std::regex declaration("VEXO_API [^(]*?(\\w+)\\(int port[,)]");
    // Sets, because the order in the header and in the table doesn't matter. A function listed
    // twice in the table goes unnoticed for the same reason.
    std::set<std::string> declared, called;
    for (std::sregex_iterator it(header.begin(), header.end(), declaration), end; it != end; ++it)
        declared.insert((*it)[1]);
    for (const auto& each : kCalls) called.insert(each.name);
    // Works both ways: a declared function without a row fails, and so does a row whose function
    // isn't declared with a port in the header.
    EXPECT_EQ(called, declared);
}

TEST(PortExports, ProcessMayEndWhilePortsPlay) {
    // Runs in the child process of EXPECT_EXIT, so neither the variable nor the open ports reach
    // the other tests. A failed setup leaves with 1, which can't be mistaken for the 0 of a good
    // end.
    const auto end = [] {
        ::setenv("VAULTINE_SOUND", "virtual", 1);
        // Waits for two played frames on a port before going on to the next, so that playback is
        // really under way on the three of them when the process ends.
        for (int port = 1; port <= 3; ++port) {
            if (!VEXO_OpenFile(port, testkit::clip("bframes.h264").c_str()) || !VEXO_Play(port, 0))
                std::_Exit(1);
            while (VEXO_GetPlayedFrames(port) < 2) std::this_thread::yield();
        }
        // Not _Exit: this one runs exit handlers and destructors of static objects while the ports
        // are still playing, and that is the situation under test. A crash on the way gives
        // another status than 0.
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

// Whoever ends the process inside a function that the library calls.
std::atomic<bool> mayEnd = false;
// Fits callbacks of different signatures, since the compiler deduces Arguments from the parameter
// it is passed to. The wait holds back callbacks that come during the setup, so the process can't
// end with 7 before the setup has been checked. A callback on the thread that does the setup would
// wait for ever, because that thread is the one to set mayEnd.
template <typename... Arguments>
void endProcess(Arguments...) {
    while (!mayEnd) std::this_thread::yield();
    // Differs from the 1 of a failed setup, so the status tells who ended the process. The exit
    // handlers now run on the thread that made the callback, so cleaning up must not wait for that
    // thread to finish.
    std::exit(7);
}

TEST(PortExports, FunctionsOfTheCallerMayEndTheProcess) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "nobody can join a thread that ends the process";
#endif
    const std::string record = testkit::clip("plain.zav").string();
    // Outlives the cases. The children leave through exit or _Exit, which don't destroy local
    // objects, so the destructor of the folder runs at the end of the test and not after the first
    // child.
    const testkit::TempFolder folder;
    const std::string copy = (folder / "copy").string();
    // Feeds the whole record to port 1 in one piece, so the live cases get the same bytes as those
    // that open the file.
    const auto push = [&] {
        const auto bytes = testkit::readFile(record);
        return VEXO_InputData(1, bytes.data(), static_cast<int>(bytes.size()));
    };
    const struct {
        const char* name;
        bool isLive;
        // Called in the child and not while the table is built, so nothing is registered in the
        // process of the test itself. Nonzero means that it worked.
        std::function<int()> set;
    } cases[] = {
        {"decoded", false, [] { return VEXO_SetDecodeCallBack(1, endProcess, 0); }},
        {"frames", false, [] { return VEXO_SetDemuxCallBack(1, endProcess, 0); }},
        {"frames of a live stream", true, [] { return VEXO_SetDemuxCallBack(1, endProcess, 0); }},
        {"times of the file", false, [] { return VEXO_SetFileTimeDoneCallBack(1, endProcess, 0); }},
        {"index", false, [] { return VEXO_SetFileRefCallBackEx(1, endProcess, 0); }},
        {"percent", false, [] { return VEXO_SetPercentCallBack(1, 0, 0, endProcess, 0); }},
        {"recorded", false,
         [&] { return VEXO_StartDataRecordEx(1, copy.c_str(), VEXO_RECORD_ZAV, endProcess, 0); }},
        {"recorded live", true,
         [&] { return VEXO_StartDataRecordEx(1, copy.c_str(), VEXO_RECORD_ZAV, endProcess, 0); }},
        {"recorded live as it came", true,
         [&] { return VEXO_StartDataRecordEx(1, copy.c_str(), VEXO_RECORD_FRAMES, endProcess, 0); }},
        {"shown", false, [] { return VEXO_SetVisibleDecodeCallBack(1, endProcess, 0); }},
        {"end", false, [] { return VEXO_SetFileEndCallBack(1, endProcess, 0); }},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // The callback is set before the port is opened, so that calls made during opening are
        // caught as well. Every case has a child process of its own, which starts with mayEnd
        // false and with port 1 as the test left it, namely untouched by the cases before.
        const auto end = [&] {
            ::setenv("VAULTINE_SOUND", "virtual", 1);
            const bool isSet = each.set() != 0;
            const int opened =
                each.isLive ? VEXO_OpenStream(1, nullptr, 0, 0) : VEXO_OpenFile(1, record.c_str());
            // Data goes in last, since VEXO_InputData is refused with VEXO_ERROR_STATE on a port
            // that isn't open. _Exit skips the exit handlers: a callback may already be waiting
            // for mayEnd, and a handler that waits for its thread would never return.
            if (!isSet || !opened || !VEXO_Play(1, 0) || (each.isLive && !push())) std::_Exit(1);
            mayEnd = true;
            // The condition never holds, so this just keeps the process alive until the callback
            // ends it. If no callback comes, waitFor gives up and the child leaves with 1, which
            // fails the case.
            testkit::waitFor([] { return false; });
            std::_Exit(1);
        };
        EXPECT_EXIT(end(), testing::ExitedWithCode(7), "");
    }
}

// A callback for statistics belongs to the port as it was opened: after closing and opening again,
// the old one must stay silent. Port 6 serves as the clock that tells when port 5 has had its
// chance to speak.
TEST(PortExports, StatisticsGoWithTheirPort) {
    std::atomic<int> heard = 0, heardBeside = 0;
    // The address of a counter travels through the user value, which keeps the lambda free of
    // captures, as a plain function pointer requires. The counters are atomic because the test
    // reads them while callbacks may be adding to them.
    const auto count = [](int, int, int, intptr_t user) { ++*reinterpret_cast<std::atomic<int>*>(user); };
    const auto push = [](int port) {
        for (int i = 0; i < 2; ++i) VEXO_InputData(port, "data", 4);
    };
    for (const int port : {5, 6}) ASSERT_TRUE(VEXO_OpenStream(port, nullptr, 0, 0) && VEXO_Play(port, 0));
    // The result isn't checked because it would prove little: by the table this function answers 1
    // even for ports that don't exist. That the callback works is shown by waiting for it below.
    VEXO_SetStatisticCallBack(5, count, reinterpret_cast<intptr_t>(&heard));
    VEXO_SetStatisticCallBack(6, count, reinterpret_cast<intptr_t>(&heardBeside));
    push(5);
    // Without a first call here, the silence at the end would prove nothing, as the callback might
    // never have worked.
    ASSERT_TRUE(testkit::waitFor([&] { return heard > 0; }));
    ASSERT_EQ(VEXO_CloseStream(5), 1);
    // Taken after closing, so calls made up to then are included. If heard is 2 here, it has to be
    // 2 at the end too; one late call makes it 3 and fails the test.
    const int before = heard;
    ASSERT_TRUE(VEXO_OpenStream(5, nullptr, 0, 0) && VEXO_Play(5, 0));
    // The order of these two matters. Once port 6 has been heard, anything port 5 had to tell
    // would have come before, so no fixed pause is needed to show that nothing came.
    push(5);
    push(6);  // is told behind that
    ASSERT_TRUE(testkit::waitFor([&] { return heardBeside > 0; }));
    EXPECT_EQ(heard, before);
    // The callback of port 6 still holds the address of a local counter, so the port is closed
    // before that counter goes away.
    for (const int port : {5, 6}) VEXO_CloseStream(port);
}

}  // namespace
