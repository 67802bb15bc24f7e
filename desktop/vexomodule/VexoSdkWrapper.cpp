/*
 * Pushes a recorded stream through one port of the play library to convert, record or check it.
 * The port is reserved by whichever of SetStreamOpenMode and OpenStream comes first, and
 * CloseStream gives it back. Between the two, InputData feeds the library, whose callbacks leave
 * times and the end of play in a shared Heard. HasEnded reads it from the caller's side, and
 * OnChange uses it to tell the listener where one file ends and the next begins.
 */
#include "desktop/vexomodule/VexoSdkWrapper.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

#include "desktop/vexomodule/Creators.h"
#include "desktop/vexomodule/LibraryTime.h"
#include "infra/Records/FrameRecord.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {
namespace {

constexpr int kNoPort = -1;
constexpr int kStreamEnd = 641;  // a setting of VEXO_SetInt32
// Without the closing zero: with it, 512 characters are copied into the library's buffer.
constexpr std::size_t kLongestName = 511;

// One port of the play library.
class CLibraryConverter : public CVexoSdkWrapper {
public:
    ~CLibraryConverter() override {
        if (port_ == kNoPort || CloseStream()) return;
        // The process ends, and the library closes its ports by itself: until then callbacks may still come.
        heard_->listener = nullptr;
        // Gives up ownership without freeing, so the address that User() handed out stays valid.
        static_cast<void>(heard_.release());
    }

    void SetAVIConvertListener(IAVIConvertListener* listener) override { heard_->listener = listener; }
    void SetWatermarkListener(IWatermarkCheckListener* listener) override { checkListener_ = listener; }
    int SetStreamOpenMode(int mode) override { return ReservePort() && VEXO_SetStreamOpenMode(port_, mode); }
    int OpenStream(int bufferSize) override {
        return ReservePort() && VEXO_OpenStream(port_, nullptr, 0, bufferSize);
    }
    // The flag is cleared before play starts: cleared afterwards, it could wipe out the end of a
    // very short stream.
    int Play() override {
        heard_->hasEnded = false;
        VEXO_SetFileEndCallBack(port_, OnEnd, User());
        return VEXO_Play(port_, 0);
    }

    // Set the listener first: without one here the library gets no OnChange, and a listener set
    // later hears of the first file but is never asked for a next one.
    int StartAVIConvert(const std::string& path) override {
        WatchPictures();
        return VEXO_StartAVIConvert(port_, path.c_str(), heard_->listener ? OnChange : nullptr, User());
    }
    int StartDataRecord(const std::string& path, int recordType) override {
        WatchPictures();
        return VEXO_StartDataRecord(port_, path.c_str(), recordType);
    }
    AVI_RESULT StopAVIConvert() override {
        if (VEXO_StopAVIConvert(port_)) return AVI_WRITTEN;
        const int error = VEXO_GetLastErrorEx();
        if (error == VEXO_ERROR_FAILED) return AVI_INCOMPLETE;
        return error == VEXO_ERROR_NO_FRAME ? AVI_NO_PICTURE : AVI_NOT_WRITTEN;
    }

    // The library gets the listener itself, not heard_, so it must outlive the callbacks, and
    // setting another one later changes nothing until this is called again.
    int EnableWaterMarkCallBackEx() override {
        return checkListener_ && VEXO_SetWaterMarkCallBackEx(port_, OnWatermark,
                                                             reinterpret_cast<std::intptr_t>(checkListener_));
    }

    // A full buffer is the one failure worth another try with the same data; other errors end the
    // stream.
    int InputData(const void* data, int length) override {
        if (VEXO_InputData(port_, data, length)) return 1;
        return VEXO_GetLastErrorEx() == VEXO_ERROR_BUFFER_FULL ? 0 : -1;
    }
    int EndStream() override { return VEXO_SetInt32(port_, kStreamEnd, 0); }
    bool HasEnded() const override { return heard_->hasEnded; }
    int GetSourceBufferRemain() override { return VEXO_GetSourceBufferRemain(port_); }
    int GetBufferValue(int kind) override { return VEXO_GetBufferValue(port_, kind); }
    int Stop() override { return VEXO_Stop(port_); }
    int CloseStream() override {
        // The port is forgotten before it is closed, so a second call returns 0 instead of closing
        // it twice, even if the first one failed.
        const int port = std::exchange(port_, kNoPort);
        if (port == kNoPort) return 0;
        return VEXO_CloseStream(port);
    }

private:
    // What callbacks write.
    struct Heard {
        std::atomic<IAVIConvertListener*> listener = nullptr;
        std::atomic<bool> hasEnded = false;
        // Of the stream's thread:
        VEXO_TIME before{}, lastTime{};  // of the last two pictures
        bool hasBegun = false;           // files begin with a key frame
    };
    std::intptr_t User() const { return reinterpret_cast<std::intptr_t>(heard_.get()); }

    bool ReservePort() { return port_ != kNoPort || VEXO_GetFreePort(&port_); }

    void WatchPictures() {
        heard_->hasBegun = false;
        VEXO_SetDemuxCallBack(port_, OnFrame, User());
    }
    static void OnFrame(int, const unsigned char*, int, VEXO_DEMUX_INFO* info, const VEXO_DEMUX_INFO_EX* more,
                        std::intptr_t user) {
        // Other frames mustn't move the two times, which are those of pictures.
        if (info->type != FrameType::Video) return;
        auto& heard = *reinterpret_cast<Heard*>(user);
        // After pictures at 10, 11 and 12, before is 11 and lastTime is 12.
        heard.before = std::exchange(heard.lastTime, more->time);
        if (!heard.hasBegun && isKeySubType(info->subType)) {
            heard.hasBegun = true;
            if (auto* const listener = heard.listener.load())
                listener->OnFirstFile(FromLibraryTime(more->time));
        }
    }
    static void OnEnd(int, std::intptr_t user) { reinterpret_cast<Heard*>(user)->hasEnded = true; }
    static void OnWatermark(int, const unsigned char* data, VEXO_PACKED_TIME time, int kind, int length, int,
                            int type, intptr_t user) {
        auto result = static_cast<WATERMARK_RESULT>(type);
        // What kind says goes before type, but the two below count only for a frame that is
        // otherwise sound or encrypted.
        if (kind == VEXO_WATERMARK_HOLE) result = WATERMARK_UNREADABLE;
        if (type == VEXO_WATERMARK_SOUND || type == VEXO_WATERMARK_ENCRYPTED) {
            if (kind == VEXO_WATERMARK_NO_VALUE) result = WATERMARK_NO_VALUE;
            if (kind == VEXO_WATERMARK_BESIDE) result = WATERMARK_BESIDE;
        }
        reinterpret_cast<IWatermarkCheckListener*>(user)->OnWatermarkCheckInfo(data, length, time, kind,
                                                                               result);
    }
    // The picture that doesn't fit has already passed OnFrame, so lastTime starts the next file
    // and before ends the old one. With 100 and 160 the listener gets 101 as the end and 160 as
    // the start; an unknown end stays 0.
    static void OnChange(int, int, intptr_t user, int* newFile, char* name) {
        const auto& heard = *reinterpret_cast<Heard*>(user);
        const std::uint32_t last = FromLibraryTime(heard.before);
        auto* const listener = heard.listener.load();
        if (!listener) return;
        const std::string next = listener->OnNextFile(last ? last + 1 : 0, FromLibraryTime(heard.lastTime));
        // A name that is too long is refused, not cut, and newFile stays as the library set it.
        if (next.empty() || next.size() > kLongestName) return;
        std::copy_n(next.c_str(), next.size() + 1, name);
        *newFile = 1;
    }

    int port_ = kNoPort;
    std::unique_ptr<Heard> heard_ = std::make_unique<Heard>();
    IWatermarkCheckListener* checkListener_ = nullptr;
};

}  // namespace

std::unique_ptr<CVexoSdkWrapper> CreateVexoSdkWrapper() { return std::make_unique<CLibraryConverter>(); }

}  // namespace VEXO_MODULE
