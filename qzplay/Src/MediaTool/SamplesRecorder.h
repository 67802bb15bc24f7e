#pragma once

#include <vector>

#include "qzplay/Src/MediaTool/PackageRecorder.h"

namespace qzplay {

// Records pictures as they came, and sound as samples, which every player understands.
class CSamplesRecorder : public CPackageRecorder {
public:
    using CPackageRecorder::CPackageRecorder;

protected:
    // Sound in the one format that the file has.
    virtual Result WriteSamples(const SP_FRAME_INFO& frame, const SGFrameInfo& samples);

private:
    Result WriteSound(const SP_FRAME_INFO& frame, const AudioDecodeOutput* sound) final;
    bool Keeps(const SP_FRAME_INFO&) const final { return false; }

    std::vector<std::uint8_t> samples_;  // those that aren't written as they were decoded
};

// As they stand in the file.
inline int blockOf(const SGFrameInfo& samples) { return samples.channels * samples.bitsPerSample / 8; }
inline double bytesPerMillisecond(const SGFrameInfo& samples) {
    return static_cast<double>(samples.sampleRate) * blockOf(samples) / 1000;
}

}  // namespace qzplay
