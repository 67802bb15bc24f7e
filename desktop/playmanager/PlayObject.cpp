#include "desktop/playmanager/PlayObject.h"

#include <algorithm>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/IndexFile.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/TimerManager.h"
#include "desktop/playmanager/PlayManager.h"
#include "desktop/vexomodule/PlayModule.h"

using namespace LumaplayBase;

CPlayObject::CPlayObject(PlayHandle handle, VEXO_MODULE::CPlayModule& module,
                         std::weak_ptr<CPlayManager> manager)
    : handle_(handle),
      manager_(std::move(manager)),
      pictures_(std::make_shared<CPictureRelay>(handle)),
      player_(module.CreatePlayer(*this)) {}

template <typename Method, typename... Arguments>
void CPlayObject::Tell(Method method, Arguments... arguments) const {
    KW_POST_TASK(ML_MAIN, pictures_->Listener(), method, std::move(arguments)...);
}

int CPlayObject::Open(int window, const std::string& path) {
    window_ = window;
    hasAskedForPassword_ = false;
    path_ = path;
    return player_->Open(path);
}

int CPlayObject::Play(int window) {
    window_ = window;
    return player_->Play();
}

int CPlayObject::Close() {
    pictures_->Stop();
    return player_->Close();
}

int CPlayObject::SetPassword(const std::string& password) {
    hasAskedForPassword_ = false;
    return player_->SetPassword(password);
}

int CPlayObject::StepForward() {
    const int result = player_->StepForward();
    MonitorPlayTimeChange();
    return result;
}

int CPlayObject::StepBackward() {
    const int result = player_->StepBackward();
    MonitorPlayTimeChange();
    return result;
}

int CPlayObject::SeekByTimeAccurate(std::uint32_t time) {
    const std::uint32_t end = player_->GetFileEndTime();
    if (end != 0) time = std::min(time, end);
    if (!player_->Seek(time)) return 0;
    isSought_ = true;
    TellWhenSought();  // its picture can have been shown already
    return 1;
}

std::vector<std::uint8_t> CPlayObject::GetIndexOf(const std::string& path) {
    return path == path_ ? player_->GetRefValue() : std::vector<std::uint8_t>();
}

void CPlayObject::Task_KeepIndex(const std::wstring& path) {
    if (LoadIndexFile(path)) return;
    const std::vector<std::uint8_t> index = player_->GetRefValue();
    SaveIndexFile(index.data(), index.size(), path);
}

void CPlayObject::SetGroup(std::shared_ptr<VEXO_MODULE::CVexoPlayGroup> group) {
    {
        const std::lock_guard lock(mutex_);
        group_.swap(group);
    }
    MonitorMoment();
}

bool CPlayObject::IsAtMoment() const { return !group_ || group_->GroupPlay_IsAtMoment(*player_); }

// Cameras may take a picture every few seconds or minutes.
IPlayObjectListener::Moment CPlayObject::GetMoment() const {
    if (IsAtMoment()) return IPlayObjectListener::MOMENT_SHOWN;
    const std::uint32_t moment = group_->GroupPlay_QueryGroupPlayingTime();
    if (player_->HasPictureAt(moment) <= 0) return IPlayObjectListener::MOMENT_ABSENT;
    return player_->GetCurrentPlayTime() <= moment ? IPlayObjectListener::MOMENT_SHOWN
                                                   : IPlayObjectListener::MOMENT_STAYS;
}

void CPlayObject::MonitorMoment() {
    const std::lock_guard lock(mutex_);
    if (player_->IsSeeking()) return;  // nobody knows yet
    const IPlayObjectListener::Moment moment = GetMoment();
    if (std::exchange(moment_, moment) != moment)
        Tell(&IPlayObjectListener::OnMomentChanged, window_.load(), int{moment}, handle_);
}

std::uint32_t CPlayObject::GetTimeIn(const VEXO_MODULE::CVexoPlayGroup& group) const {
    const std::lock_guard lock(mutex_);
    return group_.get() == &group && !player_->IsSeeking() && IsAtMoment() ? player_->GetCurrentPlayTime()
                                                                           : 0;
}

// Who is on its way tells when it is there, be that the second of before.
void CPlayObject::MonitorPlayTimeChange() {
    if (player_->IsSeeking()) second_ = 0;
    if (player_->IsSeeking()) return;
    if (const std::uint32_t time = player_->GetCurrentPlayTime())
        Tell(&IPlayObjectListener::OnPlayPositionChanged, window_.load(), time, handle_);
}

// ---- On the player's threads ----

// The listener learns of another moment before it gets a picture of that.
void CPlayObject::DDrawRenderFE(const platform::Pixels& picture) {
    MonitorMoment();
    pictures_->Send(picture, player_->GetCurrentPlayTime());
    TellWhenSought();
    AskForPositions();
}

void CPlayObject::OnSound() { AskForPositions(); }

// The time line tells another second as soon as the picture does. Positions of all players are asked for once
// a second, too: some may have nothing to show just now.
void CPlayObject::AskForPositions() {
    const std::uint32_t second = player_->IsSeeking() ? 0 : player_->GetCurrentPlayTime();
    if (second_.exchange(second) != second && !isPositionAsked_.exchange(true))
        KW_POST_TASK(ML_PLAY, shared_from_this(), &CPlayObject::Task_OnSecond);
    if (KW_SOFT_BASE::CTimerManager::GetInstance()->TryDoTimer() && !arePositionsAsked_.exchange(true))
        KW_POST_TASK(ML_PLAY, shared_from_this(), &CPlayObject::Task_OnTimer);
}

void CPlayObject::TellWhenSought() {
    if (!player_->IsSeeking() && isSought_.exchange(false))
        Tell(&IPlayObjectListener::OnSeekSuccess, window_.load(), handle_);
}

void CPlayObject::OnFileTimeDone(std::uint32_t start, std::uint32_t end) {
    Tell(&IPlayObjectListener::OnPlayTimeInfoChanged, window_.load(), start, end, handle_);
}

// The event comes for each frame, the question once.
void CPlayObject::OnDemuxDec() {
    if (!hasAskedForPassword_.exchange(true)) Tell(&IPlayObjectListener::OnShowPasswordBox, handle_);
}

void CPlayObject::OnGPSInfo(const VEXO_MODULE::VideoGPS& gps) {
    if (CAppConfig::GetInstance()->ShowGPS) Tell(&IPlayObjectListener::OnGPSInfo, window_.load(), gps);
}

void CPlayObject::OnFishEyeStart() { Tell(&IPlayObjectListener::OnFishEyeStart, window_.load(), handle_); }

void CPlayObject::OnGetFeRegion(std::vector<FISHEYE_SUBWIN_REGION> regions, int width, int height) {
    Tell(&IPlayObjectListener::OnGetFeRegion, handle_, std::move(regions), width, height);
}

// These two wait for their turn among the requests: they never come before the answer to the one that opened
// the record, nor after the answer to the one that closed it.
void CPlayObject::OnFileRefFinished(int indexCreated) {
    KW_POST_TASK(ML_PLAY, shared_from_this(), &CPlayObject::Task_OnFileRefFinished, indexCreated);
}
void CPlayObject::OnFileEnd() { KW_POST_TASK(ML_PLAY, shared_from_this(), &CPlayObject::Task_OnFileEnd); }

// ---- On ML_PLAY ----

void CPlayObject::Task_OnTimer() {
    arePositionsAsked_ = false;
    if (const auto manager = manager_.lock()) manager->Task_OnTimer();
}

void CPlayObject::Task_OnSecond() {
    isPositionAsked_ = false;
    if (const auto manager = manager_.lock()) manager->Task_OnSecond(*this);
}

void CPlayObject::Task_OnFileRefFinished(int indexCreated) {
    if (player_->IsOpened())
        Tell(&IPlayObjectListener::OnFileRefFinished, window_.load(), indexCreated, handle_);
}

void CPlayObject::Task_OnFileEnd() {
    if (!player_->IsOpened()) return;
    Task_OnSecond();  // a seek may have led here, and shown nothing
    const VEXO_MODULE::RECORD_STATE left = player_->CheckRecord();
    if (left == VEXO_MODULE::RECORD_GONE) Tell(&IPlayObjectListener::OnDeviceError, window_.load(), handle_);
    if (left == VEXO_MODULE::RECORD_INCOMPLETE && !hasAskedForPassword_)
        Tell(&IPlayObjectListener::OnRecordIncomplete, window_.load(), handle_);
    Tell(&IPlayObjectListener::OnFileEnd, window_.load(), handle_);
}
