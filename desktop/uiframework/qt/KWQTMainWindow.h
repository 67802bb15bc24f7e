#pragma once

#include "desktop/uiframework/qt/KWSkinnedWindow.h"

// The program's main window. Closing it ends the program once the sink agrees.
class CKWQTMainWindow final : public KWSkinnedWindow<QMainWindow> {
    Q_OBJECT
public:
    CKWQTMainWindow(IKWDialogEvent* sink, QWidget* parent);
    ~CKWQTMainWindow() override { reportDestruction(); }

    int DoModalDlg() override { return -1; }
    void MFCOK() override;
    void MFCCancel() override;
    int IsDlgZoomed() override { return isMaximized(); }
    int ModifyDlgStyleEx(unsigned long, unsigned long, unsigned) override { return 1; }
    void SetWindowTextW(const wchar_t* title) override;
    void SetDlgIcon(unsigned) override {}
    void SetDlgIcon(const wchar_t* name) override;
    // The desktop does it: it knows its screens and panels, and the window's old place. It may do so by
    // itself, too. OnDlgSize follows each time.
    void MacShowMaximize(bool on) override;
    void SetTopWindow(bool on) override;
    void SetMinimumSize(int width, int height) override { setMinimumSize(width, height); }

Q_SIGNALS:
    void sgnClose() override;
    void sgnMaximized() override;
    void sgnMinimized() override;
    void sgnNormal() override;

protected:
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    QPoint titlePosition(QSize) const override { return {15, 8}; }
    bool canBeDragged() const override { return !isMaximized(); }
};
