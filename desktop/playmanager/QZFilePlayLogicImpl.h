/*
 * Turns window numbers into player handles and passes each request on to the play manager. Calls
 * for one window go through One, most calls for all windows through All, and both read the handles
 * and the manager from the page's CPlayInfo at the time of the call. Nothing is kept here between
 * calls, so a window that gets another player is served by that one from the next call on.
 */
#pragma once

#include <cstdint>
#include <string>

#include "desktop/playmanager/PlayInfo.h"

// Drives the players of one page by their windows, one window or all of them in ascending order. A window
// without a player answers 0.
class CQZFilePlayLogicImpl {
public:
    explicit CQZFilePlayLogicImpl(const CPlayInfo& info) : info_(info) {}

    // ---- One window ----

    int OpenFile(int window, const std::string& path) {
        // The window goes in twice: One looks the handle up by it, and the manager gets it as an
        // argument. CPlayObject keeps the number it is opened or played with and names it in its
        // events.
        return One(window, &CPlayManager::Open, window, path);
    }
    int Play(int window) { return One(window, &CPlayManager::Play, window); }
    int Stop(int window) { return One(window, &CPlayManager::Stop); }
    int Close(int window) { return One(window, &CPlayManager::Close); }
    void StopDisplay(int window) { One(window, &CPlayManager::StopDisplay); }
    bool IsDiskGone(int window) {
        // An incomplete record is no lost disk: RECORD_INCOMPLETE gives false here.
        return One(window, &CPlayManager::CheckRecord) == VEXO_MODULE::RECORD_GONE;
    }

    int SetSpeed(int window, float speed) { return One(window, &CPlayManager::SetSpeed, speed); }
    int SeekByTime(int window, std::uint32_t time) { return One(window, &CPlayManager::SeekByTime, time); }
    int SeekByTimeAccurate(int window, std::uint32_t time) {
        return One(window, &CPlayManager::SeekByTimeAccurate, time);
    }
    int IsSeeking(int window) { return One(window, &CPlayManager::IsSeeking); }
    // Test for more than 0, as CPlayObject::GetMoment does, which takes 0 and less for no picture.
    int HasPictureAt(int window, std::uint32_t time) {
        return One(window, &CPlayManager::HasPictureAt, time);
    }
    // Here the position comes before the window. Swapped arguments still compile: (2, 0.5f) would
    // ask window 0 for position 2.
    int SeekByPercent(float position, int window) {
        return One(window, &CPlayManager::SeekByPercent, position);
    }

    int OpenAudio(int window) { return One(window, &CPlayManager::OpenAudio); }
    int CloseAudio(int window) { return One(window, &CPlayManager::CloseAudio); }
    int AdjustWaveAudio(int window, int volume) {
        return One(window, &CPlayManager::AdjustWaveAudio, volume);
    }
    // SaveSnapshot answers 0 for a snapshot whose file is empty.
    VEXO_MODULE::SNAPSHOT CatchPicture(int window, VEXO_MODULE::PM_IMAGE_TYPE type) {
        return One(window, &CPlayManager::CatchPicture, type);
    }

    int SetFisheyeEptzParam(int window, const FISHEYE_EPTZPARAM& param) {
        return One(window, &CPlayManager::SetFisheyeEptzParam, param);
    }
    int OpenIVSTrack(int window, int kinds) { return One(window, &CPlayManager::OpenIVSTrack, kinds); }

    std::uint32_t GetFileStartTime(int window) { return One(window, &CPlayManager::GetFileStartTime); }
    std::uint32_t GetFileEndTime(int window) { return One(window, &CPlayManager::GetFileEndTime); }
    std::uint32_t GetCurrentPlayTime(int window) { return One(window, &CPlayManager::GetCurrentPlayTime); }
    int GetFileLengthOfTime(int window) { return One(window, &CPlayManager::GetFileLengthOfTime); }

    CPlayManager::Bytes GetRefValue(int window) { return One(window, &CPlayManager::GetRefValue); }
    int SetRefValue(int window, const CPlayManager::Bytes& index) {
        return One(window, &CPlayManager::SetRefValue, index);
    }
    // One passes the pointer on as it is, so the manager writes straight to the caller's
    // FRAME_POS.
    int GetKeyFramePos(int window, int time, VEXO_MODULE::FRAME_POS* position) {
        return One(window, &CPlayManager::GetKeyFramePos, time, position);
    }
    int GetNextKeyFramePos(int window, int time, VEXO_MODULE::FRAME_POS* position) {
        return One(window, &CPlayManager::GetNextKeyFramePos, time, position);
    }
    int GetKeyFramePosByAbsTime(int window, std::uint32_t time, VEXO_MODULE::FRAME_POS* position) {
        return One(window, &CPlayManager::GetKeyFramePosByAbsTime, time, position);
    }
    int GetNextKeyFramePosByAbsTime(int window, std::uint32_t time, VEXO_MODULE::FRAME_POS* position) {
        return One(window, &CPlayManager::GetNextKeyFramePosByAbsTime, time, position);
    }

    // ---- All windows. 1 when one of them did it, or when there is none ----

    int Pause() { return All(&CPlayManager::Pause); }
    int Resume() { return All(&CPlayManager::Resume); }
    int SeekAllByTime(std::uint32_t time) { return All(&CPlayManager::SeekByTime, time); }
    int SetAllSpeed(float speed) { return All(&CPlayManager::SetSpeed, speed); }
    int PlayAllForward() { return All(&CPlayManager::PlayForward); }
    int PlayAllBackward() { return All(&CPlayManager::PlayBackward); }
    int StepAllForward() { return All(&CPlayManager::StepForward); }
    int StepAllBackward() { return All(&CPlayManager::StepBackward); }
    int OpenAllIVSTrack(int kinds) { return All(&CPlayManager::OpenIVSTrack, kinds); }
    int CloseAllIVSTrack() { return All(&CPlayManager::CloseIVSTrack); }

    // 0 when a player refused.
    int SetFisheyeParameter(VEXO_MODULE::FISHEYE_MOUNTMODE mount, VEXO_MODULE::FISHEYE_CALIBRATMODE mode,
                            int width, int height) {
        // Stricter than All: with answers 1 and 0 this gives 0, where All gives 1. The loop goes
        // on after a refusal, so the remaining players still get the setting. Without players it
        // stays 1.
        int result = 1;
        for (const auto& [window, player] : info_.GetAll())
            if (!info_.Manager().SetFisheyeParameter(player, mount, mode, width, height)) result = 0;
        return result;
    }
    // 0 while a player still looks for the pictures of its record.
    int IsAllRefFin() {
        // Ends at the first player that isn't done; a page without players counts as done.
        for (const auto& [window, player] : info_.GetAll())
            if (!info_.Manager().IsRefFin(player)) return 0;
        return 1;
    }

private:
    // Parameters and Arguments are deduced apart, so that a std::string can go to a const
    // std::string& and numbers can convert. A const method of the manager wouldn't match.
    template <typename Result, typename... Parameters, typename... Arguments>
    Result One(int window, Result (CPlayManager::*method)(PlayHandle, Parameters...),
               const Arguments&... arguments) {
        // No check for a missing player: the manager is called all the same, and the 0 has to come
        // from its method.
        return (info_.Manager().*method)(info_.GetHandle(window), arguments...);
    }
    template <typename Method, typename... Arguments>
    int All(Method method, const Arguments&... arguments) {
        // A copy, so the loop keeps its list even if a call changes the page's players.
        const auto players = info_.GetAll();
        bool isDone = players.empty();
        // No early end, since every player has to get the request: answers 0, 1, 0 give 1, and 0,
        // 0 give 0.
        for (const auto& [window, player] : players)
            if ((info_.Manager().*method)(player, arguments...)) isDone = true;
        return isDone;
    }

    // Held by reference, so the CPlayInfo has to outlive this object.
    const CPlayInfo& info_;
};
