/*
 * Feeds empty pictures to the play method and measures the processor time it uses, how exactly it
 * keeps its intervals and how fast it takes in a group for reverse play. A Port is both the source
 * and the receiver: add() hands a pool frame over, and the play method calls back through
 * IPlayMethod, where the times are noted. For load and timing a thread of the Port's own feeds it
 * until the method stops; for reverse play the measuring thread calls add() itself. Each result
 * stands beside a bare minimum: sleeping threads or memcpy.
 */
#include <sys/resource.h>

#include <atomic>
#include <cstring>
#include <memory>
#include <thread>

#include "benchmarks/Bench.h"
#include "platform/clock.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"

// What presentation itself costs and how exact it is, with decoders and screens that do nothing.

namespace {

using namespace qzplay;

// Microseconds, so 25 pictures a second at speed 1.
constexpr int kInterval = 40'000;
constexpr int kPorts = 16;

class Port : public IPlayMethod {
public:
    explicit Port(int width = 64, int height = 48) : width_(width), height_(height), method(0, this) {
        method.SetOpenMode(2);
        method.Start();
        method.SetFrameSize(width, height);
    }
    // The order matters: the feeding thread leaves its loop only when add() fails, which Stop()
    // brings about. Joining first would wait for ever.
    ~Port() override {
        method.Stop();
        if (decoder_.joinable()) decoder_.join();
    }
    void decode() {
        decoder_ = std::thread([this] {
            FrameNode node;
            node.frame.type = FrameType::Video;
            for (int i = 0; add(0, i % 50 == 0); ++i) {
            }
        });
    }
    // Passes on a frame of the pool as if it had just been decoded, without writing a pixel. False
    // means that no frame was to be had or the picture was not accepted, and ends the loop in
    // decode().
    bool add(int direction, bool key) {
        RefFrame* const frame = method.GetRefFrame(nullptr, 1);
        if (!frame) return false;
        VideoDecodeOutput picture;
        for (int i = 0; i < 3; ++i) {
            picture.planes[i] = frame->planes[i];
            picture.strides[i] = frame->widths[i];
            // Chroma planes have half the size each way: 64 x 48 gives 32 x 24.
            picture.widths[i] = i == 0 ? width_ : width_ / 2;
            picture.heights[i] = i == 0 ? height_ : height_ / 2;
        }
        picture.kind = PictureKind::Memory;
        picture.poolIndex = frame->index;
        FrameNode node;
        node.frame.type = FrameType::Video;
        node.frame.subType = key ? VideoSubType::Key : VideoSubType::Predicted;
        return method.AddVideoFrame(direction, &picture, node, kInterval, 0) > 0;
    }

    void OnPlayVideo(VideoDecodeOutput*, SP_FRAME_INFO*, int thrown) override {
        // With times left empty, as in the load runs, nothing is noted. Pictures beyond its size
        // are still counted but have no slot, since the feeding goes on after the last one needed.
        if (!thrown && !times.empty()) {
            const std::size_t at = shown++;
            if (at < times.size()) times[at] = platform::microseconds();
        }
    }
    void OnRefreshVideo(VideoDecodeOutput*, SP_FRAME_INFO*) override {}
    void OnPlayAudio(AudioDecodeOutput*, SP_FRAME_INFO*, int) override {}
    void OnPlayEnd() override {}
    int GetAudioRenderDelay(AudioDecodeOutput*) override { return -1; }
    void ReleaseVideoBuffer(VideoDecodeOutput*, int) override {}
    int ThrowDeepAdaption(SP_FRAME_INFO*, int*) override { return 0; }
    int GetDecoderType() override { return 1; }
    int GetVideoKind() override { return VideoCodec::H264; }

private:
    const int width_, height_;
    std::thread decoder_;

public:
    // Has to get its size before decode() starts, because the callback reads and fills it from
    // then on.
    std::vector<std::int64_t> times;
    std::atomic<std::size_t> shown{0};
    // Declared last, so that times and shown exist before it can call back and are still there
    // while it is destroyed.
    CPlayMethod method;
};

// Processor time of the whole process while it does nothing else for a second, in percent of one core.
double load() {
    const auto used = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        const auto microseconds = [](const timeval& time) { return time.tv_sec * 1'000'000 + time.tv_usec; };
        return microseconds(usage.ru_utime) + microseconds(usage.ru_stime);
    };
    const auto before = used();
    const std::int64_t start = platform::microseconds();
    platform::sleep(1000);
    // Divided by the time that really passed, as a sleep may take longer than asked: 20,000 µs of
    // work in 1,000,000 µs are 2 %.
    return 100.0 * static_cast<double>(used() - before) /
           static_cast<double>(platform::microseconds() - start);
}

double portsLoad(bool paused) {
    std::vector<std::unique_ptr<Port>> ports;
    for (int i = 0; i < kPorts; ++i) {
        ports.push_back(std::make_unique<Port>());
        ports.back()->decode();
    }
    // Lets the queues fill first; the second pause below keeps the work of changing state out of
    // the measurement.
    platform::sleep(100);
    for (const auto& port : ports) port->method.SetPause(paused);
    platform::sleep(100);
    return load();
}

// The least that a thread for each port costs.
double threadsLoad() {
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < kPorts; ++i) {
        threads.emplace_back([&] {
            while (!stop) platform::sleep(4);
        });
    }
    // Taken while the threads still run; only then are they told to stop.
    const double result = load();
    stop = true;
    for (std::thread& thread : threads) thread.join();
    return result;
}

void compareLoad() {
    std::vector<double> playing, paused, threads;
    for (int i = 0; i < 5; ++i) {
        playing.push_back(portsLoad(false));
        threads.push_back(threadsLoad());
        paused.push_back(portsLoad(true));
    }
    const double peer = bench::median(threads);
    bench::report("16 ports, 25 pictures a second", "% core", bench::median(playing), "threads of 4 ms",
                  peer);
    bench::report("16 ports paused", "% core", bench::median(paused), "threads of 4 ms", peer);
}

struct Exactness {
    double interval;  // mean, against the ideal
    double late;      // µs, 99 of 100 are better
};

// Sets each time against a grid that begins at the first picture. With an interval of 100, the
// times 0, 105 and 198 are off by 0, 5 and -2. Taking the earliest, -2, as zero gives 2, 7 and 0,
// so a late first picture does not flatter the rest. The mean interval is 99, reported as 0.99.
// Needs at least two times, as it divides by their number less one.
Exactness measure(const std::vector<std::int64_t>& times, double interval) {
    std::vector<double> late;
    for (std::size_t i = 0; i < times.size(); ++i) {
        late.push_back(static_cast<double>(times[i] - times[0]) - static_cast<double>(i) * interval);
    }
    const double earliest = *std::min_element(late.begin(), late.end());
    for (double& value : late) value -= earliest;
    std::sort(late.begin(), late.end());
    const double mean =
        static_cast<double>(times.back() - times.front()) / static_cast<double>(times.size() - 1);
    return {mean / interval, late[late.size() * 99 / 100]};
}

// Against a thread that sleeps until each picture is due and has nothing else to do.
void compareTimes(const char* name, float speed) {
    const double interval = kInterval / speed;
    // About 3 s of play at each speed: 75 pictures at speed 1, 600 at speed 8, 18 at a quarter.
    const auto count = static_cast<std::size_t>(3e6 / interval);
    Port port;
    port.method.SetPlaySpeed(speed);
    port.times.resize(count);
    port.decode();
    std::vector<std::int64_t> peer;
    const auto start = std::chrono::steady_clock::now();
    for (std::size_t i = 0; i < count; ++i) {
        // Each wake-up is reckoned from the common start, so one late sleep does not shift those
        // after it. The port plays at the same time, so both meet the same load.
        std::this_thread::sleep_until(
            start + std::chrono::microseconds(static_cast<std::int64_t>(interval * static_cast<double>(i))));
        peer.push_back(platform::microseconds());
    }
    while (port.shown < count) platform::sleep(1);
    const Exactness ours = measure(port.times, interval), ideal = measure(peer, interval);
    std::printf("%s: mean interval %.4f of the ideal\n", name, ours.interval);
    bench::report(name, "us late", ours.late, "sleeping thread", ideal.late);
}

// A picture waits for reverse play in a copy.
void compareReverse() {
    constexpr int kWidth = 1920, kHeight = 1080, kGroup = 50;
    Port port(kWidth, kHeight);
    // Reverse and paused, so the pictures are taken in but not played away.
    port.method.SetDirection(1);
    port.method.SetPause(1);
    std::vector<std::uint8_t> from(kWidth * kHeight * 3 / 2), to(from.size() * kGroup);
    bench::compare(
        "50 pictures of 1080p into a reverse group",
        [&] {
            // Empties the port, so that each run fills a new group from its key frame on.
            port.method.Clear();
            for (int i = 0; i < kGroup; ++i) port.add(1, i == 0);
        },
        "memcpy",
        [&] {
            for (int i = 0; i < kGroup; ++i)
                std::memcpy(to.data() + from.size() * static_cast<std::size_t>(i), from.data(), from.size());
        });
}

}  // namespace

int main() {
    compareLoad();
    compareTimes("speed 1", 1);
    compareTimes("speed 2", 2);
    compareTimes("speed 8", 8);
    compareTimes("speed 1/4", 0.25F);
    compareReverse();
}
