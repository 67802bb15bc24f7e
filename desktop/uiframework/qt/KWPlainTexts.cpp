#include "desktop/uiframework/qt/KWPlainTexts.h"

#include <QEvent>
#include <QLabel>

KWPlainTexts::KWPlainTexts(QObject* application) : QObject(application) {
    application->installEventFilter(this);
}

// Tool tips and message boxes are made of labels, too. Each is polished before its text is laid out.
bool KWPlainTexts::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::Polish)
        if (auto* const label = qobject_cast<QLabel*>(watched)) label->setTextFormat(Qt::PlainText);
    return false;
}
