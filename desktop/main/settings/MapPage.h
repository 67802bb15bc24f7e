#pragma once

#include "desktop/uiframework/KWControls.h"

class CMapDlgEventImp;

// Which map shows where the recorder was, and from where it takes its pictures.
class CMapPage final : public IKWViewEvent, public IKWRadioBoxEvent, public IKWButtonEvent {
public:
    static constexpr int kHeight = 340;

    CMapPage(void* parent, CMapDlgEventImp& map);

    CKWView* GetView() const { return view_; }

private:
    int OnCreate() override;
    void RADIO_OnClicked(int checked, int id, tagPOINT at) override;
    void BTN_OnClicked(int id) override;

    CMapDlgEventImp& map_;
    CKWView* const view_;
    CKWRadioBox* offline_ = nullptr;
    CKWRadioBox* third_ = nullptr;
    CKWRadioBox* gps_ = nullptr;
    CKWEditCtrl* folder_ = nullptr;
    CKWButton* browse_ = nullptr;
};
