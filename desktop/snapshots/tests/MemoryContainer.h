/*
 * Serves the bytes of a vector through the file interface, so that reading can be tested without a
 * disk. It only points to the vector, which has to outlive it. Seek sets the position from which
 * the next Read starts and moves on.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "qzplay/include/FileReader.h"

// A record of a recorder disk that is in memory. One of its pages may be unreadable.
class MemoryContainer : public qzplay::IFileImpl {
public:
    MemoryContainer(const std::vector<std::uint8_t>* bytes, std::int64_t badPage)
        : bytes_(bytes), badPage_(badPage) {}

    int Open(const char*, int) override { return 0; }
    int Close() override { return 1; }
    int GetStat(VEXO_FileStat* stat) override {
        *stat = {0, 0, std::ssize(*bytes_)};
        return 1;
    }
    int Read(void* buffer, int length) override {
        const std::int64_t bad = badPage_ * 4096, from = std::min<std::int64_t>(at_, std::ssize(*bytes_));
        std::int64_t end = std::min<std::int64_t>(from + length, std::ssize(*bytes_));
        // With badPage 1, a read from 4000 ends at 4096, one from 5000 gives nothing, and one from
        // 8192 is whole. A negative badPage means that none is bad.
        if (badPage_ >= 0 && from < bad + 4096) end = std::min(end, std::max(from, bad));
        std::copy(bytes_->begin() + from, bytes_->begin() + end, static_cast<std::uint8_t*>(buffer));
        at_ = end;
        return static_cast<int>(end - from);
    }
    int Write(const void*, int) override { return 0; }
    int Seek(std::int64_t offset, int) override {
        at_ = offset;
        return 1;
    }

private:
    const std::vector<std::uint8_t>* const bytes_;
    const std::int64_t badPage_;
    std::int64_t at_ = 76;  // the header has been read
};
