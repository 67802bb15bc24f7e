/*
 * Shows a small box of radio buttons above a button of the playback window, for choosing the
 * camera's mount and the views made from its picture. The tables tie each button id to its mount,
 * calibration, picture and tooltip, so a click is resolved by looking up its id and ends in
 * ApplyMode, which hands the result to CFisheyeControl. The boxes are made once in
 * Dlg_OnInitDialog; after that a change of mount only lays out and shows other ones. Toggle opens
 * and closes the box, and it also closes by itself some time after the mouse has left.
 */
#include "desktop/playback/FisheyeModeDlg.h"

#include <QCursor>
#include <algorithm>
#include <iterator>
#include <string>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/playback/FisheyeControl.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

using namespace VEXO_MODULE;

constexpr int kWidth = 220, kHeight = 145;
constexpr unsigned kMouseIsOut = 1;  // a timer
constexpr int kTop = 1202, kSide = 1203, kFloor = 1204;

// The ids double as keys: kModes refers to a mount by its id, and RADIO_OnClicked tells a mount
// from a mode by whether the id is found here.
constexpr struct Mount {
    int id;
    FISHEYE_MOUNTMODE value;
    const wchar_t* picture;
    const wchar_t* toolTip;
    int y;
} kMounts[] = {{kTop, FISHEYE_MOUNT_TOP, L"topmount", LangKey(L"Camera on the ceiling"), 5},
               {kSide, FISHEYE_MOUNT_SIDE, L"sidemount", LangKey(L"Camera on a wall"), 51},
               {kFloor, FISHEYE_MOUNT_FLOOR, L"floormount", LangKey(L"Camera on the floor"), 97}};

// In their order; the first one of each mount is the round picture.
constexpr struct Mode {
    int id;
    int mount;
    // The number in the name of the picture file. Ceiling and floor share pictures where they
    // offer the same views, such as 1 for calibration 4.
    int picture;
    int calibration;
} kModes[] = {
    {1205, kTop, 0, 1},    {1206, kTop, 1, 4},    {1207, kTop, 2, 5},    {1208, kTop, 3, 19},
    {1209, kTop, 4, 9},    {1210, kTop, 5, 7},    {1211, kTop, 6, 21},   {1212, kTop, 7, 10},
    {1213, kTop, 8, 12},   {1214, kTop, 9, 13},   {1215, kSide, 0, 1},   {1216, kSide, 11, 3},
    {1217, kSide, 12, 8},  {1218, kSide, 13, 21}, {1219, kSide, 14, 11}, {1220, kSide, 15, 14},
    {1221, kFloor, 0, 1},  {1222, kFloor, 1, 4},  {1223, kFloor, 2, 5},  {1224, kFloor, 5, 7},
    {1225, kFloor, 6, 21}, {1226, kFloor, 7, 10}, {1227, kFloor, 8, 12}, {1228, kFloor, 9, 13},
};

// The views of each calibration.
constexpr struct Views {
    // Each calibration in kModes needs a row here, because the tooltip lookup uses what it finds
    // without checking for the end.
    int calibration;
    const wchar_t* toolTip;
} kViews[] = {{1, LangKey(L"Round picture, as recorded")},
              {3, LangKey(L"Panorama")},
              {4, LangKey(L"Panorama")},
              {5, LangKey(L"Panorama in two halves")},
              {7, LangKey(L"4 flat views")},
              {8, LangKey(L"4 flat views")},
              {9, LangKey(L"2 flat views")},
              {10, LangKey(L"Panorama and 3 flat views")},
              {11, LangKey(L"Panorama and 3 flat views")},
              {12, LangKey(L"Panorama and 4 flat views")},
              {13, LangKey(L"9 flat views")},
              {14, LangKey(L"Panorama and 8 flat views")},
              {19, LangKey(L"1 flat view")},
              {21, LangKey(L"Panorama and 2 flat views")}};

}  // namespace

CFisheyeModeDlgEventImp::CFisheyeModeDlgEventImp(void* window, CFisheyeControl& fisheye)
    : fisheye_(fisheye), mount_(kTop), mode_(kModes[0].id), dialog_(CreateKWDialog(this, window, 0)) {
    DialogStyle style = DialogFrame::flat(L"bg_monitor.png");
    dialog_->SetSkin(&style);
    dialog_->Create(L"", nullptr);
    dialog_->ShowWindow(0);
    dialog_->MoveWindow(0, 0, kWidth, kHeight);
}

CFisheyeModeDlgEventImp::~CFisheyeModeDlgEventImp() {
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

void CFisheyeModeDlgEventImp::AddBox(int id, const tagRECT& place, const std::wstring& picture,
                                     const wchar_t* toolTip) {
    const std::wstring on = L"FishEye/radio_" + picture + L"_check.png";
    const std::wstring off = L"FishEye/radio_" + picture + L"_uncheck.png";
    ImageRadioBox look{on.c_str(),  on.c_str(),  on.c_str(), off.c_str(),
                       off.c_str(), off.c_str(), on.c_str(), off.c_str()};
    CKWRadioBox* const box = CreateKWRadioBox(this);
    box->SetSkin(&look);
    box->SetToolTipText(toolTip);
    box->Create(L"", KW_STYLE_VISIBLE, place, GetUIWnd(), static_cast<unsigned>(id));
    // Layout and clicks find the box by this id later, so each id in the tables must be added
    // before it is used.
    boxes_[id] = box;
}

int CFisheyeModeDlgEventImp::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    for (const Mount& mount : kMounts)
        AddBox(mount.id, {1, mount.y, 43, mount.y + 41}, mount.picture, GetLangText(mount.toolTip));
    static constexpr KWControlRow kLine[] = {
        KWRow<CKWPictureCtrl>(-1, {44, 1, 47, 144}, KW_STYLE_VISIBLE, L"", L"FishEye/seperater.png")};
    CreateKWControls(*this, GetUIWnd(), kLine);
    // They are all made at the same place, including those of the other mounts; LayoutModes below
    // gives the ones of the chosen mount their positions and hides the rest.
    for (const Mode& mode : kModes)
        AddBox(mode.id, {0, 0, 33, 33}, L"submode" + std::to_wstring(mode.picture),
               GetLangText(std::ranges::find(kViews, mode.calibration, &Views::calibration)->toolTip));
    boxes_[mount_]->SetCheck(1);
    boxes_[mode_]->SetCheck(1);
    LayoutModes(mount_);
    return 1;
}

void CFisheyeModeDlgEventImp::LayoutModes(int mount) {
    int place = 0;
    for (const Mode& mode : kModes) {
        CKWRadioBox& box = *boxes_[mode.id];
        if (mode.mount == mount) {
            // Four in a row, 43 apart across and 45 down. Place 5 is column 1 of row 1: left 93,
            // top 55, right 126, bottom 88. The ten modes of the ceiling take three rows and end
            // at 133, inside the height of 145.
            tagRECT rect{50 + place % 4 * 43, 10 + place / 4 * 45, 83 + place % 4 * 43, 43 + place / 4 * 45};
            box.MoveWindow(&rect);
            // Counts only the boxes shown, so the hidden ones leave no gaps.
            ++place;
        }
        box.ShowWindow(mode.mount == mount);
    }
}

void CFisheyeModeDlgEventImp::ChooseMode(int mode) {
    // Unchecks first, so that a mode chosen again ends up checked.
    boxes_[mode_]->SetCheck(0);
    boxes_[mode]->SetCheck(1);
    mode_ = mode;
}

// A box that is chosen already stays chosen.
void CFisheyeModeDlgEventImp::RADIO_OnClicked(int checked, int id, tagPOINT) {
    if (!checked) return boxes_[id]->SetCheck(1);
    if (std::ranges::find(kMounts, id, &Mount::id) == std::end(kMounts)) {
        ChooseMode(id);
        return ApplyMode(id, 0, 0);
    }
    boxes_[mount_]->SetCheck(0);
    mount_ = id;
    LayoutModes(id);
    // The old mode belongs to the other mount, so the choice falls back to the new one's round
    // picture: 1221 for the floor. ApplyMode then gets 0 and takes the mode just stored.
    ChooseMode(std::ranges::find(kModes, id, &Mode::mount)->id);
    ApplyMode(0, 0, 0);
}

void CFisheyeModeDlgEventImp::ApplyMode(int mode, int width, int height) {
    // A mode of 0 stands for the current one. The id must be in kModes, as the result is used
    // unchecked.
    const int calibration = std::ranges::find(kModes, mode > 0 ? mode : mode_, &Mode::id)->calibration;
    fisheye_.SetFisheyeParameter(std::ranges::find(kMounts, mount_, &Mount::id)->value,
                                 FISHEYE_CALIBRATMODE{calibration}, width, height);
}

void CFisheyeModeDlgEventImp::Toggle(const tagRECT& button) {
    if (dialog_->IsDlgVisible()) return Hide();
    // Kept for OnDlgTimer, which compares it with the global cursor position, so it has to be in
    // screen coordinates.
    button_ = button;
    // The lower edge of the box meets the top of the button: with that at 700 the box starts at
    // 555.
    dialog_->MoveWindow(button.left, button.top - kHeight, kWidth, kHeight);
    dialog_->ShowWindow(1);
}

// The mouse may be on its way to the button, which closes the box: were that gone already, the click would
// open it again.
void CFisheyeModeDlgEventImp::OnDlgMouseLeave() { dialog_->SetDlgTimer(kMouseIsOut, 500); }
void CFisheyeModeDlgEventImp::OnDlgMouseHover() { dialog_->KillDlgTimer(kMouseIsOut); }

void CFisheyeModeDlgEventImp::OnDlgTimer(unsigned) {
    const QPoint mouse = QCursor::pos();
    const bool isOnButton = mouse.x() >= button_.left && mouse.x() <= button_.right &&
                            mouse.y() >= button_.top && mouse.y() <= button_.bottom;
    // Over the button the box stays open and the timer isn't stopped here; coming back into the
    // box or hiding it does that.
    if (!isOnButton) Hide();
}

void CFisheyeModeDlgEventImp::Hide() {
    // Stopped even if the box is hidden already, so that a timer left over can't close it after it
    // is next opened.
    dialog_->KillDlgTimer(kMouseIsOut);
    if (dialog_->IsDlgVisible()) dialog_->ShowWindow(0);
}

void CFisheyeModeDlgEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_ESCAPE) Hide();
}
