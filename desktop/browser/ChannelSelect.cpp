/*
 * Keeps a list of channels and the places of the ticked ones in a shared Choice, and lets the user
 * change the ticks in a modal dialog. Show builds the dialog, Dlg_OnInitDialog fills its list from
 * shown_, and the ticks go back when the dialog has closed.
 */
#include "desktop/browser/ChannelSelect.h"

#include <string>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/PagedList.h"
#include "desktop/records/RecordRow.h"

CChannelSelectEventImp::CChannelSelectEventImp() = default;
CChannelSelectEventImp::~CChannelSelectEventImp() = default;

void CChannelSelectEventImp::SetChannels(std::vector<int> channels) {
    // A new object instead of a changed one: an open dialog still reads the old channels by place
    // through shown_.
    choice_ = std::make_shared<Choice>();
    for (std::size_t i = 0; i < channels.size(); ++i) choice_->ticked.insert(choice_->ticked.end(), i);
    choice_->channels = std::move(channels);
}

bool CChannelSelectEventImp::GetSelectedChannels(std::vector<int>& out) const {
    out.clear();
    // The set is sorted, so channels come out in the order in which they were given.
    for (const std::size_t place : choice_->ticked) out.push_back(choice_->channels[place]);
    return IsAllChecked();
}

void CChannelSelectEventImp::Show() {
    shown_ = choice_;
    dialog_ = CreateKWDialog(this, nullptr, 0);
    SetUpDialog(*dialog_, DialogFrame::layout, GetLangText(L"Select"), 300, 400);
    dialog_->DoModalDlg();
    // Ticks are read before the list is destroyed, and go to shown_. If SetChannels has replaced
    // choice_ meanwhile, they change nothing there.
    shown_->ticked = list_->GetTicked();
    DestroyKWDialog(dialog_);
    list_.reset();
}

int CChannelSelectEventImp::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    const auto text = [this](std::size_t place) { return DescribeChannel(shown_->channels[place]); };
    list_ = std::make_unique<CPagedList>(GetUIWnd(), tagRECT{1, 36, 299, 399},
                                         std::vector<PagedListColumn>{{L"", 40}, {L"Channel", 245, text}}, 0,
                                         nullptr);
    list_->SetItems(shown_->channels.size(), shown_->ticked);
    return 1;
}

void CChannelSelectEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    // Escape only closes the dialog; Show takes over the ticks all the same.
    if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
}
