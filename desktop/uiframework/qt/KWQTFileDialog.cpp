#include "desktop/uiframework/qt/KWQTFileDialog.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QLineEdit>
#include <QLocale>
#include <QScreen>
#include <QTreeView>
#include <vector>

#include "desktop/uiframework/qt/KWDisksInSideBar.h"
#include "desktop/uiframework/qt/KWLook.h"

namespace {

// Qt's own columns are narrower than the names, sizes and dates in them. It keeps their widths for all its
// programs, whose dialogs have less room; so those that the user left alone are given back.
class WideColumns {
public:
    explicit WideColumns(QFileDialog& dialog) : files_(*dialog.findChild<QTreeView*>("treeView")) {
        const QLocale locale = QLocale::system();
        fit(0, "ExternDisk_ch10_20240315004000_20240315004020.zav", 36);  // as saved records are called
        fit(1, locale.formattedDataSize(1'048'000), 12);
        fit(3, locale.toString(QDateTime({2028, 12, 28}, {22, 58}), QLocale::ShortFormat), 12);
        constexpr QSize kRoom(800, 450);
        dialog.resize(dialog.size().expandedTo(kRoom).boundedTo(dialog.screen()->availableSize()));
    }
    ~WideColumns() {
        for (const auto& [column, before, width] : widened_)
            if (files_.columnWidth(column) == width) files_.setColumnWidth(column, before);
    }

private:
    void fit(int column, const QString& longest, int rest) {
        const int before = files_.columnWidth(column);
        const int width = files_.fontMetrics().horizontalAdvance(longest) + rest;
        if (width <= before) return;
        files_.setColumnWidth(column, width);
        widened_.push_back({column, before, width});
    }

    QTreeView& files_;
    struct Column {
        int column, before, width;
    };
    std::vector<Column> widened_;
};

}  // namespace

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
    KWLook::takeVisibleIcons();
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
    const WideColumns columns(dialog);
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
