/*
 * Lays out a page that shows each kind of control in four columns, one per state, with larger
 * controls and a scrollable page below and beside them. The rows are compile-time tables:
 * inEveryState() works out places and ids, and OnCreate() hands the tables to CreateKWControls().
 * The column is not stored anywhere; OnCreate() reads a control's state back from its x position,
 * so the layout constants serve both directions. Only after that does it create the remaining
 * controls, and fillLists() and then fillPage() fill them through the member pointers which those
 * tables name.
 */
#include "desktop/uiframework/demo/ControlsPage.h"

#include <QApplication>
#include <QHoverEvent>
#include <QWidget>
#include <array>

namespace {

// Twelve lines of 31 end at 34 + 12 * 31 = 406, just above the table of records at 420. The widest
// set with an offset takes 62 + 60 = 122 of the 140 pixels of a step, so columns don't overlap. An
// offset of 140 or more would be read back as the next state.
constexpr int kLeft = 110, kStep = 140, kRowHeight = 31;
// The order is that of the columns: the values are multiplied by kStep to place a control and got
// back by dividing, so they must stay 0 to 3.
enum State { Normal, Hover, Pressed, Disabled };

// A kind in all states, on the given line of the page.
template <class Front>
constexpr std::array<KWControlRow, 4> inEveryState(int line, int x, int width, int height,
                                                   const wchar_t* text,
                                                   std::optional<typename KWKind<Front>::Skin> skin = {},
                                                   KWControlLook look = {}) {
    const auto row = [&](int state) {
        const int left = kLeft + x + state * kStep;
        const int top = 34 + line * kRowHeight + (kRowHeight - height) / 2;
        return KWRow<Front>(line * 10 + state, {left, top, left + width, top + height}, KW_STYLE_VISIBLE,
                            text, skin, look);
    };
    return {row(Normal), row(Hover), row(Pressed), row(Disabled)};
}

constexpr KWControlRow heading(int x, int y, const wchar_t* text) {
    return KWRow<CKWStatic>(-1, {x, y, x + 20, y + 20}, KW_STYLE_VISIBLE, text, {}, {.bold = true});
}
constexpr KWControlRow lineName(int line, const wchar_t* text) {
    const int top = 34 + line * kRowHeight + (kRowHeight - 20) / 2;
    return KWRow<CKWStatic>(-1, {12, top, 32, top + 20}, KW_STYLE_VISIBLE, text);
}

constexpr ImageButtonStyle kStrong{L"Btn/Btn_70_28_normal.png", L"Btn/Btn_70_28_hover.png",
                                   L"Btn/Btn_70_28_down.png"};
constexpr ImageButtonStyle kPlain{L"btn_nor.png", L"btn_over.png", L"btn_down.png", L"btn_dis.png"};
constexpr ImageButtonStyle kStop{L"stop_nor.png", L"stop_hover.png", L"stop_press.png", L"stop_dis.png"};
constexpr ImageButtonStyle kNext{L"nextframe_nor.png", L"nextframe_hover.png", L"nextframe_press.png",
                                 L"nextframe_dis.png"};
constexpr ImageCheckBox kTick{{L"Select_UnableCheck.png", L"Select_UnableCheck.png",
                               L"Select_UnableCheck.png", L"Select_Unable.png", L"Select_Unable.png",
                               L"Select_Unable.png", L"Dis_UnableCheck.png", L"Dis_Unable.png"}};
constexpr ImageRadioBox kRadio{L"radio_check.png",   L"radio_check.png",   L"radio_check.png",
                               L"radio_uncheck.png", L"radio_uncheck.png", L"radio_uncheck.png",
                               L"radio_check.png",   L"radio_uncheck.png"};
// All pieces come from one picture of 24 high strips, at y 0, 24, 48 and 72. The first two are the
// same strip, so these two looks don't differ.
constexpr ImageComboBoxStyle kCombo{L"Btn/ComboBox_Width120.png",
                                    L"0,0,120,24",
                                    L"0,0,120,24",
                                    L"0,72,120,24",
                                    L"0,48,120,24",
                                    L"0,24,120,24"};
// The pieces lie side by side in one picture: two of 80 pixels, then four of 20 from x = 160 on,
// up to 240.
constexpr ImageSliderStyle kSlider{L"slider_volume.png", L"0,0,80,20",   L"80,0,80,20", L"160,0,20,20",
                                   L"180,0,20,20",       L"200,0,20,20", L"220,0,20,20"};

// Makes a control look as if the pointer were on it, or pressing it.
void put(QWidget& widget, State state) {
    if (state == Disabled) widget.setEnabled(false);
    if (state != Hover && state != Pressed) return;
    const bool slides = dynamic_cast<CKWSliderCtrl*>(&widget);
    // Eight pixels from the right edge is where drop-down and spin buttons sit: in a 120 wide
    // control the point is (112, 5). A slider is taken in the middle instead.
    const QPoint at(slides ? widget.width() / 2 : widget.width() - 8, 5);  // in the upper of two buttons
    // QWidget::underMouse() answers from this attribute, whereas the hover event also carries the
    // position, which controls with several parts need.
    widget.setAttribute(Qt::WA_UnderMouse);
    QEvent enter(QEvent::Enter);
    QApplication::sendEvent(&widget, &enter);
    QHoverEvent hover(QEvent::HoverEnter, at, {-1, -1});
    QApplication::sendEvent(&widget, &hover);
    if (state != Pressed) return;
    QMouseEvent press(QEvent::MouseButtonPress, at, Qt::LeftButton, Qt::LeftButton, {});
    QApplication::sendEvent(&widget, &press);
}

}  // namespace

// view_ is the first member, so CreateKWView() runs before the control pointers have their null
// values. Create() waits for the body, when they are set; controls stored in them any earlier
// would be lost. The size of 100 by 100 is provisional until place() is called.
ControlsPage::ControlsPage(void* window) : view_(CreateKWView(this)) {
    view_->SetBGClr(0xFFFFFF);
    view_->Create(nullptr, L"Controls", KW_STYLE_VISIBLE, {0, 0, 100, 100}, window, 1);
}

// The order matters: controls in states first, then reading their states from their places, then
// the rest, and the contents last.
int ControlsPage::OnCreate() {
    // Each call gives the same array type whatever the kind of control, so one array holds them
    // all and a further kind is one more line. Offsets such as 40 and 62 put a second set into the
    // same line.
    static constexpr std::array states{
        inEveryState<CKWButton>(0, 0, 70, 28, L"Search", kStrong, {.textColour = 0xFFFFFF}),
        inEveryState<CKWButton>(1, 0, 72, 25, L"OK", kPlain),
        inEveryState<CKWButton>(2, 0, 30, 30, L"", kStop, {.toolTip = L"Close"}),
        inEveryState<CKWButton>(2, 40, 30, 30, L"", kNext, {.toolTip = L"Next Frame"}),
        inEveryState<CKWRadioBox>(3, 0, 60, 16, L"Off", kRadio, {.textAlign = 0}),
        inEveryState<CKWRadioBox>(3, 62, 60, 16, L"On", kRadio, {.textAlign = 0}),
        inEveryState<CKWCheckBox>(4, 0, 60, 15, L"Off", kTick),
        inEveryState<CKWCheckBox>(4, 62, 60, 15, L"On", kTick),
        inEveryState<CKWComboBox>(5, 0, 120, 24, L"", kCombo),
        inEveryState<CKWEditCtrl>(6, 0, 120, 24, L"", L"bg_edit.png"),
        inEveryState<CKWDateTimeCtrl>(7, 0, 120, 24, L"", {}, {.mode = 1}),
        inEveryState<CKWDateTimeCtrl>(8, 0, 120, 24, L""),
        inEveryState<CKWNumSpiner>(9, 0, 120, 24, L""),
        inEveryState<CKWSliderCtrl>(10, 0, 80, 20, L"", kSlider),
        inEveryState<CKWProgressCtrl>(11, 0, 120, 20, L""),
    };
    // Rows with a member pointer belong to controls that are filled later; the others need no
    // further access. The group box stands before the two lists that lie inside its rectangle, as
    // Qt stacks later siblings on top.
    static constexpr KWControlRow rest[] = {
        heading(kLeft, 10, L"Normal"),
        heading(kLeft + kStep, 10, L"Under the pointer"),
        heading(kLeft + 2 * kStep, 10, L"Pressed"),
        heading(kLeft + 3 * kStep, 10, L"Disabled"),
        lineName(0, L"Button"),
        lineName(2, L"Picture button"),
        lineName(3, L"Radio box"),
        lineName(4, L"Check box"),
        lineName(5, L"Combo box"),
        lineName(6, L"Text field"),
        lineName(7, L"Date, time"),
        lineName(9, L"Number"),
        lineName(10, L"Slider"),
        lineName(11, L"Progress"),
        KWRow<&ControlsPage::records_>(303, {12, 420, 668, 590}, KW_STYLE_VISIBLE, L"", ListCtrlStyle{}),
        KWRow<&ControlsPage::pictures_>(5, {12, 598, 668, 690}, KW_STYLE_VISIBLE, L"",
                                        UIImagePanelStyle{L"F1F4F7", L"000000", 60, 80, 6, 6, 6}),
        KWRow<&ControlsPage::calendar_>(6, {690, 10, 985, 200}, KW_STYLE_VISIBLE, L""),
        KWRow<CKWGroupBox>(7, {690, 208, 985, 330}, KW_STYLE_VISIBLE, L"Group box"),
        KWRow<&ControlsPage::names_>(8, {698, 230, 830, 322}, KW_STYLE_VISIBLE, L""),
        KWRow<&ControlsPage::disks_>(9, {838, 230, 977, 322}, KW_STYLE_VISIBLE, L""),
        KWRow<CKWPictureCtrl>(10, {690, 340, 965, 399}, KW_STYLE_VISIBLE, L"", L"title.png"),
        KWRow<&ControlsPage::page_>(11, {690, 420, 985, 690}, KW_STYLE_VISIBLE, L""),
    };
    for (const auto& kind : states) CreateKWControls(*this, GetUIWnd(), kind);
    // Direct children only: the inner widgets of a composite control have x positions relative to
    // that control, which would give meaningless states.
    const auto widgets =
        static_cast<QWidget*>(GetUIWnd())->findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly);
    for (QWidget* widget : widgets) {
        if (auto* const box = dynamic_cast<CKWComboBox*>(widget))
            for (const wchar_t* item : {L"Local Disk", L"Extern Disk"}) box->AddString(item);
        if (auto* const field = dynamic_cast<CKWEditCtrl*>(widget)) field->SetWindowTextW(L"/home/me/Videos");
        if (auto* const bar = dynamic_cast<CKWProgressCtrl*>(widget)) bar->SetPos(40);
        if (auto* const slider = dynamic_cast<CKWSliderCtrl*>(widget)) slider->SetPos(50);
        // The comparison is passed as a number: 1 for the spinner in the first column, 0 for the
        // other three.
        if (auto* const spinner = dynamic_cast<CKWNumSpiner*>(widget)) spinner->SetStep(widget->x() == kLeft);
        // Tells the second box of a pair by its offset. The disabled "On" box is at x = 110 + 62 +
        // 3 * 140 = 592; 482 % 140 is 62, so it is checked, and 482 / 140 gives 3, Disabled.
        const bool on = (widget->x() - kLeft) % kStep == 62;
        if (auto* const box = dynamic_cast<CKWRadioBox*>(widget)) box->SetCheck(on);
        if (auto* const box = dynamic_cast<CKWCheckBox*>(widget)) box->SetCheck(on);
        put(*widget, static_cast<State>((widget->x() - kLeft) / kStep));
    }
    // Must come after the loop, which would take these for controls in states too: the heading at
    // x = 530 would come out as (530 - 110) / 140 = 3 and be disabled.
    CreateKWControls(*this, GetUIWnd(), rest);
    fillLists();
    return 1;
}

// Needs the pointers that the second table fills, and uses them unchecked.
void ControlsPage::fillLists() {
    ImageRadioBox none;
    records_->InsertColumnCheck(0, none);
    // Column 0 is the one with the check boxes, so counting up before use puts the names into
    // columns 1 to 4.
    int column = 0;
    for (const wchar_t* name : {L"Channel", L"Begin Time", L"End Time", L"Size"})
        records_->InsertColumn(++column, name, 0, -1, -1);
    // The widths start again at 0, as the check box column has one as well: five widths for one
    // check column and four names.
    column = 0;
    for (const int width : {30, 70, 150, 150, 100}) records_->SetColumnWidth(column++, width);
    for (int row = 0; row < 32; ++row) {
        records_->InsertItem(row, std::to_wstring(row % 4 + 1).c_str());
        records_->SetItemText(row, 2, L"2024-03-07 08:00:00");
        records_->SetItemText(row, 3, L"2024-03-07 08:59:59");
        records_->SetItemText(row, 4, L"1048576");
    }
    // Colours change in pairs: rows 0 and 1 get the first, 2 and 3 the second, 4 and 5 the first
    // again.
    for (int row = 0; row < 32; ++row)
        row % 4 < 2 ? records_->SetRowColor(row, 240, 255, 251) : records_->SetRowColor(row, 230, 243, 255);
    records_->SetCheck(1, 1);
    records_->SetHighlight(1, 2);
    records_->AddMenuAction(L"SlicePreview", 331);
    records_->AddMenuAction(L"StartPreview", 332);

    for (const wchar_t* name : {L"Front door", L"Back door", L"Till"}) names_->AddString(name);
    names_->SetCurSel(1);
    // The inner call runs first, and the item it returns becomes the parent of "Channel 1".
    disks_->InsertItem(L"Channel 1", disks_->InsertItem(L"Disk 0", nullptr));
    calendar_->SetDate(2024, 2, 29, 1);
    for (const wchar_t* name : {L"btn_win4check.png", L"btn_win9check.png", L"btn_win16check.png"})
        pictures_->AddItem((GetKWSkinPath() + name).c_str(), name, L"Snapshot", L"08:00:00", L"08:00:01");
    fillPage();
}

// Fields that choose their look by their names, and a box to type in.
void ControlsPage::fillPage() {
    static constexpr KWControlRow inside[] = {
        heading(10, 10, L"A page to scroll"),
        KWRow<&ControlsPage::user_>(1, {10, 40, 240, 66}, KW_STYLE_VISIBLE, L""),
        KWRow<&ControlsPage::password_>(2, {10, 74, 240, 100}, KW_STYLE_VISIBLE, L""),
        KWRow<&ControlsPage::channel_>(3, {10, 108, 130, 132}, KW_STYLE_VISIBLE, L"", kCombo),
        KWRow<CKWButton>(4, {10, 500, 80, 528}, KW_STYLE_VISIBLE, L"The end", kStrong,
                         {.textColour = 0xFFFFFF}),
    };
    // The page shows 690 - 420 = 270 pixels of height, so 540 is twice that, and the button at 500
    // is reached by scrolling only. The width of 270 stays below the 295 of the page, which leaves
    // room for a scroll bar.
    page_->ResizeScrollArea(270, 540);
    CreateKWControls(*this, page_->GetUIWnd(), inside);
    user_->SetObjectName1(L"user");
    user_->SetWindowTextW(L"admin");
    password_->SetObjectName1(L"psw");
    password_->SetWindowTextW(L"secret");
    for (int number = 1; number <= 64; ++number) channel_->AddString(std::to_wstring(number).c_str());
    channel_->SetComboxEditable(true);
}
