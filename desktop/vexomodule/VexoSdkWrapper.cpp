#include "desktop/vexomodule/VexoSdkWrapper.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <utility>

#include "desktop/vexomodule/Creators.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {
namespace {

constexpr int kNoPort = -1;
constexpr int kStreamEnd = 641;  // a setting of VEXO_SetInt32
constexpr std::size_t kLongestName = 511;

// One port of the play library.
class CLibraryConverter : public CVexoSdkWrapper {
public:
    ~CLibraryConverter() override { CloseStream(); }

    void SetAVIConvertListener(IAVIConvertListener* listener) override { listener_ = listener; }
    void SetWatermarkListener(IWatermarkCheckListener* listener) override { checkListener_ = listener; }
    int SetStreamOpenMode(int mode) override { return ReservePort() && VEXO_SetStreamOpenMode(port_, mode); }
    int OpenStream(int bufferSize) override {
        return ReservePort() && VEXO_OpenStream(port_, nullptr, 0, bufferSize);
    }
    int Play() override {
        hasEnded_ = false;
        VEXO_SetFileEndCallBack(port_, OnEnd, reinterpret_cast<std::intptr_t>(&hasEnded_));
        return VEXO_Play(port_, 0);
    }

    int StartAVIConvert(const std::string& path) override {
        return VEXO_StartAVIConvert(port_, path.c_str(), listener_ ? OnChange : nullptr,
                                    reinterpret_cast<std::intptr_t>(listener_));
    }
    AVI_RESULT StopAVIConvert() override {
        if (VEXO_StopAVIConvert(port_)) return AVI_WRITTEN;
        const int error = VEXO_GetLastErrorEx();
        if (error == VEXO_ERROR_FAILED) return AVI_INCOMPLETE;
        return error == VEXO_ERROR_NO_FRAME ? AVI_NO_PICTURE : AVI_NOT_WRITTEN;
    }

    int EnableWaterMarkCallBackEx() override {
        return checkListener_ && VEXO_SetWaterMarkCallBackEx(port_, OnWatermark,
                                                             reinterpret_cast<std::intptr_t>(checkListener_));
    }

    int InputData(const void* data, int length) override {
        if (VEXO_InputData(port_, data, length)) return 1;
        return VEXO_GetLastErrorEx() == VEXO_ERROR_BUFFER_FULL ? 0 : -1;
    }
    int EndStream() override { return VEXO_SetInt32(port_, kStreamEnd, 0); }
    bool HasEnded() const override { return hasEnded_; }
    int GetSourceBufferRemain() override { return VEXO_GetSourceBufferRemain(port_); }
    int GetBufferValue(int kind) override { return VEXO_GetBufferValue(port_, kind); }
    int Stop() override { return VEXO_Stop(port_); }
    int CloseStream() override {
        const int port = std::exchange(port_, kNoPort);
        if (port == kNoPort) return 0;
        return VEXO_CloseStream(port);
    }

private:
    bool ReservePort() { return port_ != kNoPort || VEXO_GetFreePort(&port_); }

    static void OnEnd(int, std::intptr_t user) { *reinterpret_cast<std::atomic<bool>*>(user) = true; }
    static void OnWatermark(int, const unsigned char* data, VEXO_PACKED_TIME time, int kind, int length, int,
                            int type, intptr_t user) {
        reinterpret_cast<IWatermarkCheckListener*>(user)->OnWatermarkCheckInfo(
            data, length, time, kind, static_cast<WATERMARK_RESULT>(type));
    }
    static void OnChange(int, int, intptr_t user, int* newFile, char* name) {
        const std::string next = reinterpret_cast<IAVIConvertListener*>(user)->OnNextFile();
        if (next.empty() || next.size() > kLongestName) return;
        std::copy_n(next.c_str(), next.size() + 1, name);
        *newFile = 1;
    }

    int port_ = kNoPort;
    std::atomic<bool> hasEnded_ = false;
    IAVIConvertListener* listener_ = nullptr;
    IWatermarkCheckListener* checkListener_ = nullptr;
};

}  // namespace

std::unique_ptr<CVexoSdkWrapper> CreateVexoSdkWrapper() { return std::make_unique<CLibraryConverter>(); }

}  // namespace VEXO_MODULE
