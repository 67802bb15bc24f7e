#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "desktop/base/RenderVideoInfo.h"
#include "desktop/playmanager/PlayObjectListener.h"

class CPictureMemory;

// Brings the pictures of one player to the GUI thread without ever holding up the player. One is on its way
// at a time; of those that come meanwhile the newest is kept, and follows when the listener lets go of the
// token.
class CPictureRelay : public std::enable_shared_from_this<CPictureRelay> {
public:
    explicit CPictureRelay(PlayHandle player);
    ~CPictureRelay();
    CPictureRelay(const CPictureRelay&) = delete;
    CPictureRelay& operator=(const CPictureRelay&) = delete;

    // These can be called on every thread.
    void SetListener(std::weak_ptr<IPlayObjectListener> listener);
    std::shared_ptr<IPlayObjectListener> Listener() const;
    // Takes a copy. The time is that of RENDER_VIDEOINFO. Without memory the picture is left out.
    void Send(const platform::Pixels& picture, std::uint32_t time);
    // Nothing more is shown, whatever is on its way.
    void Stop();

private:
    using Token = std::shared_ptr<void>;

    void Post();
    void Task_Show(Token token);
    void OnTokenGone();

    const PlayHandle player_;
    const std::shared_ptr<CPictureMemory> memory_;

    mutable std::mutex mutex_;
    std::weak_ptr<IPlayObjectListener> listener_;
    RENDER_VIDEOINFO newest_;
    enum { idle, posted, shown } state_ = idle;  // of the one that is on its way
    bool isStopped_ = false;
};
