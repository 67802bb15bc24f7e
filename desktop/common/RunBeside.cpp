#include "desktop/common/RunBeside.h"

#include <QEventLoop>
#include <QTimer>
#include <chrono>
#include <future>
#include <system_error>
#include <thread>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/MessageNotifier.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

using Done = std::shared_future<void>;
using std::chrono::milliseconds;

constexpr int kLook = 5;       // ms between two looks at the work
constexpr int kSilence = 300;  // ms before the user is told

bool IsDone(const Done& done, int wait = 0) {
    return done.wait_for(milliseconds(wait)) == std::future_status::ready;
}

// Clicks wait so long, and nothing is shown.
void WaitInSilence(const Done& done) {
    QEventLoop loop;
    QTimer look, end;
    QObject::connect(&look, &QTimer::timeout, &loop, [&] {
        if (IsDone(done)) loop.quit();
    });
    QObject::connect(&end, &QTimer::timeout, &loop, &QEventLoop::quit);
    look.start(kLook);
    end.start(kSilence);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
}

class CWaitDlg final : public IKWDialogEvent {
public:
    CWaitDlg(Done done, void* owner) : done_(std::move(done)), dialog_(CreateKWDialog(this, owner, 0)) {
        SetUpDialog(*dialog_, DialogFrame::white, GetLangText(L"Prompt"), 350, 140);
        static constexpr KWControlRow controls[] = {
            KWRow<CKWStatic>(-1, {20, 47, 330, 87}, KW_STYLE_VISIBLE, L"Waiting for the folder...", {},
                             {.textAlign = 0x2014}),
            KWRow<CKWButton>(2, {139, 97, 211, 122}, KW_STYLE_VISIBLE, L"Cancel",
                             ImageButtonStyle{L"btn_nor.png", L"btn_over.png", L"btn_down.png"})};
        CreateKWControls(*this, GetUIWnd(), controls);
        dialog_->SetDlgTimer(1, kLook);
    }
    ~CWaitDlg() override {
        if (GetUIWnd()) DestroyKWDialog(dialog_);
    }

    void DoModal() { dialog_->DoModalDlg(); }

private:
    int Dlg_OnInitDialog(bool) override { return 1; }
    void OnDlgTimer(unsigned) override {
        if (IsDone(done_)) dialog_->MFCOK();
    }
    void OnDlgKeyDown(unsigned, unsigned key) override {
        if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
    }

    const Done done_;
    CKWDialog* const dialog_;
};

}  // namespace

bool RunBeside(std::function<void()> work, void* owner) {
    constexpr int kFrame = 16;  // ms that nobody sees: most folders answer at once, and nothing comes between
    std::packaged_task<void()> task(std::move(work));
    const Done done = task.get_future();
    try {
        std::thread(std::move(task)).detach();
    } catch (const std::system_error&) {
        return false;  // the system has no thread to give
    }
    if (IsDone(done, kFrame)) return true;
    WaitInSilence(done);
    if (!IsDone(done) && !CMessageNotifier::GetInstance().ended()) CWaitDlg(done, owner).DoModal();
    return IsDone(done);
}
