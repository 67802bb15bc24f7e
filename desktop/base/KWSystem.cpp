#include "desktop/base/KWSystem.h"

#include <unistd.h>

#include <QFileInfo>
#include <QProcess>
#include <QProcessEnvironment>
#include <utility>

namespace KW_SOFT_BASE {
namespace {

// What the user and their desktop have set. This program, Qt and its plugins set more for themselves before
// the first file is opened. The desktop's tokens were for the start of this program; with them, windows that
// come up later stay in the back.
const QProcessEnvironment atStart = [] {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char* token : {"DESKTOP_STARTUP_ID", "XDG_ACTIVATION_TOKEN"}) environment.remove(token);
    return environment;
}();

// Has a session of its own, so that what is sent to this program's doesn't reach it. It may run for hours and
// outlive this program. So nobody destroys it before it has ended, which would end it.
class Opener : public QProcess {
public:
    Opener() {
        setProcessEnvironment(atStart);
        setProcessChannelMode(ForwardedChannels);
        setStandardInputFile(nullDevice());
        connect(this, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), this, &QObject::deleteLater);
    }

private:
    void setupChildProcess() override { ::setsid(); }
};

}  // namespace

int CKWSystem::ShellOpen(const char* path, std::function<void()> whenRefused) {
    if (!path || !*path) return 0;
    auto* const opener = new Opener;
    if (whenRefused)
        QObject::connect(opener, qOverload<int, QProcess::ExitStatus>(&QProcess::finished),
                         [whenRefused = std::move(whenRefused)](int code, QProcess::ExitStatus status) {
                             if (status == QProcess::NormalExit && code != 0) whenRefused();
                         });
    // An absolute path is never taken for an option.
    opener->start("xdg-open", {QFileInfo(QString::fromUtf8(path)).absoluteFilePath()});
    if (opener->waitForStarted()) return 1;
    delete opener;
    return 0;
}

}  // namespace KW_SOFT_BASE
