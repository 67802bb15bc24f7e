#include "desktop/playback/PlaybackPart.h"

#include "desktop/playback/PlaybackSurroundings.h"

CPlaybackPart::CPlaybackPart(std::weak_ptr<IPlaybackSurroundings> surroundings,
                             std::shared_ptr<CCommonPlayLogic> playLogic)
    : playLogic_(std::move(playLogic)), surroundings_(std::move(surroundings)) {}

// Answers can come when the page is gone.
IPlaybackSurroundings& CPlaybackPart::Around() const {
    static IPlaybackSurroundings nobody;
    const auto page = surroundings_.lock();
    return page ? *page : nobody;
}

void CPlaybackPart::Refuse(const wchar_t* text) const { Around().ShowNotificationModal(text, 0); }
