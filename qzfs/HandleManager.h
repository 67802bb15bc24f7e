#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>

namespace Quzon::QZFS {

// Hands out a limited number of objects to callers that know them by address only, and tells an address that
// isn't one of them. Any thread may call.
template <typename T>
class CHandleManager {
public:
    void SetCapacity(std::size_t capacity) {
        std::lock_guard lock(mutex_);
        capacity_ = capacity;
    }
    // Null when all are taken.
    T* Take(std::unique_ptr<T> object) {
        std::lock_guard lock(mutex_);
        if (!object || taken_.size() >= capacity_) return nullptr;
        T* handle = object.get();
        taken_[handle] = std::move(object);
        return handle;
    }
    // Lives at least as long as the result, also when another thread returns it meanwhile.
    std::shared_ptr<T> Find(T* handle) const {
        std::lock_guard lock(mutex_);
        const auto found = taken_.find(handle);
        return found == taken_.end() ? nullptr : found->second;
    }
    bool Return(T* handle) {
        std::shared_ptr<T> last;  // destroyed outside the lock
        std::lock_guard lock(mutex_);
        const auto found = taken_.find(handle);
        if (found == taken_.end()) return false;
        last = std::move(found->second);
        taken_.erase(found);
        return true;
    }

private:
    mutable std::mutex mutex_;
    std::size_t capacity_ = 1024;
    std::map<T*, std::shared_ptr<T>> taken_;
};

}  // namespace Quzon::QZFS
