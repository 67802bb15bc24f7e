#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "desktop/common/Activity.h"
#include "desktop/main/MainPage.h"
#include "desktop/main/ToolBar.h"
#include "desktop/main/settings/SetDlg.h"
#include "desktop/map/MapDlg.h"
#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWMenu.h"

// The main window: the tool bar, the main page below it, and the dialogs that they open, each built when it
// is first asked for. It is on the screen as soon as the object exists.
//
// Closing has two steps. The first hides every window and stops what runs. When all of that has come to rest,
// or after a while, the second keeps the settings and ends the program.
class CMainFrameEventImp final : public IKWDialogEvent, public IKWMenuEvent {
public:
    CMainFrameEventImp();
    ~CMainFrameEventImp() override;

    CKWDialog* GetDialog() const { return dialog_; }

    // What the close button does.
    void Close();
    // What closing has to stop.
    void AddActivity(std::weak_ptr<IActivity> activity) { activities_.push_back(std::move(activity)); }
    // Something has come to rest. Nothing happens while something else runs, or when nobody wants to close.
    void ContinueClose();
    // How many milliseconds what still runs has to come to its end, after the window has gone, too.
    std::uint32_t GetTimeToStop() const;

    // What the buttons of the tool bar do.
    void OnToolBarCommand(int id);
    void PopupMenu(int x, int y) { menu_->Popup(x, y); }

    CMapDlgEventImp& GetMap();

private:
    int Dlg_OnInitDialog(bool created) override;
    void OnDlgSize(unsigned type, int& width, int& height) override;
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override;
    void OnDlgFileDrop(const wchar_t* path) override;
    void OnDlgTimer(unsigned id) override;
    int Dlg_Close() override;
    void Menu_OnAction(int id) override;

    void OpenGuide(const wchar_t* name);

    CKWDialog* const dialog_;
    CKWMenu* menu_ = nullptr;
    std::unique_ptr<CToolBarEventImp> toolBar_;
    std::unique_ptr<CMainPageEventImp> mainPage_;
    std::unique_ptr<CMapDlgEventImp> map_;
    std::unique_ptr<CSetDlgEventImp> settings_;
    std::vector<std::weak_ptr<IActivity>> activities_;
    bool closing_ = false;
    std::int64_t end_ = 0;  // until when that may take
};
