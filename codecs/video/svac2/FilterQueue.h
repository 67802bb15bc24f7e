#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "codecs/video/svac2/LoopFilters.h"

namespace codecs::svac2 {

// Runs the loop filters behind the LCUs that were decoded, so far behind that they find all they need: at
// once, or on a thread of its own while the next LCU is being decoded.
class FilterQueue {
public:
    explicit FilterQueue(bool hasWorker);

    // Nothing may wait.
    void begin(const PictureState& picture, bool isNew) { filters_.begin(picture, isNew); }
    // The LCU has just been decoded. Waits while another one does.
    void follow(const PictureState& picture, int lcuRow, int lcuColumn);
    // Until nothing is left to do. Before that, only later LCUs of the picture may change.
    void finish();

private:
    struct Lcu {
        const PictureState* picture;
        int row;
        int column;
    };

    void filter(const Lcu& lcu);
    void run(std::stop_token stop);

    LoopFilters filters_;
    struct {
        std::mutex mutex;
        std::condition_variable_any changed;
        std::optional<Lcu> next;
        bool isBusy = false;
    } shared_;
    std::jthread thread_;  // last: it uses all of the above
};

}  // namespace codecs::svac2
