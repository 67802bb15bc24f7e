#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

class IFileManipulate;

// Kinds of frames, joined with |.
namespace IndexFilter {
enum : int { All = -1, Key = 1, Predicted = 2, Bidirectional = 4, Audio = 8, Data = 16 };
}

struct IndexedFrame {
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
};

// What an analyser tells while it indexes a file, on the indexing thread.
class IIndexCallBack {
public:
    virtual ~IIndexCallBack() = default;
    // One indexed frame; its bytes hold during the call. A negative answer: index on, but read no more frame
    // bytes than that takes.
    virtual int OnIndexFrame(const SP_INDEX_INFO& index, SP_FRAME_INFO& frame) = 0;
    virtual void OnIndexFinished(const SP_FILE_STATISTICS& statistics) = 0;
};

// Indexes a file of one format and reads its frames back by number: made by the factory in
// ParserMethod/Formats.cpp. Formats that are read front to back derive from CFileParseBase; one with an index
// of its own implements this directly.
//
// ParseFile or ParseSlice runs once, on the indexing thread; everything else may be called meanwhile, by one
// other thread.
class IFileAnalzyer {
public:
    virtual ~IFileAnalzyer() = default;

    // Indexes the whole file. A ParserResult; ShortRead when parts of it could not be read and are missing.
    virtual int ParseFile(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener) = 0;
    // The same for `length` bytes from `start`, without statistics.
    virtual int ParseSlice(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener,
                           std::int64_t start, std::int64_t length) = 0;
    // Ends the indexing early; what was indexed stays.
    virtual void Stop() = 0;
    // Percent: 100 once the indexing has ended.
    virtual int GetProgress() const = 0;

    // Reads the frame with this number in the index. Its bytes hold until the next call.
    virtual int GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) = 0;

    // How many frames the IndexFilter lets through, and up to `max` of them without their bytes.
    virtual std::int64_t GetIndexCount(int filter) const = 0;
    virtual std::vector<IndexedFrame> GetIndexInfo(int filter, std::size_t max) const = 0;

    // The headers that hold before the first frame, as CStreamHeaders::All has them. Before the file is
    // parsed.
    virtual void SetHeaders(int /*encodeType*/, Bytes /*headers*/) {}
    // As IStreamAnalzyer::SetDecryptKey.
    virtual int SetDecryptKey(int /*type*/, const void* /*key*/, int /*length*/) { return ParserResult::Ok; }
};

}  // namespace Quzon::StreamParser
