#pragma once

#include <array>

#include "desktop/uiframework/KWRadioBox.h"
#include "desktop/uiframework/KWView.h"

class CKWVideoWindow;

// Beside the video windows: a button for each number of them. Exactly one is on.
class CLayoutBarEventImp final : public IKWViewEvent, public IKWRadioBoxEvent {
public:
    CLayoutBarEventImp(void* parent, CKWVideoWindow& windows);

    CKWView* GetView() const { return view_; }
    // Shows at least so many windows; with `force` as few of them as there can be.
    void SelectLayoutForCount(int count, bool force);

private:
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;

    CKWVideoWindow& windows_;
    std::array<CKWRadioBox*, 7> buttons_{};
    CKWView* const view_;
};
