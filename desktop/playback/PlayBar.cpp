/*
 * Builds the bar of play controls and turns what the user does there into calls to the play logic,
 * the slice preview, the watermark dialog and the fisheye box. Push buttons arrive through the
 * message map, radio boxes through RADIO_OnClicked, sliders through KW_OnSliderPos and the cut
 * menu through Menu_OnAction. While slices are previewed, most radio boxes are set back and the
 * speed slider stays at normal. The speed in speed_ is shared: the slider and SetSpeedText both
 * write it, and stepping by single frames checks it.
 */
#include "desktop/playback/PlayBar.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "desktop/base/LangText.h"
#include "desktop/playback/FisheyeModeDlg.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/uiframework/KWControlTable.h"
#include "desktop/watermark/WatermarkDlg.h"

namespace {

// Numbers run on from 451 to 462 for kInStep and start again at 464, so a new entry in the middle
// shifts those behind it.
enum : int {
    kPreviousGroup = 451,
    kReverse,
    kPlay,
    kNextGroup,
    kPreviousFrame,
    kNextFrame,
    kMute,
    kSpeed,
    kVolume,
    kCut,
    kClose,
    kInStep,
    kSlicePreview = 464,
    kWatermark,
    kCutMenu,
    kFisheye = 1201
};
enum : int { kSingleChannel = 125, kAllChannels };  // of the cut menu

// The position of the speed slider is the index into this table, so order and length matter:
// position 3 is 1/8X and position 12 is 64X.
constexpr struct {
    const wchar_t* text;
    float value;
} kSpeeds[] = {{L"1/64X", 1 / 64.f}, {L"1/32X", 1 / 32.f}, {L"1/16X", 1 / 16.f}, {L"1/8X", 1 / 8.f},
               {L"1/4X", 1 / 4.f},   {L"1/2X", 1 / 2.f},   {L"1X", 1},           {L"2X", 2},
               {L"4X", 4},           {L"8X", 8},           {L"16X", 16},         {L"32X", 32},
               {L"64X", 64}};
// Six fractions stand before 1X, which puts it at index 6. It must move along if a slower speed is
// added.
constexpr int kNormalSpeed = 6;

constexpr ImageRadioBox kReverseLook{L"back_press.png", L"back_press.png", L"back_press.png",
                                     L"back_nor.png",   L"back_hover.png", L"back_nor.png",
                                     L"back_dis.png",   L"back_dis.png"};
constexpr ImageRadioBox kInStepLook{L"syn_press.png", L"syn_press.png", L"syn_press.png", L"syn_nor.png",
                                    L"syn_nor.png",   L"syn_nor.png",   L"back_dis.png",  L"back_dis.png"};
// The box is on while records play, and then shows the pause picture: it tells what a click will
// do, not what is going on.
constexpr ImageRadioBox kPlayLook{L"pause_nor.png", L"pause_nor.png",  L"pause_hover.png", L"play_nor.png",
                                  L"play_nor.png",  L"play_hover.png", L"pause_nor.png",   L"play_nor.png"};
constexpr ImageRadioBox kMuteLook{L"btn_silencenor.png", L"btn_silencehover.png", L"btn_silencedown.png",
                                  L"btn_volumenor.png",  L"btn_volumehover.png",  L"btn_volumedown.png",
                                  L"btn_silencedis.png", L"btn_volumedis.png"};
constexpr ImageSliderStyle kSpeedLook{L"slider_speed.png", L"0,0,115,20",  L"115,0,115,20", L"230,0,20,20",
                                      L"250,0,20,20",      L"270,0,20,20", L"290,0,20,20"};
constexpr ImageSliderStyle kVolumeLook{L"slider_volume.png", L"0,0,80,20",   L"80,0,80,20", L"160,0,20,20",
                                       L"180,0,20,20",       L"200,0,20,20", L"220,0,20,20"};

}  // namespace

CPlayBarEventImp::CPlayBarEventImp(void* parent, CPlayManagerUILogic& controller,
                                   CSlicePreviewUILogic& slicePreview, CWatermarkDlg& watermark,
                                   CFisheyeModeDlgEventImp& fisheyeModes, IPlaybackSurroundings& page)
    : controller_(controller),
      slicePreview_(slicePreview),
      watermark_(watermark),
      fisheyeModes_(fisheyeModes),
      page_(page),
      view_(CreateKWView(this)) {
    view_->SetBackground(L"bg_monitor.png");
    view_->Create(nullptr, L"PlayBar", KW_STYLE_VISIBLE, {0, 0, 1000, 55}, parent, 101);
}

const KW_MSGMAP* CPlayBarEventImp::GetKWMessageMap() const {
    using Self = CPlayBarEventImp;
    // Holds push buttons alone; radio boxes and sliders have handlers of their own. The empty
    // entry marks the end and must stay last.
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&Self::OnPreviousFrame>(kPreviousFrame),
                                        KWOnCommand<&Self::OnNextFrame>(kNextFrame),
                                        KWOnCommand<&Self::OnPreviousGroup>(kPreviousGroup),
                                        KWOnCommand<&Self::OnNextGroup>(kNextGroup),
                                        KWOnCommand<&Self::OnCut>(kCut),
                                        KWOnCommand<&Self::OnCutMenu>(kCutMenu),
                                        KWOnCommand<&Self::OnClose>(kClose),
                                        KWOnCommand<&Self::OnSlicePreview>(kSlicePreview),
                                        KWOnCommand<&Self::OnWatermark>(kWatermark),
                                        KWOnCommand<&Self::OnFisheye>(kFisheye),
                                        {}};
    return map;
}

int CPlayBarEventImp::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE, hidden = 0;
    constexpr unsigned centred = 0x25;
    using Self = CPlayBarEventImp;
    // Three pairs share one place: previous frame and previous group, next frame and next group,
    // and the two cut buttons. At most one of a pair may be visible, which SetPlayPauseState and
    // ShowCutMenuButton see to.
    static constexpr KWControlRow controls[] = {
        KWRow<CKWPictureCtrl>(-1, {40, 13, 420, 46}, shown, L"", L"bg_playbar.png"),
        KWRow<&Self::reverse_>(kReverse, {43, 14, 73, 44}, shown, L"", kReverseLook,
                               {.toolTip = L"Play Back"}),
        KWRow<&Self::inStep_>(kInStep, {76, 14, 106, 44}, shown, L"", kInStepLook, {.toolTip = L"Sync Play"}),
        KWRow<&Self::play_>(kPlay, {109, 0, 167, 58}, shown, L"", kPlayLook, {.toolTip = L"Play"}),
        KWRow<CKWButton>(
            kClose, {170, 14, 200, 44}, shown, L"",
            ImageButtonStyle{L"stop_nor.png", L"stop_hover.png", L"stop_press.png", L"stop_dis.png"},
            {.toolTip = L"Close"}),
        KWRow<&Self::previousFrame_>(kPreviousFrame, {203, 14, 233, 44}, hidden, L"",
                                     ImageButtonStyle{L"previousframe_nor.png", L"previousframe_hover.png",
                                                      L"previousframe_press.png", L"previousframe_dis.png"},
                                     {.toolTip = L"Previous Frame"}),
        KWRow<&Self::previousGroup_>(kPreviousGroup, {203, 14, 233, 44}, hidden, L"",
                                     ImageButtonStyle{L"previousgroup_nor.png", L"previousgroup_hover.png",
                                                      L"previousgroup_press.png", L"previousgroup_dis.png"},
                                     {.toolTip = L"Previous Group"}),
        KWRow<&Self::nextFrame_>(kNextFrame, {236, 14, 266, 44}, hidden, L"",
                                 ImageButtonStyle{L"nextframe_nor.png", L"nextframe_hover.png",
                                                  L"nextframe_press.png", L"nextframe_dis.png"},
                                 {.toolTip = L"Next Frame"}),
        KWRow<&Self::nextGroup_>(kNextGroup, {236, 14, 266, 44}, hidden, L"",
                                 ImageButtonStyle{L"nextgroup_nor.png", L"nextgroup_hover.png",
                                                  L"nextgroup_press.png", L"nextgroup_dis.png"},
                                 {.toolTip = L"Next Group"}),
        KWRow<&Self::speedLabel_>(-1, {269, 15, 299, 45}, shown, L"", {}, {.textAlign = centred}),
        KWRow<&Self::speedSlider_>(kSpeed, {304, 20, 420, 40}, shown, L"", kSpeedLook, {.toolTip = L"Speed"}),
        KWRow<CKWPictureCtrl>(-1, {422, 13, 542, 46}, shown, L"", L"bg_volume.png"),
        KWRow<&Self::mute_>(kMute, {425, 14, 455, 44}, shown, L"", kMuteLook, {.toolTip = L"Mute"}),
        KWRow<&Self::volume_>(kVolume, {455, 20, 535, 40}, shown, L"", kVolumeLook, {.toolTip = L"Volume"}),
        KWRow<CKWPictureCtrl>(-1, {544, 13, 649, 46}, shown, L"", L"bg_volume.png"),
        KWRow<&Self::cut_>(kCut, {550, 14, 580, 44}, shown, L"",
                           ImageButtonStyle{L"cut_nor.png", L"cut_hov.png", L"cut_nor.png", L"cut_nor.png"},
                           {.toolTip = L"Cut: show the marks"}),
        KWRow<&Self::cutMenuButton_>(
            kCutMenu, {550, 14, 580, 44}, hidden, L"",
            ImageButtonStyle{L"cut_press.png", L"cut_hov.png", L"cut_press.png", L"cut_press.png"},
            {.toolTip = L"Cut: save what is marked"}),
        KWRow<CKWButton>(kSlicePreview, {583, 14, 613, 44}, shown, L"",
                         ImageButtonStyle{L"cuttoscan_nor.png", L"cuttoscan_hover.png",
                                          L"cuttoscan_press.png", L"cuttoscan_dis.png"},
                         {.toolTip = L"SlicePreview"}),
        KWRow<CKWButton>(kWatermark, {616, 14, 646, 44}, shown, L"",
                         ImageButtonStyle{L"watermark_nor.png", L"watermark_hover.png", L"watermark_down.png",
                                          L"watermark_dis.png"},
                         {.toolTip = L"WaterMark"}),
        KWRow<&Self::fisheye_>(
            kFisheye, {2, 13, 33, 44}, hidden, L"",
            ImageButtonStyle{L"FishEye/btn_fisheyenor.png", L"FishEye/btn_fisheyenor.png",
                             L"FishEye/btn_fisheyeover.png", L"FishEye/btn_fisheyedis.png"},
            {.toolTip = L"Fish-Eye"}),
    };
    CreateKWControls(*this, GetUIWnd(), controls);
    speedSlider_->SetTooltipEnable(0);
    // Thirteen speeds give the range 0 to 12, so that a position can be used as an index without a
    // check.
    speedSlider_->SetRange(0, static_cast<int>(std::size(kSpeeds)) - 1, 0);
    speedSlider_->SetPos(kNormalSpeed);
    // Called for its effects: it fills the label and speed_ from the position just set.
    ReadSliderSpeed();
    volume_->SetRange(0, 100, 0);
    volume_->SetPos(50);
    // Both pairs of step buttons were created hidden; this shows those for single frames, as
    // nothing plays yet.
    SetPlayPauseState(false);

    cutMenu_ = CreateKWMenu(this);
    cutMenu_->Create(0, {}, GetUIWnd(), 0);
    cutMenu_->AddAction(GetLangText(L"SingleChannel"), kSingleChannel);
    cutMenu_->AddSeparator();
    cutMenu_->AddAction(GetLangText(L"AllChannel"), kAllChannels);
    return 1;
}

// ---- What it shows ----

void CPlayBarEventImp::SetPlayPauseState(bool playing) {
    // Single frames can be stepped while play stands still, and groups of records while it runs,
    // so the two pairs change places with the state.
    play_->SetCheck(playing);
    play_->SetToolTipText(playing ? GetLangText(L"Pause") : GetLangText(L"Play"));
    previousFrame_->ShowWindow(!playing);
    nextFrame_->ShowWindow(!playing);
    previousGroup_->ShowWindow(playing);
    nextGroup_->ShowWindow(playing);
}

float CPlayBarEventImp::ReadSliderSpeed() {
    // Besides returning the speed, this updates the label and speed_, so callers need not do so.
    // Position 8 gives 4X and the value 4.
    const auto& [text, value] = kSpeeds[speedSlider_->GetPos()];
    speedLabel_->SetStaticText(text);
    return speed_ = value;
}

void CPlayBarEventImp::SetSpeedText(float speed) {
    // Here a small negative number is a fraction: -2 shows 1/2X and -4 shows 1/4X, while -50 and
    // beyond keep their minus. These values differ from those of the slider, where 1/2X is 0.5.
    static constexpr struct {
        float speed;
        const wchar_t* text;
    } kTexts[] = {{1, L"1X"},       {2, L"2X"},     {4, L"4X"},     {6, L"6X"},     {8, L"8X"},
                  {50, L"50X"},     {100, L"100X"}, {200, L"200X"}, {-50, L"-50X"}, {-100, L"-100X"},
                  {-200, L"-200X"}, {-2, L"1/2X"},  {-4, L"1/4X"},  {-6, L"1/6X"},  {-8, L"1/8"}};
    const auto* const found = std::ranges::find(kTexts, speed, [](const auto& each) { return each.speed; });
    // A speed without a text empties the label, but is still kept in speed_ for the check in Step.
    speedLabel_->SetStaticText(found == std::end(kTexts) ? L"" : found->text);
    speed_ = speed;
}

// An open menu was meant for the records before.
void CPlayBarEventImp::ShowCutMenuButton(bool on) {
    cutMenu_->Close();
    // The new one comes first: it takes over the focus of the other.
    (on ? cutMenuButton_ : cut_)->ShowWindow(1);
    (on ? cut_ : cutMenuButton_)->ShowWindow(0);
}

void CPlayBarEventImp::ShowFisheyeButton(bool on) {
    fisheye_->ShowWindow(on);
    // The box hangs above this button and would otherwise stay open without it.
    if (!on) fisheyeModes_.Hide();
}

// ---- What the user does ----

void CPlayBarEventImp::RADIO_OnClicked(int checked, int id, tagPOINT) {
    if (slicePreview_.IsPreviewing()) {
        // Slices know nothing but pause.
        if (id == kPlay) return slicePreview_.Pause(checked);
        // The box has already changed by the click, so it is set back to what it was. An id that
        // is neither reverse nor mute is taken as the box for playing in step.
        return (id == kReverse ? reverse_ : id == kMute ? mute_ : inStep_)->SetCheck(!checked);
    }
    switch (id) {
        case kReverse:
            if (checked)
                PlayBackward();
            else
                controller_.SetPlayDirection(1);
            break;
        case kPlay:
            Play(checked);
            break;
        case kMute:
            Mute(checked);
            break;
        case kInStep:
            controller_.SetSynPlay(checked);
            // Going in step begins paused, and the user starts all windows together. Leaving it
            // does not touch play.
            if (checked) Play(false);
            break;
        default:
            break;
    }
}

void CPlayBarEventImp::Play(bool on) {
    // The button is put right before the notice appears, so that it does not offer a pause while
    // nothing plays.
    SetPlayPauseState(on && !controller_.IsAtRest());
    if (on && controller_.IsAtRest())
        return page_.ShowNotificationModal(GetLangText(L"No record played..."), 0);
    // Pause takes the opposite of on. The direction is sent only when play goes on, after the
    // pause has been lifted, and follows the reverse button as it stands then.
    controller_.Pause(!on);
    if (!on) return;
    if (IsReverseChecked())
        PlayBackward();
    else
        controller_.SetPlayDirection(1);
}

// A refusal waits for its reader. Meanwhile the button tells that records play forward.
void CPlayBarEventImp::PlayBackward() {
    reverse_->SetCheck(0);
    // An answer of 0 means that the play logic has accepted the direction; with any other the
    // button stays off.
    if (controller_.SetPlayDirection(0) == 0) reverse_->SetCheck(1);
}

// Also called by the volume slider, so it sets the box itself and does not count on a click having
// done so.
void CPlayBarEventImp::Mute(bool on) {
    mute_->SetCheck(on);
    mute_->SetToolTipText(on ? GetLangText(L"Unmute") : GetLangText(L"Mute"));
    controller_.MutePlay(on);
}

// Slices have one speed. What is played on from one of them takes that of the slider.
void CPlayBarEventImp::KeepSliceSpeed() {
    speedSlider_->SetPos(kNormalSpeed);
    ReadSliderSpeed();
}

void CPlayBarEventImp::KW_OnSliderPos(int id, int position) {
    // The slider jumps back to 1X during a preview, and the play logic hears nothing of it.
    if (id == kSpeed && slicePreview_.IsPreviewing()) return KeepSliceSpeed();
    if (id == kSpeed) return controller_.SetPlaySpeed(ReadSliderSpeed());
    const bool isSilent = position == 0;
    // Position 0 counts as mute. Sliding from 50 to 0 mutes, from 0 to 30 brings the sound back,
    // and from 30 to 40 changes the volume alone. Raising the slider also ends a mute set by the
    // button.
    if (isSilent != (mute_->GetCheck() != 0)) Mute(isSilent);
    controller_.SetPlayVolume(position, page_.GetPlaybackWindows().GetFocusWindow());
}

void CPlayBarEventImp::OnPreviousFrame() {
    // The limit itself is refused: at 16X there is no step back, at 8X there is.
    Step(0, 16, GetLangText(L"Can not step play while fast playing upon 16x speed!"));
}
void CPlayBarEventImp::OnNextFrame() {
    // The slider ends at 64X, so this limit can be met only by a speed that came through
    // SetSpeedText.
    Step(1, 200, GetLangText(L"Can not step play while fast playing upon 200x speed!"));
}

void CPlayBarEventImp::Step(int forward, float limit, const wchar_t* tooFast) {
    // During a change speed_ may not be what the records really play at, so this is asked before
    // the limit is checked.
    if (controller_.IsSpeedChanging())
        page_.ShowNotificationModal(GetLangText(L"Changing speed now, please wait..."), 0);
    else if (std::abs(speed_) >= limit)
        page_.ShowNotificationModal(tooFast, 0);
    else
        controller_.OneStepPlay(forward);
}

void CPlayBarEventImp::OnPreviousGroup() { controller_.PlayAdjacentRecords(IsSynPlayChecked(), 0); }
void CPlayBarEventImp::OnNextGroup() { controller_.PlayAdjacentRecords(IsSynPlayChecked(), 1); }
void CPlayBarEventImp::OnSlicePreview() {
    slicePreview_.DoPreview();
    // A preview may fail to start. The slider is set to normal only if one is running, so that the
    // user's speed is not lost for nothing.
    if (slicePreview_.IsPreviewing()) KeepSliceSpeed();
}

void CPlayBarEventImp::OnWatermark() {
    std::vector<ChosenRecord> records = controller_.GetPlayingRecords();
    const auto isAvi = [](const ChosenRecord& each) { return each.record.fileKind == VEXO_OBJECT_AVI; };
    // This also holds for an empty list, so one test covers both halves of the message. A single
    // record of another kind is enough to go on, and then the whole list is handed over, AVI files
    // included.
    if (std::ranges::all_of(records, isAvi))
        return page_.ShowNotificationModal(
            GetLangText(L"No record played or this format is not supported..."), 0);
    watermark_.SetRecordList(std::move(records));
    watermark_.Open(GetUIWnd());
}

void CPlayBarEventImp::OnFisheye() {
    tagRECT button;
    fisheye_->GetBTNWindowRect(&button);
    fisheyeModes_.Toggle(button);
}

void CPlayBarEventImp::OnClose() {
    // The preview ends first, so that it does not go on over channels that are being closed.
    slicePreview_.StopPreview();
    controller_.CloseAllChannel();
}
// The first of two steps: this asks for the marks, and the button that replaces it opens the menu
// for saving.
void CPlayBarEventImp::OnCut() { controller_.GetTakeAlong().SelectCutTimeRange(); }

void CPlayBarEventImp::OnCutMenu() {
    tagRECT button;
    cutMenuButton_->GetBTNWindowRect(&button);
    // Placed by the button's right edge and a little above its top: with the edge at 580 and the
    // top at 700, the menu is asked for at 460, 695.
    cutMenu_->Popup(button.right - 120, button.top - 5);
}
// The menu has two actions, so whatever is not the single channel means all of them.
void CPlayBarEventImp::Menu_OnAction(int id) { controller_.GetTakeAlong().CutRecord(id == kSingleChannel); }

// Leaving the menu without a choice gives up the cut, and the marks go away with it.
void CPlayBarEventImp::Menu_OnCancel() { controller_.GetTakeAlong().HideCutMarks(); }
