#include "qzplay/Src/PlayGraph/PossibleSpeed.h"

#include <algorithm>

#include "qzplay/Src/Common/PlayedAfter.h"

namespace qzplay {

void CPossibleSpeed::OnDecoded(const SP_FRAME_INFO& frame, std::int64_t now, std::int64_t waited) {
    constexpr std::int64_t kMeasured = 1'000'000;
    if (!last_) {
        began_ = now;
        waited_ = waited;
        played_ = 0;
    } else {
        played_ += playedAfter(*last_, frame);
        worked_ = (now - began_) - (waited - waited_);
    }
    last_ = frame;
    if (now - began_ < kMeasured) return;
    End();
    OnDecoded(frame, now, waited);
}

void CPossibleSpeed::End() {
    if (last_ && played_ > 0)
        speed_ = static_cast<float>(played_ * 1000 / static_cast<double>(std::max<std::int64_t>(worked_, 1)));
    Break();
}

}  // namespace qzplay
