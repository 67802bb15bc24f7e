#pragma once

#include <QEvent>

class CKWEventBase;

// A message on its way to a widget: posted by KWPostUIMessage, or sent by a control to its parent.
class CKWCustomEvent : public QEvent {
public:
    CKWCustomEvent(int message_, int code_, void* param_, int id_)
        : QEvent(registeredType()), message(message_), code(code_), param(param_), id(id_) {}
    static Type registeredType() {
        static const Type registered = static_cast<Type>(registerEventType());
        return registered;
    }

    const int message;
    const int code;
    void* const param;  // a notification's record is valid during the call only
    const int id;
};

// Runs the handler that the sink's message map binds to the event, if there is one. It may destroy the widget
// that got the event.
void DeliverUIMessage(CKWEventBase& sink, const CKWCustomEvent& event);
