// Which picture each window shows. Players take a moment to open a record or to jump: meanwhile the last
// picture stays, for a second at most, then the window says that it loads. It is empty where there is nothing
// to come.

#include <algorithm>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using State = PlayWindow::State;

// What was set for the pictures of a record goes with them: their zoom, the views of a fisheye. A jump inside
// the record takes only the picture.
void CPlayManagerUILogic::SetView(int id, PlayView& view, PlayView::Kind kind) {
    const PlayView::Kind before = std::exchange(view.kind, kind);
    const bool wasOthers = std::exchange(view.isOthers, false);
    if (before == kind && !wasOthers) return;
    view.since = quarter_;
    if (wasOthers || kind == PlayView::empty) Windows().SetWindowVideo(id, false);
    if (kind != PlayView::empty && (wasOthers || before == PlayView::empty)) {
        Windows().SetWindowVideo(id, true);
        fisheye_.ApplyFisheyeWindowSize(id);
    } else if (kind == PlayView::loading) {
        Windows().ShowPicture(id, {}, {});
    }
}

// For the next player of the window.
PlayView CPlayManagerUILogic::Inherit(const PlayView& view) {
    return {.kind = view.kind, .since = view.since, .isOthers = view.kind != PlayView::empty, .newest = {}};
}

// What a window shows until its player has another picture for it.
PlayView::Kind CPlayManagerUILogic::GetDueView(int id, const PlayWindow& window) const {
    const PlaySeek& seek = isInStep_ ? groupSeek_ : window.seek;
    if (seek.IsAsked(second_) || playLogic_->IsSeeking(id)) return PlayView::loading;
    if (window.view.isElsewhere) return PlayView::empty;
    return window.view.newest ? PlayView::live : PlayView::loading;
}

// Of records that were chosen for one moment, those that have nothing of it leave their windows empty. In
// step they do so by the same measure.
bool CPlayManagerUILogic::HasMoment(int id, PlayWindow& window, std::uint32_t shown) {
    constexpr std::uint32_t kNear = 3;
    const std::uint32_t moment = window.chosen.moment;
    if (moment == 0 || isInStep_ || playLogic_->IsSeeking(id)) return true;
    const bool isNear = std::max(shown, moment) - std::min(shown, moment) <= kNear;
    const bool isBehindPause = shown > moment && !window.hasPlayed;
    // A slow camera's picture can be a minute old. Whether it still counts may be known a little later.
    const int hasMoment = isNear ? 1 : isBehindPause ? 0 : playLogic_->HasPictureAt(id, moment);
    if (hasMoment < 0) return true;
    window.chosen.moment = 0;
    if (hasMoment) return true;
    CloseChannel(id);
    // Nobody knows when a record without an end was over: the list may have promised more than there is.
    const auto isClosing = [](const auto& each) { return each.second.state == State::closing; };
    if (std::ranges::all_of(windows_, isClosing)) Refuse(GetLangText(L"No record found!"));
    return false;
}

void CPlayManagerUILogic::OnDDRenderSubWinExFE(PlayHandle player, RENDER_VIDEOINFO picture,
                                               std::shared_ptr<void> /*token*/, RENDER_VIDEOINFO overview) {
    auto* const found = FindPlayer(player);
    if (!found || !HasMoment(found->first, found->second, picture.time)) return;
    found->second.hasPlayed = true;
    found->second.moved = quarter_;
    PlayView& view = found->second.view;
    view.newest = picture;
    if (view.isElsewhere || view.isEarly) return;
    SetView(found->first, view, PlayView::live);
    view.since = quarter_;
    Windows().ShowPicture(found->first, picture, overview);
}

void CPlayManagerUILogic::OnMomentChanged(int, int moment, PlayHandle player) {
    auto* const found = FindPlayer(player);
    if (!found) return;
    PlayView& view = found->second.view;
    view.isElsewhere = moment == MOMENT_ABSENT;
    view.isEarly = moment == MOMENT_STAYS;
    if (moment != MOMENT_SHOWN || !view.newest) return;
    SetView(found->first, view, PlayView::live);
    Windows().ShowPicture(found->first, view.newest, {});
}

void CPlayManagerUILogic::OnQuarterSecond() {
    constexpr int kHeld = 3;  // that have passed whole
    ++quarter_;
    for (auto& [id, window] : windows_) {
        PlayView& view = window.view;
        const PlayView::Kind due = GetDueView(id, window);
        if (view.kind == due) view.since = quarter_;
        const bool isSought = view.kind == PlayView::loading && due == PlayView::empty;
        if (quarter_ - view.since <= kHeld && !isSought) continue;
        SetView(id, view, due);
        if (due == PlayView::live) Windows().ShowPicture(id, view.newest, {});  // no other one was found
    }
    if (isInStep_ && std::ranges::any_of(windows_, [](const auto& each) { return each.second.hasEnded; }))
        Continue();
}
