#pragma once

#include <cstdint>
#include <tuple>

#include "platform/window.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"
#include "qzplay/Src/PlayGraph/FileIndex.h"
#include "qzplay/Src/PlayGraph/FramePath.h"
#include "qzplay/Src/PlayGraph/PictureEffects.h"
#include "qzplay/Src/PlayGraph/PlayDisplay.h"
#include "qzplay/Src/PlayGraph/PlayEffects.h"
#include "qzplay/Src/PlayGraph/PlayFisheye.h"
#include "qzplay/Src/PlayGraph/PlayInfo.h"
#include "qzplay/Src/PlayGraph/PlayKeys.h"
#include "qzplay/Src/PlayGraph/PlayPictures.h"
#include "qzplay/Src/PlayGraph/PlayPosition.h"
#include "qzplay/Src/PlayGraph/PlayRecording.h"
#include "qzplay/Src/PlayGraph/PlaySound.h"
#include "qzplay/Src/PlayGraph/Presentation.h"
#include "qzplay/Src/PlayGraph/PropertyRouter.h"
#include "qzplay/Src/PlayGraph/Seeks.h"
#include "qzplay/Src/PlayGraph/StreamInput.h"
#include "qzplay/Src/PortManager/IPlayGraph.h"

namespace qzplay {

// The player behind a port. It owns every stage of one playback and connects them:
//
//   file or pushed stream  →  CFramePath  →  CPlayMethod  →  CPresentation  →  windows, sound, callbacks
//     (a thread each)        (the same)      (the queue)      (play timer)
//
// and the parts through which exported functions use them, one for each matter: CPlayPosition, CPlayInfo,
// CFileIndex, CStreamInput, CPlaySound, CPlayKeys, CPlayDisplay, CPlayEffects, CPlayFisheye, CPlayPictures,
// CPlayRecording.
// Whoever adds a matter adds a part, and leaves to this class what concerns all of them: it opens, plays,
// stops and closes.
//
// Exported functions call one at a time, under the port's mutex; those that only ask, and are const, may come
// at any moment. Results are those of the exported functions: mostly 1, or 0 and a last error.
class CPlayGraph final : public IPlayGraph {
public:
    explicit CPlayGraph(int port, IPlayClock& clock = CPlayTimer::GetInstance(),
                        CAudioRender::CreateRender createSound = CreateAudioRender);
    ~CPlayGraph() override;
    void EndWithProcess() override;
    CPlayGraph(const CPlayGraph&) = delete;
    CPlayGraph& operator=(const CPlayGraph&) = delete;

    // The part or stage of that type.
    template <typename Part>
    Part& Get() {
        return std::get<Part&>(std::tie(position_, info_, fileIndex_, streamInput_, sound_, keys_, display_,
                                        effects_, fisheye_, pictures_, recording_, callBacks_, dropping_,
                                        videoRender_, audioRender_, playMethod_, frames_, fileSource_,
                                        netSource_));
    }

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

    int SetPlaySpeed(float speed);
    int Fast() { return SetPlaySpeed(state_.speed * 2); }
    int Slow() { return SetPlaySpeed(state_.speed / 2); }
    int ChangeRate(int frameRate);
    int SetDecodeMode(int mode);

private:
    // What the file source tells besides frames goes to the caller's functions, and what it lacks is missing
    // in a recording.
    class FileEvents final : public IKWFileSourceListener {
    public:
        FileEvents(CCallBackManager& callBacks, CRecorder& recorder)
            : callBacks_(callBacks), recorder_(recorder) {}
        void OnIndexFinished(int result) override;
        void OnFileTime(std::uint32_t start, std::uint32_t end) override;
        void OnFramePosition(const FrameNode& frame, bool isLast) override;
        void OnIndexProgress(float progress) override;
        void OnPercent(int percent) override;

    private:
        CCallBackManager& callBacks_;
        CRecorder& recorder_;
    };

    bool Begin(platform::WindowHandle window);
    bool StartSource();
    void EndAll();
    void EndKeyFramesOnly();

    PlayState state_;
    CCallBackManager callBacks_;
    CFrameDropping dropping_;
    CStreamPace pace_;
    CPicturePipeline pipeline_;
    CPictureCache cache_;
    CPictureEffects pictureEffects_;
    CVideoRender videoRender_;
    CAudioRender audioRender_;
    CPresentation presentation_;
    CPlayMethod playMethod_;
    CJumpAgreement jumps_;
    CRecorder recorder_;
    CPreRecord preRecord_;
    CFramePath frames_;
    FileEvents fileEvents_;
    CFileStreamSource fileSource_;
    CNetStreamSource netSource_;

    CSeeks seeks_;
    CPlayPosition position_;
    CPlayInfo info_;
    CFileIndex fileIndex_;
    CStreamInput streamInput_;
    CPlaySound sound_;
    CPlayKeys keys_;
    CPlayDisplay display_;
    CPlayEffects effects_;
    CPlayFisheye fisheye_;
    CPlayPictures pictures_;
    CPlayRecording recording_;
    PropertyRouter properties_;
};

}  // namespace qzplay
