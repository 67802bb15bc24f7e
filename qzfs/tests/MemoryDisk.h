#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <span>

#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// A disk in memory whose sectors can be spoilt. Handles that are opened again share them.
class MemoryDisk final : public IFileOperator {
public:
    struct State {
        std::map<std::uint64_t, Sector> sectors;  // all others are zero
        std::uint64_t size = 0;
        std::set<std::uint64_t> unreadable;
        int failures = 0;  // reads that met one of these
        int writes = 0;
        bool isProtected = false;
    };
    explicit MemoryDisk(std::shared_ptr<State> state) : state_(std::move(state)) {}

private:
    bool DoOpen(const std::string&) override { return true; }
    std::unique_ptr<IFileOperator> DoReopen() const override { return std::make_unique<MemoryDisk>(state_); }
    void DoClose() override {}
    std::uint64_t DoSize() const override { return state_->size; }
    std::size_t DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) override;
    std::size_t DoWrite(std::uint64_t first, Data data) override;
    bool DoClear(std::uint64_t, std::uint64_t) override { return false; }
    bool DoSync() override { return true; }

    const std::shared_ptr<State> state_;
};

}  // namespace Quzon::QZFS
