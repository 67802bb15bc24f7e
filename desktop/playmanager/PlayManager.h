#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

#include "desktop/playmanager/PlayObject.h"

// Owns players and groups of them, and carries out what is asked of each by its handle. A handle that no
// player has any more finds none: the answer is then 0 or empty.
//
// Requests come on ML_PLAY; SetRenderToken, StopDisplay and questions on every thread. Whoever needs players
// makes a manager of his own.
class CPlayManager : public std::enable_shared_from_this<CPlayManager> {
public:
    explicit CPlayManager(std::shared_ptr<VEXO_MODULE::CPlayModule> module);
    ~CPlayManager();
    CPlayManager(const CPlayManager&) = delete;
    CPlayManager& operator=(const CPlayManager&) = delete;

    // ---- Players ----

    PlayHandle CreatePlayObject();
    // Stops and closes it.
    void DestroyPlayObject(PlayHandle player);
    // Who gets the pictures and events of this player.
    void SetRenderToken(PlayHandle player, std::weak_ptr<IPlayObjectListener> listener);

    // See VexoModule.h for what isn't told here. Paths are UTF-8, times seconds since 1970.
    using Player = VEXO_MODULE::CVexoModule;
    using Bytes = std::vector<std::uint8_t>;
    using FRAME_POS = VEXO_MODULE::FRAME_POS;

    int Open(PlayHandle player, int window, const std::string& path) {
        return Ask(player, &CPlayObject::Open, window, path);
    }
    int Close(PlayHandle player) { return Ask(player, &CPlayObject::Close); }
    int Play(PlayHandle player, int window) { return Ask(player, &CPlayObject::Play, window); }
    int Stop(PlayHandle player) { return Ask(player, &Player::Stop); }
    int Pause(PlayHandle player) { return Ask(player, &Player::Pause); }
    int Resume(PlayHandle player) { return Ask(player, &Player::Resume); }
    int PauseResume(PlayHandle player, int pause) { return pause ? Pause(player) : Resume(player); }
    void StopDisplay(PlayHandle player) { Ask(player, &CPlayObject::StopDisplay); }

    int PlayForward(PlayHandle player) { return Ask(player, &Player::PlayForward); }
    int PlayBackward(PlayHandle player) { return Ask(player, &Player::PlayBackward); }
    int SetPlayDirection(PlayHandle player, int forward) {
        return forward ? PlayForward(player) : PlayBackward(player);
    }
    int SetSpeed(PlayHandle player, float speed) { return Ask(player, &Player::SetSpeed, speed); }
    int StepForward(PlayHandle player) { return Ask(player, &CPlayObject::StepForward); }
    int StepBackward(PlayHandle player) { return Ask(player, &CPlayObject::StepBackward); }
    int SeekByTime(PlayHandle player, std::uint32_t time) { return Ask(player, &Player::Seek, time); }
    // OnSeekSuccess follows this one alone.
    int SeekByTimeAccurate(PlayHandle player, std::uint32_t time) {
        return Ask(player, &CPlayObject::SeekByTimeAccurate, time);
    }
    int IsSeeking(PlayHandle player) { return Ask(player, &Player::IsSeeking); }
    int HasPictureAt(PlayHandle player, std::uint32_t time) {
        return Ask(player, &Player::HasPictureAt, time);
    }
    int SeekByPercent(PlayHandle player, float position) { return Ask(player, &Player::SeekPart, position); }

    int OpenStream(PlayHandle player, int size) { return Ask(player, &Player::OpenStream, size); }
    int CloseStream(PlayHandle player) { return Ask(player, &Player::CloseStream); }
    int SetStreamOpenMode(PlayHandle player, int mode) {
        return Ask(player, &Player::SetStreamOpenMode, mode);
    }
    int InputData(PlayHandle player, const void* data, int length) {
        return Ask(player, &Player::InputData, data, length);
    }
    int GetBufferValue(PlayHandle player, int kind) { return Ask(player, &Player::GetBufferValue, kind); }
    int ResetBuffer(PlayHandle player, int kind) { return Ask(player, &Player::ResetBuffer, kind); }
    int GetSourceBufferRemain(PlayHandle player) { return Ask(player, &Player::GetSourceBufferRemain); }

    std::uint32_t GetCurrentPlayTime(PlayHandle player) { return Ask(player, &Player::GetCurrentPlayTime); }
    std::uint32_t GetFileStartTime(PlayHandle player) { return Ask(player, &Player::GetFileStartTime); }
    std::uint32_t GetFileEndTime(PlayHandle player) { return Ask(player, &Player::GetFileEndTime); }
    int GetFileLengthOfTime(PlayHandle player) { return Ask(player, &Player::GetFileLengthOfTime); }
    int GetFilePlayedTime(PlayHandle player) { return Ask(player, &Player::GetFilePlayedTime); }
    int GetPlayPort(PlayHandle player);
    int IsPlaying(PlayHandle player) { return Ask(player, &Player::IsPlaying); }
    int IsOpened(PlayHandle player) { return Ask(player, &Player::IsOpened); }
    int IsPaused(PlayHandle player) { return Ask(player, &Player::IsPaused); }

    int IsRefFin(PlayHandle player) { return Ask(player, &Player::IsRefFin); }
    Bytes GetRefValue(PlayHandle player) { return Ask(player, &Player::GetRefValue); }
    int SetRefValue(PlayHandle player, const Bytes& index) {
        return Ask(player, &Player::SetRefValue, index);
    }
    int GetKeyFramePos(PlayHandle player, int time, FRAME_POS* position) {
        return Ask(player, &Player::GetKeyFramePos, time, position);
    }
    int GetNextKeyFramePos(PlayHandle player, int time, FRAME_POS* position) {
        return Ask(player, &Player::GetNextKeyFramePos, time, position);
    }
    int GetKeyFramePosByAbsTime(PlayHandle player, std::uint32_t time, FRAME_POS* position) {
        return Ask(player, &Player::GetKeyFramePosByAbsTime, time, position);
    }
    int GetNextKeyFramePosByAbsTime(PlayHandle player, std::uint32_t time, FRAME_POS* position) {
        return Ask(player, &Player::GetNextKeyFramePosByAbsTime, time, position);
    }

    int OpenAudio(PlayHandle player) { return Ask(player, &Player::OpenAudio); }
    int CloseAudio(PlayHandle player) { return Ask(player, &Player::CloseAudio); }
    int AdjustWaveAudio(PlayHandle player, int volume) {
        return Ask(player, &Player::AdjustWaveAudio, volume);
    }
    int SetPassword(PlayHandle player, const std::string& password) {
        return Ask(player, &CPlayObject::SetPassword, password);
    }
    int OpenIVSTrack(PlayHandle player, int kinds) { return Ask(player, &Player::OpenIVSTrack, kinds); }
    int CloseIVSTrack(PlayHandle player) { return Ask(player, &Player::CloseIVSTrack); }
    int SetFisheyeParameter(PlayHandle player, VEXO_MODULE::FISHEYE_MOUNTMODE mount,
                            VEXO_MODULE::FISHEYE_CALIBRATMODE mode, int width, int height) {
        return Ask(player, &Player::SetFisheyeParameter, mount, mode, width, height);
    }
    int SetFisheyeEptzParam(PlayHandle player, const FISHEYE_EPTZPARAM& param) {
        return Ask(player, &Player::SetFisheyeEptzParam, param);
    }
    VEXO_MODULE::RECORD_STATE CheckRecord(PlayHandle player) { return Ask(player, &Player::CheckRecord); }
    VEXO_MODULE::SNAPSHOT CatchPicture(PlayHandle player, VEXO_MODULE::PM_IMAGE_TYPE type) {
        return Ask(player, &Player::CatchPicture, type);
    }

    // ---- Speed ----

    // Players show all pictures as long as the computer can keep to the speed so, else key frames alone.
    // Another speed begins with all pictures again: to be told before players get it.
    void SetPace(float speed);
    // For a player that has just begun. Where key frames alone were shown before, it goes on so.
    void KeepPace(PlayHandle player);

    // ---- Indexes of records ----

    // That of a player of this record, whoever made it, or else the one that was kept. Empty when there is
    // none: only then the whole record has to be read for it.
    static Bytes FindIndex(const std::wstring& path);
    // Keeps the index of this player's record for the next time, when there is nothing else to do.
    void KeepIndex(PlayHandle player, const std::wstring& path);

    // ---- Groups. They stay until the manager goes ----

    using Group = VEXO_MODULE::CVexoPlayGroup;

    PlayHandle CreateGroup();
    int GroupPlay_Open(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_Open); }
    int GroupPlay_Close(PlayHandle group);
    int GroupPlay_AddToPlayGroup(PlayHandle group, PlayHandle player);
    int GroupPlay_DelFromPlayGroup(PlayHandle group, PlayHandle player);
    int GroupPlay_Pause(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_Pause); }
    int GroupPlay_Resume(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_Resume); }
    int GroupPlay_PlayForward(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_PlayForward); }
    int GroupPlay_PlayBackward(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_PlayBackward); }
    int GroupPlay_StepForward(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_StepForward); }
    int GroupPlay_StepBackward(PlayHandle group) { return AskGroup(group, &Group::GroupPlay_StepBackward); }
    int GroupPlay_SetPlaySpeed(PlayHandle group, float speed) {
        return AskGroup(group, &Group::GroupPlay_SetPlaySpeed, speed);
    }
    int GroupPlay_Seek(PlayHandle group, std::uint32_t time) {
        return AskGroup(group, &Group::GroupPlay_Seek, time);
    }

    // ---- Positions ----

    // While players are in step, this listener gets their common position in place of the single ones.
    void SetListener(std::weak_ptr<IPlayObjectListener> listener) { listener_ = std::move(listener); }
    void SetGroupSyn(int on) { isInStep_ = on != 0; }
    // About once a second.
    void Task_OnTimer();
    // When the player has come to another second.
    void Task_OnSecond(CPlayObject& player);

private:
    using PlayObject = std::shared_ptr<CPlayObject>;
    struct NumberedGroup {
        PlayHandle handle;
        std::shared_ptr<Group> group;
    };

    PlayObject FindPlayObject(PlayHandle player) const;
    std::vector<PlayObject> GetPlayers() const;
    void KeepUp();
    void TellGroupTimes() const;
    std::uint32_t GetTime(Group& group) const;
    std::shared_ptr<Group> FindGroup(PlayHandle group) const;

    // No lock is held meanwhile: a player may wait for its own threads, and these ask here.
    template <typename Class, typename Result, typename... Parameters, typename... Arguments>
    Result Ask(PlayHandle player, Result (Class::*method)(Parameters...),
               const Arguments&... arguments) const {
        const PlayObject found = FindPlayObject(player);
        if (!found) return Result();
        if constexpr (std::is_same_v<Class, Player>)
            return (found->Player().*method)(arguments...);
        else
            return ((*found).*method)(arguments...);
    }
    template <typename Method, typename... Arguments>
    int AskGroup(PlayHandle group, Method method, const Arguments&... arguments) const {
        const auto found = FindGroup(group);
        return found ? (*found.*method)(arguments...) : 0;
    }

    const std::shared_ptr<VEXO_MODULE::CPlayModule> module_;

    mutable std::mutex mutex_;
    std::vector<PlayObject> players_;

    // Used on ML_PLAY alone.
    float pace_ = 1;
    std::set<int> slowWindows_;  // those that can't show all pictures at this speed
    std::vector<NumberedGroup> groups_;
    std::weak_ptr<IPlayObjectListener> listener_;
    bool isInStep_ = false;
};
