#pragma once

#include <vector>

#include "desktop/uiframework/KWControls.h"
#include "desktop/videowindow/KWVideoWindow.h"

// How many windows play together, and the channel that each of them shows.
class CWindowPage final : public IKWViewEvent, public IKWComboBoxEvent, public IKWVideoWindowEvent {
public:
    static constexpr int kHeight = 558;

    explicit CWindowPage(void* parent);

    CKWView* GetView() const { return view_; }
    // Unlike other changes, these are stored only here. False when two windows have the same channel: the
    // user is told, and the stored channels are back.
    bool Apply();

private:
    struct Window {
        CKWStatic* name;
        CKWComboBox* channel;
    };

    int OnCreate() override;
    void SelectChanged(int id, int index) override;
    void edit_FocusOutEvent(unsigned id, wchar_t* text) override;

    void ShowLayout(int index);
    void AddWindow();
    void LoadChannels(int count);

    CKWView* const view_;
    CKWComboBox* layout_ = nullptr;
    CKWVideoWindow* preview_ = nullptr;
    std::vector<Window> windows_;  // as many as were needed so far
};
