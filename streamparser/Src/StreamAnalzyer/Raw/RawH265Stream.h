#pragma once

#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawUnitStream.h"

namespace Quzon::StreamParser {

// Frames begin with the first unit of the stream, whatever it is.
class CRawH265Stream : public CRawUnitStream {
public:
    int GetStreamType() const override { return StreamType::H265; }

protected:
    void BeginUnit(std::size_t start, Bytes unit) override;
    void EndUnit(Bytes unit) override { parser_.AddParameterSet(unit); }
    bool HasPicture() const override { return picture_; }
    void TakeDescription(SP_FRAME_INFO& frame) override;

private:
    CH265ESParser parser_;
    bool picture_ = false;
    H265SliceHeader slice_;  // the first one of the pending frame
};

}  // namespace Quzon::StreamParser
