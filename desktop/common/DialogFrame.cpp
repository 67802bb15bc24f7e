#include "desktop/common/DialogFrame.h"

#include "desktop/uiframework/KWDialog.h"

void SetUpDialog(CKWDialog& dialog, DialogStyle style, const wchar_t* title, int width, int height) {
    dialog.SetSkin(&style);
    dialog.Create(title, nullptr);
    dialog.MoveWindow(0, 0, width, height);
    dialog.CenterWindow();
}
