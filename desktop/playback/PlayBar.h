#pragma once

#include "desktop/uiframework/KWMenu.h"
#include "desktop/uiframework/KWRadioBox.h"
#include "desktop/uiframework/KWSliderCtrl.h"
#include "desktop/uiframework/KWView.h"

class CKWButton;
class CKWStatic;
class CPlaybackPage;

// Below the video windows: what the user does with all records that play. What the controller refuses it
// explains itself; the bar goes back to what is true.
class CPlayBarEventImp final : public IKWViewEvent,
                               public IKWRadioBoxEvent,
                               public IKWSliderCtrlEvent,
                               public IKWMenuEvent {
public:
    CPlayBarEventImp(void* parent, CPlaybackPage& page);

    CKWView* GetView() const { return view_; }

    // ---- These only show ----

    // While records play, the step buttons go to other records, else to other pictures.
    void SetPlayPauseState(bool playing);
    bool IsReverseChecked() const { return reverse_->GetCheck() != 0; }
    void UncheckReverse() { reverse_->SetCheck(0); }
    bool IsSynPlayChecked() const { return inStep_->GetCheck() != 0; }
    // The speed of the slider; the label tells it from now on.
    float ReadSliderSpeed();
    // Another speed than that of the slider. Only the usual ones have a text.
    void SetSpeedText(float speed);
    // The cut button opens the menu, or shows the marks first.
    void ShowCutMenuButton(bool on);
    void ShowFisheyeButton(bool on);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;
    void KW_OnSliderPos(int id, int position) override;
    void Menu_OnAction(int id) override;
    void Menu_OnCancel() override;

    void OnClose();
    void OnPreviousFrame();
    void OnNextFrame();
    void OnPreviousGroup();
    void OnNextGroup();
    void OnCut();
    void OnCutMenu();
    void OnSlicePreview();
    void OnWatermark();
    void OnFisheye();

    void Play(bool on);
    void PlayBackward();
    void Mute(bool on);
    void Step(int forward, float limit, const wchar_t* tooFast);

    CPlaybackPage& page_;
    CKWRadioBox* reverse_ = nullptr;
    CKWRadioBox* inStep_ = nullptr;
    CKWRadioBox* play_ = nullptr;
    CKWButton* previousFrame_ = nullptr;
    CKWButton* nextFrame_ = nullptr;
    CKWButton* previousGroup_ = nullptr;
    CKWButton* nextGroup_ = nullptr;
    CKWStatic* speedLabel_ = nullptr;
    CKWSliderCtrl* speedSlider_ = nullptr;
    CKWRadioBox* mute_ = nullptr;
    CKWSliderCtrl* volume_ = nullptr;
    CKWButton* cut_ = nullptr;
    CKWButton* cutMenuButton_ = nullptr;
    CKWMenu* cutMenu_ = nullptr;
    CKWButton* fisheye_ = nullptr;
    float speed_ = 1;
    CKWView* const view_;
};
