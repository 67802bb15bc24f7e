#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"

namespace Quzon::StreamParser {

// Base of the formats whose frames begin with a start code: it searches, waits, resynchronises and
// delivers. A format supplies IsStartCode and BuildFrame, and what else it needs of the rest:
//
//   bool IsStartCode(std::uint32_t window) override { return window == 0x53534156; }  // "SSAV"
//   bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override {
//       const Bytes header = input.GetData(start, 25);
//       if (header.empty()) return false;
//       return TakeFrame(input, start, 25, getLe<std::uint32_t>(&header[21]), frame);
//   }
class CStreamParseBase : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;

protected:
    // ZeroZeroOne: every start code of the format begins with 00 00 01, which is searched much faster.
    enum class Codes { Any, ZeroZeroOne };
    explicit CStreamParseBase(Codes codes = Codes::Any) : codes_(codes) {}

    // Windows are four bytes as they stand in the stream, the first one on top.
    virtual bool IsStartCode(std::uint32_t window) = 0;
    // What may follow a frame, where that is more than what begins one.
    virtual bool IsNextStartCode(std::uint32_t window) { return IsStartCode(window); }

    // Describes the frame at a start code. False: not all of it is in the input yet; it is asked again when
    // there is more, so counters and decryption belong behind the last test. After true the frame is taken,
    // and frameLength bytes are stepped over. A header that makes no sense is no reason to wait: status
    // Damaged, and FindFrameEnd tells the length.
    virtual bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) = 0;
    // A closer look at a frame of status Ok; may change the status, or deliver a notice before it.
    virtual void CheckFrame(const CLogicData& /*input*/, std::size_t /*start*/, SP_FRAME_INFO& /*frame*/) {}
    // The length of a damaged frame: up to the next start code. False while none is in the input. A format
    // that knows how far to step keeps its length and answers true.
    virtual bool FindFrameEnd(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame);
    // Hands a frame out. A format overrides it to leave out what it only had to read, such as headers, or to
    // put frames together from the packets that it cuts; each of those goes to the base's with its own
    // positions.
    virtual int DeliverFrame(SP_FRAME_INFO& frame) { return callback_->OnFrame(frame); }
    // What stands between two frames, in the order of the stream and in pieces, with the offset of each. Most
    // formats leave nothing there.
    virtual void PassOver(Bytes /*bytes*/, std::int64_t /*offset*/) {}
    // Around each ParseData. The base frees the buffers of the frames handed out before.
    virtual void BeginParse() { buffers_.Clear(); }
    // All packets were delivered, and what is held is still there. Once the input has ended, this is the time
    // for a frame that only waited for the next one to begin.
    virtual void EndParse(const CLogicData& /*input*/) {}

    // Points frame and payload at the bytes behind `start`. False while they are not all there; a length
    // that no frame can have marks the frame as damaged.
    static bool TakeFrame(const CLogicData& input, std::size_t start, std::size_t headerLength,
                          std::uint64_t payloadLength, SP_FRAME_INFO& frame);
    // Position of the next window at or behind `from` that IsNextStartCode accepts, the end of the input
    // once it has ended, nothing while it may still come. Asked again from the same place, it goes on where
    // it stopped: a frame that arrives in small pieces is searched once.
    std::optional<std::size_t> FindNextStartCode(const CLogicData& input, std::size_t from);

    // For frames whose bytes are not in the input as they are handed out.
    CFrameBuffers buffers_;
    // For frames that consist of several packets: the offset of the first one, from which on the input stays.
    // Nothing any more once that is longer than a frame can be, or the input has ended.
    std::optional<std::int64_t> heldFrom_;

private:
    // False: the frame waits for more input.
    bool CutFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame);
    template <typename Test>
    std::optional<std::size_t> Search(Bytes data, std::size_t from, Test accepts) const;

    const Codes codes_;
    IFrameCallBack* callback_ = nullptr;
    std::int64_t cutTo_ = 0;  // offset of what follows the last packet, when some is held
    // A damaged frame, built and checked, whose end is not in the input yet.
    std::optional<SP_FRAME_INFO> open_;
    // Between these offsets no next start code begins.
    std::int64_t searchedFrom_ = 0;
    std::int64_t searchedTo_ = 0;
};

}  // namespace Quzon::StreamParser
