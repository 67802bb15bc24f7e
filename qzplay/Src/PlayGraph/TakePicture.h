#pragma once

#include <condition_variable>
#include <mutex>

#include "qzplay/Src/PlayGraph/PlayGraph.h"

namespace qzplay {

// The picture of a file at some time, taken by a play graph that has no port, no window and no sound. Make
// one for each picture.
class CTakePicture {
public:
    CTakePicture();

    // Returns when it has the picture, or when there is none: beyond the record's time, when its key is
    // missing, or when nothing has come out of it for a while. 1 or 0.
    int GetTimePicture(const char* file, VEXO_TIME_PICTURE* request, int width, int height);

private:
    template <typename Function>
    void Set(CallBackId<Function> id, std::type_identity_t<Function> function);
    template <typename Change>
    void Note(Change change);
    template <typename Ready>
    bool WaitFor(Ready isReady);
    void OnShown();

    static constexpr int kUnknown = -1;
    VEXO_TIME_PICTURE* request_ = nullptr;
    int width_ = 0, height_ = 0;

    std::mutex mutex_;
    std::condition_variable changed_;
    int indexed_ = kUnknown;  // 0: nothing that plays was found
    int taken_ = kUnknown;    // 0: there won't be a picture
    int moves_ = 0;

    CPlayGraph graph_;  // last: it calls this object until it is gone
};

}  // namespace qzplay
