/*
 * Lets the user narrow the listed records by channel, type and time, or name one moment to play
 * from, on two tabs that share the same space. SetChoices fills the fields from the records. The
 * buttons hold no logic of their own: they call the browser, which comes back through ReadFilter
 * or ReadMoment for the values. If a date is wrong these show a message and return nothing, and
 * the browser stops there. One calendar serves all the date fields, and calendarField_ says which
 * of them it writes to.
 */
#include "desktop/browser/FilterPanel.h"

#include <QWidget>
#include <cwchar>
#include <iterator>

#include "desktop/base/LangText.h"
#include "desktop/base/NamingRuleParser.h"
#include "desktop/browser/FileList.h"
#include "desktop/uiframework/KWControlTable.h"

using KW_SOFT_BASE::CKWDateTime;

namespace {

// The ids of the tabs and of the date fields also come back in the event handlers, which tell the
// controls apart by them. Labels have -1, as nothing asks for them.
enum : int {
    kMomentDate = 305,
    kMomentTime = 306,
    kPlay = 307,
    kReset = 309,
    kBeginDate = 310,
    kEndDate = 311,
    kFilter = 313,
    kFilterTab = 314,
    kMomentTab = 315,
    kType = 318,
    kBeginTime = 319,
    kEndTime = 320,
    kCalendar = 321,
    kChannel = 330
};

// Writes the date as in 2024-03-05, the same form that SelectionChanged uses, so that ReadDate
// meets one form whether the program or the calendar filled the field.
void Show(CKWEditCtrl& date, CKWDateTimeCtrl& time, const CKWDateTime& value) {
    wchar_t text[64];
    std::swprintf(text, std::size(text), L"%d-%02d-%02d", value.year, value.month, value.day);
    date.SetWindowTextW(text);
    _SYSTEMTIME clock;
    clock.wHour = static_cast<std::uint16_t>(value.hour);
    clock.wMinute = static_cast<std::uint16_t>(value.minute);
    clock.wSecond = static_cast<std::uint16_t>(value.second);
    time.SetTime(&clock);
}

// Gives no message, so the calendar can use it on a half typed date; Read adds the message. A text
// may have the form of a date and still name no day, like 2023-02-30, hence the second check.
std::optional<CKWDateTime> ReadDate(const CKWEditCtrl& field) {
    wchar_t text[128];
    field.GetWindowTextW(text, static_cast<int>(std::size(text)));
    const auto date = CNamingRuleParser().ParseDate(text);
    return date && KW_SOFT_BASE::IsValidDate(date->year, date->month, date->day) ? date : std::nullopt;
}

template <class... Controls>
void ShowAll(bool on, Controls*... controls) {
    (controls->ShowWindow(on), ...);
}

}  // namespace

// The browser calls SetChoices soon after it has made the panel, so all controls must exist when
// this constructor returns.
CFilterPanel::CFilterPanel(void* parent, CFileListEventImp& browser)
    : browser_(browser), view_(CreateKWView(this)) {
    view_->SetBGClr(0xFFFFFF);
    view_->Create(nullptr, L"FilterPanel", KW_STYLE_VISIBLE, {0, 0, 294, kHeight}, parent, 0);
}

// Only the buttons come through this map. Clicks on tabs and date fields and the choice in the
// calendar arrive through their own handlers.
const KW_MSGMAP* CFilterPanel::GetKWMessageMap() const {
    using Self = CFilterPanel;
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&Self::OnBtnFilterSearch>(kFilter),
                                        KWOnCommand<&Self::OnBtnPositionSearch>(kPlay),
                                        KWOnCommand<&Self::OnBtnResetFilter>(kReset),
                                        KWOnCommand<&Self::OnBtnChannelSelect>(kChannel),
                                        {}};
    return map;
}

int CFilterPanel::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    static constexpr ImageRadioBox tab{L"btn_tabSelect.png",        L"btn_tabSelect.png",
                                       L"btn_tabSelect.png",        L"btn_tabSelectUncheck.png",
                                       L"btn_tabSelectUncheck.png", L"btn_tabSelectUncheck.png"};
    static constexpr ImageButtonStyle channel{L"Btn_ChannelSelect_nor.png", L"Btn_ChannelSelect_hover.png",
                                              L"Btn_ChannelSelect_down.png"};
    static constexpr ImageComboBoxStyle type{L"Btn/ComboBox_Width230.png",
                                             L"0,0,230,24",
                                             L"0,0,230,24",
                                             L"0,72,230,24",
                                             L"0,48,230,24",
                                             L"0,24,230,24"};
    static constexpr ImageButtonStyle button{L"btn_commonnor.png", L"btn_commonnor.png",
                                             L"btn_commondown.png"};
    constexpr KWControlLook name{.textAlign = 0x24}, white{.textColour = 0xFFFFFF};
    using Self = CFilterPanel;
    // The controls of the second tab start hidden, because they lie where those of the first are.
    // ShowTab has to name every control of both tabs, or one would stay visible on the wrong one.
    static constexpr KWControlRow controls[] = {
        KWRow<&Self::filterTab_>(kFilterTab, {2, 4, 146, 34}, shown, L"Filter Search", tab),
        KWRow<&Self::momentTab_>(kMomentTab, {148, 4, 292, 34}, shown, L"Position Search", tab),
        KWRow<&Self::channelName_>(-1, {3, 44, 53, 69}, shown, L"Channel", {}, name),
        KWRow<&Self::channel_>(kChannel, {53, 44, 283, 70}, shown, L"ALL", channel, {.textColour = 0}),
        KWRow<&Self::typeName_>(-1, {3, 74, 53, 99}, shown, L"Type", {}, name),
        KWRow<&Self::type_>(kType, {53, 74, 283, 98}, shown, L"", type),
        KWRow<&Self::beginName_>(-1, {3, 104, 73, 129}, shown, L"Begin Time", {}, name),
        KWRow<&Self::beginDate_>(kBeginDate, {78, 104, 178, 129}, shown, L"", L"bg_edit.png"),
        KWRow<&Self::beginTime_>(kBeginTime, {188, 104, 268, 129}, shown, L""),
        KWRow<&Self::endName_>(-1, {3, 139, 73, 164}, shown, L"End Time", {}, name),
        KWRow<&Self::endDate_>(kEndDate, {78, 139, 178, 164}, shown, L"", L"bg_edit.png"),
        KWRow<&Self::endTime_>(kEndTime, {188, 139, 268, 164}, shown, L""),
        KWRow<&Self::filter_>(kFilter, {53, 169, 220, 194}, shown, L"Begin Search", button, white),
        KWRow<&Self::reset_>(kReset, {220, 169, 292, 194}, shown, L"Reset>>", {}, {.textColour = 0xFA8A12}),
        KWRow<&Self::momentName_>(-1, {3, 94, 73, 119}, 0, L"Search Time", {}, name),
        KWRow<&Self::momentDate_>(kMomentDate, {78, 94, 178, 119}, 0, L"", L"bg_edit.png"),
        KWRow<&Self::momentTime_>(kMomentTime, {188, 94, 268, 119}, 0, L""),
        KWRow<&Self::play_>(kPlay, {25, 160, 269, 190}, 0, L"Begin Search", button, white)};
    CreateKWControls(*this, GetUIWnd(), controls);
    for (CKWRadioBox* each : {filterTab_, momentTab_}) {
        each->SetTextOffset(-10);
        each->SetExpendBGImge(1);
    }
    ShowTab(true);
    return 1;
}

// A click on the tab that is on has turned it off.
void CFilterPanel::RADIO_OnClicked(int, int id, tagPOINT) { ShowTab(id == kFilterTab); }

void CFilterPanel::ShowTab(bool isFilter) {
    // Both are set explicitly, so exactly one tab is on, whatever the click did. Hidden fields
    // keep their values, and a change of tab loses nothing.
    filterTab_->SetCheck(isFilter);
    momentTab_->SetCheck(!isFilter);
    ShowAll(isFilter, channelName_, channel_, typeName_, type_, beginName_, beginDate_, beginTime_, endName_,
            endDate_, endTime_, filter_, reset_);
    ShowAll(!isFilter, momentName_, momentDate_, momentTime_, play_);
}

// ---- What is set ----

void CFilterPanel::SetChoices(const FilterChoices& choices) {
    channels_.SetChannels(choices.channels);
    channel_->SetWindowTextW(GetLangText(L"ALL"));

    // Must stay parallel to the box, since ReadFilter takes the chosen index as an index into
    // types_. Entry 0 stands for all types; with two types in the choices, index 2 is the second
    // of them.
    types_ = {RECORDTYPE_ALL};
    types_.insert(types_.end(), choices.types.begin(), choices.types.end());
    type_->Clear();
    for (const ENUM_RECORDTYPES_EX type : types_) type_->AddString(GetLangText(GetRecordTypeName(type)));

    // Whole days: whoever changes a date alone gets all of that day.
    const CKWDateTime &begin = choices.begin, &end = choices.end;
    // Records from 2024-03-05 14:20 to 2024-03-06 09:10 give a span from 00:00:00 on the 5th to
    // 23:59:59 on the 6th.
    Show(*beginDate_, *beginTime_, {begin.year, begin.month, begin.day, 0, 0, 0});
    Show(*endDate_, *endTime_, {end.year, end.month, end.day, 23, 59, 59});
    // The moment isn't widened to a whole day: it keeps the time of day at which the records
    // begin.
    Show(*momentDate_, *momentTime_, choices.begin);
}

std::optional<CKWDateTime> CFilterPanel::Read(const CKWEditCtrl& date, const CKWDateTimeCtrl& time,
                                              const wchar_t* refusal) const {
    // Only the date can be refused. Hour, minute and second are then taken from the time control,
    // whatever the parser left in them.
    auto value = ReadDate(date);
    if (!value) {
        browser_.Tell(refusal);
        return {};
    }
    _SYSTEMTIME clock;
    time.GetTime(&clock);
    value->hour = clock.wHour;
    value->minute = clock.wMinute;
    value->second = clock.wSecond;
    return value;
}

std::optional<RecordFilter> CFilterPanel::ReadFilter() {
    // The first thing that is wrong ends the reading, so the user gets one message at a time.
    const auto begin = Read(*beginDate_, *beginTime_, GetLangText(L"Begin date is wrong!"));
    if (!begin) return {};
    const auto end = Read(*endDate_, *endTime_, GetLangText(L"End date is wrong!"));
    if (!end) return {};
    // Equal times pass; only an end before the start is refused.
    if (*end < *begin) {
        browser_.Tell(GetLangText(L"The start lies behind the end."));
        return {};
    }
    RecordFilter filter{.begin = *begin, .end = *end};
    filter.allChannels = channels_.GetSelectedChannels(filter.channels);
    // Without a selection the index is negative and becomes 0, which is the entry for all types.
    // SetChoices puts in at least that one, so there is something to find.
    filter.type = types_.at(static_cast<std::size_t>(std::max(type_->GetCurSel(), 0)));
    return filter;
}

std::optional<CKWDateTime> CFilterPanel::ReadMoment() {
    return Read(*momentDate_, *momentTime_, GetLangText(L"Select date is wrong!"));
}

// ---- What the user does ----

void CFilterPanel::OnBtnFilterSearch() { browser_.FilterRecords(); }
void CFilterPanel::OnBtnPositionSearch() { browser_.PlayMoment(); }
void CFilterPanel::OnBtnResetFilter() { browser_.ResetFilter(); }

void CFilterPanel::OnBtnChannelSelect() {
    channels_.Show();
    // Written after Show has returned, from what is checked then. The list itself changes only
    // when the user starts the filter.
    channel_->SetWindowTextW(channels_.IsAllChecked() ? GetLangText(L"ALL") : GetLangText(L"User-Defined"));
}

// The calendar stands above the field, as wide as the browser: the panel has no room for it. It takes as long
// to make as all the rest, so it is made when somebody asks for it.
void CFilterPanel::EDIT_OnEditclicked(unsigned id) {
    constexpr int kHigh = 180;
    auto* const panel = static_cast<QWidget*>(GetUIWnd());
    if (!calendar_) {
        calendar_ = CreateKWCalendarCtrl(this);
        // Its parent is the browser's window and not the panel, so it can reach above the panel,
        // and its position counts from there.
        calendar_->Create(0, {}, panel->parentWidget(), kCalendar);
    }
    // Set before the calendar gets a date or is shown, since SelectionChanged writes into this
    // field. An id that is neither begin nor end means the moment.
    calendarField_ = id == kBeginDate ? beginDate_ : id == kEndDate ? endDate_ : momentDate_;
    auto date = ReadDate(*calendarField_);
    if (!date) date = ReadDate(*beginDate_);  // that's where the records are
    // If the begin date can't be read either, the calendar stays at the date it had.
    if (date)
        calendar_->SetDate(static_cast<unsigned>(date->year), static_cast<unsigned>(date->month),
                           static_cast<unsigned>(date->day), 1);
    int x = 0, y = 0;
    calendarField_->GetmapToGlobal(x, y);
    // The lower edge falls on the field's y: with the panel at 300 and y at 104, the calendar
    // starts at 300 + 104 - 180 = 224 and ends at 404.
    calendar_->MoveWindow(0, panel->y() + y - kHigh, CFileListEventImp::kWidth, kHigh);
    calendar_->ShowWindow(1);
}

// Replaces the date alone; the time beside it stays. The field is known by now, because the
// calendar is made only in EDIT_OnEditclicked, which sets it.
void CFilterPanel::SelectionChanged(int year, int month, int day) {
    wchar_t text[64];
    std::swprintf(text, std::size(text), L"%d-%02d-%02d", year, month, day);
    calendarField_->SetWindowTextW(text);
}
