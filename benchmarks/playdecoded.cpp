// Decoder and play method together, without a screen: a 1080p H.264 stream as fast as it can be played,
// against ffmpeg on as many threads, and how long a step back takes.
#include <condition_variable>
#include <mutex>
#include <string>

#include "benchmarks/Bench.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"
#include "qzplay/Src/VideoDecode/tests/CodedClip.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

// 30 s at 25 pictures a second, the length of the clip made in main().
constexpr int kPictures = 750;
// Has to equal the -g option of the encoder in main(), since stepBack() computes key frames from
// it.
constexpr int kGroup = 50;

class Port final : public IPlayMethod {
public:
    // The decoder is built on the play method, so method_ is declared before decoder_ and outlives
    // it.
    explicit Port(int threads) : method_(0, this), decoder_(method_, nullptr) {
        decoder_.SetInt32(PropertyId::DecodeThreads, threads);
        method_.SetOpenMode(2);
        method_.Start();
    }
    // Stopped first, while the mutex and the counters that the callbacks use still exist.
    ~Port() override { method_.Stop(); }

    // At speed 64 a picture of 40 ms is due for 0.625 ms, so the pace itself asks for about 0.47 s
    // over 750 pictures. The null picture with a last argument of 1 marks the end of the stream,
    // and OnPlayEnd() then releases the wait.
    void playForward(const std::vector<test::CodedFrame>& clip) {
        method_.SetPlaySpeed(64);
        decode(clip, 0, kPictures, 0);
        method_.AddVideoFrame(0, nullptr, {}, 0, 1);
        wait([&] { return ended_; });
    }
    // The picture before this one, as a source delivers it: its group up to there, then the group before.
    void stepBack(const std::vector<test::CodedFrame>& clip, int from) {
        method_.SetPause(1);
        method_.SetDirection(1);
        const int shown = shown_;
        method_.SetStepCount(1);
        // For from = 527 the key is 500: frames 500 to 526 go in, then frame 450 alone from the
        // group before. The picture at from is not decoded again. from must be at least kGroup, or
        // the second range would begin below zero.
        const int key = from / kGroup * kGroup;
        decode(clip, key, from, 1);
        decode(clip, key - kGroup, key - kGroup + 1, 1);
        wait([&] { return shown_ > shown; });
    }
    // Needs stepBack() before it, which leaves the port paused, in reverse and with the group
    // delivered. Nothing is decoded here, so this is the time to present a picture that already
    // waits.
    double anotherStepBack() {
        const int shown = shown_;
        return bench::seconds([&] {
            method_.SetStepCount(1);
            wait([&] { return shown_ > shown; });
        });
    }

    void OnPlayVideo(VideoDecodeOutput*, SP_FRAME_INFO*, int thrown) override {
        std::lock_guard lock(mutex_);
        (thrown ? thrown_ : shown_) += 1;
        changed_.notify_all();
    }
    void OnPlayEnd() override {
        std::lock_guard lock(mutex_);
        ended_ = true;
        changed_.notify_all();
    }
    void OnRefreshVideo(VideoDecodeOutput*, SP_FRAME_INFO*) override {}
    void OnPlayAudio(AudioDecodeOutput*, SP_FRAME_INFO*, int) override {}
    int GetAudioRenderDelay(AudioDecodeOutput*) override { return -1; }
    void ReleaseVideoBuffer(VideoDecodeOutput*, int) override {}
    int ThrowDeepAdaption(SP_FRAME_INFO*, int*) override { return 0; }
    int GetDecoderType() override { return 1; }
    int GetVideoKind() override { return VideoCodec::H264; }

private:
    // Feeds the frames from up to, but without, to. The closing loop fetches the pictures that the
    // decoder still holds back; without it the last ones of a range would be missing.
    void decode(const std::vector<test::CodedFrame>& clip, int from, int to, int direction) {
        VideoDecodeOutput picture;
        // A picture can come out later than its frame went in: the pool's frame tells whose it is.
        const auto add = [&] {
            method_.AddVideoFrame(direction, &picture, nodes_[picture.poolIndex], 40'000, 0);
        };
        for (int i = from; i < to; ++i) {
            const test::CodedFrame& frame = clip[static_cast<std::size_t>(i)];
            VideoDecodeInput input;
            input.payload = frame.info.payload;
            input.payloadLength = frame.info.payloadLength;
            if (decoder_.DecodeBegin(frame.info, input) != 1) continue;
            // Stored before Decode(), which may already return this very picture, and add() looks
            // its node up by pool index.
            nodes_[input.reference->index].frame = frame.info;
            if (decoder_.Decode(frame.info, input, picture) > 0) add();
        }
        while (decoder_.GetFrame(picture) > 0) add();
    }
    // The callbacks change the counters under the same mutex, so no change can slip in between the
    // check and the sleep.
    template <typename Condition>
    void wait(Condition condition) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, condition);
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    int shown_ = 0;
    int thrown_ = 0;
    bool ended_ = false;
    FrameNode nodes_[CRefFramePool::kCapacity];
    CPlayMethod method_;
    CVideoDecode decoder_;
};

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const std::string path = (folder / "1080p.h264").string();
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=30 -pix_fmt yuv420p -c:v "
        "libx264 -preset veryfast -bf 0 -g 50 -b:v 6M " +
        path);
    const auto clip = test::readClip(path, VideoCodec::H264, 1920, 1080);
    for (const int threads : {1, 4}) {
        const std::string name = "play 750 pictures of 1080p, threads " + std::to_string(threads);
        const std::string peer =
            "ffmpeg -nostdin -threads " + std::to_string(threads) + " -i " + path + " -benchmark -f null -";
        // Each run builds and destroys its own Port, so that setting up the threads counts, as
        // starting the process does for ffmpeg. The clip was read beforehand and does not count.
        bench::compare(
            name.c_str(), [&] { Port(threads).playForward(clip); }, "ffmpeg", [&] { bench::run(peer); }, 5);
    }
    std::vector<double> first, next;
    for (int i = 0; i < 9; ++i) {
        Port port(4);
        // Starts 25 to 33 pictures into the group at 500, so the first step has to decode that
        // many frames and one more. A new port each time keeps earlier groups out of it.
        first.push_back(1e3 * bench::seconds([&] { port.stepBack(clip, 525 + i); }));
        next.push_back(1e3 * port.anotherStepBack());
    }
    bench::report("step back within the group, then again", "ms", bench::median(next), "first step",
                  bench::median(first));
}
