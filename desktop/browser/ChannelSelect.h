#pragma once

#include <memory>
#include <set>
#include <vector>

#include "desktop/uiframework/KWDialog.h"

class CPagedList;

// Lets the user tick channels, and remembers them until there are others to choose from. When that happens
// while the dialog is open, it keeps what it shows, and nothing comes of it.
class CChannelSelectEventImp final : public IKWDialogEvent {
public:
    CChannelSelectEventImp();
    ~CChannelSelectEventImp() override;

    // All of them are ticked.
    void SetChannels(std::vector<int> channels);
    // Returns when the user has closed the dialog. Every tick counts.
    void Show();

    // True when that is all of them.
    bool GetSelectedChannels(std::vector<int>& out) const;
    bool IsAllChecked() const { return choice_->ticked.size() == choice_->channels.size(); }

private:
    struct Choice {
        std::vector<int> channels;
        std::set<std::size_t> ticked;  // their places
    };

    int Dlg_OnInitDialog(bool created) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;

    std::shared_ptr<Choice> choice_ = std::make_shared<Choice>();

    // What the dialog has while it is shown.
    std::shared_ptr<Choice> shown_;
    std::unique_ptr<CPagedList> list_;
    CKWDialog* dialog_ = nullptr;
};
