#pragma once

#include <cstdint>

#include "desktop/timeline/KWPlayProgressPanel.h"
#include "desktop/uiframework/KWView.h"

class CPlaybackPage;

// The time line below the video windows, with a row for each window that plays. Where the user puts a handle,
// the record of that window goes on.
class CMainTimeLineEventImp final : public IKWViewEvent, public IPlayProgressEvent {
public:
    CMainTimeLineEventImp(void* parent, CPlaybackPage& page);

    CKWView* GetView() const { return view_; }
    CKWPlayProgressPanel& GetPlayProgressPanel() const { return *panel_; }
    // Adds the row of a window or changes its times.
    void SetChannelRecord(int window, std::uint32_t start, std::uint32_t end);

private:
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void OnPositionChanged(unsigned id, int window, int segment, int time, VIDEOCUT_TYPE cut,
                           bool moving) override;
    void OnSetHighlight(unsigned id, int window) override;

    CPlaybackPage& page_;
    CKWPlayProgressPanel* panel_ = nullptr;
    CKWView* const view_;
};
