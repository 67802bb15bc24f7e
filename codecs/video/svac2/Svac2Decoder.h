#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/video/svac2/HeaderReader.h"
#include "codecs/video/svac2/PictureDecoder.h"

namespace codecs {

// SVAC2 video of 8 bits, 4:2:0 and 4:2:2. One object decodes one stream; its pictures come in the order they
// are coded in, and stay as they are for as long as somebody keeps them.
class Svac2Decoder {
public:
    // Gets what a camera tells about the scene beside its pictures.
    class SceneReader {
    public:
        virtual ~SceneReader() = default;
        // The payload of one unit.
        virtual void readScene(svac::BitReader& reader) = 0;
    };

    explicit Svac2Decoder(SceneReader* scene = nullptr, bool hasWorker = false,
                          const PictureLimit& limit = {},
                          platform::Processor processor = platform::thisProcessor());

    // Decodes a packet up to the end of its first picture, and tells how many bytes that took; below 0 a
    // Result. Give the rest again, until nothing is left. Each packet has a mark of its own, which stays with
    // the pictures that begin there.
    int decode(std::span<const std::uint8_t> packet, std::int64_t mark);
    // The picture that the last call brought; null when there was none. One that isn't sound isn't to be
    // shown.
    std::shared_ptr<const svac2::Frame> takePicture() { return pictures_.takePicture(); }
    // Only an intra picture can follow. Headers stay.
    void forget() { pictures_.forget(); }

    // Null before the first one.
    const svac2::SequenceHeader* sequence() const { return headers_.sequence(); }

private:
    svac2::Result read(int type, std::int64_t mark);

    SceneReader* const scene_;
    svac::Messages messages_;
    svac2::HeaderReader headers_;
    svac2::PictureDecoder pictures_;
    std::vector<std::uint8_t> payload_;
};

}  // namespace codecs
