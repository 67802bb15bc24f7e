#pragma once

#include <set>
#include <vector>

#include "desktop/uiframework/KWDialog.h"

class CKWListCtrl;

// Lets the user tick channels, and remembers them until there are others to choose from.
class CChannelSelectEventImp final : public IKWDialogEvent {
public:
    // All of them are ticked.
    void SetChannels(std::vector<int> channels);
    // Returns when the user has closed the dialog. Every tick counts at once.
    void Show();

    // True when that is all of them.
    bool GetSelectedChannels(std::vector<int>& out) const;
    bool IsAllChecked() const { return checked_.size() == channels_.size(); }

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;
    void OnListItemCheck(tagNMHDR* header, long* result);
    void OnListCheckAll(tagNMHDR* header, long* result);

    std::vector<int> channels_;
    std::set<std::size_t> checked_;  // their places
    CKWDialog* dialog_ = nullptr;    // while it is shown
    CKWListCtrl* list_ = nullptr;
};
