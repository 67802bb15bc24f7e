// How much a port gets done: a 1080p record as fast as possible against ffmpeg on as many threads, and the
// processor time of 16 ports that play 720p at normal speed against as many ffmpegs.
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include "benchmarks/Bench.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

// The largest uintptr_t, which playInTime passes as the window of its ports; playAsFastAsPossible
// passes 0 instead.
constexpr uintptr_t kNoWindowInTime = static_cast<uintptr_t>(-1);

// Shared between the thread that waits and the callback of the ports. It has to be a global,
// because a lambda that becomes a plain function pointer can capture nothing.
struct {
    std::mutex mutex;
    std::condition_variable changed;
    int ended = 0;
} ports;

void open(int port, const std::string& record, uintptr_t window) {
    // Registered before VEXO_Play, so that even a very short record cannot end unnoticed.
    VEXO_SetFileEndCallBack(
        port,
        [](int, intptr_t) {
            std::lock_guard lock(ports.mutex);
            ++ports.ended;
            ports.changed.notify_all();
        },
        0);
    if (!VEXO_OpenFile(port, record.c_str()) || !VEXO_Play(port, window)) std::exit(1);
}

void playAsFastAsPossible(const std::string& record) {
    // A count left over from the preceding round would satisfy the wait below at once, before this
    // record has been played.
    ports.ended = 0;
    open(1, record, 0);
    VEXO_SetPlaySpeed(1, 64);
    std::unique_lock lock(ports.mutex);
    // The condition is tested before sleeping as well, so an end reported before this line is not
    // lost, and a spurious wake-up does not stop the clock early.
    ports.changed.wait(lock, [] { return ports.ended == 1; });
    // Closing happens without the mutex, so that a callback still running at that moment can take
    // it and return.
    lock.unlock();
    VEXO_CloseFile(1);
}

void playInTime(const std::string& record, int count, int seconds) {
    for (int port = 1; port <= count; ++port) open(port, record, kNoWindowInTime);
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    for (int port = 1; port <= count; ++port) VEXO_CloseFile(port);
}

// The same pictures as a stream for ffmpeg and as a record for us.
struct Clip {
    std::string stream, record;
    Clip(const testkit::TempFolder& folder, const std::string& size, int seconds)
        : stream((folder / "video.h264").string()), record((folder / "video.zav").string()) {
        bench::run("ffmpeg -nostdin -y -f lavfi -i testsrc2=size=" + size +
                   ":rate=25:duration=" + std::to_string(seconds) +
                   " -pix_fmt yuv420p -c:v libx264 -preset veryfast -bf 0 -g 50 -b:v 4M " + stream);
        bench::run(MUXTOOL " " + stream + " " + record);
    }
};

}  // namespace

int main() {
    const testkit::TempFolder folder;
    {
        const Clip clip(folder, "1920x1080", 60);
        // hardware_concurrency may return 0 when the number is unknown; ffmpeg takes 0 threads as
        // its own choice.
        const int threads = std::min(static_cast<int>(std::thread::hardware_concurrency()), 8);
        const std::string peer = "ffmpeg -nostdin -benchmark -threads " + std::to_string(threads) + " -i " +
                                 clip.stream + " -f null -";
        bench::compare(
            "play 1500 pictures of 1080p at speed 64", [&] { playAsFastAsPossible(clip.record); }, "ffmpeg",
            [&] { bench::run(peer); }, 5);
    }
    constexpr int kPorts = 16, kSeconds = 10;
    // Two seconds longer than the ports play, so at normal speed none of them runs out of
    // pictures.
    const Clip clip(folder, "1280x720", kSeconds + 2);
    std::string peers;
    for (int i = 0; i < kPorts; ++i)
        peers += "ffmpeg -nostdin -v error -re -i " + clip.stream + " -t " + std::to_string(kSeconds) +
                 " -f null - & ";
    std::vector<double> ours, theirs;
    for (int i = 0; i < 3; ++i) {
        ours.push_back(bench::processorTime(RUSAGE_SELF, [&] { playInTime(clip.record, kPorts, kSeconds); }));
        // RUSAGE_CHILDREN counts only children that have ended and been waited for, hence the
        // shell's wait after the 16 background commands.
        theirs.push_back(bench::processorTime(RUSAGE_CHILDREN, [&] { bench::run("(" + peers + "wait)"); }));
    }
    bench::report("processor time of 16 ports of 720p, 10 s", "s", bench::median(ours), "ffmpeg -re",
                  bench::median(theirs));
}
