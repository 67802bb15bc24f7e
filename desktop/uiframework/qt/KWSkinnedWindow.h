#pragma once

#include <QDialog>
#include <QLabel>
#include <QMainWindow>
#include <map>

#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWSkinFrame.h"

// What dialogs and the main window have in common: a frame of their own with a title and buttons, by which
// they are dragged, the application's timers, and the way to the sink. `Window` is QDialog or QMainWindow.
//
// A handler of the sink may destroy the window. Nothing is touched after calling one without looking.
template <class Window>
class KWSkinnedWindow : public Window, public CKWDialog {
public:
    int CreateDlg(void*) override { return 1; }
    int Create(const wchar_t* title, void* parent) override;
    void ShowWindow(int show) override;
    void MoveWindow(tagRECT* rect) override;
    void MoveWindow(int x, int y, int width, int height) override;
    void CenterWindow(void**) override;
    void SetSkin(DialogStyle* style) override;
    void Screen2Client(tagPOINT* point) override;
    void Screen2Client(tagRECT* rect) override;
    void GetDlgClientRect(tagRECT* rect) override;
    void GetDlgWindowRect(tagRECT* rect) override;
    void SendDlgMessage(unsigned message, unsigned wParam, long lParam) override;
    int DlgIsWindow() override;
    int SetDlgWindowPos(void* after, int x, int y, int width, int height, unsigned flags) override;
    void SetWindowTextW(const wchar_t* title) override;
    int IsDlgVisible() override;
    unsigned SetDlgTimer(unsigned id, unsigned milliseconds) override;
    int KillDlgTimer(unsigned id) override;
    void SetSizeRoundCorner(const wchar_t* size) override;
    void MacShowFullScreen(bool on) override;
    void MacShowMinimize(bool on) override;
    void ActiveWindow() override;

    // Gives the window back, unless it is going already: a sink may do this in Dlg_Destroy.
    void destroy();

protected:
    KWSkinnedWindow(IKWDialogEvent* sink, QWidget* parent, Qt::WindowFlags flags, Qt::TimerType timers);
    // The first thing in the destructors, while the sink can still use its window.
    void reportDestruction();

    // Signals of the window, queued to its slots: the press of a button is over before the window changes.
    virtual void sgnClose() = 0;
    virtual void sgnMaximized() = 0;
    virtual void sgnMinimized() = 0;
    virtual void sgnNormal() = 0;

    virtual QPoint titlePosition(QSize title) const = 0;
    virtual bool canBeDragged() const { return true; }
    void runCommand(int id);

    void customEvent(QEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void enterEvent(QEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

    KWSkinFrame frame_;
    QColor titleColour_ = Qt::black;

private:
    void layOutTitle();
    void applyOutline();
    void clicked(KWSkinFrame::Button button);

    const Qt::TimerType timerType_;
    std::map<unsigned, int> timers_;  // by the application's ids
    QSize windowSize_;                // the size the window is meant to have
    QSize frameSize_;                 // it never gets smaller than this to fit the screen
    QSize cornerSize_;
    QLabel* title_ = nullptr;
    bool dragging_ = false;
    QPoint dragOffset_;
    bool going_ = false;
};

extern template class KWSkinnedWindow<QDialog>;
extern template class KWSkinnedWindow<QMainWindow>;

// Modifiers of a key as the sinks know them: Shift 16, Control 17, Alt 18, joined bit by bit.
unsigned KWKeyModifiers(Qt::KeyboardModifiers modifiers);
// The sinks' code for the keys that dialogs and the main window both report, 0 for others.
unsigned KWKeyCode(int qtKey);
