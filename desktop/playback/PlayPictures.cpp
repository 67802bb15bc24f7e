// Which picture each window shows. Players take a moment to open a record or to jump: meanwhile the last
// picture stays, for a second at most, then the window says that it loads. It is empty where there is nothing
// to come.

#include <algorithm>
#include <utility>

#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

namespace {

constexpr int kHeld = 3;      // quarters of a second that have passed whole
constexpr int kLoading = 20;  // after which a player that tells of another moment has no picture of this one

// Players can still show a picture from before a jump. One that is far from that was found instead of the
// sought one: the record has a gap.
bool IsNothingToCome(const PlayWindow& window, int waited) {
    constexpr std::uint32_t kNear = 3;
    const PlayView& view = window.view;
    if (!view.isElsewhere || window.hasEnded) return view.isElsewhere;
    const std::uint32_t now = view.newest.time;
    const bool isFar = now > view.before + kNear || now + kNear < view.before;
    return view.hasMoved && (isFar || waited >= kLoading);
}

}  // namespace

// What was set for the pictures before goes with them: their zoom, the views of a fisheye.
void CPlayManagerUILogic::SetView(int id, PlayView& view, PlayView::Kind kind) {
    const PlayView::Kind before = std::exchange(view.kind, kind);
    if (before == kind) return;
    view.since = quarter_;
    const bool wasOthers = std::exchange(view.isOthers, false);
    const bool isNew = kind == PlayView::live ? wasOthers : before != PlayView::empty;
    if (isNew) Windows().SetWindowVideo(id, false);
    if (kind == PlayView::empty || (!isNew && before != PlayView::empty)) return;
    Windows().SetWindowVideo(id, true);
    fisheye_.ApplyFisheyeWindowSize(id);
}

void CPlayManagerUILogic::Hold(PlayView& view) const {
    view.hasMoved = false;
    if (view.kind != PlayView::live) return;
    view.kind = PlayView::held;
    view.since = quarter_;
    view.before = view.newest.time;
}

// For the next player of the window.
PlayView CPlayManagerUILogic::Inherit(PlayView view) const {
    Hold(view);
    view.isOthers = view.kind == PlayView::held;
    view.isElsewhere = false;
    view.newest = {};
    return view;
}

void CPlayManagerUILogic::OnDDRenderSubWinExFE(PlayHandle player, RENDER_VIDEOINFO picture,
                                               std::shared_ptr<void> /*token*/, RENDER_VIDEOINFO overview) {
    auto* const found = FindPlayer(player);
    if (!found) return;
    found->second.shown = picture.time;
    found->second.moved = quarter_;
    PlayView& view = found->second.view;
    view.newest = picture;
    view.hasMoved = true;
    if (view.isElsewhere) return;
    SetView(found->first, view, PlayView::live);
    Windows().ShowPicture(found->first, picture, overview);
}

void CPlayManagerUILogic::OnMomentChanged(int, int isShown, PlayHandle player) {
    auto* const found = FindPlayer(player);
    if (!found) return;
    PlayView& view = found->second.view;
    view.isElsewhere = !isShown;
    if (!isShown) return Hold(view);
    if (!view.newest) return;
    SetView(found->first, view, PlayView::live);
    Windows().ShowPicture(found->first, view.newest, {});
}

void CPlayManagerUILogic::OnQuarterSecond() {
    ++quarter_;
    for (auto& [id, window] : windows_) {
        PlayView& view = window.view;
        const int waited = quarter_ - view.since;
        const bool isEmpty = view.kind == PlayView::empty;
        if (view.kind == PlayView::live || (view.kind != PlayView::loading && waited <= kHeld)) continue;
        if (IsNothingToCome(window, waited))
            SetView(id, view, PlayView::empty);
        else if (view.kind == PlayView::held ||
                 (isEmpty && window.state != PlayWindow::State::closing && !view.newest))
            SetView(id, view, PlayView::loading);
    }
    if (isInStep_ && std::ranges::any_of(windows_, [](const auto& each) { return each.second.hasEnded; }))
        Continue();
}
