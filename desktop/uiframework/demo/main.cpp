// The main window with its tool bar, all controls in every state, and dialogs in every frame the program has.
// Drag the windows by their tops; a double click on the tool bar fills the screen. Keys of the main window:
// F1 opens the next kind of dialog modally, Escape closes. The first close is refused, as while playback
// stops.
#include <QApplication>
#include <cstdio>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/KWView.h"
#include "desktop/uiframework/demo/ControlsPage.h"

namespace {

// The frames that dialogs have: low and high titles over white and dark grounds.
constexpr DialogStyle frame(const wchar_t* image, const wchar_t* background) {
    DialogStyle style;
    style.frameImage = image;
    style.backgroundImage = background;
    style.leftUpper = style.left = style.leftLower = L"0,110,1,20";
    style.rightUpper = style.right = style.rightLower = L"147,110,1,20";
    style.bottomLeft = L"0,139,10,1", style.bottom = L"10,139,1,1", style.bottomRight = L"138,139,10,1";
    style.close.place = L"-28,8,23,14";
    // The looks of the close button lie 31 pixels apart in the frame picture: x = 11, 42 and 73.
    style.close.normalPiece = L"11,49,23,14";
    style.close.hoverPiece = L"42,49,23,14";
    style.close.pressedPiece = L"73,49,23,14";
    style.titleColour = L"FFFFFF";
    return style;
}

constexpr DialogStyle lowFrame() {
    DialogStyle style = frame(L"Frame.png", L"bgColorWhite.png");
    style.topLeft = L"0,0,10,27", style.top = L"30,0,1,27", style.topRight = L"138,0,10,27";
    style.caption = L"0,0,1000,27";
    return style;
}

constexpr DialogStyle darkFrame() {
    DialogStyle style = frame(L"Frame.png", L"bg_customerlayout.png");
    style.topLeft = L"0,0,10,35", style.top = L"30,0,1,35", style.topRight = L"138,0,10,35";
    style.caption = L"0,0,1000,35";
    return style;
}

constexpr DialogStyle highFrame() {
    DialogStyle style = frame(L"Frame_1.png", L"bgColorWhite.png");
    style.topLeft = L"0,0,10,44", style.top = L"30,0,1,44", style.topRight = L"138,0,10,44";
    style.bottomLeft = L"0,156,10,1", style.bottom = L"10,156,1,1", style.bottomRight = L"138,156,10,1";
    // Assigns the whole record, so the pieces that frame() set are gone and separate pictures take
    // their place. Setting single fields would leave both in it.
    style.close = {.place = L"-32,10,24,24",
                   .normalImage = L"close-normal.png",
                   .hoverImage = L"close-hover.png",
                   .pressedImage = L"close-pressed.png"};
    style.caption = L"0,0,1000,44";
    return style;
}

// Serves one dialog at a time: run() stores it in dialog_ before the modal loop starts, because
// the key handler ends the dialog through that member.
class DemoDialog : public IKWDialogEvent {
public:
    int run(CKWDialog* owner, int kind) {
        DialogStyle styles[] = {lowFrame(), darkFrame(), highFrame()};
        dialog_ = CreateKWDialog(this, owner->GetUIWnd(), 0);
        // The remainder lets the caller count on without end: kinds 0, 1, 2 and 3 give the low,
        // dark, high and again the low frame.
        dialog_->SetSkin(&styles[kind % 3]);
        dialog_->Create(L"Return accepts, Escape cancels", nullptr);
        dialog_->MoveWindow(0, 0, 360, 220);
        dialog_->CenterWindow(nullptr);
        // Returns only when the dialog has ended, so the result is taken before the dialog is
        // destroyed.
        const int result = dialog_->DoModalDlg();
        DestroyKWDialog(dialog_);
        return result;
    }

private:
    int Dlg_OnInitDialog(bool) override { return 1; }
    void OnDlgKeyDown(unsigned, unsigned key) override {
        if (key == KW_KEY_RETURN) dialog_->MFCOK();
        if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
    }

    CKWDialog* dialog_ = nullptr;
};

class ToolBar : public IKWViewEvent {
public:
    explicit ToolBar(CKWDialog* window) : window_(window) {
        view_ = CreateKWView(this);
        view_->SetBGClr(0xFA8A12);
        view_->Create(nullptr, L"ToolBar", KW_STYLE_VISIBLE, {0, 0, 100, 62}, window->GetUIWnd(), 101);
    }
    // Leaves one pixel of the window's frame free on the left, right and top.
    void place(int width) { view_->MoveWindow(1, 1, width - 2, 58); }

private:
    void OnLButtonDblClk(unsigned, tagPOINT) override { window_->MacShowMaximize(!window_->IsDlgZoomed()); }

    CKWDialog* window_;
    CKWView* view_;
};

class DemoWindow : public IKWDialogEvent {
public:
    // The members have been initialised when this body runs, so the tool bar and the page exist
    // before Create() and ShowWindow() can cause a size event that uses them.
    DemoWindow() {
        DialogStyle style;
        style.frameImage = L"FrameMain.png";
        style.backgroundImage = L"background.png";
        style.topLeft = L"0,0,10,8", style.top = L"30,0,1,8", style.topRight = L"138,0,10,8";
        style.leftUpper = style.left = style.leftLower = L"0,37,1,30";
        style.rightUpper = style.right = style.rightLower = L"147,37,1,30";
        style.bottomLeft = L"0,132,10,8", style.bottom = L"10,132,30,8", style.bottomRight = L"138,132,10,8";
        style.caption = L"0,0,1000,62";
        style.windowSize = L"1000,760";
        window_->SetSkin(&style);
        window_->Create(L"Vaultine toolkit", nullptr);
        window_->SetDlgIcon(L"Vaultine.png");
        window_->ShowWindow(1);
        window_->ActiveWindow();
    }
    // The body of a destructor runs before the members go, so toolBar_ and page_, which receive
    // events of views in this window, are still there while it is destroyed.
    ~DemoWindow() override { DestroyKWMainWnd(window_); }

private:
    int Dlg_OnInitDialog(bool) override { return 1; }
    void OnDlgSize(unsigned, int& width, int& height) override {
        toolBar_.place(width);
        // Starts below the 62 pixels of the caption and keeps a pixel free at the other edges: a
        // window of 1000 by 760 gives {1, 62, 999, 759}.
        page_.place({1, 62, width - 1, height - 1});
    }
    int Dlg_Close() override {
        std::puts(closing_ ? "closing" : "close refused once");
        std::fflush(stdout);
        // Sets the flag and answers from its old value: the first call returns 1, which refuses,
        // and later ones return 0. The message above has to be chosen before the flag changes.
        return !std::exchange(closing_, true);
    }
    void OnDlgNcActivate(int active) override {
        std::printf("focus %d\n", active);
        std::fflush(stdout);
    }
    void OnDlgKeyDown(unsigned, unsigned key) override {
        if (key == KW_KEY_ESCAPE) window_->SendDlgMessage(16, 0, 0);
        if (key != KW_KEY_F1) return;
        // The temporary DemoDialog lives until the whole statement is done, hence throughout the
        // modal loop.
        std::printf("result %d\n", DemoDialog().run(window_, kind_++));
        std::fflush(stdout);
    }

    // Must stay the first member: toolBar_ and page_ are initialised in the order of declaration
    // and need the window to put their views into.
    CKWDialog* const window_ = CreateKWMainWnd(this, nullptr);
    ToolBar toolBar_{window_};
    ControlsPage page_{GetUIWnd()};
    int kind_ = 0;
    bool closing_ = false;
};

}  // namespace

int main(int argc, char** argv) {
    // Comes before the QApplication, which picks its platform plugin while it is constructed.
    ChooseKWPlatform();
    QApplication application(argc, argv);
    InitKWFramework();
    BindKWApplication(&application);
    LoadKWStyleSheet(GetAppPath() + L"/Style.css");
    // The slash at the end is needed, as SkinFile() joins path and name without adding one.
    SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
    // Declared after the application and so destroyed before it; widgets must not outlive their
    // QApplication.
    const DemoWindow window;
    return QApplication::exec();
}
