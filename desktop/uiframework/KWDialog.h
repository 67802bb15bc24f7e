#pragma once

#include "desktop/uiframework/KWMessageMap.h"
#include "desktop/uiframework/types.h"

class QWidget;
struct DialogStyle;

// What a dialog or the main window tells the application, always on the GUI thread. The window that shall be
// the parent of controls is GetUIWnd(); it exists from the creation of the dialog until Dlg_Destroy().
class KW_UI_API IKWDialogEvent : public CKWEventBase {
public:
    const KW_MSGMAP* GetKWMessageMap() const override { return nullptr; }
    // The place to build the controls: true from Create, false from each DoModalDlg.
    virtual int Dlg_OnInitDialog(bool created) = 0;
    virtual void Dlg_OnOK() {}
    virtual void Dlg_OnCancel() {}
    virtual void OnDlgSize(unsigned /*type*/, int& /*width*/, int& /*height*/) {}
    // Somebody wants to close the window: 1 keeps it open.
    virtual int Dlg_Close() {
        Dlg_MyRelease();
        return 0;
    }
    // The window is going. It may be asked to destroy itself here, which then does nothing.
    virtual void Dlg_Destroy() {}
    virtual int Dlg_MyRelease() { return 0; }
    virtual void OnDlgNcActivate(int /*active*/) {}
    virtual void OnDlgFileDrop(const wchar_t* /*path*/) {}
    virtual void OnDlgMouseLeave() {}
    virtual void OnDlgMouseHover() {}
    virtual void OnDlgShowWindow(int /*show*/, unsigned /*status*/) {}
    virtual void OnDlgTimer(unsigned /*id*/) {}
    virtual void OnDlgKeyDown(unsigned /*modifiers*/, unsigned /*key*/) {}
    virtual void OnDlgKeyUp(unsigned /*modifiers*/, unsigned /*key*/) {}
    virtual void OnDlgClick() {}
    virtual void OnMsgScreenLock(int /*locked*/) {}

    void* GetUIWnd() const { return uiWnd; }

    void* uiWnd = nullptr;  // bound and cleared by the window
};

// Keys of OnDlgKeyDown and OnDlgKeyUp. The main window reports all others by their Qt code, a dialog as 0.
enum KWKey : unsigned {
    KW_KEY_RETURN = 13,  // Return and Enter
    KW_KEY_ESCAPE = 27,
    KW_KEY_SPACE = 32,
    KW_KEY_LEFT = 37,
    KW_KEY_RIGHT = 39,
    KW_KEY_F1 = 112,
    KW_KEY_F4 = 115,  // main window only
};

// A window with a frame of the program's own: a dialog, a page inside another window, or the main window. It
// becomes a window with Create and ShowWindow, a page with Create in a parent, or runs modally with
// DoModalDlg. The sink must live longer; whoever lets it go first destroys the dialog before.
class KW_UI_API CKWDialog {
public:
    explicit CKWDialog(IKWDialogEvent* sink_ = nullptr) : sink(sink_) {
        if (sink) sink->ResetMessageIDs();
    }
    virtual ~CKWDialog() = default;

    virtual int* GetThisMessageIDs() { return sink ? sink->GetThisMessageIDs() : nullptr; }
    virtual int CreateDlg(void* /*parent*/) { return 0; }
    // 1 after MFCOK, 2 after MFCCancel or a close.
    virtual int DoModalDlg() { return -1; }
    virtual int Create(const wchar_t* /*title*/, void* /*parent*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}  // right and bottom are the last pixels inside
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void MFCOK() {}
    virtual void MFCCancel() {}
    virtual void CenterWindow(void** = nullptr) {}
    virtual void SetSkin(DialogStyle* /*style*/) {}
    virtual void Screen2Client(tagPOINT* /*point*/) {}
    virtual void Screen2Client(tagRECT* /*rect*/) {}
    virtual void GetDlgClientRect(tagRECT* /*rect*/) {}
    virtual void GetDlgWindowRect(tagRECT* /*rect*/) {}
    // 16 asks the window to close; others mean nothing.
    virtual void SendDlgMessage(unsigned /*message*/, unsigned /*wParam*/, long /*lParam*/) {}
    virtual int IsDlgZoomed() { return 0; }
    virtual void SetDrawBackGround(int) {}
    virtual int DlgIsWindow() { return 0; }
    virtual int SetDlgWindowPos(void* /*after*/, int /*x*/, int /*y*/, int /*width*/, int /*height*/,
                                unsigned /*flags*/) {
        return 0;
    }
    virtual int ModifyDlgStyleEx(unsigned long /*remove*/, unsigned long /*add*/, unsigned) { return 0; }
    virtual void SetWindowTextW(const wchar_t* /*title*/) {}
    virtual void SetDlgIcon(unsigned /*id*/) {}
    virtual void SetDlgIcon(const wchar_t* /*name*/) {}
    virtual int IsDlgVisible() { return 0; }
    virtual void EnableNcLBtnDown(int /*enable*/) {}
    // Timers have ids of the application's own; one that runs already goes on as it is.
    virtual unsigned SetDlgTimer(unsigned /*id*/, unsigned /*milliseconds*/) { return 0; }
    virtual int KillDlgTimer(unsigned /*id*/) { return 0; }
    virtual void SetSizeRoundCorner(const wchar_t* /*size*/) {}
    virtual void MacShowFullScreen(bool /*on*/) {}
    virtual void MacShowMinimize(bool /*on*/) {}
    virtual void MacShowMaximize(bool /*on*/) {}
    virtual int HasFocus() { return 0; }
    virtual void SetFocus() {}
    virtual int IsActiveWindow() { return 0; }
    virtual void ActiveWindow() {}
    virtual void VariableSize(bool /*on*/) {}  // dialogs only: the user may drag its edges
    virtual void SetMinimumSize(int /*width*/, int /*height*/) {}
    virtual void SetTopWindow(bool /*on*/) {}

    void* GetUIWnd() const { return sink ? sink->GetUIWnd() : nullptr; }

protected:
    IKWDialogEvent* sink;
};

// `parent` is the window above, or null. The flags mean nothing: a dialog always has its own frame.
CKWDialog* CreateKWDialog(IKWDialogEvent* sink, void* parent, unsigned windowFlags);
void DestroyKWDialog(CKWDialog* dialog);
CKWDialog* CreateKWMainWnd(IKWDialogEvent* sink, void* parent);
void DestroyKWMainWnd(CKWDialog* window);
