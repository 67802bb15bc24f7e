// Exact seeks and steps back in a paused 1080p record, against mpv: what somebody feels who looks for a
// moment.
#include <condition_variable>
#include <mutex>
#include <random>
#include <string>
#include <thread>

#include "benchmarks/Bench.h"
#include "benchmarks/Mpv.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

constexpr int kSeconds = 60;

class Ours {
public:
    explicit Ours(const std::string& record) {
        // Both callbacks raise the same counter. They are set before the file is opened, because
        // the first wait already depends on an event.
        VEXO_SetFileRefCallBackEx(
            kPort, [](int, int, intptr_t self) { reinterpret_cast<Ours*>(self)->note(); }, user());
        VEXO_SetVisibleDecodeCallBack(
            kPort,
            [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t self) {
                reinterpret_cast<Ours*>(self)->note();
            },
            user());
        wait([&] { return VEXO_OpenFile(kPort, record.c_str()); });
        // Waits for an event after the start, so there is something to see before the pause.
        wait([] { return VEXO_Play(kPort, static_cast<uintptr_t>(-1)); });
        VEXO_Pause(kPort, 1);
    }
    ~Ours() { VEXO_CloseFile(kPort); }

    // Whole milliseconds, cut off: 12.3456 s becomes 12345. Returns when an event has followed the
    // call.
    void seek(double seconds) {
        wait([&] { return VEXO_SetPlayedTimeEx(kPort, static_cast<int>(seconds * 1000)); });
    }
    // Unlike seek() this awaits no event: the time measured ends when the call returns.
    void stepBack() {
        if (!VEXO_OneByOneBack(kPort)) std::exit(1);
    }

private:
    // One fixed port, so only one Ours may exist at a time; compare() destroys its own before the
    // next call.
    static constexpr int kPort = 1;
    intptr_t user() { return reinterpret_cast<intptr_t>(this); }
    void note() {
        std::lock_guard lock(mutex_);
        ++events_;
        changed_.notify_all();
    }
    // The count is read before the call, since the event may come before the call returns. The
    // lock is let go meanwhile, because note() needs it and a callback during the call would
    // otherwise block. A call that fails ends the program, as no event might follow.
    template <typename Call>
    void wait(Call call) {
        std::unique_lock lock(mutex_);
        const int before = events_;
        lock.unlock();
        if (!call()) std::exit(1);
        lock.lock();
        changed_.wait(lock, [&] { return events_ > before; });
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    int events_ = 0;
};

void compare(const char* name, const std::string& options) {
    const testkit::TempFolder folder;
    const std::string stream = (folder / "video.h264").string(), record = (folder / "video.zav").string(),
                      peer = (folder / "video.mkv").string();
    // The options come straight after the source's duration, so they may begin with a comma and a
    // further filter, or with a space and encoder options.
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=" + std::to_string(kSeconds) +
        options + " -pix_fmt yuv420p -c:v libx264 -preset veryfast -bf 0 -b:v 4M " + stream);
    bench::run("ffmpeg -nostdin -i " + stream + " -c copy " + peer);
    bench::run(MUXTOOL " " + stream + " " + record);

    Ours ours(record);
    bench::Mpv mpv(peer, (folder / "mpv").string());
    // A fixed seed repeats the same targets in each run of the program. The two players share the
    // sequence and so get different targets from it, between 1 and 58 s.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anywhere(1, kSeconds - 2);
    std::vector<double> seeks[2], steps[2];
    // Several in a row, as when somebody drags; then the other player.
    const auto run = [&](auto& player, std::vector<double>& seekTimes, std::vector<double>& stepTimes) {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        for (int i = 0; i < 5; ++i) {
            const double target = anywhere(random);
            seekTimes.push_back(1e3 * bench::seconds([&] { player.seek(target); }));
        }
        // The steps go back from wherever the last of the five seeks has landed.
        for (int i = 0; i < 5; ++i) stepTimes.push_back(1e3 * bench::seconds([&] { player.stepBack(); }));
    };
    for (int round = 0; round < 12; ++round) {
        run(ours, seeks[0], steps[0]);
        run(mpv, seeks[1], steps[1]);
    }
    const std::string what = name;
    bench::report(("exact seek, " + what).c_str(), "ms", bench::median(seeks[0]), "mpv",
                  bench::median(seeks[1]));
    bench::report(("step back, " + what).c_str(), "ms", bench::median(steps[0]), "mpv",
                  bench::median(steps[1]));
}

}  // namespace

int main() {
    compare("key frames 2 s apart", " -g 50");
    // 250 pictures at 25 a second make 10 s. The minimum distance and the disabled scene detection
    // keep x264 from setting key frames in between, which would shorten the way to a target.
    compare("key frames 10 s apart", ",noise=alls=8:allf=t -g 250 -keyint_min 250 -sc_threshold 0");
}
