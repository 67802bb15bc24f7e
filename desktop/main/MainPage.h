#pragma once

#include <memory>

#include "desktop/main/Playback.h"
#include "desktop/uiframework/KWView.h"

// All below the tool bar: the record browser, and on its right the playback page.
class CMainPageEventImp final : public IKWViewEvent {
public:
    explicit CMainPageEventImp(CMainFrameEventImp& frame);

    CKWView* GetView() const { return view_; }
    CPlayback& GetPlayback() const { return *playback_; }

private:
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;

    const std::shared_ptr<CPlayback> playback_;
    CKWView* const view_;
};
