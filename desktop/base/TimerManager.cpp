/*
 * A gate for the whole program that opens at most once per interval, without a lock.
 */
#include "desktop/base/TimerManager.h"

#include <QDebug>

#include "platform/clock.h"

namespace KW_SOFT_BASE {

CTimerManager* CTimerManager::GetInstance() {
    static CTimerManager manager;
    return &manager;
}

bool CTimerManager::TryDoTimer() { return TryDoTimer(static_cast<std::uint32_t>(platform::milliseconds())); }

bool CTimerManager::TryDoTimer(std::uint32_t now) {
    std::uint32_t last = last_;
    // The unsigned difference survives the wrap: from 4294967290 to 1000 it is 1006. When several
    // threads get this far with the same `last`, the exchange lets one through.
    if (now - last < interval_ || !last_.compare_exchange_strong(last, now)) return false;
    qDebug("++++  TryDoTimer, TRUE, old:%lu, new:%lu", static_cast<unsigned long>(last),
           static_cast<unsigned long>(now));
    return true;
}

}  // namespace KW_SOFT_BASE
