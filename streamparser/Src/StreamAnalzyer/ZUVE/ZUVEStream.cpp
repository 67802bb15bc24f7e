/*
 * Runs the QZAV analyser for another frame format by giving it different header and trailer marks,
 * and hands the same constants to detection so both agree.
 */
#include "streamparser/Src/StreamAnalzyer/ZUVE/ZUVEStream.h"

namespace Quzon::StreamParser {

namespace {
constexpr CQZAVStream::Make kZuve{.header = 0x5A555645,
                                  .trailer = 0x7A757665,
                                  .streamType = StreamType::ZUVE,
                                  .keepsFaulty = true,
                                  .hasKeysInStream = false};
}

CZUVEStream::CZUVEStream() : CQZAVStream(kZuve) {}

std::size_t CZUVEStream::Detect(Bytes data) { return CQZAVStream::Detect(data, kZuve); }

}  // namespace Quzon::StreamParser
