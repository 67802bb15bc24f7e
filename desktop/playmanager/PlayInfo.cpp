/*
 * Keeps which window of a page has which player, while the manager owns the players. The map is
 * locked for the lookup or change alone, never across a call to the manager, so other threads can
 * look players up while one is being closed.
 */
#include "desktop/playmanager/PlayInfo.h"

#include <utility>

CPlayInfo::CPlayInfo(std::shared_ptr<CPlayManager> manager) : manager_(std::move(manager)) {}

CPlayInfo::~CPlayInfo() {
    for (const auto& [window, player] : players_) manager_->DestroyPlayObject(player);
}

PlayHandle CPlayInfo::CreatePlayer(int window, std::weak_ptr<IPlayObjectListener> listener) {
    const PlayHandle player = manager_->CreatePlayObject();
    manager_->SetRenderToken(player, std::move(listener));
    const std::lock_guard lock(mutex_);
    players_[window] = player;
    return player;
}

void CPlayInfo::DestroyPlayer(int window) {
    // The entry goes last: until the player is closed, GetWindow still finds its window.
    manager_->DestroyPlayObject(GetHandle(window));
    const std::lock_guard lock(mutex_);
    players_.erase(window);
}

PlayHandle CPlayInfo::GetHandle(int window) const {
    const std::lock_guard lock(mutex_);
    const auto found = players_.find(window);
    return found == players_.end() ? 0 : found->second;
}

int CPlayInfo::GetWindow(PlayHandle player) const {
    const std::lock_guard lock(mutex_);
    for (const auto& [window, handle] : players_)
        if (handle == player) return window;
    return -1;
}

std::map<int, PlayHandle> CPlayInfo::GetAll() const {
    const std::lock_guard lock(mutex_);
    return players_;
}
