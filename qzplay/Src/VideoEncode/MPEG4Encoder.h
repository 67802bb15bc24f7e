#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "infra/Records/Picture.h"

namespace qzplay {

// Encodes pictures as MPEG-4 video, one frame for each, at once. One thread at a time.
class CMPEG4Encoder {
public:
    struct Params {
        int width = 0;
        int height = 0;
        int frameRate = 25;
        int bitRate = 900'000;
        int keyDistance = 20;                          // a key frame comes at the latest after so many
        std::int64_t pixelWidth = 1, pixelHeight = 1;  // the shape of a pixel
        bool operator==(const Params&) const = default;
    };
    struct Frame {
        std::span<const std::uint8_t> data;  // empty: the picture can't be encoded
        bool isKey = false;
    };

    // Of the sides of a picture: the format has 13 bits for each.
    static bool CanEncode(int width, int height) {
        constexpr int kLargestSide = 8191;
        return width > 0 && height > 0 && width <= kLargestSide && height <= kLargestSide;
    }

    CMPEG4Encoder();
    ~CMPEG4Encoder();
    CMPEG4Encoder(const CMPEG4Encoder&) = delete;
    CMPEG4Encoder& operator=(const CMPEG4Encoder&) = delete;

    // A picture of another size is scaled. With `asKey` it becomes a key frame; so does the first one, and
    // the one with which the parameters change. The data hold until the next call.
    Frame Encode(const VideoDecodeOutput& picture, const Params& params, bool asKey);

private:
    struct Session;
    std::unique_ptr<Session> session_;
};

}  // namespace qzplay
