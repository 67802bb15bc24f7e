/*
 * Keeps unconsumed input contiguous in one growing block. Bytes enter through Prepare and Commit,
 * or InputData, which joins the two, and leave by moving begin_ forward. Only Prepare moves bytes,
 * so pointers into the view hold until the next feeding.
 */
#include "streamparser/Src/StreamAnalzyer/LogicData.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <cstring>
#include <functional>

#include "infra/Records/ParserRecord.h"

namespace Quzon::StreamParser {

namespace {
constexpr std::size_t kFirstBlock = 64 * 1024;
constexpr std::size_t kWaitingLimit = kLargestFrame + 1024 * 1024;
}  // namespace

// Returns all the room there is, which may be more than `length`; end_ moves only with Commit.
std::span<std::uint8_t> CLogicData::Prepare(std::size_t length) {
    const std::size_t waiting = Size();
    if (waiting > kWaitingLimit) return {};
    if (capacity_ - end_ < length) {
        // Moving is worth it only where it frees at least as much as it copies: feeding stays linear.
        if (begin_ >= waiting && capacity_ - waiting >= length) {
            // The ranges cannot overlap, as begin_ is at least the number of bytes moved.
            if (waiting) std::memcpy(storage_.get(), data(), waiting);
        } else {
            // Doubling what waits keeps later copies rare: 100000 waiting bytes and 50000 new ones
            // make a block of 250000.
            const std::size_t capacity = std::max(kFirstBlock, 2 * waiting + length);
            auto storage = std::make_unique_for_overwrite<std::uint8_t[]>(capacity);
            if (waiting) std::memcpy(storage.get(), data(), waiting);
            storage_ = std::move(storage);
            capacity_ = capacity;
        }
        begin_ = 0;
        end_ = waiting;
    }
    ASAN_UNPOISON_MEMORY_REGION(storage_.get() + end_, capacity_ - end_);
    return {storage_.get() + end_, capacity_ - end_};
}

void CLogicData::Commit(std::size_t length) {
    end_ += length;
    // Under the address sanitizer an analyser that reads behind the input is caught, though there is room.
    ASAN_POISON_MEMORY_REGION(storage_.get() + end_, capacity_ - end_);
}

int CLogicData::InputData(const void* data, std::size_t length) {
    if (!data || length == 0) return ParserResult::BadArgument;
    const auto room = Prepare(length);
    // Nothing was taken, so the caller can offer the same bytes again.
    if (room.empty()) return ParserResult::BufferFull;
    std::memcpy(room.data(), data, length);
    Commit(length);
    return ParserResult::Ok;
}

void CLogicData::Consume(std::size_t position) {
    // A position behind the end consumes just what is there, so offsets never run ahead of the
    // bytes fed.
    position = std::min(position, Size());
    begin_ += position;
    consumed_ += static_cast<std::int64_t>(position);
}

void CLogicData::SetFramePos(SP_FRAME_INFO& frame, std::size_t position) const {
    frame.framePosition = Offset(position);
    frame.payloadPosition = frame.framePosition;
    // The payload may lie in another allocation, where the plain <= promises no order. It then
    // keeps the position of its frame.
    const std::less_equal<const std::uint8_t*> notBehind;
    if (frame.payload && notBehind(data(), frame.payload) && notBehind(frame.payload, data() + Size()))
        frame.payloadPosition = Offset(static_cast<std::size_t>(frame.payload - data()));
}

}  // namespace Quzon::StreamParser
