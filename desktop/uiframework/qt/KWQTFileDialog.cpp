#include "desktop/uiframework/qt/KWQTFileDialog.h"

#include <QCoreApplication>
#include <QLineEdit>

#include "desktop/uiframework/qt/KWDisksInSideBar.h"

QString CKWQTFileDialog::ask(KW_FILE_DIALOG_MODE mode, const QString& startFolder,
                             const QString& proposedName, QWidget* owner) {
    static QString lastFolder;
    // Either may be gone with its disk. Qt would take the name for that of a file, and let nobody choose it.
    const auto isThere = [](const QString& folder) { return !folder.isEmpty() && QDir(folder).exists(); };
    const QString start = isThere(startFolder)  ? startFolder
                          : isThere(lastFolder) ? lastFolder
                                                : QCoreApplication::applicationDirPath();
    // Desktops bring dialogs of their own, without the field that accept() needs. Said later, theirs would be
    // made first.
    QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs);
    CKWQTFileDialog dialog(owner, QString(), start);
    if (mode == KW_SAVE_FILE) {
        dialog.setAcceptMode(AcceptSave);
        dialog.setFileMode(AnyFile);
        dialog.selectFile(proposedName);
        if (const int dot = proposedName.lastIndexOf('.'); dot >= 0) dialog.suffix_ = proposedName.mid(dot);
    } else {
        dialog.setFileMode(Directory);
        dialog.setOptions(ShowDirsOnly | DontResolveSymlinks);
    }
    const KWDisksInSideBar disks(dialog);
    if (dialog.exec() != Accepted || dialog.selectedFiles().isEmpty()) return {};
    const QString chosen = dialog.selectedFiles().first();
    lastFolder = mode == KW_SAVE_FILE ? QFileInfo(chosen).path() : chosen;
    return chosen;
}

// The suffix is there before the dialog looks whether such a file exists, so that it asks about the right
// one. Whoever types the name of a folder goes there.
void CKWQTFileDialog::accept() {
    auto* const field = findChild<QLineEdit*>("fileNameEdit");
    const QString name = field->text();
    const bool isFile = !name.isEmpty() && !QFileInfo(directory(), name).isDir();
    if (isFile && !name.endsWith(suffix_, Qt::CaseInsensitive)) field->setText(name + suffix_);
    QFileDialog::accept();
}
