/*
 * Waits until the input shows its codec, then makes one raw analyser for it and leaves parsing and
 * resets to that.
 */
#include "streamparser/Src/StreamAnalzyer/QZOld/QZOldStream.h"

#include <algorithm>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"

namespace Quzon::StreamParser {

int CQZOldStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    if (!analyser_) {
        const int codec = DetectVideoCodec(input.All());
        if (codec == DetectedCodec::MPEG4) analyser_ = std::make_unique<CRawMPEG4Stream>(true);
        if (codec == DetectedCodec::H264) analyser_ = std::make_unique<CRawH264Stream>();
    }
    if (analyser_) return analyser_->ParseData(input, callback);
    // What comes before the first start code belongs to no frame; that may have begun already.
    const std::size_t code = FindStartCode(input.All());
    // The three bytes before the place found stay, so that a start code cut off by the end of this
    // input can be completed by the next. A place at 10 consumes 7 bytes, one at 2 consumes none.
    input.Consume(code - std::min<std::size_t>(code, 3));
    return ParserResult::Ok;
}

void CQZOldStream::Reset() {
    if (analyser_) analyser_->Reset();
}

}  // namespace Quzon::StreamParser
