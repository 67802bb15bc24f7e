#include "desktop/common/DialogFrame.h"

#include <QWidget>

#include "desktop/uiframework/KWDialog.h"

void SetUpDialog(CKWDialog& dialog, DialogStyle style, const wchar_t* title, int width, int height) {
    dialog.SetSkin(&style);
    dialog.Create(title, nullptr);
    dialog.MoveWindow(0, 0, width, height);
    dialog.CenterWindow();
    // For the desktop's list of windows.
    static_cast<QWidget*>(dialog.GetUIWnd())->setWindowTitle(QString::fromWCharArray(title ? title : L""));
}
