#include "desktop/uiframework/KWTimer.h"

#include <QTimerEvent>
#include <utility>

int CKWTimer::Start(int intervalMs, Callback callback, void* userData) {
    Stop();
    callback_ = callback;
    userData_ = userData;
    timerId_ = startTimer(intervalMs, Qt::PreciseTimer);
    return timerId_;
}

int CKWTimer::Stop() {
    if (timerId_) killTimer(timerId_);
    return std::exchange(timerId_, 0);
}

void CKWTimer::timerEvent(QTimerEvent* event) {
    if (callback_ && event->timerId() == timerId_) callback_(timerId_, userData_);
}
