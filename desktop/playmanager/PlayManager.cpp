/*
 * Keeps players and groups under handles and does what takes more than passing a call on. Players
 * are copied out of the list under mutex_ and used after it is released, as they may wait for
 * threads that ask here. From the speed that players can reach, KeepUp decides on each timer call
 * which windows show key frames alone. Positions go out singly, or as one common time while
 * players are in step. A list of all managers lets FindIndex use an index that a player of another
 * manager already has.
 */
#include "desktop/playmanager/PlayManager.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/vexomodule/PlayModule.h"

namespace {

constexpr int kUnknownPlayer = 502;  // in place of a port

struct {
    std::mutex mutex;
    std::vector<const CPlayManager*> all;
} managers;

// Counts from 1, for players and groups of all managers together. So 0 is free to mean none, and a
// handle never fits a player of another manager.
PlayHandle NewHandle() {
    static std::atomic<PlayHandle> last = 0;
    return ++last;
}

}  // namespace

CPlayManager::CPlayManager(std::shared_ptr<VEXO_MODULE::CPlayModule> module) : module_(std::move(module)) {
    const std::lock_guard lock(managers.mutex);
    managers.all.push_back(this);
}

CPlayManager::~CPlayManager() {
    {
        // Off the list before anything else goes: FindIndex holds this mutex while it asks
        // managers for their players, so from here on it can't reach this one.
        const std::lock_guard lock(managers.mutex);
        std::erase(managers.all, this);
    }
    for (const NumberedGroup& each : groups_) GroupPlay_Close(each.handle);
    for (const PlayObject& player : players_) player->Close();
}

PlayHandle CPlayManager::CreatePlayObject() {
    // The player holds its manager weakly, so the two don't keep each other alive. This needs a
    // manager that is itself held by a shared_ptr.
    auto player = std::make_shared<CPlayObject>(NewHandle(), *module_, weak_from_this());
    const PlayHandle handle = player->GetHandle();
    const std::lock_guard lock(mutex_);
    players_.push_back(std::move(player));
    return handle;
}

void CPlayManager::DestroyPlayObject(PlayHandle player) {
    const PlayObject found = FindPlayObject(player);
    if (!found) return;
    found->Player().Stop();
    found->Close();
    // Locked only now, because Stop and Close may wait for threads that need this lock to find a
    // player.
    const std::lock_guard lock(mutex_);
    std::erase(players_, found);
}

void CPlayManager::SetRenderToken(PlayHandle player, std::weak_ptr<IPlayObjectListener> listener) {
    if (const PlayObject found = FindPlayObject(player)) found->SetListener(std::move(listener));
}

int CPlayManager::GetPlayPort(PlayHandle player) {
    const PlayObject found = FindPlayObject(player);
    return found ? found->Player().GetPlayPort() : kUnknownPlayer;
}

CPlayManager::PlayObject CPlayManager::FindPlayObject(PlayHandle player) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(players_, player, &CPlayObject::GetHandle);
    return found == players_.end() ? nullptr : *found;
}

std::vector<CPlayManager::PlayObject> CPlayManager::GetPlayers() const {
    const std::lock_guard lock(mutex_);
    // A copy, so callers can go through it without the lock. The players in it stay alive, though
    // one may be closed meanwhile.
    return players_;
}

void CPlayManager::SetPace(float speed) {
    // The same speed again changes nothing, so windows found too slow for it aren't made to try
    // all pictures once more.
    if (std::exchange(pace_, speed) == speed) return;
    slowWindows_.clear();
    for (const PlayObject& player : GetPlayers()) player->Player().ShowKeyFramesOnly(0);
}

void CPlayManager::KeepPace(PlayHandle player) {
    // What counts is the window, not the player: a new record goes on with key frames where the
    // one before it was too slow.
    if (const PlayObject found = FindPlayObject(player))
        found->Player().ShowKeyFramesOnly(slowWindows_.contains(found->GetWindow()));
}

// Players in step wait for the slowest one, which lacks the processors that the others use.
void CPlayManager::KeepUp() {
    constexpr float kEnough = 0.8F, kEnoughAgain = 0.9F;  // of the speed
    // At normal speed or below, nothing is ever reduced.
    if (pace_ <= 1) return;
    const std::vector<PlayObject> players = GetPlayers();
    float slowest = 0;
    for (const PlayObject& player : players)
        if (const float speed = player->Player().GetPossibleSpeed(); speed != 0)
            slowest = slowest == 0 ? speed : std::min(slowest, speed);
    for (const PlayObject& player : players) {
        // With speeds of 5 and 2 at a pace of 4, both windows go to key frames when in step, but
        // only the second when they play singly.
        const float speed = isInStep_ ? slowest : player->Player().GetPossibleSpeed();
        const int window = player->GetWindow();
        const bool wasSlow = slowWindows_.contains(window);
        // Two limits keep a window from switching to and fro. At a pace of 4 it goes to key frames
        // below 3.2 and comes back from 3.6 on; in between it stays as it is. A speed of 0 tells
        // nothing and changes nothing.
        if (speed == 0 || (speed < pace_ * (wasSlow ? kEnoughAgain : kEnough)) == wasSlow) continue;
        if (wasSlow)
            slowWindows_.erase(window);
        else
            slowWindows_.insert(window);
        player->Player().ShowKeyFramesOnly(!wasSlow);
    }
}

CPlayManager::Bytes CPlayManager::FindIndex(const std::wstring& path) {
    std::vector<PlayObject> players;
    {
        const std::lock_guard lock(managers.mutex);
        // Here the mutex of the list is held while that of a manager is taken. Nobody may take
        // them the other way round, or both threads could wait forever. The indexes are asked for
        // after the list is free again.
        for (const CPlayManager* const manager : managers.all)
            std::ranges::copy(manager->GetPlayers(), std::back_inserter(players));
    }
    const std::string record = KW_SOFT_BASE::ToUtf8(path);
    for (const PlayObject& player : players)
        if (Bytes index = player->GetIndexOf(record); !index.empty()) return index;
    Bytes kept;
    return LoadIndexFile(path, &kept) ? kept : Bytes();
}

void CPlayManager::KeepIndex(PlayHandle player, const std::wstring& path) {
    KW_POST_TASK(LumaplayBase::ML_INDEX, FindPlayObject(player), &CPlayObject::Task_KeepIndex, path);
}

PlayHandle CPlayManager::CreateGroup() {
    groups_.push_back({NewHandle(), module_->CreateGroup()});
    return groups_.back().handle;
}

std::shared_ptr<CPlayManager::Group> CPlayManager::FindGroup(PlayHandle group) const {
    const auto found = std::ranges::find(groups_, group, &NumberedGroup::handle);
    return found == groups_.end() ? nullptr : found->group;
}

// Players ask it from threads of their own as long as they are in it.
int CPlayManager::GroupPlay_Close(PlayHandle group) {
    const auto found = FindGroup(group);
    if (!found) return 0;
    // Players let go of the group before it closes, so that none of their threads asks a closed
    // one.
    for (const PlayObject& player : GetPlayers()) player->SetGroup(nullptr);
    return found->GroupPlay_Close();
}

int CPlayManager::GroupPlay_AddToPlayGroup(PlayHandle group, PlayHandle player) {
    const PlayObject member = FindPlayObject(player);
    const auto found = FindGroup(group);
    // The player learns of the group only after the group has accepted it; on refusal it stays
    // single.
    if (!member || !found || !found->GroupPlay_AddToPlayGroup(member->Player())) return 0;
    member->SetGroup(found);
    return 1;
}

int CPlayManager::GroupPlay_DelFromPlayGroup(PlayHandle group, PlayHandle player) {
    const PlayObject member = FindPlayObject(player);
    const auto found = FindGroup(group);
    if (!member || !found) return 0;
    // The other way round than on joining: the player stops asking the group before it is taken
    // out.
    member->SetGroup(nullptr);
    return found->GroupPlay_DelFromPlayGroup(member->Player());
}

// A group knows where its slowest member was when it last looked, up to a second of play ago. That member has
// the picture which is nearest to it now.
std::uint32_t CPlayManager::GetTime(Group& group) const {
    const std::uint32_t known = group.GroupPlay_QueryGroupPlayingTime();
    if (known == 0) return 0;
    std::uint32_t nearest = 0, least = UINT32_MAX;
    for (const PlayObject& player : GetPlayers()) {
        const std::uint32_t time = player->GetTimeIn(group);
        // The larger minus the smaller, as unsigned numbers would wrap below 0. With 1000 known
        // and members at 1003, 1001 and 0, the distances are 3 and 1, the 0 is passed over, and
        // 1001 is the result.
        const std::uint32_t distance = std::max(time, known) - std::min(time, known);
        if (time != 0 && distance < least) nearest = time, least = distance;
    }
    return nearest != 0 ? nearest : known;
}

void CPlayManager::TellGroupTimes() const {
    // A group without a time yet tells nothing. The position belongs to no single window or
    // player, hence -1 and 0.
    for (const NumberedGroup& each : groups_)
        if (const std::uint32_t time = GetTime(*each.group))
            KW_POST_TASK(LumaplayBase::ML_MAIN, listener_.lock(), &IPlayObjectListener::OnPlayPositionChanged,
                         -1, time, PlayHandle{0});
}

void CPlayManager::Task_OnSecond(CPlayObject& player) {
    // In step, a second reached by any one player brings the common time up to date instead of its
    // own.
    if (isInStep_)
        TellGroupTimes();
    else
        player.MonitorPlayTimeChange();
}

void CPlayManager::Task_OnTimer() {
    KeepUp();
    if (isInStep_) {
        TellGroupTimes();
        for (const PlayObject& player : GetPlayers()) player->MonitorMoment();
        return;
    }
    for (const PlayObject& player : GetPlayers()) player->MonitorPlayTimeChange();
}
