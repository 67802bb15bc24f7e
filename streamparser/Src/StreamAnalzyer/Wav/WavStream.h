#pragma once

#include <optional>

#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"

namespace Quzon::StreamParser {

// RIFF WAVE: pieces of the samples, each with the time at which it begins. Where they lie follows from the
// headers, so that a stretch which can't be read costs only itself.
class CWavStream : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    int GetStreamType() const override { return StreamType::WAV; }

private:
    struct Format {
        int encodeType = 0;
        int channels = 0;
        int sampleRate = 0;
        int bitsPerSample = 16;
        std::int64_t blockBytes = 1;  // what can't be cut
        std::int64_t blockSamples = 1;
        std::int64_t pieceBytes = 0;
    };
    static std::optional<Format> ReadFormat(Bytes chunk);

    // Goes on to the samples; false while they haven't come.
    bool FindSamples(CLogicData& input);

    std::optional<Format> format_;
    std::int64_t nextChunk_ = 12;        // offset in the file, behind the form's own head
    std::int64_t start_ = -1, end_ = 0;  // of the samples
};

}  // namespace Quzon::StreamParser
