#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"

namespace Quzon::StreamParser {

// An MP4 or QuickTime file: one track of pictures and up to two of sound. Its own tables tell where frames
// lie, so that the index needs none of their bytes. Read back, a frame is what a decoder takes: with start
// codes, and headers where the file keeps them apart.
//
// Pictures can bring new headers, and hold them for all that follow. Whoever jumps over such a picture has to
// look into the key frames in between, which can take seconds on a slow disk: GetFrameByIndex then answers
// NotYet, and goes on when it is asked again.
class CMP4File : public CFileParseBase {
public:
    CMP4File() : CFileParseBase(nullptr) {}

    // A part of such a file tells nothing.
    int ParseSlice(const std::shared_ptr<IFileManipulate>&, IIndexCallBack*, std::int64_t,
                   std::int64_t) override {
        return ParserResult::Ok;
    }
    int GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) override;

protected:
    int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    // The whole "moov" box, and whether fragments follow; nothing when there is none.
    std::vector<std::uint8_t> ReadMovieBox(IFileManipulate& file);
    std::vector<std::uint8_t> SearchMovieBox(IFileManipulate& file, std::uint64_t from);
    int OnFrameWithBytes(SP_FRAME_INFO& frame, IFileManipulate& file);
    // False when more is left than is done at once.
    bool LearnHeadersBefore(std::int64_t entry);
    void LearnHeadersOf(std::int64_t key);
    // What a decoder takes of a sample; it lies there or in `whole`.
    Bytes Restore(std::span<std::uint8_t> sample, const SP_FRAME_INFO& frame,
                  std::vector<std::uint8_t>& whole) const;

    // By frame type and channel. Complete before the first frame is indexed, as is the next one.
    std::map<std::pair<int, int>, std::vector<std::uint8_t>> codecData_;
    std::size_t unitLengthSize_ = 4;
    bool hasFragments_ = false;  // behind the "moov" box; their frames aren't indexed

    // Used by the reading thread alone.
    std::vector<std::uint8_t> whole_, start_;
    std::int64_t learned_ = 0;  // the headers of all key frames before this entry are known
};

}  // namespace Quzon::StreamParser
