#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/playmanager/CommonPlayLogic.h"

// Who gets the answers and events of each page. Any thread may call.
class CPageAnswers {
public:
    void Register(PAGE_INDEX page, std::weak_ptr<ICommonPlayLogicRet> listener) {
        const std::lock_guard lock(mutex_);
        listeners_[page] = std::move(listener);
    }
    // Null when nobody listens any more.
    std::shared_ptr<ICommonPlayLogicRet> Listener(PAGE_INDEX page) const {
        const std::lock_guard lock(mutex_);
        const auto found = listeners_.find(page);
        return found == listeners_.end() ? nullptr : found->second.lock();
    }
    //   answers.Post(page, &ICommonPlayLogicRet::Task_FormatDisk_Ret, 1);
    template <typename Method, typename... Arguments>
    void Post(PAGE_INDEX page, Method method, Arguments... arguments) const {
        KW_POST_TASK(LumaplayBase::ML_MAIN, Listener(page), method, std::move(arguments)...);
    }

private:
    mutable std::mutex mutex_;
    std::map<PAGE_INDEX, std::weak_ptr<ICommonPlayLogicRet>> listeners_;
};
