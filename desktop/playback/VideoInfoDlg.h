#pragma once

#include <array>

#include "desktop/uiframework/KWDialog.h"

class CKWButton;
class CKWStatic;

// The properties of one video, as texts that its user has ready.
class CVideoInfoDlgEventImp final : public IKWDialogEvent {
public:
    explicit CVideoInfoDlgEventImp(void* parent);
    ~CVideoInfoDlgEventImp() override;

    // Returns at once. The dialog opens after that and waits for its user; it must live until it is closed.
    void SetVideoInfo(const wchar_t* resolution, const wchar_t* frameRate, const wchar_t* time,
                      const wchar_t* size, const wchar_t* path);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int* GetThisMessageIDs() override { return MessageIDsOfMap(); }
    int Dlg_OnInitDialog(bool created) override;
    void OnShow() { dialog_->DoModalDlg(); }

    CKWDialog* const dialog_;
    CKWStatic* resolution_ = nullptr;
    CKWStatic* frameRate_ = nullptr;
    CKWStatic* time_ = nullptr;
    CKWStatic* size_ = nullptr;
    CKWButton* path_ = nullptr;
};
