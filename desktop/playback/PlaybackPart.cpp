#include "desktop/playback/PlaybackPart.h"

#include "desktop/playback/PlaybackSurroundings.h"

CPlaybackPart::CPlaybackPart(std::weak_ptr<IPlaybackSurroundings> surroundings,
                             std::shared_ptr<CCommonPlayLogic> playLogic)
    : playLogic_(std::move(playLogic)), surroundings_(std::move(surroundings)) {}

// Answers can come when the page is gone.
IPlaybackSurroundings& CPlaybackPart::Around() const {
    const auto page = surroundings_.lock();
    return page ? *page : GetNobody<IPlaybackSurroundings>();
}

IPlaybackRecords& CPlaybackPart::Records() const { return Around().GetPlaybackRecords(); }
IPlaybackWindows& CPlaybackPart::Windows() const { return Around().GetPlaybackWindows(); }
IPlaybackTimeLine& CPlaybackPart::TimeLine() const { return Around().GetPlaybackTimeLine(); }
IPlaybackBar& CPlaybackPart::PlayBar() const { return Around().GetPlaybackBar(); }

void CPlaybackPart::Refuse(const wchar_t* text) const { Around().ShowNotificationModal(text, 0); }
