#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/records/ChosenRecord.h"

class CSlicePreviewPlayLogic;
class ISlicePreviewSurroundings;
namespace VEXO_MODULE {
class CPlayModule;
}

// The slice preview: the user chooses a record and a range of its time, and each window of the layout shows
// the record from its own slice of that range on. An hour is seen at a glance.
//
//   preview_ = CSlicePreviewUILogic::CreateInstance(weak_from_this(), VEXO_MODULE::CreatePlayModule());
//   preview_->SelectSliceRecord(record);  // nothing else may play
//   preview_->DoPreview();
//   preview_->Pause(1);
//
// Times are seconds since 1970. It belongs to the GUI thread. What is asked at the wrong moment does nothing.
class CSlicePreviewUILogic final : public IPlayObjectListener {
public:
    static std::shared_ptr<CSlicePreviewUILogic> CreateInstance(
        std::weak_ptr<ISlicePreviewSurroundings> surroundings,
        std::shared_ptr<VEXO_MODULE::CPlayModule> module);

    // ---- What it does now ----

    // A record is chosen, and not all its slices are shown yet.
    bool HasSliceRecord() const { return state_ >= State::loading && state_ <= State::preparing; }
    // Slices are shown, or about to be.
    bool IsPreviewing() const { return state_ == State::preparing || state_ == State::ready; }
    // Also while the last of them is being closed.
    bool HasPlayers() const { return !players_.empty(); }

    // ---- What the user does ----

    // Takes the place of the record before.
    void SelectSliceRecord(ChosenRecord record);
    // The start (0) or the end (1) of the range.
    void SetSliceBound(std::uint32_t time, int which);
    // Once more when the layout has other windows than those with a slice.
    void DoPreview();
    // All slices play on (1) or pause (0). At the end of the record each goes on from its share of it.
    void Pause(int resume);
    struct SliceStart {
        ChosenRecord record;
        std::uint32_t time;
    };
    // None for a window without a slice.
    std::optional<SliceStart> GetSliceStart(int window) const;
    // Where play is in the slice of a window; 0 for a window without one.
    std::uint32_t GetPosition(int window) const;
    // What its window shows becomes a file. OnPictureSaved follows.
    void SnapPicture(int window, const std::wstring& path, VEXO_MODULE::PM_IMAGE_TYPE type);
    // At any moment. OnSlicePreviewClosed follows once, if there was a record.
    void StopPreview();

    // ---- Answers and events of the players ----

    void Task_OnLoadFileSuccess(PlayHandle record, int result);
    void Task_SaveIndexRet(PlayHandle record, int result);
    void Task_PreviewRet(PlayHandle slice, int result);
    void Task_SnapPictureRet(int result);
    void Task_CloseFilesRet(PlayHandle player, int result);
    void Task_NotEnoughRomAssigned();
    void OnPlayTimeInfoChanged(int window, std::uint32_t start, std::uint32_t end,
                               PlayHandle player) override;
    void OnFileRefFinished(int window, int indexCreated, PlayHandle player) override;
    void OnSeekSuccess(int window, PlayHandle player) override;
    void OnPlayPositionChanged(int window, std::uint32_t time, PlayHandle player) override;
    void OnFileEnd(int window, PlayHandle player) override;
    void OnShowPasswordBox(PlayHandle player) override;
    void OnDeviceError(int window, PlayHandle player) override;
    void OnRecordIncomplete(int window, PlayHandle player) override;
    void OnDDRenderSubWinExFE(PlayHandle player, RENDER_VIDEOINFO picture, std::shared_ptr<void> token,
                              RENDER_VIDEOINFO overview) override;

private:
    // In the order in which a preview goes through them; closing ends all.
    enum class State {
        idle,
        loading,    // the record hasn't told its times
        chosen,     // the user may move the marks
        preparing,  // the button was pressed: waits for the index, then for the picture of each slice
        ready,
        closing
    };
    struct Slice {
        PlayHandle player;
        int number;
        std::uint32_t start;
        std::uint32_t position = start;
        bool isShown = false;
        bool hasPlayed = false;  // since it began, the first time or again
    };
    struct Range {
        std::uint32_t start = 0, end = 0;
    };

    CSlicePreviewUILogic(std::weak_ptr<ISlicePreviewSurroundings> surroundings,
                         std::shared_ptr<CSlicePreviewPlayLogic> playLogic);

    ISlicePreviewSurroundings& Around() const;
    PlayHandle CreatePlayer();
    // The window and slice of this player, or null.
    std::pair<const int, Slice>* FindSlice(PlayHandle player);
    void OpenSlices();
    void CloseSlices();
    void FailSlice(PlayHandle player);
    void Fail(const wchar_t* text);

    const std::weak_ptr<ISlicePreviewSurroundings> surroundings_;
    const std::shared_ptr<CSlicePreviewPlayLogic> playLogic_;

    State state_ = State::idle;
    std::set<PlayHandle> players_;  // all that aren't closed yet, also those of records before
    ChosenRecord source_;
    PlayHandle record_ = 0;
    bool hasIndex_ = false;
    Range file_, chosen_;
    std::map<int, Slice> slices_;  // by their windows
};
