#pragma once

#include <QObject>

// Calls a plain function at intervals, on the thread it lives on.
class CKWTimer : public QObject {
    Q_OBJECT
public:
    using Callback = void (*)(int timerId, void* userData);

    explicit CKWTimer(QObject* parent = nullptr) : QObject(parent) {}
    // Stops the timer that may run and answers the id of the new one.
    int Start(int intervalMs, Callback callback, void* userData);
    // The id of the timer that ran, or 0.
    int Stop();

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    Callback callback_ = nullptr;
    void* userData_ = nullptr;
    int timerId_ = 0;
};
