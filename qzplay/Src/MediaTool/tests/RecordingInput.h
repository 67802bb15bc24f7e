#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "infra/Records/Picture.h"
#include "infra/Records/Sound.h"
#include "qzplay/Src/MediaTool/IDataRecorder.h"

// What tests give to a recorder.

namespace qzplay {

// For recordings that nobody listens to.
class NoEvents final : public IRecordEventListener {
    std::optional<std::string> OnFrameRateChange() override { return {}; }
    std::optional<std::string> OnPictureSizeChange() override { return {}; }
    void OnDataWritten(const std::uint8_t*, int, std::int64_t) override {}
    void OnFileDone(const std::string&, std::int64_t) override {}
};

// Of 16 bits, 8000 a second. It holds as long as the samples.
inline AudioDecodeOutput decodedSound(std::vector<std::uint8_t>& samples) {
    AudioDecodeOutput sound;
    sound.pcm = samples.data();
    sound.length = static_cast<int>(samples.size());
    sound.sampleRate = 8000;
    sound.bits = 16;
    sound.channels = 1;
    return sound;
}

// Grey, 64 × 48. It holds as long as the bytes.
inline VideoDecodeOutput decodedPicture(std::vector<std::uint8_t>& bytes) {
    constexpr int kWidth = 64, kHeight = 48;
    bytes.assign(kWidth * kHeight, 128);
    VideoDecodeOutput picture;
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = bytes.data();
        picture.strides[i] = picture.widths[i] = i == 0 ? kWidth : kWidth / 2;
        picture.heights[i] = i == 0 ? kHeight : kHeight / 2;
    }
    return picture;
}

}  // namespace qzplay
