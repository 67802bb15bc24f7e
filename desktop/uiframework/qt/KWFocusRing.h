#pragma once

#include <QPointer>
#include <QWidget>

// Shows which control the keyboard is on, for whoever moves with Tab: scroll areas bring it into sight, and
// it gets a ring. Most controls draw themselves from pictures that know nothing of the focus, so one ring
// serves them all. Text fields show their focus themselves. A click moves nothing: the pointer is on the
// control.
class KWFocusRing : public QObject {
public:
    // Watches the application and goes with it.
    explicit KWFocusRing(QObject* application);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    class Ring;
    void follow(QWidget* target);
    void place();

    QPointer<QWidget> target_;
    QPointer<QWidget> ring_;  // a child of the target's window
};
