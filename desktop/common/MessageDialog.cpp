#include <QPointer>
#include <QWidget>
#include <algorithm>
#include <memory>
#include <string>

#include "desktop/base/KWMessageLoop.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/MessageNotifier.h"
#include "desktop/common/Notice.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

constexpr int kCancelled = 2;

class CMsgDlgEventImp final : public IKWDialogEvent, public IKWButtonEvent {
public:
    CMsgDlgEventImp(const wchar_t* message, const wchar_t* caption, void* parent, MessageButtons buttons)
        : beginsWithCancel_(buttons == MessageButtons::cancelOk), dialog_(CreateKWDialog(this, parent, 0)) {
        constexpr int kWidth = 350;
        SetUpDialog(*dialog_, DialogFrame::white, caption, kWidth, CreateControls(message, buttons));
    }
    ~CMsgDlgEventImp() override {
        if (GetUIWnd()) DestroyKWDialog(dialog_);
    }

    int DoModal() { return dialog_->DoModalDlg(); }

private:
    int CreateControls(const wchar_t* message, MessageButtons buttons);
    void OnClose() { dialog_->MFCCancel(); }

    const KW_MSGMAP* GetKWMessageMap() const override {
        static constexpr KW_MSGMAP map[] = {KWOnCommand<&CMsgDlgEventImp::OnClose>(114), {}};
        return map;
    }
    int Dlg_OnInitDialog(bool) override { return 1; }
    void OnDlgKeyDown(unsigned, unsigned key) override {
        if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
        if (key == KW_KEY_RETURN) beginsWithCancel_ ? dialog_->MFCCancel() : dialog_->MFCOK();
    }
    void BTN_OnLButtonDown(int id, unsigned, tagPOINT) override { button(id)->SetTextColor(0xFFFFFF); }
    void BTN_OnLButtonUp(int id, unsigned, tagPOINT) override { button(id)->SetTextColor(0); }
    CKWButton* button(int id) const { return id == 1 ? ok_ : cancel_; }

    const bool beginsWithCancel_;
    CKWDialog* const dialog_;
    CKWButton* ok_ = nullptr;
    CKWButton* cancel_ = nullptr;
};

// The text first: the buttons stand below it, and the dialog ends with them. Answers how high it is.
int CMsgDlgEventImp::CreateControls(const wchar_t* message, MessageButtons buttons) {
    constexpr unsigned kLines = 0x2014;
    constexpr int kTop = 37, kGap = 10, kLowest = 50;
    CKWStatic* const text = CreateKWStatic(nullptr);
    text->SetTextAlignFlag(kLines);
    text->Create(message, KW_STYLE_VISIBLE, {20, kTop, 330, kTop + 1}, GetUIWnd(), 0);
    int width = 0, height = 0;
    text->GetTextSize(width, height);
    height = std::max(height, kLowest);
    text->MoveWindow(20, kTop, width, height);

    constexpr ImageButtonStyle kButton{L"btn_nor.png", L"btn_over.png", L"btn_down.png", L"btn_dis.png"};
    constexpr ImageButtonStyle kChosen{L"btn_over.png", L"btn_over.png", L"btn_down.png", L"btn_dis.png"};
    const int top = kTop + height + kGap, bottom = top + 25;
    const bool asks = buttons != MessageButtons::ok;
    // The first one may come up under the mouse, and a double click on what led here must do no harm.
    constexpr int kFirst = 93, kSecond = 185, kAlone = 139, kButtonWidth = 72;
    const int ok = beginsWithCancel_ ? kSecond : asks ? kFirst : kAlone;
    const int cancel = beginsWithCancel_ ? kFirst : kSecond;
    const KWControlRow rows[] = {
        KWRow<&CMsgDlgEventImp::ok_>(1, {ok, top, ok + kButtonWidth, bottom}, KW_STYLE_VISIBLE, L"OK",
                                     kButton),
        KWRow<CKWButton>(114, {321, 5, 345, 24}, KW_STYLE_VISIBLE, L"", kCloseButton, {.toolTip = L"Close"}),
        KWRow<&CMsgDlgEventImp::cancel_>(2, {cancel, top, cancel + kButtonWidth, bottom}, KW_STYLE_VISIBLE,
                                         L"Cancel", beginsWithCancel_ ? kChosen : kButton)};
    CreateKWControls(*this, GetUIWnd(), {rows, asks ? 3u : 2u});
    if (beginsWithCancel_) dynamic_cast<QWidget&>(*cancel_).setFocus();
    return bottom + kGap;
}

int RunMessageDialog(const wchar_t* text, const wchar_t* caption, void* parent, MessageButtons buttons) {
    if (CMessageNotifier::GetInstance().ended()) return kCancelled;
    return CMsgDlgEventImp(text, caption, parent, buttons).DoModal();
}

}  // namespace

int ShowMessageDialog(const wchar_t* text, const wchar_t* caption, void* parent, MessageButtons buttons) {
    if (buttons != MessageButtons::ok) return RunMessageDialog(text, caption, parent, buttons);
    const auto result = std::make_shared<int>(1);
    const auto copy = [](const wchar_t* text) { return std::wstring(text ? text : L""); };
    LumaplayBase::CallOutsideTask(
        [=, text = copy(text), caption = copy(caption), window = QPointer(static_cast<QWidget*>(parent))] {
            *result = RunMessageDialog(text.c_str(), caption.c_str(), window, buttons);
        });
    return *result;
}
