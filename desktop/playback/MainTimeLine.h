#pragma once

#include <cstdint>

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/timeline/KWPlayProgressPanel.h"
#include "desktop/uiframework/KWView.h"

class CPlayManagerUILogic;
class CSlicePreviewUILogic;

// The time line below the video windows, with a row for each window that plays. Where the user puts a handle,
// the record of that window goes on.
class CMainTimeLineEventImp final : public IKWViewEvent, public IPlayProgressEvent, public IPlaybackTimeLine {
public:
    // All must outlive it. The page tells which window is chosen, and chooses another.
    CMainTimeLineEventImp(void* parent, CPlayManagerUILogic& controller, CSlicePreviewUILogic& slicePreview,
                          IPlaybackSurroundings& page);

    CKWView* GetView() const { return view_; }
    CKWPlayProgressPanel& GetPlayProgressPanel() const { return *panel_; }
    // Another window was chosen.
    void ShowFocus(int window);

    void SetChannelRecord(int window, const RecordRow& record, std::uint32_t start,
                          std::uint32_t end) override;
    void RemoveChannel(int window) override;
    void ShowTime(int window, std::uint32_t time) override;
    void SetPosition(int window, std::uint32_t time) override;
    std::uint32_t GetPosition(int window) const override;
    void ShowCommonPosition(bool on) override;
    void ShowCutMarks(bool on) override;
    void SetCutMark(int which, std::uint32_t time) override;

private:
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void OnPositionChanged(unsigned id, int window, int segment, int time, VIDEOCUT_TYPE cut,
                           bool moving) override;
    void OnSetHighlight(unsigned id, int window) override;

    CPlayManagerUILogic& controller_;
    CSlicePreviewUILogic& slicePreview_;
    IPlaybackSurroundings& page_;
    CKWPlayProgressPanel* panel_ = nullptr;
    CKWView* const view_;
};
