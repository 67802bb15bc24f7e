#include "desktop/common/DialogFrame.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>
#include <algorithm>

#include "desktop/uiframework/KWDialog.h"

int FitDialogHeight(const void* parent, int wanted) {
    const auto* const window = static_cast<const QWidget*>(parent);
    const QScreen* const screen = window ? window->screen() : QGuiApplication::primaryScreen();
    return std::min(wanted, screen->availableGeometry().height());
}

void SetUpDialog(CKWDialog& dialog, DialogStyle style, const wchar_t* title, int width, int height) {
    dialog.SetSkin(&style);
    dialog.Create(title, nullptr);
    dialog.MoveWindow(0, 0, width, height);
    dialog.CenterWindow();
    // For the desktop's list of windows.
    static_cast<QWidget*>(dialog.GetUIWnd())->setWindowTitle(QString::fromWCharArray(title ? title : L""));
}
