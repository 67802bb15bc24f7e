#pragma once

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"

namespace Quzon::StreamParser {

// Files of compressed sound, one frame behind the other, each with a header that tells its length. Time is
// counted in samples: whole milliseconds a frame would lose a minute in an hour.
class CSoundFile : public CFileParseBase {
protected:
    CSoundFile() : CFileParseBase(nullptr) {}

    struct Sound {
        std::size_t length = 0;  // 0: no frame begins here
        int samples = 0;
        int sampleRate = 0;
        int channels = 0;
        int bitRate = 0;
    };
    static constexpr std::size_t kHeader = 7;  // so many bytes tell all that
    virtual Sound ReadHeader(Bytes data) const = 0;
    // How much stands before the first frame.
    virtual std::int64_t SkipTags(IFileManipulate& file) const;
    virtual void Describe(SP_FRAME_INFO& frame) const = 0;

    int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) override;

private:
    // Whether a frame begins here, and another one behind it.
    bool IsConfirmed(Bytes data, const Sound& sound, bool isLast) const;
};

// AAC behind ADTS headers.
class CAACFile : public CSoundFile {
protected:
    Sound ReadHeader(Bytes data) const override;
    void Describe(SP_FRAME_INFO& frame) const override;
};

// MPEG audio behind an ID3v2 tag.
class CMP3File : public CSoundFile {
protected:
    Sound ReadHeader(Bytes data) const override;
    std::int64_t SkipTags(IFileManipulate& file) const override;
    void Describe(SP_FRAME_INFO& frame) const override;
};

}  // namespace Quzon::StreamParser
