#pragma once

#include <mutex>

namespace qzplay {

// The lock of the play library. Whoever holds it may lock it again; each lock needs its own unlock.
class CKWMutex {
public:
    virtual ~CKWMutex() = default;

    void Lock() { mutex_.lock(); }
    // 0 when another thread holds it.
    int TryLock() { return mutex_.try_lock(); }
    void Unlock() { mutex_.unlock(); }

private:
    std::recursive_mutex mutex_;
};

// Holds a mutex as long as it lives.
class [[nodiscard]] CKWAutoMutexLock {
public:
    explicit CKWAutoMutexLock(CKWMutex& mutex) : mutex_(mutex) { mutex_.Lock(); }
    CKWAutoMutexLock(const CKWAutoMutexLock&) = delete;
    CKWAutoMutexLock& operator=(const CKWAutoMutexLock&) = delete;
    ~CKWAutoMutexLock() { mutex_.Unlock(); }

private:
    CKWMutex& mutex_;
};

}  // namespace qzplay
