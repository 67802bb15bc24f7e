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
    virtual Result WriteSamples(const SGFrameInfo& samples) { return Put(samples); }

private:
    Result WriteSound(const SGFrameInfo& frame, const AudioDecodeOutput* sound) final;
    bool Keeps(const SP_FRAME_INFO&) const final { return false; }

    std::vector<std::uint8_t> samples_;  // those that aren't written as they were decoded
};

}  // namespace qzplay
