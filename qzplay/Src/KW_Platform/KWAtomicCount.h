#pragma once

#include <atomic>

namespace qzplay {

// A counter that any thread may change.
class CKWAtomicCount {
public:
    explicit CKWAtomicCount(int start = 0) : count_(start) {}
    virtual ~CKWAtomicCount() = default;

    // Both return the new value.
    int Increment() { return ++count_; }
    int Decrement() { return --count_; }
    void Set(int value) { count_ = value; }

private:
    std::atomic<int> count_;
};

}  // namespace qzplay
