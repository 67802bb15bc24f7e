#include "desktop/uiframework/KWMessageMap.h"

#include <QCoreApplication>

#include "desktop/uiframework/qt/KWCustomEvent.h"

const KW_MSGMAP* FindKWMessageEntry(const KW_MSGMAP* table, std::uint32_t message, std::uint32_t code,
                                    std::uint32_t id) {
    for (; table && table->signature != 0; ++table) {
        if (table->message == message && table->code == code && table->id <= id && id <= table->lastId)
            return table;
    }
    return nullptr;
}

void KWPostUIMessage(QObject* target, int id, void* param) {
    if (target && target->isWidgetType())
        QCoreApplication::postEvent(target, new CKWCustomEvent(KW_MSG_POSTED, KW_MSG_POSTED, param, id));
}

void CKWEventBase::Dlg_OnCommand(unsigned id) {
    const KW_MSGMAP* entry = FindKWMessageEntry(GetKWMessageMap(), KW_MSG_COMMAND, 0, id);
    if (entry && entry->signature == 1) entry->handler(*this, 0, 0);
}

void CKWEventBase::OnNotifyClick(unsigned code, unsigned id, tagNMHDR* header, long* result) {
    const KW_MSGMAP* entry = FindKWMessageEntry(GetKWMessageMap(), KW_MSG_NOTIFY, code & 0xFFFF, id);
    if (entry && entry->signature <= 2)
        entry->handler(*this, reinterpret_cast<std::intptr_t>(header),
                       reinterpret_cast<std::intptr_t>(result));
}

void CKWEventBase::OnUIMessage(unsigned code, unsigned id, std::intptr_t wParam, std::intptr_t lParam) {
    const KW_MSGMAP* entry = FindKWMessageEntry(GetKWMessageMap(), KW_MSG_POSTED, code & 0xFFFF, id);
    if (entry && entry->signature == 3) entry->handler(*this, wParam, lParam);
}

int* CKWEventBase::MessageIDsOfMap() {
    if (messageIds_) return messageIds_.get();
    std::size_t count = 0;
    const KW_MSGMAP* const table = GetKWMessageMap();
    for (const KW_MSGMAP* entry = table; entry && entry->signature != 0; ++entry)
        count += entry->message == KW_MSG_POSTED;
    if (count == 0) return nullptr;
    messageIds_ = std::make_shared<int[]>(count + 1);
    int* next = messageIds_.get();
    for (const KW_MSGMAP* entry = table; entry->signature != 0; ++entry) {
        if (entry->message == KW_MSG_POSTED) *next++ = static_cast<int>(entry->id);
    }
    *next = -1;
    return messageIds_.get();
}

void DeliverUIMessage(CKWEventBase& sink, const CKWCustomEvent& event) {
    const KW_MSGMAP* entry = FindKWMessageEntry(sink.GetKWMessageMap(), event.message, event.code, event.id);
    if (!entry) return;
    long result = 0;
    const std::intptr_t second = entry->signature == 2 ? reinterpret_cast<std::intptr_t>(&result) : event.id;
    entry->handler(sink, reinterpret_cast<std::intptr_t>(event.param), second);
}
