#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/FrameJoiner.h"

namespace Quzon::StreamParser {

// A file whose packets belong to several elementary streams. Such files bring pictures up to a second before
// they are due, and sound just in time: the index has each piece of sound behind the pictures that are shown
// before it, so that who reads along it needs no pictures in stock.
class CMultiplexFile : public CFileParseBase {
public:
    // Whether frames bring the time at which they are shown, which may be damaged, or are counted.
    enum class Times { told, counted };
    // The analyser hands out payloads, and the stretches of the file where they stand.
    explicit CMultiplexFile(std::unique_ptr<IStreamAnalzyer> analyser, Times times = Times::told)
        : CFileParseBase(std::move(analyser)), times_(times) {}

    int GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) override;

protected:
    // Lets another analyser of the kind see the beginning: packets tell some of what the first pictures need
    // only behind them, and their rate has to be measured.
    void LookAhead(IFileManipulate& file, std::int64_t start, std::int64_t end,
                   IStreamAnalzyer& analyser) const;
    int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) override;
    int AddFrame(SP_FRAME_INFO& frame) override;

    CFrameJoiner joiner_;  // of the reading thread
    std::atomic<bool> hasPictures_ = false;

private:
    struct Waiting {
        SP_FRAME_INFO info;
        std::vector<std::uint8_t> own;  // bytes, as long as the listener needs them
    };
    Waiting Keep(const SP_FRAME_INFO& frame) const;
    bool Doubts(const SP_FRAME_INFO& frame);
    void Settle(const SP_FRAME_INFO* next);
    std::uint32_t Mend(std::uint32_t& stamp, std::uint32_t next) const;
    void Sort(Waiting added);
    void PassOn();

    struct {
        std::mutex mutex;
        // Of key frames, by the number of their program. What is in there once stays as it is.
        std::map<int, std::vector<std::uint8_t>> bytes;
    } tables_;

    const Times times_;
    // Pictures that no other behind them is shown before: their times only rise. One whose time jumps is
    // doubted until the next one confirms it, and all that comes behind it waits.
    struct {
        std::uint32_t before = 0, last = 0;  // their time stamps
        int count = 0;
    } rising_;
    std::deque<Waiting> doubted_;

    std::uint32_t packetTime_ = 0;  // of the first frame in the packet with the last one
    std::deque<Waiting> waiting_;   // what may belong before them is still to come
    std::size_t ownBytes_ = 0;      // of all of them
    bool needsBytes_ = true;
};

}  // namespace Quzon::StreamParser
