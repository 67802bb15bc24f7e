/*
 * Joins file list, pictures and time line into one page. Creation sets up the playback first and
 * then its browser, both on the same play module; each change of size shares out the room anew.
 */
#include "desktop/main/MainPage.h"

#include <algorithm>

#include "desktop/base/AppConfig.h"
#include "desktop/main/MainFrame.h"
#include "desktop/playback/MainTimeLine.h"
#include "desktop/playback/PlayWinManager.h"
#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/vexomodule/PlayModule.h"

CMainPageEventImp::CMainPageEventImp(CMainFrameEventImp& frame)
    : playback_(std::make_shared<CPlayback>(frame)), view_(CreateKWView(this)) {
    view_->SetBackground(L"bg_monitor.png");
    view_->Create(nullptr, L"MainPage", KW_STYLE_VISIBLE, {0, 0, 400, 300}, frame.GetUIWnd(), 103);
    // The frame holds this weakly: it can stop the playback but doesn't keep it alive.
    frame.AddActivity(playback_);
}

int CMainPageEventImp::OnCreate() {
    const auto module = VEXO_MODULE::CreatePlayModule();
    playback_->Create(GetUIWnd(), module, CreatePlayLogic(module), *CAppConfig::GetInstance());
    playback_->CreateBrowser(GetUIWnd(), module);
    return 1;
}

void CMainPageEventImp::OnSize(unsigned, int width, int height) {
    constexpr int kTimeLine = 139;
    // A height of 638 leaves 499 for the pictures, with the time line from there down.
    const int high = height - kTimeLine;
    // On a wide screen the list has what is left beside pictures of 16:9.
    const int pictures = CPlayWinManagerEventImp::GetWidthFor(high);
    // In a narrow window the rest may even be negative; the list then keeps its least width and
    // the pictures get less.
    const int browser = std::clamp(width - pictures, CFileListEventImp::kWidth, CFileListEventImp::kWidest);
    playback_->GetBrowser().GetView()->MoveWindow(0, 0, browser, height);
    playback_->GetPlayWinManager().GetView()->MoveWindow(browser, 0, width - browser, high);
    playback_->GetTimeLine().GetView()->MoveWindow(browser, high, width - browser, kTimeLine);
}
