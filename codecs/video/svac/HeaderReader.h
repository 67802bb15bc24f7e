#pragma once

#include <array>

#include "codecs/video/PictureLimit.h"
#include "codecs/video/svac/BitReader.h"
#include "codecs/video/svac/Headers.h"
#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac/Result.h"

namespace codecs::svac {

// Reads the headers of a stream, checks them, and keeps those that slices refer to by number.
class HeaderReader {
public:
    HeaderReader(Messages& messages, const PictureLimit& limit) : messages_(messages), limit_(limit) {}

    // BadSequence, too, where the size of pictures or the layers change: that takes a new decoder. Invalid
    // for pictures beyond the limit.
    Result readSequence(BitReader& reader);
    Result readParameters(BitReader& reader);

    struct Slice {
        const SequenceHeader* sequence = nullptr;
        const PictureParameters* parameters = nullptr;
        SliceHeader header;
    };
    // Leaves the reader at the slice's data.
    Result readSlice(BitReader& reader, int layer, bool isIdr, Slice& slice);

private:
    Result readRegions(BitReader& reader, const SequenceHeader& sequence, PictureParameters& parameters);
    bool readQuantiser(BitReader& reader, Slice& slice);

    Messages& messages_;
    const PictureLimit limit_;
    std::array<SequenceHeader, 32> sequences_;
    std::array<PictureParameters, 256> parameters_;
    const SequenceHeader* active_ = nullptr;
    // What a slice leaves out stays as the last one had it.
    SliceHeader last_;
};

}  // namespace codecs::svac
