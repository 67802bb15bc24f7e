#pragma once

#include <array>
#include <cstddef>
#include <memory>

#include "desktop/base/KWMessageLoopManager.h"

// The program's loops without threads, for tests: tasks wait until the test runs them, one after the other,
// so every order can be had on purpose and again.
class CStandInLoops {
public:
    CStandInLoops() {
        for (std::size_t id = 1; id < loops_.size(); ++id) {
            loops_[id] = LumaplayBase::CreateMessageLoop(-1);
            Register(id, loops_[id]);
        }
    }
    ~CStandInLoops() {
        for (std::size_t id = 1; id < loops_.size(); ++id) Register(id, nullptr);
    }
    CStandInLoops(const CStandInLoops&) = delete;
    CStandInLoops& operator=(const CStandInLoops&) = delete;

    // False when there was no task.
    bool RunOne(int id) { return loops_.at(static_cast<std::size_t>(id))->queue().RunOneTask() != 0; }
    void Run(int id) {
        while (RunOne(id)) {
        }
    }
    // Runs tasks until all loops are at rest.
    void RunAll() {
        for (bool ran = true; ran;) {
            ran = false;
            for (int id = 1; id < static_cast<int>(loops_.size()); ++id) ran = RunOne(id) || ran;
        }
    }

private:
    static void Register(std::size_t id, std::shared_ptr<LumaplayBase::CKWMessageLoop> loop) {
        LumaplayBase::CKWMessageLoopManager::GetInstance()->RegisterLoop(std::move(loop),
                                                                         static_cast<int>(id));
    }

    std::array<std::shared_ptr<LumaplayBase::CKWMessageLoop>, LumaplayBase::ML_EXPORT + 1> loops_;
};
