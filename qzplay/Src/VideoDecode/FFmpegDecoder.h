#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "qzplay/Src/VideoDecode/IVideoDecode.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;
struct SwsContext;

namespace qzplay {

// Every codec that libavcodec decodes. Pictures are not copied: the pool frame that was passed in with a
// coded frame takes over the decoder's picture of just that frame, whenever it comes out.
//
// With n threads (property 1154; 0 is one) the first picture comes n - 1 frames later. Where only the first
// pictures of a stream tell how many are to be held back, nothing is decoded before these have come: else
// libavcodec would learn it by losing some.
class FFmpegDecoder final : public IVideoDecode, public IDecodeGetFrame, public IThrowFrame {
public:
    FFmpegDecoder() = default;
    ~FFmpegDecoder() override;
    FFmpegDecoder(const FFmpegDecoder&) = delete;
    FFmpegDecoder& operator=(const FFmpegDecoder&) = delete;

    int SetInt32(int id, int value) override;
    int Open(const VideoDecodeParams& params) override;
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output) override;
    int Close() override;
    int GetInterface(int kind, void** out) override;

    int GetFrame(VideoDecodeOutput& output) override;
    int GetFrameBeside(VideoDecodeOutput& output) override;
    int GetFrameEarly(VideoDecodeOutput& output) override;
    void ThrowFrames() override;

private:
    struct Held {
        std::int64_t number;  // travels through the decoder as the time stamp
        RefFrame* frame;
    };

    struct FreePacket {
        void operator()(AVPacket* packet) const;
    };
    using Packet = std::unique_ptr<AVPacket, FreePacket>;

    int OpenCodec(int pixelFormat);
    bool IsDelayKnown() const;
    bool IsOpen() const;
    int Begin();
    bool Queue(const VideoDecodeInput& input);
    int Next(VideoDecodeOutput& output);
    void KeepDelay(const SP_FRAME_INFO& frame);
    bool Collect();
    void File(AVFrame* picture);
    AVFrame* ToYuv420(AVFrame* picture);
    int Take(VideoDecodeOutput& output);
    void DropBefore(const RefFrame* frame);
    void ThrowHeld();
    void GiveUp(std::size_t keep);
    void BeginAnew();

    int threads_ = 1;
    VideoDecodeParams params_;
    AVCodecContext* context_ = nullptr;
    AVFrame* received_ = nullptr;
    SwsContext* converter_ = nullptr;
    std::int64_t sent_ = 0;
    std::int64_t begin_ = 0;       // the key frame with which decoding began
    int groups_ = 0;               // of pictures, that have begun
    int heldBack_ = 0;             // so many pictures, as the first one has told
    int grewIn_ = -1;              // the group that said otherwise last
    bool hasBPictures_ = false;    // of MPEG-4, which can hide them, or may have: its headers allow it
    bool isIntact_ = false;        // its picture has come out: those after it have all that they need
    std::deque<Packet> waiting_;   // coded frames that libavcodec hasn't got yet
    std::deque<Held> held_;        // coded frames inside the decoder, oldest first
    std::deque<RefFrame*> ready_;  // pictures that came out together with another one
};

}  // namespace qzplay
