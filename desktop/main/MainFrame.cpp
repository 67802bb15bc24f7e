/*
 * Builds the main window, lays out tool bar and page, and carries out the commands of buttons and
 * menu. Closing goes through Dlg_Close twice: the first pass hides the windows, stops the
 * activities and starts a timer, the second saves the settings and lets the window go. The second
 * is brought on by ContinueClose when nothing runs any more, or by the timer.
 */
#include "desktop/main/MainFrame.h"

#include <QApplication>
#include <QFile>
#include <QPointer>
#include <QScreen>
#include <QWidget>
#include <algorithm>

#include "desktop/base/AppConfig.h"
#include "desktop/base/KWSystem.h"
#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"
#include "desktop/main/AboutDlg.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlayWinManager.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "platform/clock.h"

namespace {

// Ids of buttons and menu items.
constexpr int kSettings = 112, kMap = 120, kFormat = 121, kHelp = 122, kAbout = 123, kSnapshots = 127;
// Leads to Dlg_Close. Whatever wants to close sends this instead of calling it.
constexpr unsigned kCloseMessage = 16;
constexpr unsigned kPatience = 1;  // a timer
// All together, in ms. A folder or a disk may hang: nobody waits longer for the end of a program whose window
// is gone.
constexpr std::int64_t kLongestStop = 3'500;
constexpr std::int64_t kLongestFinish = 10'000;  // for what must finish

constexpr DialogStyle kFrame = [] {
    DialogStyle style;
    style.frameImage = L"FrameMain.png";
    style.backgroundImage = L"background.png";
    style.backgroundColour = L"000000";
    style.topLeft = L"0,0,10,8", style.top = L"30,0,1,8", style.topRight = L"138,0,10,8";
    style.leftUpper = style.left = style.leftLower = L"0,37,1,30";
    style.rightUpper = style.right = style.rightLower = L"147,37,1,30";
    style.bottomLeft = L"0,132,10,8", style.bottom = L"10,132,30,8", style.bottomRight = L"138,132,10,8";
    style.titleColour = L"333333";
    style.titleAlign = L"left";
    style.caption = L"0,0,1000,62";
    style.windowSize = L"1000,700";
    return style;
}();

}  // namespace

CMainFrameEventImp::CMainFrameEventImp() : dialog_(CreateKWMainWnd(this, nullptr)) {
    // SetSkin wants a pointer to something it may change, so it gets a copy of the constant.
    DialogStyle frame = kFrame;
    dialog_->SetSkin(&frame);
    dialog_->Create(GetLangText(L"ProductName"), nullptr);
    dialog_->SetDlgIcon(L"Vaultine.png");
    constexpr int kWidth = 1000, kHeight = 700, kLeastWidth = 960, kLeastHeight = 540;
    dialog_->MoveWindow(0, 0, kWidth, kHeight);
    dialog_->CenterWindow();
    const QSize screen = static_cast<QWidget*>(GetUIWnd())->screen()->availableSize();
    // A small screen lowers the limit: with 800 by 480 available, that is the minimum instead of
    // 960 by 540.
    dialog_->SetMinimumSize(std::min(kLeastWidth, screen.width()), std::min(kLeastHeight, screen.height()));
    // Uses the tool bar that Dlg_OnInitDialog builds, so it must stay behind Create. With 1024 by
    // 600 available, the height is too small and the window starts maximised.
    if (screen.width() < kWidth || screen.height() < kHeight) toolBar_->ToggleMaximized();
    dialog_->ShowWindow(1);
    dialog_->ActiveWindow();
}

// This body runs before the members go, so tool bar and page still exist while the window is
// destroyed.
CMainFrameEventImp::~CMainFrameEventImp() { DestroyKWMainWnd(dialog_); }

int CMainFrameEventImp::Dlg_OnInitDialog(bool) {
    menu_ = CreateKWMenu(this);
    menu_->Create(0, {}, GetUIWnd(), 0);
    menu_->AddAction(GetLangText(L"Help"), kHelp);
    menu_->AddSeparator();
    menu_->AddAction(GetLangText(L"About"), kAbout);
    toolBar_ = std::make_unique<CToolBarEventImp>(*this);
    mainPage_ = std::make_unique<CMainPageEventImp>(*this);
    return 1;
}

void CMainFrameEventImp::OnDlgSize(unsigned, int& width, int& height) {
    // A size may arrive before the parts exist. The page is built last, so when it is there the
    // tool bar is, too.
    if (!mainPage_) return;
    // Left, top, right, bottom: a window of 1000 by 700 gives the bar 1, 1, 998, 58 and the page
    // 1, 59, 998, 697.
    tagRECT bar{1, 1, width - 2, 58}, page{1, 59, width - 2, height - 3};
    toolBar_->GetView()->MoveWindow(&bar);
    toolBar_->ShowMaximized(dialog_->IsDlgZoomed() != 0);
    mainPage_->GetView()->MoveWindow(&page);
}

void CMainFrameEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_F1) OpenGuide(GetLangText(L"Operation Manual.pdf"));
}

void CMainFrameEventImp::Menu_OnAction(int id) {
    if (id == kHelp) OpenGuide(GetLangText(L"Vaultine User's Guide.pdf"));
    if (id == kAbout) CAboutDlgEventImp(GetUIWnd()).DoModal();
}

void CMainFrameEventImp::OpenGuide(const wchar_t* name) {
    const QString path = QString::fromStdWString(GetAppPath() + L"/" + name);
    // ShellOpen keeps `tell` for a failure that shows later, when this window may be gone.
    const QPointer<QWidget> window = static_cast<QWidget*>(GetUIWnd());
    const auto tell = [=] {
        if (window) ShowMessageDialog(GetLangText(L"The guide could not be opened."), name, window);
    };
    if (!QFile::exists(path) || !KW_SOFT_BASE::CKWSystem::ShellOpen(path.toUtf8().constData(), tell)) tell();
}

void CMainFrameEventImp::OnDlgFileDrop(const wchar_t* path) {
    mainPage_->GetPlayback().GetBrowser().OnFileDrop(path);
}

void CMainFrameEventImp::OnToolBarCommand(int id) {
    if (id == kFormat)  // the answer opens the dialog
        mainPage_->GetPlayback().GetController().GetDisks().GetExternDiskNum(
            CRecorderDisks::COUNT_FOR_FORMAT);
    if (id == kMap) GetMap().Show();
    if (id == kSnapshots) mainPage_->GetPlayback().GetBrowser().ShowPictureList(GetUIWnd());
    if (id != kSettings) return;
    // Kept after the first use. It shares the map dialog with the tool bar's own button.
    if (!settings_) settings_ = std::make_unique<CSetDlgEventImp>(GetUIWnd(), GetMap());
    settings_->DoModal();
    mainPage_->GetPlayback().GetPlayWinManager().ShowTrace();
}

CMapDlgEventImp& CMainFrameEventImp::GetMap() {
    if (!map_) map_ = std::make_unique<CMapDlgEventImp>(GetUIWnd());
    return *map_;
}

void CMainFrameEventImp::Close() {
    // A second message during closing would count as the second step and cut short what is still
    // stopping.
    if (!closing_) dialog_->SendDlgMessage(kCloseMessage, 0, 0);
}

int CMainFrameEventImp::Dlg_Close() {
    if (closing_) {
        CAppConfig::GetInstance()->Save();
        return 0;
    }
    // Set before anything is stopped, because ContinueClose does nothing without it.
    closing_ = true;
    // One activity that must finish gives all of them the 10 seconds instead of 3.5. Those already
    // destroyed don't count.
    const bool mustFinish = std::ranges::any_of(activities_, [](const std::weak_ptr<IActivity>& activity) {
        const auto running = activity.lock();
        return running && running->MustFinish();
    });
    // Must be known before Stop is called, as GetTimeToStop reckons with it from here on.
    end_ = platform::milliseconds() + (mustFinish ? kLongestFinish : kLongestStop);
    EndNotices();
    for (QWidget* window : QApplication::topLevelWidgets()) window->hide();
    for (const auto& activity : activities_)
        if (const auto running = activity.lock()) running->Stop();
    // For what hangs. If stopping has already used 500 of 3500 ms, the timer gets the other 3000.
    dialog_->SetDlgTimer(kPatience, GetTimeToStop());
    // When nothing runs, nobody has to wait for the timer.
    ContinueClose();
    // Keeps the window for now; the 0 above lets it close.
    return 1;
}

std::uint32_t CMainFrameEventImp::GetTimeToStop() const {
    const std::int64_t left = closing_ ? end_ - platform::milliseconds() : kLongestStop;
    // Past the end the difference is negative: -200 would become over four thousand million as an
    // unsigned number, so 0 is the least.
    return static_cast<std::uint32_t>(std::max<std::int64_t>(left, 0));
}

void CMainFrameEventImp::ContinueClose() {
    const auto runs = [](const std::weak_ptr<IActivity>& activity) {
        const auto running = activity.lock();
        return running && running->IsRunning();
    };
    if (closing_ && std::ranges::none_of(activities_, runs)) dialog_->SendDlgMessage(kCloseMessage, 0, 0);
}

// The time is up, so this doesn't ask what still runs.
void CMainFrameEventImp::OnDlgTimer(unsigned) { dialog_->SendDlgMessage(kCloseMessage, 0, 0); }
