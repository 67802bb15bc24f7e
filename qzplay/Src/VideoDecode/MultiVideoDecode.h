#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "infra/Records/FrameNode.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"

namespace qzplay {

class IMultiVideoDecode {
public:
    virtual ~IMultiVideoDecode() = default;
    // A picture with the node of its own frame and what Decode was told with it. Comes on the decoder's
    // thread.
    virtual void OnMultiVideoDecodeFinished(int reverse, const FrameNode& node, VideoDecodeOutput& picture,
                                            int record) = 0;
};

// Decodes frames that are coded in tiles beside the thread that delivers them, each as a whole and in order.
// One thread calls it.
class CMultiVideoDecode {
public:
    explicit CMultiVideoDecode(IMultiVideoDecode& listener);
    ~CMultiVideoDecode();
    CMultiVideoDecode(const CMultiVideoDecode&) = delete;
    CMultiVideoDecode& operator=(const CMultiVideoDecode&) = delete;

    // Copies the payload; the node that comes back leads to nothing else of the input. Waits while the
    // decoder is some frames behind. 1, or -1 without payload or pool frame.
    int Decode(int reverse, const FrameNode& node, RefFrame* picture, int decoderType, int record);
    // Returns when every picture has been reported. The next frame must be a key frame.
    void Flush();

private:
    struct Job {
        int reverse = 0;
        int record = 0;
        int decoderType = DecoderType::Software;
        FrameNode node;
        std::vector<std::uint8_t> payload;
        RefFrame* picture = nullptr;  // null: a flush
        // What the decoder gets for it: the pool's own frame stays held until its picture has been reported.
        RefFrame standIn;
        std::atomic<int> standInState = RefState::HeldByDecoder;
    };
    // Each job brings its pool frame along.
    class NoPool final : public IGetRefFrame {
        int SetFrameSize(int, int) override { return -1; }
        RefFrame* GetRefFrame(const void*, int) override { return nullptr; }
        void ReleaseAllRefs() override {}
    };
    class Closing final : public IVideoDecodeListener {
    public:
        explicit Closing(CMultiVideoDecode& owner) : owner_(owner) {}
        void OnDecoderClosing(int) override { owner_.Drain(); }
        void OnLatePicture(const VideoDecodeOutput&) override {}

    private:
        CMultiVideoDecode& owner_;
    };

    void Put(std::unique_ptr<Job> job);
    void Run(std::stop_token stop);
    void DecodeJob(std::unique_ptr<Job> job);
    void Drain();
    void Report(VideoDecodeOutput& picture);
    void GiveBackUnused();

    IMultiVideoDecode& listener_;
    NoPool pool_;
    Closing closing_{*this};
    CVideoDecode decoder_{pool_, &closing_};
    std::map<int, std::unique_ptr<Job>> decoding_;  // by pool frame

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<std::unique_ptr<Job>> waiting_;
    bool busy_ = false;
    std::jthread thread_;
};

}  // namespace qzplay
