#pragma once

#include <cstddef>
#include <optional>

#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"

namespace Quzon::StreamParser {

// H.264, H.265 and SVAC as they leave the encoder, without a container: a frame is a run of units, and only
// the first unit of the next picture tells where it ends. This base finds the units, each byte searched once
// however the input is cut, and hands the frames out where they lie; a codec decides where one begins.
class CRawUnitStream : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;

protected:
    // A unit begins at `start`: its first bytes, from the header on. The codec ends the pending frame here,
    // starts the next one or goes on with it.
    virtual void BeginUnit(std::size_t start, Bytes unit) = 0;
    // A unit of the pending frame is whole: the time to read a parameter set.
    virtual void EndUnit(Bytes unit) = 0;
    // Whether the pending frame holds a picture yet, not parameter sets alone.
    virtual bool HasPicture() const = 0;
    // Sub type, codec, stream type and picture format of the pending frame, which is forgotten with that.
    virtual void TakeDescription(SP_FRAME_INFO& frame) = 0;

    bool Pending() const { return frame_.has_value(); }
    void StartFrame(std::size_t start) { frame_ = start; }
    std::size_t FrameStart() const { return *frame_; }  // of the pending one
    // Hands out the pending frame; the next one starts where it ends.
    void EndFrame(std::size_t end, int status);

private:
    void FindUnits(Bytes data, bool ended);
    void EndPreviousUnit(std::size_t end);
    void DropFrame();

    CLogicData* input_ = nullptr;  // these two hold while ParseData runs
    IFrameCallBack* callback_ = nullptr;
    // Positions in the input; they move when it is consumed.
    std::optional<std::size_t> frame_;
    std::optional<std::size_t> unit_;  // header of the last unit of that frame
    std::size_t searched_ = 0;         // every start code before it is known
    int number_ = 0;
};

}  // namespace Quzon::StreamParser
