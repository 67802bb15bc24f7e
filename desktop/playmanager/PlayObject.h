#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "desktop/playmanager/PictureRelay.h"
#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/vexomodule/VexoModule.h"

class CPlayManager;
namespace VEXO_MODULE {
class CPlayModule;
}

// The player of one window, for one record. What it tells on threads of its own becomes tasks for its
// listener.
//
// Those threads hold this object while they post, so it has to be closed before its owner lets go of it: else
// it could end on a thread that it would have to wait for.
class CPlayObject : public std::enable_shared_from_this<CPlayObject>,
                    private VEXO_MODULE::IVexoModuleListener {
public:
    CPlayObject(PlayHandle handle, VEXO_MODULE::CPlayModule& module, std::weak_ptr<CPlayManager> manager);

    PlayHandle GetHandle() const { return handle_; }
    void SetListener(std::weak_ptr<IPlayObjectListener> listener) {
        pictures_->SetListener(std::move(listener));
    }
    // For all that needs nothing of this object.
    VEXO_MODULE::CVexoModule& Player() { return *player_; }

    int Open(int window, const std::string& path);
    int Play(int window);
    int GetWindow() const { return window_; }
    int Close();
    // No picture is shown any more. Any thread may call.
    void StopDisplay() { pictures_->Stop(); }
    int SetPassword(const std::string& password);

    // These two also tell where play is now.
    int StepForward();
    int StepBackward();
    // OnSeekSuccess follows when the picture is shown.
    int SeekByTimeAccurate(std::uint32_t time);
    // Tells the listener where play is, unless it is on its way.
    void MonitorPlayTimeChange();

    // The index of its record, once it is whole. For other players of the same record, on ML_PLAY.
    std::vector<std::uint8_t> GetIndexOf(const std::string& path);
    // Keeps the index for the next time. A task on ML_INDEX, for it can have 100 MB and more.
    void Task_KeepIndex(const std::wstring& path);

    // The group that it plays in, or null.
    void SetGroup(std::shared_ptr<VEXO_MODULE::CVexoPlayGroup> group);
    // Tells the listener when its picture begins or ceases to be of the group's moment.
    void MonitorMoment();
    // The time of its picture; 0 when that isn't of this group's moment.
    std::uint32_t GetTimeIn(const VEXO_MODULE::CVexoPlayGroup& group) const;

private:
    void DDrawRenderFE(const platform::Pixels& picture) override;
    void OnSound() override;
    void OnFileTimeDone(std::uint32_t start, std::uint32_t end) override;
    void OnFileRefFinished(int indexCreated) override;
    void OnFileEnd() override;
    void OnDemuxDec() override;
    void OnGPSInfo(const VEXO_MODULE::VideoGPS& gps) override;
    void OnFishEyeStart() override;
    void OnGetFeRegion(std::vector<FISHEYE_SUBWIN_REGION> regions, int width, int height) override;

    void Task_OnTimer();
    void Task_OnSecond();
    void Task_OnFileRefFinished(int indexCreated);
    void Task_OnFileEnd();

    template <typename Method, typename... Arguments>
    void Tell(Method method, Arguments... arguments) const;
    void AskForPositions();
    bool IsAtMoment() const;
    IPlayObjectListener::Moment GetMoment() const;
    void TellWhenSought();

    const PlayHandle handle_;
    const std::weak_ptr<CPlayManager> manager_;
    const std::shared_ptr<CPictureRelay> pictures_;
    std::atomic<int> window_ = -1;
    std::atomic<bool> hasAskedForPassword_ = false;
    std::atomic<bool> isSought_ = false;     // somebody wants to hear when it is there
    std::atomic<std::uint32_t> second_ = 0;  // of the last picture or sound; 0 after a seek
    // Whether the question waits for its turn on ML_PLAY. No second one joins it there: at high speeds they
    // would hold up all that the user asks for.
    std::atomic<bool> isPositionAsked_ = false, arePositionsAsked_ = false;
    std::string path_;  // used on ML_PLAY alone

    mutable std::mutex mutex_;  // of these two, and while they are told about
    std::shared_ptr<VEXO_MODULE::CVexoPlayGroup> group_;
    IPlayObjectListener::Moment moment_ = IPlayObjectListener::MOMENT_SHOWN;  // as it was told

    std::unique_ptr<VEXO_MODULE::CVexoModule> player_;  // last: it uses the others until it has ended
};
