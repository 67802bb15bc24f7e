#pragma once

#include "streamparser/Src/ESParse/SvacESParser.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawUnitStream.h"

namespace Quzon::StreamParser {

// Frames begin with the first unit of the stream, whatever it is. The slices of a picture stay together, also
// those of its regions and of the larger layer.
class CRawSvacStream : public CRawUnitStream {
public:
    int GetStreamType() const override { return StreamType::SVAC; }

protected:
    void BeginUnit(std::size_t start, Bytes unit) override;
    void EndUnit(Bytes unit) override { parser_.AddParameterSet(unit); }
    bool HasPicture() const override { return picture_.has_value(); }
    void TakeDescription(SP_FRAME_INFO& frame) override;

private:
    CSvacESParser parser_;
    std::optional<SvacSliceHeader> picture_;  // what the slices of the pending frame say
};

}  // namespace Quzon::StreamParser
