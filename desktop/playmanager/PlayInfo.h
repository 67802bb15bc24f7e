#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "desktop/playmanager/PlayManager.h"

// The windows of one page with their players, and what is set for the sound of the page. Requests change it
// on ML_PLAY; every thread may look players up.
class CPlayInfo {
public:
    explicit CPlayInfo(std::shared_ptr<CPlayManager> manager);
    ~CPlayInfo();  // ends all players
    CPlayInfo(const CPlayInfo&) = delete;
    CPlayInfo& operator=(const CPlayInfo&) = delete;

    CPlayManager& Manager() const { return *manager_; }

    // The window must have none.
    PlayHandle CreatePlayer(int window, std::weak_ptr<IPlayObjectListener> listener);
    void DestroyPlayer(int window);

    PlayHandle GetHandle(int window) const;    // 0: none
    int GetWindow(PlayHandle player) const;    // -1: none
    std::map<int, PlayHandle> GetAll() const;  // by window

    // Used on ML_PLAY alone.
    int volume = 50;
    bool isMute = false;
    int heard = -1;  // the window that is to be heard, whatever plays there

private:
    const std::shared_ptr<CPlayManager> manager_;

    mutable std::mutex mutex_;
    std::map<int, PlayHandle> players_;
};
