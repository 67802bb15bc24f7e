#pragma once

#include <QEventLoop>
#include <vector>

#include "desktop/uiframework/qt/KWSkinnedWindow.h"

class KWResizeEdges;

// Every dialog of the program, and pages that are made like one.
class CKWQTDialog final : public KWSkinnedWindow<QDialog> {
    Q_OBJECT
public:
    CKWQTDialog(IKWDialogEvent* sink, QWidget* parent);
    ~CKWQTDialog() override;

    int DoModalDlg() override;
    void MFCOK() override { accept(); }
    void MFCCancel() override { reject(); }
    void SetSkin(DialogStyle* style) override;
    int IsDlgZoomed() override { return 1; }
    int ModifyDlgStyleEx(unsigned long remove, unsigned long add, unsigned) override;
    void SetDlgIcon(unsigned) override {}
    void SetDlgIcon(const wchar_t* path) override;
    void MacShowMaximize(bool on) override { on ? showMaximized() : showNormal(); }
    int HasFocus() override { return hasFocus(); }
    void SetFocus() override { activateWindow(); }
    int IsActiveWindow() override { return isActiveWindow(); }
    void VariableSize(bool on) override;
    void SetMinimumSize(int width, int height) override { setMinimumSize(width, height); }

    void accept() override;
    void reject() override;

Q_SIGNALS:
    void sgnClose() override;
    void sgnMaximized() override;
    void sgnMinimized() override;
    void sgnNormal() override;

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    QPoint titlePosition(QSize title) const override;
    bool canBeDragged() const override { return !isMaximized(); }

private:
    // Everybody who waits in DoModalDlg: a message may replace one that is still being read. All go on when
    // the dialog is hidden, however that came about.
    std::vector<QEventLoop*> runs_;
    Qt::AlignmentFlag titleAlign_ = Qt::AlignLeft;
    KWResizeEdges* edges_ = nullptr;  // while the size is variable
};
