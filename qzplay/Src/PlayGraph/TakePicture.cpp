/*
 * Opens a file in a play graph of its own, seeks if a time was asked for, plays, and copies the
 * first picture shown into the request. The graph's callbacks set the results and count progress
 * under one mutex, while the caller waits for them. The results are never set back, so an object
 * serves one request.
 */
#include "qzplay/Src/PlayGraph/TakePicture.h"

#include <chrono>
#include <cstdint>

#include "qzplay/Src/PortManager/PortManager.h"

namespace qzplay {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 10s;
// The end of play and a file of sound only are asked for, not notified, so the wait has to look
// again by itself.
constexpr auto kLookAgain = 10ms;
constexpr int kVideo = 1;

CTakePicture& of(std::intptr_t user) { return *reinterpret_cast<CTakePicture*>(user); }

// A time of all zeros means no seek: the first picture of the file is taken.
bool isSet(const VEXO_TIME& time) {
    return time.year || time.month || time.day || time.hour || time.minute || time.second || time.millisecond;
}

}  // namespace

CTakePicture::CTakePicture() : graph_(CPortMgr::kNoPort) {
    Set(CallBack::FileRefEx, [](int, int result, std::intptr_t user) {
        of(user).Note([=](CTakePicture& self) { self.indexed_ = result > 0; });
    });
    Set(CallBack::FileIndexProgress,
        [](int, float, std::intptr_t user) { of(user).Note([](CTakePicture& self) { ++self.moves_; }); });
    Set(CallBack::Demux, [](int, const unsigned char*, int, VEXO_DEMUX_INFO* frame, const VEXO_DEMUX_INFO_EX*,
                            std::intptr_t user) {
        if (frame->type == kVideo) of(user).Note([](CTakePicture& self) { ++self.moves_; });
    });
    Set(CallBack::DigitalSign, [](int, int, int, std::intptr_t user) {
        of(user).Note([](CTakePicture& self) {
            // Ends the wait without a picture, but leaves a result that is already there.
            if (self.taken_ == kUnknown) self.taken_ = 0;
        });
    });
    Set(CallBack::VisibleDecode,
        [](int, const VEXO_DECODE_INFO* shown, const VEXO_DECODE_FRAME*, std::intptr_t user) {
            if (!shown->isSound) of(user).OnShown();
        });
}

// Callbacks of different signatures are stored as one function type, with this object as their
// user value. The parameter isn't deduced, so a lambda without captures converts to the type that
// the id names.
template <typename Function>
void CTakePicture::Set(CallBackId<Function> id, std::type_identity_t<Function> function) {
    graph_.Properties().SetCallBack(id.number, reinterpret_cast<AnyFunction>(function),
                                    reinterpret_cast<std::intptr_t>(this));
}

template <typename Change>
void CTakePicture::Note(Change change) {
    const std::lock_guard lock(mutex_);
    change(*this);
    changed_.notify_all();
}

// False when nothing has moved for too long.
template <typename Ready>
bool CTakePicture::WaitFor(Ready isReady) {
    // The condition is checked with the mutex held, and before the first wait, so a result that
    // came earlier isn't missed.
    std::unique_lock lock(mutex_);
    int before = moves_;
    for (auto end = std::chrono::steady_clock::now() + kPatience; !isReady();) {
        changed_.wait_for(lock, kLookAgain);
        if (moves_ != before) {
            before = moves_;
            // Each move starts the patience anew: one that is noticed after 9 s lets the wait go
            // on until 19 s. A large file may take long, as long as it gets on.
            end = std::chrono::steady_clock::now() + kPatience;
        } else if (std::chrono::steady_clock::now() >= end) {
            return false;
        }
    }
    return true;
}

// The first picture is the one; it can be followed by others until play stops.
void CTakePicture::OnShown() {
    {
        const std::lock_guard lock(mutex_);
        if (taken_ != kUnknown) return;
    }
    // The mutex isn't held while the picture is copied, and Note takes it again afterwards. The
    // result is set last, so whoever sees it finds the buffer filled.
    const int result = graph_.Get<CPlayPictures>().GetPic(
        {request_->buffer, request_->size, &request_->written}, width_, height_, request_->kind);
    Note([=](CTakePicture& self) { self.taken_ = result; });
}

int CTakePicture::GetTimePicture(const char* file, VEXO_TIME_PICTURE* request, int width, int height) {
    if (!request || !graph_.OpenFile(file)) return 0;
    request_ = request;
    width_ = width;
    height_ = height;
    if (isSet(request->time)) {
        // The seek needs the index, so its result is awaited before play starts.
        if (!WaitFor([this] { return indexed_ != kUnknown; }) || indexed_ == 0) return 0;
        // A seek to a time beyond the record would go to its nearer end.
        const VEXO_TIME& time = request->time;
        if (!graph_.Get<CFileStreamSource>().Covers(SecondsOf(time))) return 0;
        if (!graph_.Get<CPlayPosition>().SetPlayedAbsTime(&time)) return 0;
    }
    if (!graph_.Play(CPlayGraph::kNoWindowInTime)) return 0;
    const bool isOver = WaitFor([this] {
        return taken_ != kUnknown || indexed_ == 0 || graph_.Get<CFileStreamSource>().IsSoundOnly() ||
               graph_.Get<CPlayMethod>().IsAtEnd();
    });
    graph_.Stop();
    // A picture that came out but couldn't be copied gives 0 too, for only a result of 1 counts.
    return isOver && taken_ == 1;
}

}  // namespace qzplay
