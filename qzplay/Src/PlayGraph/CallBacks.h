#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "infra/Records/Property.h"
#include "qzplay/include/vexo.h"

// Every callback that a caller can set on a port: its number as a property, and the type of its function.
// Those for one recording go with that: RecordFunctions.

namespace qzplay {

template <class Function>
struct CallBackId {
    int number;
};

namespace CallBack {
inline constexpr CallBackId<VEXO_DecCallBack> Dec{8322};
inline constexpr CallBackId<VEXO_DecodeCallBack> Decode{8323};
inline constexpr CallBackId<VEXO_DisplayCallBack> Display{8324};
inline constexpr CallBackId<VEXO_SourceBufCallBack> SourceBuf{8325};
inline constexpr CallBackId<VEXO_FileRefCallBack> FileRef{8326};
inline constexpr CallBackId<VEXO_FileRefCallBackEx> FileRefEx{8327};
inline constexpr CallBackId<VEXO_FileEndCallBack> FileEnd{8328};
inline constexpr CallBackId<VEXO_FileTimeDoneCallBack> FileTimeDone{8329};
inline constexpr CallBackId<VEXO_AudioCallBack> Audio{8330};
inline constexpr CallBackId<VEXO_EncTypeChangeCallBack> EncTypeChange{8331};
inline constexpr CallBackId<VEXO_EncTypeChangeCallBackEx> EncTypeChangeEx{8332};
inline constexpr CallBackId<VEXO_DemuxCallBack> Demux{8333};
inline constexpr CallBackId<VEXO_OSDInfoCallBack> OSDInfo{8334};
inline constexpr CallBackId<VEXO_WaterMarkCallBack> WaterMark{8335};
inline constexpr CallBackId<VEXO_WaterMarkCallBackEx> WaterMarkEx{8336};
inline constexpr CallBackId<VEXO_DecCallBack> VisibleDec{8337};
inline constexpr CallBackId<VEXO_DecodeCallBack> VisibleDecode{8338};
inline constexpr CallBackId<VEXO_IVSCallBack> IVS{8339};
inline constexpr CallBackId<VEXO_DrawCallBack> Draw{8340};
inline constexpr CallBackId<VEXO_DrawCallBackEx> DrawEx{8341};
inline constexpr CallBackId<VEXO_FileInfoFrameCallback> FileInfoFrame{8342};
inline constexpr CallBackId<VEXO_AnalyzePositionCallback> AnalyzePosition{8343};
inline constexpr CallBackId<VEXO_FishEyeInfoCallBack> FishEyeInfo{8344};
inline constexpr CallBackId<VEXO_SegmentRecordCallBack> SegmentRecord{8346};
inline constexpr CallBackId<VEXO_MultiFrameDecCallBack> MultiFrameDec{8347};
inline constexpr CallBackId<VEXO_DecInfoCallBack> DecInfo{8348};
inline constexpr CallBackId<VEXO_FileIndexProgressCallBack> FileIndexProgress{8349};
inline constexpr CallBackId<VEXO_DigitalSignCallBack> DigitalSign{8350};
inline constexpr CallBackId<VEXO_DoubleVisibleDecCallBack> DoubleVisibleDec{8351};
inline constexpr CallBackId<VEXO_GPSCallBack> GPS{8352};
inline constexpr CallBackId<VEXO_PercentCallBack> Percent{8353};
inline constexpr CallBackId<VEXO_MultiSensorCallBack> MultiSensor{8354};
inline constexpr CallBackId<VEXO_DecodeDataProcessCallBack> DecodeDataProcess{8355};
inline constexpr CallBackId<VEXO_DataCallBack> Data{8356};
inline constexpr CallBackId<VEXO_264EncodeInfoCallBack> EncodeInfo264{8357};
}  // namespace CallBack

// A function with the user value that came with it.
template <class Function>
struct SetCall {
    Function call = nullptr;
    std::intptr_t user = 0;
    explicit operator bool() const { return call != nullptr; }
};

// The callbacks of one port. Any thread may set and ask; nothing is called in here.
class CallBackTable {
public:
    // 0 when there is no callback of this number. Null takes one away.
    int set(int number, AnyFunction function, std::intptr_t user) {
        if (number < PropertyId::FirstCallback || number > PropertyId::LastCallback) return 0;
        const std::lock_guard lock(mutex_);
        entries_[number - PropertyId::FirstCallback] = {function, user};
        return 1;
    }
    template <class Function>
    SetCall<Function> get(CallBackId<Function> id) const {
        const std::lock_guard lock(mutex_);
        const auto& entry = entries_[id.number - PropertyId::FirstCallback];
        return {reinterpret_cast<Function>(entry.call), entry.user};
    }

private:
    mutable std::mutex mutex_;
    std::array<SetCall<AnyFunction>, PropertyId::LastCallback - PropertyId::FirstCallback + 1> entries_;
};

}  // namespace qzplay
