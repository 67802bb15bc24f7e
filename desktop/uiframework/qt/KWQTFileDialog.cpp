#include "desktop/uiframework/qt/KWQTFileDialog.h"

#include <QCoreApplication>

QString CKWQTFileDialog::ask(KW_FILE_DIALOG_MODE mode, const QString& startFolder,
                             const QString& proposedName, QWidget* owner) {
    static QString lastFolder = QCoreApplication::applicationDirPath();
    const bool knownStart = !startFolder.isEmpty() && QDir(startFolder).exists();
    CKWQTFileDialog dialog(owner, QString(), knownStart ? startFolder : lastFolder);
    if (mode == KW_SAVE_FILE) {
        dialog.setAcceptMode(AcceptSave);
        dialog.setFileMode(AnyFile);
        dialog.selectFile(proposedName);
    } else {
        dialog.setFileMode(Directory);
        dialog.setOptions(ShowDirsOnly | DontResolveSymlinks);
    }
    if (dialog.exec() != Accepted || dialog.selectedFiles().isEmpty()) return {};
    const QString chosen = dialog.selectedFiles().first();
    lastFolder = mode == KW_SAVE_FILE ? QFileInfo(chosen).path() : chosen;
    return chosen;
}
