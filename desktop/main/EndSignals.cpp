#include "desktop/main/EndSignals.h"

#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <cerrno>
#include <cstdint>

namespace {

constexpr unsigned kLongest = 30;  // seconds: the loop may hang
int wakeUp = -1;
volatile sig_atomic_t isAsked = 0;

// The handler may call little, and Qt nothing at all.
void onSignal(int) {
    const int error = errno;
    constexpr std::uint64_t kOne = 1;
    if (!isAsked) {
        isAsked = 1;
        ::alarm(kLongest);
        if (::write(wakeUp, &kOne, sizeof kOne) < 0) ::_exit(1);
    }
    errno = error;
}

}  // namespace

void CallOnEndSignal(std::function<void()> end) {
    wakeUp = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (wakeUp < 0) return;  // the signals go on to end the program at once
    auto* const notifier = new QSocketNotifier(wakeUp, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, [=] {
        notifier->setEnabled(false);
        end();
    });
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction action = {};
        ::sigaction(signal, nullptr, &action);
        if (action.sa_handler == SIG_IGN) continue;  // as nohup wants it
        action = {};
        action.sa_handler = onSignal;
        action.sa_flags = SA_RESTART;
        ::sigaction(signal, &action, nullptr);
    }
}
