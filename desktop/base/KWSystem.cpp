#include "desktop/base/KWSystem.h"

#include <QFileInfo>
#include <QProcess>

namespace KW_SOFT_BASE {

int CKWSystem::ShellOpen(const char* path) {
    if (!path || !*path) return 0;
    // An absolute path is never taken for an option.
    const QString file = QFileInfo(QString::fromUtf8(path)).absoluteFilePath();
    return QProcess::startDetached("xdg-open", {file});
}

}  // namespace KW_SOFT_BASE
