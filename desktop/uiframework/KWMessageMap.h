#pragma once

#include <cstdint>
#include <memory>
#include <type_traits>

#include "desktop/uiframework/types.h"

class QObject;
class CKWEventBase;

// What a message is about.
enum KWMessage : std::uint32_t {
    KW_MSG_NOTIFY = 78,    // something happened in a control; the parameter is its record
    KW_MSG_COMMAND = 273,  // a control was used; the id is the control's
    KW_MSG_POSTED = 275,   // posted with KWPostUIMessage
};

// One row of a sink's message map: a message, a code and a range of ids bound to one of the sink's handlers.
// A map is a static table that ends with an empty row; the first row that fits is the one that counts:
//
//   const KW_MSGMAP* CFormatDlgEventImp::GetKWMessageMap() const {
//       static constexpr KW_MSGMAP map[] = {KWOnCommand<&CFormatDlgEventImp::OnBtnOK>(500), {}};
//       return map;
//   }
struct KW_MSGMAP {
    std::uint32_t message = 0;
    std::uint32_t code = 0;
    std::uint32_t id = 0;
    std::uint32_t lastId = 0;
    // 1: handler(), 2: handler(tagNMHDR*, long* result), 3: handler(parameter, id), 0: end of the map.
    std::uint32_t signature = 0;
    void (*handler)(CKWEventBase& sink, std::intptr_t first, std::intptr_t second) = nullptr;
};

const KW_MSGMAP* FindKWMessageEntry(const KW_MSGMAP* table, std::uint32_t message, std::uint32_t code,
                                    std::uint32_t id);

// Runs the sink's handler for the id on the GUI thread, once the events before it are done. Any thread may
// post; the target must still exist then. A parameter that owns memory is lost when the target dies first.
// Does nothing unless the target is a widget.
void KWPostUIMessage(QObject* target, int id, void* param);

// The base of the sinks that have a message map: those of dialogs and views.
class KW_UI_API CKWEventBase {
public:
    virtual ~CKWEventBase() = default;
    // The map, or null for a sink without one.
    virtual const KW_MSGMAP* GetKWMessageMap() const = 0;
    // The ids of all posted messages that the sink handles, ended by -1; null when there are none.
    virtual int* GetThisMessageIDs() { return nullptr; }

    void Dlg_OnCommand(unsigned id);
    void OnNotifyClick(unsigned code, unsigned id, tagNMHDR* header, long* result);
    void OnUIMessage(unsigned code, unsigned id, std::intptr_t wParam, std::intptr_t lParam);

    // The next GetThisMessageIDs() collects the ids anew.
    void ResetMessageIDs() { messageIds_.reset(); }

protected:
    // What a sink with a map answers in GetThisMessageIDs().
    int* MessageIDsOfMap();

private:
    std::shared_ptr<int[]> messageIds_;
};

// How a handler of a sink is called, told by its parameters.
template <typename Handler>
struct KWHandlerForm;

template <typename Result, typename Sink>
struct KWHandlerForm<Result (Sink::*)()> {
    static constexpr std::uint32_t signature = 1;
    template <auto handler>
    static void call(CKWEventBase& sink, std::intptr_t, std::intptr_t) {
        (static_cast<Sink&>(sink).*handler)();
    }
};

template <typename Result, typename Sink, typename First, typename Second>
struct KWHandlerForm<Result (Sink::*)(First, Second)> {
    static constexpr std::uint32_t signature = std::is_same_v<Second, long*> ? 2 : 3;
    template <auto handler>
    static void call(CKWEventBase& sink, std::intptr_t first, std::intptr_t second) {
        (static_cast<Sink&>(sink).*handler)(as<First>(first), as<Second>(second));
    }
    template <typename To>
    static To as(std::intptr_t value) {
        if constexpr (std::is_pointer_v<To>)
            return reinterpret_cast<To>(value);
        else
            return static_cast<To>(value);
    }
};

template <auto handler>
constexpr KW_MSGMAP KWOn(std::uint32_t message, std::uint32_t code, std::uint32_t id, std::uint32_t lastId) {
    using Form = KWHandlerForm<decltype(handler)>;
    return {message, code, id, lastId ? lastId : id, Form::signature, &Form::template call<handler>};
}

template <auto handler>
constexpr KW_MSGMAP KWOnCommand(std::uint32_t id, std::uint32_t lastId = 0) {
    return KWOn<handler>(KW_MSG_COMMAND, 0, id, lastId);
}
template <auto handler>
constexpr KW_MSGMAP KWOnNotify(std::uint32_t code, std::uint32_t id, std::uint32_t lastId = 0) {
    return KWOn<handler>(KW_MSG_NOTIFY, code, id, lastId);
}
template <auto handler>
constexpr KW_MSGMAP KWOnPosted(std::uint32_t id, std::uint32_t lastId = 0) {
    return KWOn<handler>(KW_MSG_POSTED, KW_MSG_POSTED, id, lastId);
}
