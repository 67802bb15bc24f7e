#pragma once

#include "desktop/uiframework/KWView.h"

// All below the tool bar. So far it is the plain ground on which the record browser, the windows and the time
// line will stand.
class CMainPageEventImp final : public IKWViewEvent {
public:
    explicit CMainPageEventImp(void* parent) : view_(CreateKWView(this)) {
        view_->SetBackground(L"bg_monitor.png");
        view_->Create(nullptr, L"MainPage", KW_STYLE_VISIBLE, {0, 0, 400, 300}, parent, 103);
    }

    CKWView* GetView() const { return view_; }

private:
    CKWView* const view_;
};
