// Exported functions that set the caller's functions on a port.

#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/Src/Exports/GraphCall.h"

using namespace qzplay;
using namespace Quzon::Infra;

// Shares CallBack::Dec with VEXO_SetDecCallBackEx, so the two set the same function; here the user
// value is 0.
int VEXO_SetDecCallBack(int port, VEXO_DecCallBack function) {
    return Call(port).enter().setCallBack(CallBack::Dec, function, 0);
}

// All others are alike: port, function, user value.
#define VEXO_CALLBACK(name, type, id)                              \
    int name(int port, type function, intptr_t user) {             \
        return Call(port).enter().setCallBack(id, function, user); \
    }
// clang-format off
VEXO_CALLBACK(VEXO_SetDecCallBackEx, VEXO_DecCallBack, CallBack::Dec)
VEXO_CALLBACK(VEXO_SetDecodeCallBack, VEXO_DecodeCallBack, CallBack::Decode)
VEXO_CALLBACK(VEXO_SetDisplayCallBack, VEXO_DisplayCallBack, CallBack::Display)
VEXO_CALLBACK(VEXO_SetFileRefCallBack, VEXO_FileRefCallBack, CallBack::FileRef)
VEXO_CALLBACK(VEXO_SetFileRefCallBackEx, VEXO_FileRefCallBackEx, CallBack::FileRefEx)
VEXO_CALLBACK(VEXO_SetFileEndCallBack, VEXO_FileEndCallBack, CallBack::FileEnd)
VEXO_CALLBACK(VEXO_SetFileTimeDoneCallBack, VEXO_FileTimeDoneCallBack, CallBack::FileTimeDone)
VEXO_CALLBACK(VEXO_SetAudioCallBack, VEXO_AudioCallBack, CallBack::Audio)
VEXO_CALLBACK(VEXO_SetEncTypeChangeCallBack, VEXO_EncTypeChangeCallBack, CallBack::EncTypeChange)
VEXO_CALLBACK(VEXO_SetEncTypeChangeCallBackEx, VEXO_EncTypeChangeCallBackEx, CallBack::EncTypeChangeEx)
VEXO_CALLBACK(VEXO_SetDemuxCallBack, VEXO_DemuxCallBack, CallBack::Demux)
VEXO_CALLBACK(VEXO_SetOSDInfoCallBack, VEXO_OSDInfoCallBack, CallBack::OSDInfo)
VEXO_CALLBACK(VEXO_SetWaterMarkCallBack, VEXO_WaterMarkCallBack, CallBack::WaterMark)
VEXO_CALLBACK(VEXO_SetWaterMarkCallBackEx, VEXO_WaterMarkCallBackEx, CallBack::WaterMarkEx)
VEXO_CALLBACK(VEXO_SetVisibleDecCallBack, VEXO_DecCallBack, CallBack::VisibleDec)
VEXO_CALLBACK(VEXO_SetVisibleDecodeCallBack, VEXO_DecodeCallBack, CallBack::VisibleDecode)
VEXO_CALLBACK(VEXO_SetIVSCallBack, VEXO_IVSCallBack, CallBack::IVS)
VEXO_CALLBACK(VEXO_SetAnalyzePositionCallback, VEXO_AnalyzePositionCallback, CallBack::AnalyzePosition)
VEXO_CALLBACK(VEXO_SetFishEyeInfoCallBack, VEXO_FishEyeInfoCallBack, CallBack::FishEyeInfo)
VEXO_CALLBACK(VEXO_SetMultiFrameDecCallBack, VEXO_MultiFrameDecCallBack, CallBack::MultiFrameDec)
VEXO_CALLBACK(VEXO_SetDecInfoCallBack, VEXO_DecInfoCallBack, CallBack::DecInfo)
VEXO_CALLBACK(VEXO_SetFileIndexProgressCallBack, VEXO_FileIndexProgressCallBack, CallBack::FileIndexProgress)
VEXO_CALLBACK(VEXO_SetDigitalSignCallBack, VEXO_DigitalSignCallBack, CallBack::DigitalSign)
VEXO_CALLBACK(VEXO_SetDoubleVisibleDecCallBack, VEXO_DoubleVisibleDecCallBack, CallBack::DoubleVisibleDec)
VEXO_CALLBACK(VEXO_SetGPSCallBack, VEXO_GPSCallBack, CallBack::GPS)
VEXO_CALLBACK(VEXO_SetMultiSensorCallBack, VEXO_MultiSensorCallBack, CallBack::MultiSensor)
VEXO_CALLBACK(VEXO_SetDataCallBack, VEXO_DataCallBack, CallBack::Data)
VEXO_CALLBACK(VEXO_Set264EncodeInfoCallBack, VEXO_264EncodeInfoCallBack, CallBack::EncodeInfo264)
// clang-format on
#undef VEXO_CALLBACK

int VEXO_SetSourceBufCallBack(int port, int threshold, VEXO_SourceBufCallBack function, intptr_t user,
                              void* /*reserved*/) {
    return Call(port)
        .enter(".port:%d, threshold:%d", port, threshold)
        .setCallBack(CallBack::SourceBuf, function, user);
}

// The order matters: a part that HasPart refuses ends the call before anything changes, and the
// function is in place before PlayPart begins. A refused call thus leaves the earlier function
// where it was.
int VEXO_SetPercentCallBack(int port, int from, int to, VEXO_PercentCallBack function, intptr_t user) {
    return Call(port).enter(" %d, %d, %d", port, from, to).forward([=](CPlayGraph& graph) {
        auto& position = graph.Get<CPlayPosition>();
        // CFileStreamSource makes the part out of the two numbers. They are cast to unsigned, so
        // -1 arrives as 4,294,967,295.
        const FilePart part = graph.Get<CFileStreamSource>().PartOf(static_cast<std::uint32_t>(from),
                                                                    static_cast<std::uint32_t>(to));
        if (!position.HasPart(part)) return 0;
        // The function is stored as an AnyFunction; the language lets it be called only after a
        // cast back to VEXO_PercentCallBack.
        graph.Properties().SetCallBack(CallBack::Percent.number, reinterpret_cast<AnyFunction>(function),
                                       user);
        return position.PlayPart(part);
    });
}

// Plays from one date to another, in whole seconds of the recorder's clock. Milliseconds in the
// records don't count, as SecondsOf leaves them out.
int VEXO_SetPlayRange(int port, const VEXO_TIME* from, const VEXO_TIME* to) {
    return Call(port).enter().forward([=](CPlayGraph& graph) {
        const std::uint32_t begin = from ? SecondsOf(*from) : 0, end = to ? SecondsOf(*to) : 0;
        // 0 stands for no date: a null pointer, a record full of zeros and dates before 1970 all
        // end here, with the error stored.
        if (begin == 0 || end == 0) return failWith(VEXO_ERROR_ARGUMENT);
        auto& position = graph.Get<CPlayPosition>();
        const FilePart part{begin, end, SeekKind::AbsTime};
        return position.HasPart(part) ? position.PlayPart(part) : 0;
    });
}

int VEXO_SetDecodeDataProcessCallBack(int port, int type, VEXO_DecodeDataProcessCallBack function,
                                      intptr_t user) {
    // Type, function and user value reach CPlaySound::SetProcessFunction as they came, a null
    // function too, and its result goes back to the caller.
    return Call(port)
        .enter(".port:%d, type:%d", port, type)
        .forward(of(&CPlaySound::SetProcessFunction), type, function, user);
}

int VEXO_RigisterDrawFun(int port, VEXO_DrawCallBack function, intptr_t user) {
    return Call(port).enter().setCallBack(CallBack::Draw, function, user);
}

// Each region has a mark of its own, but they share one function and one user value. Setting f for
// region 0 and then g for region 1 leaves g for both.
int VEXO_RigisterDrawFunEx(int port, int region, VEXO_DrawCallBackEx function, intptr_t user) {
    return Call(port).enter(".port:%d, region:%d", port, region).forward([=](CPlayGraph& graph) {
        // Regions go from 0 to kRegions - 1; the check comes before any mark is changed.
        if (region < 0 || region >= CVideoRender::kRegions) return failWith(VEXO_ERROR_ARGUMENT);
        auto& callBacks = graph.Get<CCallBackManager>();
        // The mark follows the function: null clears it for this region alone.
        callBacks.SetDrawRegion(region, function != nullptr);
        // One function serves all regions: taking one away leaves it to the others.
        if (!function) return 1;
        return callBacks.SetCallBack(CallBack::DrawEx.number, reinterpret_cast<AnyFunction>(function), user);
    });
}

// Needs no graph: the one dispatcher for all ports keeps its functions by port number. The call
// may wait until the port's earlier function has returned, so the caller must hold no lock that
// this function takes.
int VEXO_SetStatisticCallBack(int port, VEXO_StatisticCallBack function, intptr_t user) {
    return ExportCall().enter(".port:%d", port).run([=] {
        // The dispatcher's 0 becomes 1 for success, its -1 becomes 0.
        return int{MessageDispatcher::GetInstance().RegisterStatisticCallback(port, function, user) >= 0};
    });
}

// Hands window and message on as they are, with no check here; the answer is 1 once the graph has
// been reached.
int VEXO_SetFileEndMsg(int port, uintptr_t window, unsigned message) {
    return Call(port).enter().forward([=](CPlayGraph& graph) {
        graph.Get<CCallBackManager>().SetFileEndMsg(window, message);
        return 1;
    });
}

int VEXO_SetEncChangeMsg(int port, uintptr_t window, unsigned message) {
    return Call(port).enter().forward([=](CPlayGraph& graph) {
        graph.Get<CCallBackManager>().SetEncChangeMsg(window, message);
        return 1;
    });
}

// Function and user value are dropped; the answer comes from notAvailable, after the same entry
// through Call as elsewhere.
int VEXO_SetFileInfoFrameCallback(int port, VEXO_FileInfoFrameCallback /*function*/, int kind,
                                  intptr_t /*user*/) {
    return Call(port).enter(".port:%d, type:%d", port, kind).forward(notAvailable);
}

// No port is touched: the macro alone makes the result, whatever the arguments.
int VEXO_SetVerifyCallBack(int, unsigned, unsigned, void (*)(void), intptr_t) {
    return VEXO_NOT_SUPPORTED("VEXO_SetVerifyCallBack not Support.!\n");
}

int VEXO_SetMultiFrameCallBack(int, void (*)(void), intptr_t) {
    return VEXO_NOT_SUPPORTED("NotSupport VEXO_SetMultiFrameCallBack.\n");
}
