/*
 * Leads the slice preview through its states on the GUI thread. A chosen record is loaded, its
 * times and its index arrive in either order, and DoPreview asks for slices, which OpenSlices
 * starts once everything is there. The preview is ready when each slice has shown its picture.
 * Stopping or failing goes through closing, which lasts until the last player has answered.
 * Answers and events carry the handle of their player, and those of players already given up are
 * told by it and ignored.
 */
#include "desktop/slicepreview/SlicePreviewUILogic.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/slicepreview/SlicePreviewPlayLogic.h"
#include "desktop/slicepreview/SlicePreviewSurroundings.h"

using namespace LumaplayBase;

namespace {

// As it was when the list was made: a folder that has become slow is asked by the player alone.
bool IsTooBig(const RecordRow& record) {
    // That is 4,194,304 KiB, or 4 GiB, and a file of exactly this size is refused, too.
    constexpr std::uint64_t kLimit = std::uint64_t{4} << 20;  // KiB
    return !record.IsOnRecorderDisk() && record.kibibytes >= kLimit;
}

}  // namespace

std::shared_ptr<CSlicePreviewUILogic> CSlicePreviewUILogic::CreateInstance(
    std::weak_ptr<ISlicePreviewSurroundings> surroundings, std::shared_ptr<VEXO_MODULE::CPlayModule> module) {
    const auto playLogic = std::make_shared<CSlicePreviewPlayLogic>(std::move(module));
    const std::shared_ptr<CSlicePreviewUILogic> preview(
        new CSlicePreviewUILogic(std::move(surroundings), playLogic));
    // Only possible now, because a weak_ptr needs an object that a shared_ptr already owns. It has
    // to come before the first CreatePlayer, which hands the listener on to the player.
    playLogic->SetListener(preview);
    return preview;
}

CSlicePreviewUILogic::CSlicePreviewUILogic(std::weak_ptr<ISlicePreviewSurroundings> surroundings,
                                           std::shared_ptr<CSlicePreviewPlayLogic> playLogic)
    : surroundings_(std::move(surroundings)), playLogic_(std::move(playLogic)) {}

// Answers can come when the page is gone.
ISlicePreviewSurroundings& CSlicePreviewUILogic::Around() const {
    static ISlicePreviewSurroundings nobody;
    const auto page = surroundings_.lock();
    return page ? *page : nobody;
}

// A player stays in players_ until Task_CloseFilesRet, also after its slice is gone, so that
// closing knows what it still waits for.
PlayHandle CSlicePreviewUILogic::CreatePlayer() { return *players_.insert(playLogic_->CreatePlayer()).first; }

std::pair<const int, CSlicePreviewUILogic::Slice>* CSlicePreviewUILogic::FindSlice(PlayHandle player) {
    const auto found =
        std::ranges::find_if(slices_, [player](const auto& each) { return each.second.player == player; });
    return found == slices_.end() ? nullptr : &*found;
}

// ---- A record and its range ----

void CSlicePreviewUILogic::SelectSliceRecord(ChosenRecord record) {
    // Ends the old preview even if the new record is then refused. Otherwise the state goes
    // straight on to loading, without waiting for the old players. Their answers only take them
    // out of players_.
    StopPreview();
    if (IsTooBig(record.record))
        return Around().ShowNotificationModal(
            GetLangText(L"The file is bigger than 4G.It can not be previewed!"), 0);
    state_ = State::loading;
    source_ = std::move(record);
    record_ = CreatePlayer();
    hasIndex_ = false;
    file_ = chosen_ = {};
    KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_LoadFile, record_, source_.path);
    Around().SetRecordHighlight(source_, true);
    Around().ShowNotification(GetLangText(L"Please choose the slice time range..."), 3000);
}

void CSlicePreviewUILogic::Task_OnLoadFileSuccess(PlayHandle record, int result) {
    // Success needs no step here: the preview goes on when the times and the index arrive.
    if (record == record_ && !result) Fail(GetLangText(L"Open the video file unsuccessfully!"));
}

void CSlicePreviewUILogic::OnPlayTimeInfoChanged(int, std::uint32_t start, std::uint32_t end,
                                                 PlayHandle player) {
    // Only the first times count, as later ones would undo the marks that the user has moved. An
    // end of 0 means that none have come.
    if (player != record_ || file_.end != 0) return;
    if (end == 0 || end < start) return Fail(GetLangText(L"Open the video file unsuccessfully!"));
    file_ = chosen_ = {start, end};
    // If DoPreview was called while the record was loading, the state is already preparing and
    // stays so, and OpenSlices can start at once.
    if (state_ == State::loading) state_ = State::chosen;
    Around().ShowSliceRange(start, end);
    OpenSlices();
}

void CSlicePreviewUILogic::OnFileRefFinished(int, int indexCreated, PlayHandle player) {
    if (player != record_) {
        if (!indexCreated) FailSlice(player);
    } else if (indexCreated) {
        KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_SaveRef, player);
    } else {
        Fail(GetLangText(L"The file index was created failed!"));
    }
}

void CSlicePreviewUILogic::Task_SaveIndexRet(PlayHandle record, int result) {
    if (record != record_) return;
    if (!result) return Fail(GetLangText(L"The file index was created failed!"));
    hasIndex_ = true;
    OpenSlices();
}

void CSlicePreviewUILogic::SetSliceBound(std::uint32_t time, int which) {
    // Marks are taken as they come, even in the wrong order or outside the file, since DoPreview
    // puts them right. Before the times are known they would be overwritten, and once slices are
    // asked for they are fixed.
    if (state_ == State::chosen) (which == 0 ? chosen_.start : chosen_.end) = time;
}

// ---- Slices ----

void CSlicePreviewUILogic::DoPreview() {
    if (state_ == State::idle)
        return Around().ShowNotificationModal(
            GetLangText(L"Select one record in list to slice by right click please..."), 0);
    if (state_ == State::closing)
        return Around().ShowNotificationModal(GetLangText(L"Preview is closing, wait please..."), 0);
    if (IsPreviewing()) {
        std::vector<int> windows = Around().GetWindows();
        std::ranges::sort(windows);
        // The windows were sorted because slices_ lists its keys in ascending order: a layout of
        // 3, 1, 2 equals slices in 1, 2, 3. With the same windows there is nothing to do. With
        // others the slices are made anew, while the record and its index stay.
        if (slices_.empty() || std::ranges::equal(windows, slices_ | std::views::keys)) return;
        Around().SetPlayPauseState(false);
        CloseSlices();
    }
    if (state_ == State::chosen) {
        const auto [start, end] = std::minmax({chosen_.start, chosen_.end});  // marks can pass each other
        if (start > file_.end || end < file_.start)
            return Fail(GetLangText(L"Select wrong time,SlicePreview is Closing!"));
        // In a file from 2:00 to 3:00, marks at 3:10 and 2:30 become the range from 2:30 to 3:00.
        chosen_ = {std::max(start, file_.start), std::min(end, file_.end)};
    }
    state_ = State::preparing;
    OpenSlices();
}

// Slices open once all that they need is there.
void CSlicePreviewUILogic::OpenSlices() {
    // Called whenever one of these conditions may have come true, so their order doesn't matter.
    // The check for slices that exist already keeps a second call from opening them twice.
    if (state_ != State::preparing || !hasIndex_ || file_.end == 0 || !slices_.empty()) return;
    const std::vector<int> windows = Around().GetWindows();
    if (windows.empty()) return;
    // One hour in 4 windows gives starts 900 seconds apart. The division rounds down: 10 seconds
    // in 4 windows start at 0, 2, 4 and 6. If there are more windows than seconds, all begin at
    // the same time. The check above keeps the divisor from being 0.
    const auto length = (chosen_.end - chosen_.start) / static_cast<std::uint32_t>(windows.size());
    std::uint32_t start = chosen_.start;
    for (const int window : windows) {
        const Slice slice{CreatePlayer(), static_cast<int>(slices_.size()), start};
        slices_.emplace(window, slice);
        KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_Preview, slice.player, window, start);
        start += length;
    }
}

void CSlicePreviewUILogic::Task_PreviewRet(PlayHandle slice, int result) {
    if (!result) FailSlice(slice);
}

void CSlicePreviewUILogic::OnSeekSuccess(int, PlayHandle player) {
    auto* const found = FindSlice(player);
    // A slice also seeks when it begins again after the end of the file, and that must not count
    // as its first picture.
    if (!found || found->second.isShown) return;
    found->second.isShown = true;
    Around().SetWindowVideo(found->first, true);
    if (std::ranges::all_of(slices_, [](const auto& each) { return each.second.isShown; }))
        state_ = State::ready;
}

void CSlicePreviewUILogic::OnDDRenderSubWinExFE(PlayHandle player, RENDER_VIDEOINFO picture,
                                                std::shared_ptr<void>, RENDER_VIDEOINFO overview) {
    auto* const found = FindSlice(player);
    if (!found) return;
    found->second.hasPlayed = true;
    Around().ShowPicture(found->first, picture, overview);
}

void CSlicePreviewUILogic::Pause(int resume) {
    const bool plays = resume && state_ == State::ready;
    // Also set when the preview isn't ready, so that a button pressed too early goes back to
    // paused.
    Around().SetPlayPauseState(plays);
    if (state_ != State::ready) return;
    std::vector<PlayHandle> players;
    for (const auto& [window, slice] : slices_) players.push_back(slice.player);
    KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_Pause, players, resume);
}

// A slice that isn't shown yet has looked for its picture in vain.
void CSlicePreviewUILogic::OnFileEnd(int, PlayHandle player) {
    auto* const found = FindSlice(player);
    if (!found) return;
    if (!found->second.isShown) return FailSlice(player);
    // From here to the next picture the slice counts as one that has shown nothing. If the record
    // then turns out to be incomplete, OnRecordIncomplete ends the preview instead of letting it
    // go round.
    found->second.hasPlayed = false;
    KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_FileEnd, player,
                 static_cast<int>(slices_.size()), found->second.number);
}

std::optional<CSlicePreviewUILogic::SliceStart> CSlicePreviewUILogic::GetSliceStart(int window) const {
    const auto found = slices_.find(window);
    if (found == slices_.end()) return {};
    return SliceStart{source_, found->second.start};
}

void CSlicePreviewUILogic::OnPlayPositionChanged(int, std::uint32_t time, PlayHandle player) {
    if (auto* const found = FindSlice(player)) found->second.position = time;
}

std::uint32_t CSlicePreviewUILogic::GetPosition(int window) const {
    const auto found = slices_.find(window);
    return found == slices_.end() ? 0 : found->second.position;
}

void CSlicePreviewUILogic::SnapPicture(int window, const std::wstring& path,
                                       VEXO_MODULE::PM_IMAGE_TYPE type) {
    const auto found = slices_.find(window);
    // Without a slice there is no task to answer, so the failure is told at once.
    if (found == slices_.end()) return Task_SnapPictureRet(0);
    KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_SnapPicture, found->second.player, path,
                 type);
}

void CSlicePreviewUILogic::Task_SnapPictureRet(int result) { Around().OnPictureSaved(result); }

// ---- Its end ----

// The record itself can have players without a slice, too.
void CSlicePreviewUILogic::FailSlice(PlayHandle player) {
    if (player == record_ || FindSlice(player)) Fail(GetLangText(L"Can not enable frame by frame preview."));
}
void CSlicePreviewUILogic::OnShowPasswordBox(PlayHandle player) { FailSlice(player); }
// The end that follows would make each slice begin again, for ever.
void CSlicePreviewUILogic::OnDeviceError(int, PlayHandle player) { FailSlice(player); }
// So it would where nothing can be read; what lacks only its end can go on.
void CSlicePreviewUILogic::OnRecordIncomplete(int, PlayHandle player) {
    const auto* const found = FindSlice(player);
    if (!found || !found->second.hasPlayed) FailSlice(player);
}

void CSlicePreviewUILogic::Task_NotEnoughRomAssigned() {
    // This answer names no player, so the state alone tells whether it comes too late to matter.
    if (state_ != State::idle && state_ != State::closing)
        Fail(GetLangText(L"There is not enough system resource.Preview is failed!"));
}

void CSlicePreviewUILogic::Fail(const wchar_t* text) {
    StopPreview();
    Around().ShowNotificationModal(text, 0);
}

void CSlicePreviewUILogic::CloseSlices() {
    // slices_ is empty before the first player is closed, so FindSlice no longer finds these
    // players and their late events do nothing.
    for (const auto& [window, slice] : std::exchange(slices_, {})) {
        KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_CloseFiles, slice.player);
        Around().SetWindowVideo(window, false);
    }
}

void CSlicePreviewUILogic::StopPreview() {
    if (state_ == State::idle || state_ == State::closing) return;
    state_ = State::closing;
    CloseSlices();
    // The record is closed after its slices, since the play logic drops the index with it. record_
    // becomes 0, so that late answers for the old handle no longer match.
    KW_POST_TASK(ML_PLAY, playLogic_, &CSlicePreviewPlayLogic::Task_CloseFiles, std::exchange(record_, 0));
    Around().HideSliceRange();
    Around().SetRecordHighlight(source_, false);
    Around().SetPlayPauseState(false);
}

void CSlicePreviewUILogic::Task_CloseFilesRet(PlayHandle player, int result) {
    if (players_.erase(player) == 0) return;
    // If another record was chosen or the slices were made anew meanwhile, the state isn't
    // closing, and the end of the old players isn't announced. A player that failed to close is
    // taken out as well, so that the preview can't stay in closing because of it.
    if (state_ == State::closing && players_.empty()) {
        state_ = State::idle;
        Around().OnSlicePreviewClosed();
    }
    if (!result) Around().ShowNotificationModal(GetLangText(L"Slice preview close file failed..."), 0);
}
