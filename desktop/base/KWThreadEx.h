#pragma once

#include <memory>
#include <utility>

#include "desktop/base/KWMessageLoop.h"

namespace LumaplayBase {

// A thread that runs a loop of its own. It keeps this object alive until the loop has been told to quit, even
// when nobody else holds it.
class CKWThreadEx_Qt : public std::enable_shared_from_this<CKWThreadEx_Qt> {
public:
    // The first value is the kind of the loop, the second is 0.
    static std::shared_ptr<CKWThreadEx_Qt> Create(std::pair<int, int> values);

    // 0 when the loop runs on a thread of its own, whose id it then knows. -1 when the system has no thread
    // to give, or when there is one already.
    int Start();
    std::shared_ptr<CKWMessageLoop> GetLoop() const { return loop_; }
    // To wait for the end, join the loop.
    void Quit() { loop_->GetControl()->Quit(); }

private:
    explicit CKWThreadEx_Qt(std::shared_ptr<CKWMessageLoop> loop) : loop_(std::move(loop)) {}

    std::shared_ptr<CKWMessageLoop> loop_;
};

}  // namespace LumaplayBase
