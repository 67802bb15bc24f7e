#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "desktop/base/FisheyeSubwinRegion.h"
#include "desktop/base/RenderVideoInfo.h"
#include "desktop/vexomodule/VexoModule.h"

// Names one player for as long as the program runs: never 0, never used again, and higher than those of all
// players before. Late events of a player that is gone find nobody by it.
using PlayHandle = std::intptr_t;

// What a record is, for the player that opens it.
enum VEXO_OBJECT_TYPE : int { VEXO_OBJECT_ZAV = 1, VEXO_OBJECT_AVI = 2 };

// Who shows what players do. Every call is a task on ML_MAIN. Who listens is held weakly. Events come as they
// happen: times, the finished index and even the end can come before the answer to the request that started
// the player. Times are seconds since 1970.
class IPlayObjectListener {
public:
    virtual ~IPlayObjectListener() = default;

    // One picture of each player is on its way at a time: the next one, always the newest, follows when the
    // token is let go. The picture itself can be kept. Only records of fisheye cameras have an overview.
    virtual void OnDDRenderSubWinExFE(PlayHandle /*player*/, RENDER_VIDEOINFO /*picture*/,
                                      std::shared_ptr<void> /*token*/, RENDER_VIDEOINFO /*overview*/) {}
    virtual void OnFileRefFinished(int /*window*/, int /*indexCreated*/, PlayHandle /*player*/) {}
    // Backward play ends at the beginning.
    virtual void OnFileEnd(int /*window*/, PlayHandle /*player*/) {}
    virtual void OnPlayTimeInfoChanged(int /*window*/, std::uint32_t /*start*/, std::uint32_t /*end*/,
                                       PlayHandle /*player*/) {}
    // About once a second. Window -1 and player 0 stand for all that play in step.
    virtual void OnPlayPositionChanged(int /*window*/, std::uint32_t /*time*/, PlayHandle /*player*/) {}
    // A player that plays in step now shows the common moment, or nothing of it: where the recording paused,
    // the player goes on telling of another picture. Or it has come to the next one before its time, and the
    // one before still counts.
    enum Moment : int { MOMENT_ABSENT, MOMENT_SHOWN, MOMENT_STAYS };
    virtual void OnMomentChanged(int /*window*/, int /*moment*/, PlayHandle /*player*/) {}
    // Comes once for a record that can't be decrypted.
    virtual void OnShowPasswordBox(PlayHandle /*player*/) {}
    // The picture of an accurate seek is shown.
    virtual void OnSeekSuccess(int /*window*/, PlayHandle /*player*/) {}
    // The disk is gone. OnFileEnd follows.
    virtual void OnDeviceError(int /*window*/, PlayHandle /*player*/) {}
    // The disk is there, but some of the record is missing or can't be read. OnFileEnd follows.
    virtual void OnRecordIncomplete(int /*window*/, PlayHandle /*player*/) {}
    virtual void OnGPSInfo(int /*window*/, VEXO_MODULE::VideoGPS /*gps*/) {}
    // The record is one of a fisheye camera.
    virtual void OnFishEyeStart(int /*window*/, PlayHandle /*player*/) {}
    // The player's picture now has these flat views, and that size.
    virtual void OnGetFeRegion(PlayHandle /*player*/, std::vector<FISHEYE_SUBWIN_REGION> /*regions*/,
                               int /*width*/, int /*height*/) {}
};
