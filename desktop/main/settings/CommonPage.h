#pragma once

#include "desktop/uiframework/KWControls.h"

// Where snapshots and records go, what records become, the lines over the video and the index files.
class CCommonPage final : public IKWViewEvent,
                          public IKWEditCtrlEvent,
                          public IKWComboBoxEvent,
                          public IKWCheckBoxEvent,
                          public IKWRadioBoxEvent,
                          public IKWButtonEvent {
public:
    static constexpr int kHeight = 608;

    explicit CCommonPage(void* parent);

    CKWView* GetView() const { return view_; }

private:
    // Which control stands for which setting. One that isn't listed changes none.
    struct Settings;

    int OnCreate() override;
    void edit_FocusOutEvent(unsigned id, wchar_t* text) override;
    void SelectChanged(int id, int index) override;
    void Check_OnCheckStateChanged(int id, int checked) override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;
    void BTN_OnClicked(int id) override;

    CKWView* const view_;
    CKWEditCtrl* snapshots_ = nullptr;
    CKWEditCtrl* videos_ = nullptr;
    CKWButton* browseSnapshots_ = nullptr;
    CKWButton* browseVideos_ = nullptr;
    CKWCheckBox* useVideoPath_ = nullptr;
    CKWComboBox* format_ = nullptr;
    CKWRadioBox* rules_ = nullptr;
    CKWRadioBox* alarms_ = nullptr;
    CKWRadioBox* tracks_ = nullptr;
    CKWRadioBox* cleanIndex_ = nullptr;
};
