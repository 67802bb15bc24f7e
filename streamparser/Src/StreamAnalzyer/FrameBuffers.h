#pragma once

#include <cstdint>
#include <forward_list>
#include <span>
#include <utility>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/LogicData.h"

namespace Quzon::StreamParser {

// Owns the bytes of frames that are not handed out as they stand in the input: joined pieces, rewritten
// units. They hold until Clear.
class CFrameBuffers {
public:
    std::span<std::uint8_t> Push(std::vector<std::uint8_t> bytes) {
        return buffers_.emplace_front(std::move(bytes));
    }
    std::span<std::uint8_t> Push(Bytes bytes) { return Push(std::vector(bytes.begin(), bytes.end())); }
    void Clear() { buffers_.clear(); }

private:
    std::forward_list<std::vector<std::uint8_t>> buffers_;
};

// Copies all bytes that the record leads to, and leads it to the copy: for a frame that is kept while the
// input goes on. The pointers hold as long as the result, wherever that is moved.
std::vector<std::uint8_t> OwnBytes(SP_FRAME_INFO& frame);

}  // namespace Quzon::StreamParser
