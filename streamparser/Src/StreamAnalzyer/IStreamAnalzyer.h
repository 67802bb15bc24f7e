#pragma once

#include <cstdint>
#include <string_view>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/StreamAnalzyer/LogicData.h"

namespace Quzon::StreamParser {

class IFrameCallBack {
public:
    virtual ~IFrameCallBack() = default;
    // Takes one completed frame, while ParseData runs. The receiver may change the record; the bytes behind
    // it hold until the analyser's next ParseData.
    //
    // `frame` is the stretch of the input from which the frame can be made again. `payload` is what a decoder
    // takes: it lies within, or in bytes of the analyser's own where it was joined or rewritten. Positions
    // are those of CLogicData::Offset. Time stamps are ms; video and sound are numbered each by themselves.
    virtual int OnFrame(SP_FRAME_INFO& frame) = 0;
};

// A parameter of analysers. Anything but 0: the stream is read to find out whether it is as the recorder
// wrote it. Payloads are held against their check values, and the status tells of damage alone: a frame that
// the recording's first or last byte cuts through is Incomplete, and numbers that begin anew are no
// NumberGap. A format without check values has nothing to do.
inline constexpr std::string_view kChecksFrames = "checks_frames";

// Cuts a growing input into frames: one class a format, made by the factory in ParserMethod/Formats.cpp.
// An analyser belongs to one input view and is called by one thread at a time. Most formats derive from
// CStreamParseBase; one that cannot be cut at start codes implements this directly.
class IStreamAnalzyer {
public:
    virtual ~IStreamAnalzyer() = default;

    // Hands out every frame that is complete in the input and consumes what it no longer needs; the rest is
    // there again, with more behind it, at the next call. However the input was cut, the frames are the same.
    // A ParserResult.
    virtual int ParseData(CLogicData& input, IFrameCallBack& callback) = 0;
    // Called once after the last input, with input.Ended() true: hand out what only waited for its end.
    virtual int FlushRemainder(CLogicData& input, IFrameCallBack& callback) {
        return ParseData(input, callback);
    }
    // The input was emptied and may go on anywhere, as after a seek: forget what was seen of it. Keys and
    // parameters stay.
    virtual void Reset() {}

    // StreamType, as far as it is known: some formats tell their flavour only later.
    virtual int GetStreamType() const = 0;
    virtual bool GetParam(std::string_view /*name*/, std::int64_t& /*value*/) const { return true; }
    virtual bool SetParam(std::string_view /*name*/, std::int64_t /*value*/) { return true; }
    // A KeyType and its key; BadArgument for a key that the format refuses.
    virtual int SetDecryptKey(int /*type*/, const void* /*key*/, int /*length*/) { return ParserResult::Ok; }
};

}  // namespace Quzon::StreamParser
