#pragma once

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace codecs {

struct LibavFree {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
};

// An object of libavcodec that ends with its owner.
template <typename T>
using LibavOwned = std::unique_ptr<T, LibavFree>;

}  // namespace codecs
