#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

// Counts the pictures of a stream in the order in which they are shown, from 0 on, by what their headers
// tell. Where these tell nothing, pictures are shown as they come.
class CDisplayOrder {
public:
    // Wants each picture once, in the order of the stream.
    std::int64_t NumberOf(int encodeType, Bytes picture);
    // How many came so far, with those that are missing.
    std::int64_t Count() const { return count_; }

private:
    std::int64_t Find(int encodeType, Bytes picture);

    std::unique_ptr<CESParser> parser_;
    int encodeType_ = 0;
    std::int64_t count_ = 0;
    std::int64_t latest_ = -1;  // of those shown

    std::optional<std::int64_t> sequence_;
    std::int64_t sequenceStart_ = 0;  // the first picture of the sequence, and its count
    std::int64_t firstCount_ = 0;
    bool countsFrames_ = false;  // although most encoders count fields
};

}  // namespace Quzon::StreamParser
