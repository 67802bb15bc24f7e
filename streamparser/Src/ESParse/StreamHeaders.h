#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// What a decoder must have read before a picture: the parameter sets of H.264 and H.265, the sequence headers
// of MPEG-4 and MPEG-2. Many encoders write them once, at the start. One that begins elsewhere needs them all
// the same.
//
// An object belongs to one stream and one thread.
class CStreamHeaders {
public:
    // Takes in the headers of a frame, and those that its container keeps apart (codecData). Wants every
    // picture in the order of the stream. True for a key frame that lacks some of what holds by now.
    bool Read(const SP_FRAME_INFO& frame);
    // The same without what the container keeps.
    bool ReadPayload(const SP_FRAME_INFO& frame);
    // Takes in headers that stand alone, in the form of All.
    void Read(int encodeType, Bytes headers);

    // All that hold now, with start codes.
    std::vector<std::uint8_t> All() const;
    // A payload with all of them.
    std::vector<std::uint8_t> PutInto(Bytes payload) const;
    // Whether there is one of each kind that pictures of this codec need.
    bool HasAllKinds() const;

private:
    // Headers of one kind replace each other where their numbers are the same.
    struct Name {
        int kind = 0;
        std::uint32_t number = 0;
        auto operator<=>(const Name&) const = default;
    };
    struct Header {
        std::vector<std::uint8_t> bytes;  // with the start code
        std::uint32_t basis = 0;          // the number of the one of the kind before that it refers to
        std::uint64_t readIn = 0;         // the last frame that had it
    };

    void SetCodec(int encodeType);
    void ReadUnits(Bytes data);
    void ReadSequence(Bytes data);
    void Keep(const Name& name, std::uint32_t basis, Bytes unit);
    void Forget(std::map<Name, Header>::iterator header);
    void ForgetOldFormats();

    int encodeType_ = 0;
    std::map<Name, Header> headers_;
    std::size_t size_ = 0;            // of all of them
    std::uint64_t frame_ = 0;         // the number of the one that is read; 0 belongs to none
    std::vector<std::uint8_t> kept_;  // what the container kept apart last
};

}  // namespace Quzon::StreamParser
