#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"
#include "streamparser/Src/FileAnalzyer/IndexList.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/KeyList.h"
#include "streamparser/Src/Tools/FileManipulate.h"

namespace Quzon::StreamParser {

// Files that a stream analyser can read front to back: feeds it the file, indexes what it hands out and reads
// any frame back. That is all for a format whose frames stand in the file as they are handed out; others
// derive and override RestoreFrame.
class CFileParseBase : public IFileAnalzyer, protected IFrameCallBack {
public:
    explicit CFileParseBase(std::unique_ptr<IStreamAnalzyer> analyser) : analyser_(std::move(analyser)) {}

    int ParseFile(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener) override;
    int ParseSlice(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener, std::int64_t start,
                   std::int64_t length) override;
    void Stop() override { stop_ = true; }
    int GetProgress() const override { return progress_; }

    int GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) override;
    std::int64_t GetIndexCount(int filter) const override { return index_.GetCount(filter); }
    std::vector<IndexedFrame> GetIndexInfo(int filter, std::size_t max) const override {
        return index_.GetIndexInfo(filter, max);
    }

    // The stream analyser gets the key before the next piece of the file.
    int SetDecryptKey(int type, const void* key, int length) override;

protected:
    // Indexes a frame of the stream analyser's and passes it on, on the indexing thread. Nonzero when it was
    // refused, or the listener's answer.
    int OnFrame(SP_FRAME_INFO& frame) override;

    // Makes of a frame's bytes in the file what the stream analyser made of them, on the reading thread. The
    // record tells what the index knows; frame and payload lead into `bytes`.
    virtual int RestoreFrame(const SP_INDEX_INFO& /*index*/, std::span<std::uint8_t> /*bytes*/,
                             SP_FRAME_INFO& /*frame*/) {
        return ParserResult::Ok;
    }
    // What the index knows of an entry, and its bytes in the file.
    int ReadFrame(std::int64_t entry, std::vector<std::uint8_t>& bytes, SP_INDEX_INFO& index,
                  SP_FRAME_INFO& frame);

private:
    int Parse(IFileManipulate& file, std::int64_t start, std::int64_t length);
    std::int64_t Feed(IFileManipulate& file, std::int64_t length);
    void GiveKeys();
    void Count(const SP_FRAME_INFO& frame);

    // Of the indexing thread.
    CLogicData input_;
    std::unique_ptr<IStreamAnalzyer> analyser_;
    IIndexCallBack* listener_ = nullptr;
    std::int64_t start_ = 0;  // file offset of the first byte fed
    SP_FILE_STATISTICS statistics_;
    int frameRate_ = 0;  // of the last key frame

    std::atomic<bool> stop_ = false;
    std::atomic<int> progress_ = 0;
    CIndexList index_;
    struct {
        std::mutex mutex;
        CKeyList list;
    } newKeys_;

    // Of the reading thread. The first entry of the index is added after the reader was opened.
    std::shared_ptr<IFileManipulate> reader_;
    std::vector<std::uint8_t> frameBytes_;
};

}  // namespace Quzon::StreamParser
