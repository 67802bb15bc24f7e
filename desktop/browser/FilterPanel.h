#pragma once

#include <optional>
#include <string>
#include <vector>

#include "desktop/browser/ChannelSelect.h"
#include "desktop/records/RecordFilter.h"
#include "desktop/uiframework/KWCalendarCtrl.h"
#include "desktop/uiframework/KWEditCtrl.h"
#include "desktop/uiframework/KWRadioBox.h"
#include "desktop/uiframework/KWView.h"

class CFileListEventImp;
class CKWButton;
class CKWComboBox;
class CKWDateTimeCtrl;
class CKWStatic;

// Below the list, on two tabs: which records are shown, and the moment that is looked for. It only asks; the
// browser does it.
class CFilterPanel final : public IKWViewEvent,
                           public IKWRadioBoxEvent,
                           public IKWEditCtrlEvent,
                           public IKWCalendarCtrlEvent {
public:
    static constexpr int kHeight = 200;

    CFilterPanel(void* parent, CFileListEventImp& browser);

    CKWView* GetView() const { return view_; }

    // What there is to choose from; all of it is chosen.
    void SetChoices(const FilterChoices& choices);
    // What the user has set. Nothing when a date is wrong or the start lies behind the end, which he is told.
    std::optional<RecordFilter> ReadFilter();
    std::optional<KW_SOFT_BASE::CKWDateTime> ReadMoment();

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;
    void EDIT_OnEditclicked(unsigned id) override;
    void SelectionChanged(int year, int month, int day) override;

    void OnBtnFilterSearch();
    void OnBtnPositionSearch();
    void OnBtnResetFilter();
    void OnBtnChannelSelect();

    void ShowTab(bool isFilter);
    std::optional<KW_SOFT_BASE::CKWDateTime> Read(const CKWEditCtrl& date, const CKWDateTimeCtrl& time,
                                                  const wchar_t* refusal) const;

    CFileListEventImp& browser_;
    CChannelSelectEventImp channels_;
    std::vector<ENUM_RECORDTYPES_EX> types_;  // beside their names in the box: two could be the same

    CKWRadioBox* filterTab_ = nullptr;
    CKWRadioBox* momentTab_ = nullptr;
    CKWStatic* channelName_ = nullptr;
    CKWButton* channel_ = nullptr;
    CKWStatic* typeName_ = nullptr;
    CKWComboBox* type_ = nullptr;
    CKWStatic* beginName_ = nullptr;
    CKWEditCtrl* beginDate_ = nullptr;
    CKWDateTimeCtrl* beginTime_ = nullptr;
    CKWStatic* endName_ = nullptr;
    CKWEditCtrl* endDate_ = nullptr;
    CKWDateTimeCtrl* endTime_ = nullptr;
    CKWButton* filter_ = nullptr;
    CKWButton* reset_ = nullptr;
    CKWStatic* momentName_ = nullptr;
    CKWEditCtrl* momentDate_ = nullptr;
    CKWDateTimeCtrl* momentTime_ = nullptr;
    CKWButton* play_ = nullptr;
    CKWCalendarCtrl* calendar_ = nullptr;
    CKWEditCtrl* calendarField_ = nullptr;  // that it was opened for
    CKWView* const view_;
};
