#include "desktop/common/MessageNotifier.h"

#include <QApplication>
#include <QMainWindow>
#include <algorithm>
#include <memory>
#include <string>

#include "desktop/base/KWMessageLoop.h"
#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/Notice.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

constexpr unsigned kHideTimer = 100;
constexpr int kWidth = 350;
constexpr int kHeight = 200;

// Null before there is one.
QWidget* GetMainWindow() {
    for (QWidget* const window : QApplication::topLevelWidgets())
        if (qobject_cast<QMainWindow*>(window)) return window;
    return nullptr;
}

}  // namespace

CMessageNotifier& CMessageNotifier::GetInstance() {
    static std::unique_ptr<CMessageNotifier> panel;
    if (!panel) {
        panel = std::make_unique<CMessageNotifier>();
        qAddPostRoutine([] { panel.reset(); });
    }
    return *panel;
}

// Above the main window, wherever that is: the desktop then knows that they belong together.
void CMessageNotifier::CreateView() {
    constexpr unsigned long kOnTop = 0x40000, kTool = 11;
    constexpr unsigned kCentredLines = 0x2014;
    dialog_ = CreateKWDialog(this, GetMainWindow(), 0);
    SetUpDialog(*dialog_, DialogFrame::notice, GetLangText(L"Notification"), kWidth, kHeight);
    dialog_->ModifyDlgStyleEx(kOnTop, kTool, 0);
    const KWControlRow text = KWRow<&CMessageNotifier::text_>(
        -1, {20, 27, 330, 80}, KW_STYLE_VISIBLE, L"", {}, {.textColour = 0, .textAlign = kCentredLines});
    CreateKWControls(*this, GetUIWnd(), {&text, 1});
}

// The text stands in the middle of its place, or goes down from the title when it is long. The panel grows
// with it, and gets wider before it is higher than screens are.
void CMessageNotifier::SetText(const wchar_t* text) {
    constexpr int kLeft = 20, kMiddle = 53, kTop = 40;
    const int highest = FitDialogHeight(nullptr, 560) - kTop - kLeft;
    int panel = kWidth, width = 0, height = 0;
    for (;; panel *= 2) {
        width = panel - 2 * kLeft, height = 1;
        text_->MoveWindow(kLeft, 0, width, height);  // it grows as it needs, and never shrinks
        text_->SetStaticText(text);
        text_->GetTextSize(width, height);
        if (height <= highest || panel > kWidth) break;
    }
    text_->MoveWindow(kLeft, std::max(kMiddle - height / 2, kTop), width, height);
    dialog_->MoveWindow(0, 0, panel, std::max(kTop + height + kLeft, kHeight));
    dialog_->CenterWindow();
}

void CMessageNotifier::ShowMessage(const wchar_t* text, bool modal, int milliseconds) {
    if (ended_) return;
    if (!dialog_) CreateView();
    SetText(text);
    dialog_->KillDlgTimer(kHideTimer);
    if (milliseconds > 0) dialog_->SetDlgTimer(kHideTimer, static_cast<unsigned>(milliseconds));
    if (modal) {
        dialog_->DoModalDlg();
        return;
    }
    if (!dialog_->IsDlgVisible()) dialog_->ShowWindow(1);  // while somebody waits for it, it stays modal
    dialog_->ActiveWindow();
}

void CMessageNotifier::OnDlgTimer(unsigned) {
    constexpr unsigned kClose = 16;
    dialog_->KillDlgTimer(kHideTimer);
    dialog_->SendDlgMessage(kClose, 0, 0);
}

void CMessageNotifier::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
}

void ShowNotification(const wchar_t* text, int milliseconds) {
    CMessageNotifier::GetInstance().ShowMessage(text, false, milliseconds);
}

void ShowNotificationModal(const wchar_t* text, int milliseconds) {
    LumaplayBase::CallOutsideTask([text = std::wstring(text), milliseconds] {
        CMessageNotifier::GetInstance().ShowMessage(text.c_str(), true, milliseconds);
    });
}

void EndNotices() { CMessageNotifier::GetInstance().End(); }
