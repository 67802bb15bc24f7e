#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// No frame of any format is longer; a header that claims more is damaged.
constexpr std::size_t kLargestFrame = 20'971'519;

// The bytes that an analyser has not consumed yet, contiguous: frames point into them on their way to the
// decoder. Whoever feeds the view owns it; an analyser reads and consumes. Positions count from the first
// byte not yet consumed. Consuming moves nothing, so frames cut from one input hold until the next.
class CLogicData {
public:
    // Ok, or BufferFull while the analyser leaves more lying than a largest frame takes.
    int InputData(const void* data, std::size_t length);

    // The same for a source that can write into the view itself: room for at least `length` bytes, then
    // how many of them were filled. No room is empty.
    std::span<std::uint8_t> Prepare(std::size_t length);
    void Commit(std::size_t length);

    std::size_t Size() const { return end_ - begin_; }
    std::uint8_t Byte(std::size_t position) const { return position < Size() ? data()[position] : 0; }
    // Exactly `length` bytes, or none when they are not all there.
    Bytes GetData(std::size_t position, std::size_t length) const {
        if (position > Size() || length > Size() - position) return {};
        return {data() + position, length};
    }
    Bytes All() const { return {data(), Size()}; }

    void Consume(std::size_t position);
    void Clear() { Consume(Size()); }
    // What comes next has nothing to do with what came so far: another recording, or another place of it.
    void BeginAnew() {
        Clear();
        first_ = consumed_;
    }
    // The offset of the first byte since then.
    std::int64_t First() const { return first_; }
    // Leaves out input that could not be had, and what waits for it. Offsets go on behind the hole.
    void Skip(std::int64_t length) {
        Clear();
        consumed_ += length;
    }

    // True once nothing more will come: a frame that only waits for the next one to begin is whole.
    bool Ended() const { return ended_; }
    void SetEnded(bool ended) { ended_ = ended; }

    // A position as offset in all bytes ever fed: what the frame index calls a file offset.
    std::int64_t Offset(std::size_t position) const {
        return consumed_ + static_cast<std::int64_t>(position);
    }
    // Tells in the frame's record where it stands; the payload is found by its pointer when it lies in the
    // view.
    void SetFramePos(SP_FRAME_INFO& frame, std::size_t position) const;

private:
    const std::uint8_t* data() const { return storage_.get() + begin_; }

    std::unique_ptr<std::uint8_t[]> storage_;
    std::size_t capacity_ = 0;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
    std::int64_t consumed_ = 0;
    std::int64_t first_ = 0;
    bool ended_ = false;
};

}  // namespace Quzon::StreamParser
