#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "streamparser/Src/FileAnalzyer/HeaderHistory.h"
#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"
#include "streamparser/Src/FileAnalzyer/IndexList.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/KeyList.h"
#include "streamparser/Src/Tools/FileManipulate.h"

namespace Quzon::StreamParser {

// Indexes the frames of a file and reads any of them back. That is all for a format whose stream analyser can
// read the file front to back, and whose frames stand in the file as they are handed out. Others derive.
//
// - RestoreFrame, where payloads are made of pieces, rewritten or decrypted: does it again for one frame.
//   What that takes from elsewhere in the file is collected in AddFrame, behind a mutex: they run on two
//   threads. The headers of pictures are no matter of theirs: key frames that lack them get them here.
// - FindFrames, where the file has an index of its own: calls OnFrame for each entry of that. No stream
//   analyser is needed then.
//
// framePosition and frameLength of a record tell the stretch of the file that is read back for it, whatever
// of other frames lies between its pieces. FormatTable.h lists what else the index keeps.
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

    void SetHeaders(int encodeType, Bytes headers) override { headers_.Begin(encodeType, headers); }
    // The stream analyser gets the key before the next piece of the file.
    int SetDecryptKey(int type, const void* key, int length) override;

protected:
    // Finds the frames between two places of the file and hands each to OnFrame, on the indexing thread. Ends
    // early once IsStopped. A ParserResult.
    virtual int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end);
    bool IsStopped() const { return stop_; }
    void SetProgress(std::int64_t done, std::int64_t whole);
    // For files that tell their length, or have no pictures by whose rate it could be counted.
    void SetPlayTime(std::uint32_t milliseconds) { statistics_.playTime = milliseconds; }
    void SetCreationTime(std::uint32_t stored) { statistics_.creationTime = stored; }
    // The one that FindFrames feeds.
    IStreamAnalzyer& Analyser() { return *analyser_; }
    // Whether that one tells what is missing where it gets zeros. It then gets them for what can't be read.
    virtual bool KnowsHoles() const { return false; }

    // Takes a frame of the file, on the indexing thread; its positions are places there. As AddFrame.
    int OnFrame(SP_FRAME_INFO& frame) final;
    // Indexes the frame and passes it on. Nonzero when it was refused, or the listener's answer: negative
    // when it needs no more frame bytes.
    virtual int AddFrame(SP_FRAME_INFO& frame);

    // Makes of a frame's bytes in the file what the stream analyser made of them, on the reading thread. The
    // record tells what the index knows; frame and payload lead into `bytes`.
    virtual int RestoreFrame(const SP_INDEX_INFO& /*index*/, std::span<std::uint8_t> /*bytes*/,
                             SP_FRAME_INFO& /*frame*/) {
        return ParserResult::Ok;
    }
    // What the index knows of an entry, and its bytes in the file, or no more than `most` of them. OutOfRange
    // where some can't be read: the record then has those before them, and zeros.
    int ReadFrame(std::int64_t entry, std::vector<std::uint8_t>& bytes, SP_INDEX_INFO& index,
                  SP_FRAME_INFO& frame, int most = INT32_MAX);
    // The first key frame from one entry on and before another; `end` when there is none.
    std::int64_t FindKeyFrame(std::int64_t begin, std::int64_t end) const {
        return index_.FindKeyFrame(begin, end);
    }
    // A day has fewer frames, with 60 pictures a second and their sound. A hostile file can be made of frames
    // of a few bytes, and would fill the memory: behind so many the index ends, and tells that it has holes.
    std::int64_t mostFrames_ = 10'000'000;
    // As CHeaderHistory has it.
    void LearnHeaders(const SP_FRAME_INFO& key) { headers_.Learn(key); }

private:
    int Parse(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener, std::int64_t start,
              std::int64_t end);
    std::int64_t Feed(IFileManipulate& file, std::int64_t length);
    std::span<std::uint8_t> RoomFor(std::size_t length);
    void PassHole(std::int64_t length);
    void GiveKeys();
    void Count(const SP_FRAME_INFO& frame);

    // Used by the indexing thread alone.
    CLogicData input_;
    std::unique_ptr<IStreamAnalzyer> analyser_;
    IIndexCallBack* listener_ = nullptr;
    SP_FILE_STATISTICS statistics_;
    int frameRate_ = 0;  // of the last key frame
    std::int64_t indexed_ = 0;
    bool hasTooMany_ = false;

    std::atomic<bool> stop_ = false;
    std::atomic<int> progress_ = 0;
    CIndexList index_;
    CHeaderHistory headers_;
    struct {
        std::mutex mutex;
        CKeyList list;
    } newKeys_;

    // Used by the reading thread alone. The first entry of the index is added after the reader was opened.
    std::shared_ptr<IFileManipulate> reader_;
    std::vector<std::uint8_t> frameBytes_;
};

}  // namespace Quzon::StreamParser
