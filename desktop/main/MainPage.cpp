#include "desktop/main/MainPage.h"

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
    frame.AddActivity(playback_);
}

int CMainPageEventImp::OnCreate() {
    const auto module = VEXO_MODULE::CreatePlayModule();
    playback_->Create(GetUIWnd(), module, CreatePlayLogic(module), *CAppConfig::GetInstance());
    playback_->CreateBrowser(GetUIWnd(), module);
    return 1;
}

void CMainPageEventImp::OnSize(unsigned, int width, int height) {
    constexpr int kBrowser = CFileListEventImp::kWidth, kTimeLine = 139;
    const int wide = width - kBrowser, high = height - kTimeLine;
    playback_->GetBrowser().GetView()->MoveWindow(0, 0, kBrowser, height);
    playback_->GetPlayWinManager().GetView()->MoveWindow(kBrowser, 0, wide, high);
    playback_->GetTimeLine().GetView()->MoveWindow(kBrowser, high, wide, kTimeLine);
}
