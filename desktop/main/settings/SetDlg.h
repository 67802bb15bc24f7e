#pragma once

#include <memory>

#include "desktop/main/settings/CommonPage.h"
#include "desktop/main/settings/MapPage.h"
#include "desktop/main/settings/WindowPage.h"
#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWRadioBox.h"

class CKWScrollArea;

// The settings, on pages that buttons choose, and that scroll where the screen is too low for them. There is
// no way back: closing keeps what was changed, and writes "config.xml". Pages keep their state while the
// dialog is closed.
class CSetDlgEventImp final : public IKWDialogEvent, public IKWRadioBoxEvent {
public:
    // The map follows what is changed here.
    CSetDlgEventImp(void* parent, CMapDlgEventImp& map);
    ~CSetDlgEventImp() override;

    void DoModal();

private:
    int Dlg_OnInitDialog(bool created) override;
    int Dlg_Close() override;
    void OnDlgSize(unsigned type, int& width, int& height) override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;

    CMapDlgEventImp& mapDlg_;
    CKWDialog* const dialog_;
    CKWRadioBox* commonTab_ = nullptr;
    CKWRadioBox* windowTab_ = nullptr;
    CKWRadioBox* mapTab_ = nullptr;
    CKWScrollArea* pages_ = nullptr;
    // Those that were looked at.
    std::unique_ptr<CCommonPage> common_;
    std::unique_ptr<CWindowPage> window_;
    std::unique_ptr<CMapPage> map_;
};
