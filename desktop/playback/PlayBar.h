#pragma once

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/uiframework/KWMenu.h"
#include "desktop/uiframework/KWRadioBox.h"
#include "desktop/uiframework/KWSliderCtrl.h"
#include "desktop/uiframework/KWView.h"

class CFisheyeModeDlgEventImp;
class CKWButton;
class CKWStatic;
class CPlayManagerUILogic;
class CSlicePreviewUILogic;
class CWatermarkDlg;

// Below the video windows: what the user does with all records that play. What the controller refuses it
// explains itself; the bar goes back to what is true.
class CPlayBarEventImp final : public IKWViewEvent,
                               public IKWRadioBoxEvent,
                               public IKWSliderCtrlEvent,
                               public IKWMenuEvent,
                               public IPlaybackBar {
public:
    // All must outlive it.
    CPlayBarEventImp(void* parent, CPlayManagerUILogic& controller, CSlicePreviewUILogic& slicePreview,
                     CWatermarkDlg& watermark, CFisheyeModeDlgEventImp& fisheyeModes,
                     IPlaybackSurroundings& page);

    CKWView* GetView() const { return view_; }

    // While records play, the step buttons go to other records, else to other pictures.
    void SetPlayPauseState(bool playing) override;
    bool IsReverseChecked() const override { return reverse_->GetCheck() != 0; }
    void UncheckReverse() override { reverse_->SetCheck(0); }
    // The speed of the slider; the label tells it from now on.
    float ReadSliderSpeed() override;
    void ShowNormalSpeed() override { SetSpeedText(1); }
    void ShowFisheyeButton(bool on) override;
    void ShowCutMenuButton(bool on) override;

    bool IsSynPlayChecked() const { return inStep_->GetCheck() != 0; }
    // Another speed than that of the slider. Only the usual ones have a text.
    void SetSpeedText(float speed);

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
    void KeepSliceSpeed();
    void Step(int forward, float limit, const wchar_t* tooFast);

    CPlayManagerUILogic& controller_;
    CSlicePreviewUILogic& slicePreview_;
    CWatermarkDlg& watermark_;
    CFisheyeModeDlgEventImp& fisheyeModes_;
    IPlaybackSurroundings& page_;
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
