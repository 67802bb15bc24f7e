#pragma once

#include <mutex>
#include <vector>

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

namespace Quzon::StreamParser {

// A ZAV record: a sequence of QZAV frames and nothing else. A frame that is read back is decrypted again,
// with the keys that held at its place in the record.
class CQZAVFile : public CFileParseBase {
public:
    CQZAVFile() : CQZAVFile(std::make_unique<CQZAVStream>(), std::make_unique<CQZAVStream>()) {}

    int SetDecryptKey(int type, const void* key, int length) override;

protected:
    // One for each thread.
    CQZAVFile(std::unique_ptr<CQZAVStream> indexing, std::unique_ptr<CQZAVStream> reading)
        : CFileParseBase(std::move(indexing)), parser_(std::move(reading)) {}

    bool KnowsHoles() const override { return true; }
    int AddFrame(SP_FRAME_INFO& frame) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    void LearnKeysBefore(std::int64_t entry);

    struct {
        std::mutex mutex;
        std::vector<std::int64_t> entries;  // in the index, of the frames that distribute keys
    } keyFrames_;

    // Used by the reading thread alone.
    const std::unique_ptr<CQZAVStream> parser_;
    std::int64_t learned_ = -1;  // the key frame that parser_ saw last
};

}  // namespace Quzon::StreamParser
