#include "desktop/browser/ChannelSelect.h"

#include <string>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {
constexpr int kList = 802;
}

void CChannelSelectEventImp::SetChannels(std::vector<int> channels) {
    channels_ = std::move(channels);
    checked_.clear();
    for (std::size_t i = 0; i < channels_.size(); ++i) checked_.insert(checked_.end(), i);
}

bool CChannelSelectEventImp::GetSelectedChannels(std::vector<int>& out) const {
    out.clear();
    for (const std::size_t place : checked_) out.push_back(channels_[place]);
    return IsAllChecked();
}

void CChannelSelectEventImp::Show() {
    dialog_ = CreateKWDialog(this, nullptr, 0);
    SetUpDialog(*dialog_, DialogFrame::layout, GetLangText(L"Select"), 300, 400);
    dialog_->DoModalDlg();
    DestroyKWDialog(dialog_);
}

const KW_MSGMAP* CChannelSelectEventImp::GetKWMessageMap() const {
    using Self = CChannelSelectEventImp;
    static constexpr KW_MSGMAP map[] = {KWOnNotify<&Self::OnListItemCheck>(KW_LIST_CHECK, kList),
                                        KWOnNotify<&Self::OnListCheckAll>(KW_LIST_CHECK_ALL, kList),
                                        {}};
    return map;
}

int CChannelSelectEventImp::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    static constexpr KWControlRow controls[] = {KWRow<&CChannelSelectEventImp::list_>(
        kList, {1, 36, 299, 399}, KW_STYLE_VISIBLE, L"", ListCtrlStyle{})};
    CreateKWControls(*this, GetUIWnd(), controls);
    ImageRadioBox none;
    list_->InsertColumnCheck(0, none);
    list_->InsertColumn(1, GetLangText(L"Channel"), 0, -1, -1);
    list_->SetColumnWidth(0, 40);
    list_->SetColumnWidth(1, 245);

    list_->InsertRow(static_cast<int>(channels_.size()));
    for (std::size_t i = 0; i < channels_.size(); ++i) {
        const int line = static_cast<int>(i);
        list_->SetItemCheckBox(line);
        list_->SetItemText(line, 1, std::to_wstring(channels_[i]).c_str());
        list_->SetCheck(line, checked_.contains(i));
    }
    list_->SetAllCheck();
    return 1;
}

void CChannelSelectEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
}

void CChannelSelectEventImp::OnListItemCheck(tagNMHDR* header, long*) {
    const auto& notice = reinterpret_cast<const KWListNotice&>(*header);
    if (notice.item)
        checked_.insert(static_cast<std::size_t>(notice.subItem));
    else
        checked_.erase(static_cast<std::size_t>(notice.subItem));
}

void CChannelSelectEventImp::OnListCheckAll(tagNMHDR* header, long*) {
    if (reinterpret_cast<const KWListNotice&>(*header).item)
        SetChannels(std::move(channels_));
    else
        checked_.clear();
}
