#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>

#include "platform/window.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"
#include "qzplay/Src/PlayGraph/FramePath.h"
#include "qzplay/Src/PlayGraph/Presentation.h"
#include "qzplay/Src/PlayGraph/PropertyRouter.h"
#include "qzplay/Src/PortManager/IPlayGraph.h"

namespace qzplay {

// The player behind a port. It owns every stage of one playback and connects them:
//
//   file or pushed stream  →  CFramePath  →  CPlayMethod  →  CPresentation  →  windows, sound, callbacks
//     (a thread each)        (the same)      (the queue)      (play timer)
//
// Exported functions call its operations one at a time, under the port's mutex; those that only ask, and are
// const, may come at any moment. Results are those of the exported functions: mostly 1, or 0 and a last
// error.
class CPlayGraph final : public IPlayGraph {
public:
    explicit CPlayGraph(int port, IPlayClock& clock = CPlayTimer::GetInstance());
    ~CPlayGraph() override;
    CPlayGraph(const CPlayGraph&) = delete;
    CPlayGraph& operator=(const CPlayGraph&) = delete;

    Property& Properties() override { return properties_; }
    void CloseRenders() override;

    // Windows that stand for none: the first one plays as fast as possible, the other one in time.
    static constexpr platform::WindowHandle kNoWindow = 0;
    static constexpr platform::WindowHandle kNoWindowInTime = ~platform::WindowHandle{0};

    int OpenFile(const char* path);
    int CloseFile();
    int OpenStream(int bufferSize);
    int CloseStream();
    int Play(platform::WindowHandle window);
    int Stop() override;
    bool WaitsForThisThread(bool closes) const override;
    int Pause(int paused);

    int SetPlaySpeed(float speed);
    int Fast() { return SetPlaySpeed(state_.speed * 2); }
    int Slow() { return SetPlaySpeed(state_.speed / 2); }
    int ChangeRate(int frameRate);
    int SetPlayDirection(int direction);
    // Both pause play and return when the picture stands on the screen.
    int OneByOne();
    int OneByOneBack();

    // PlayGraphPosition.cpp. Seeks return at once. While they come faster than pictures can be shown, the
    // newest one waits until the one before has shown its picture, so that dragging shows where it is.
    int SetPlayPos(float position);
    float GetPlayPos() const;
    int SetPlayedTimeEx(int milliseconds);
    int SetCurrentFrameNum(int number);
    int SetPlayedAbsTime(const VEXO_TIME* time);
    int SetPlayPosByFileOffset(std::int64_t offset);
    int GetFileTime() const;    // s
    int GetPlayedTime() const;  // s
    int GetPlayedTimeEx() const;
    int GetPlayedFrames() const;
    int GetFileTotalFrames() const;
    int GetCurrentFrameNum() const;
    int GetKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const;
    int GetNextKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const;
    // `time` becomes that of the key frame.
    int GetKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const;
    int GetNextKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const;
    int GetRefValue(void* data, int* length) const;
    int GetIRefValue(void* data, int* length) const;
    int SetRefValue(const void* data, int length);
    int SetPercentCallBack(int from, int to);

    struct TimeInfo {
        std::uint32_t current = 0;  // seconds since 1970, local
        std::uint32_t first = 0;    // of a file; 0 and 1 when they are unknown
        std::uint32_t last = 1;
        bool isPaused = false;
        bool isPlaying = false;
        bool isAtEnd = false;  // in the direction of play
        int openMode = 0;
    };
    // 1, or -1 when the current time isn't one of the file's.
    int GetTimeInfo(TimeInfo* info) const;

    // PlayGraphSettings.cpp
    int QueryInfo(int type, void* buffer, int size, int* returned) const;
    int GetCurrentFrameRate() const { return state_.frameRate; }
    float GetCurrentFrameRateEx() const { return static_cast<float>(state_.exactRate.load()); }
    int GetRealFrameBitRate(double* bitRate) const;
    int GetPictureSize(int* width, int* height) const;

    int SetStreamOpenMode(int mode);
    int GetStreamOpenMode() const;
    int InputData(const void* data, int length);
    // In ms.
    int SetPlayMethod(int start, int slow, int fast, int failed);
    int AdjustFluency(int level);
    int SetCacheMode(int mode) { return netSource_.SetCacheMode(mode); }
    int ResetBuffer(int type);
    int GetBufferValue(int type) const;
    int GetSourceBufferRemain() const { return netSource_.GetBufferSize(); }
    int ResetSourceBuffer() { return netSource_.ClearBuffer(); }
    int SetDisplayBuf(int count);
    int SetAudioPlayMethod(int clearTime);

    int EnableLargePicAdjustment(int mode);
    int SetAVSyncType(int type) { return playMethod_.SetAVSyncType(type); }
    int SetDecodeKey(const void* key, int length);
    int SetSecurityKey(const void* key, int length);
    int SetSecurityKeyEx(int type, const VEXO_DECRYPT_PARAM* param, int length);

    int SetFileEndMsg(platform::WindowHandle window, unsigned message);
    int SetEncChangeMsg(platform::WindowHandle window, unsigned message);
    int RigisterDrawFun(VEXO_DrawCallBack function, std::intptr_t user);
    int RigisterDrawFunEx(int region, VEXO_DrawCallBackEx function, std::intptr_t user);
    int SetDecodeDataProcessCallBack(int type, VEXO_DecodeDataProcessCallBack function, std::intptr_t user);
    int StartFileFrameDetect();
    int StopFileFrameDetect() { return fileSource_.StopFrameDetect(); }

    int PlaySound();
    int StopSound();
    int SetVolume(int volume);
    int GetVolume() { return audioRender_.GetAudioVolume(); }
    int ChooseAudio(int channel, int chosen);
    int GetAudioChooseState(int channel, int* chosen);
    int GetAudioChannels(int* count) const;
    int EnableAudioChannel(int side, int enabled);
    int SetSEnhanceMode(int mode) { return audioRender_.SetSEnhanceMode(mode); }

private:
    // What the file source tells besides frames goes to the caller's functions.
    class FileEvents final : public IKWFileSourceListener {
    public:
        explicit FileEvents(CCallBackManager& callBacks) : callBacks_(callBacks) {}
        void OnIndexFinished(int result) override;
        void OnFileTime(std::uint32_t start, std::uint32_t end) override;
        void OnFramePosition(const FrameNode& frame, bool isLast) override;
        void OnIndexProgress(float progress) override;
        void OnPercent(int percent) override;

    private:
        CCallBackManager& callBacks_;
    };

    bool Begin(platform::WindowHandle window);
    bool StartSource();

    // PlayGraphPosition.cpp
    using Seek = std::function<int()>;
    bool HasIndex() const;
    int DropStream();
    int SeekTo(Seek seek);
    int CarryOut(const Seek& ask);
    int AskForNewest();
    void SetCurrentSeek(Seek seek);
    void BeginSeek();
    void OnShown();
    bool IsSeeking();
    void ForgetSeeks();
    Seek NewestSeek();
    template <typename IsWanted>
    bool ShowFromCache(IsWanted isWanted);
    std::shared_ptr<const ShownPicture> ShowPicture(const CPictureCache::Picture& picture);
    int StepTo(const CPictureCache::Picture& picture);
    void KeepToShown();
    template <typename Ready>
    bool WaitForFrames(std::chrono::milliseconds time, Ready isReady) const;
    bool PauseToStep();
    int ShowNextOfQueue();
    bool TurnForward();
    bool Turn(int direction, bool showWhilePaused);
    void GoOnFromShown();
    CPictureCache::Picture DecodeBefore(const FrameNode& shown);
    template <typename Find>
    int FindKeyFrame(VEXO_FRAME_POSITION* position, Find find) const;
    int FindKeyFrameAt(VEXO_TIME* time, VEXO_FRAME_POSITION* position,
                       bool (CFileStreamSource::*find)(std::uint32_t, FrameNode*) const) const;

    PlayState state_;
    CCallBackManager callBacks_;
    CFrameDropping dropping_;
    CStreamPace pace_;
    CPicturePipeline pipeline_;
    CPictureCache cache_;
    CVideoRender videoRender_;
    CAudioRender audioRender_;
    CPresentation presentation_;
    CPlayMethod playMethod_;
    CFramePath frames_;
    FileEvents fileEvents_;
    CFileStreamSource fileSource_;
    CNetStreamSource netSource_;
    PropertyRouter properties_;

    std::atomic<std::int64_t> lastInput_ = 0;
    std::atomic<int> askedTime_ = -1;  // ms in the file: the picture found there keeps to it

    struct {
        std::mutex mutex;
        bool underWay = false;  // the source has one whose picture isn't shown yet
        std::int64_t began = 0;
        Seek current, next;
    } seeks_;

    // While paused a picture of the cache can stand on the screen, although play has reached another one:
    // this.
    std::optional<PictureId> reached_;
    // Backward play was turned round for a single step.
    bool turnedForward_ = false;
};

}  // namespace qzplay
