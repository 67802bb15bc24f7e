#pragma once

#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawUnitStream.h"

namespace Quzon::StreamParser {

// Frames begin with the first parameter set or IDR picture. The two fields of a frame are handed out
// together; a field whose partner is missing comes alone, with status Incomplete.
class CRawH264Stream : public CRawUnitStream {
public:
    int GetStreamType() const override { return StreamType::H264; }

protected:
    void BeginUnit(std::size_t start, Bytes unit) override;
    void EndUnit(Bytes unit) override;
    bool HasPicture() const override { return pending_.structure != 0; }
    void TakeDescription(SP_FRAME_INFO& frame) override;

private:
    // Whether a slice belongs to the pending frame: to its picture, or to the other field.
    bool Continues(const H264SliceHeader& slice) const;

    CH264ESParser parser_;
    struct {
        int structure = 0;  // the fields that are there, as bits; both make a frame
        std::uint32_t frameNumber = 0;
        unsigned subTypes = 0;  // of its slices, as bits
        std::size_t field = 0;  // length of a lone one behind which headers stand
        VideoFormat format;
    } pending_;
};

// The stream of recorders whose files (CIfvFile) have an index of their own: nothing finds it, it is asked
// for by its type.
class CIfvStream : public CRawH264Stream {
public:
    int GetStreamType() const override { return StreamType::IFV; }
};

}  // namespace Quzon::StreamParser
