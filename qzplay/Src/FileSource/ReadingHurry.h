#pragma once

#include <atomic>
#include <utility>

namespace qzplay {

// Somebody waits for the first picture, or sound, that a reader finds since it got somewhere. Whoever reads a
// file for later gives way meanwhile: the files of many ports can lie on one disk.
//
// Each reader has one of these and uses it alone; any thread may ask for all of them.
class CReadingHurry {
public:
    CReadingHurry() = default;
    ~CReadingHurry() { Set(false); }
    CReadingHurry(const CReadingHurry&) = delete;
    CReadingHurry& operator=(const CReadingHurry&) = delete;

    void Set(bool on) {
        if (std::exchange(isOn_, on) != on) count_ += on ? 1 : -1;
    }
    static bool IsAny() { return count_ > 0; }

private:
    static inline std::atomic<int> count_ = 0;
    bool isOn_ = false;
};

}  // namespace qzplay
