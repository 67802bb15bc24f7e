#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/video/svac/HeaderReader.h"
#include "codecs/video/svac/LayerDecoder.h"
#include "codecs/video/svac/StreamSecurity.h"

namespace codecs {

// SVAC video: 8 and 10 bits, 4:0:0, 4:2:0 and 4:2:2, one layer or two, and encrypted streams. One object
// decodes one stream; its pictures come in display order and stay as they are for as long as somebody keeps
// them.
class SvacDecoder {
public:
    // Gets what a camera tells about the scene beside its pictures.
    class SceneReader {
    public:
        virtual ~SceneReader() = default;
        // The payload of one unit.
        virtual void readScene(svac::BitReader& reader) = 0;
    };

    explicit SvacDecoder(SceneReader* scene = nullptr, const PictureLimit& limit = {},
                         platform::Processor processor = platform::thisProcessor());

    // Comes into force where the stream next tells how it is encrypted. Empty: none.
    void setKey(std::span<const std::uint8_t> key) { security_.setKey(key); }

    // Decodes a packet up to the end of its first picture, and tells how many bytes that took; below 0 a
    // Result. Give the rest again, until nothing is left. Each packet has a mark of its own, which stays with
    // the pictures that begin there.
    int decode(std::span<const std::uint8_t> packet, std::int64_t mark);
    // The picture that the last call brought; null when there was none.
    std::shared_ptr<const svac::Frame> takePicture();
    // Pictures that wait for others behind them, one a call. Only a key frame can follow.
    std::shared_ptr<const svac::Frame> takeLast();
    // Only a key frame can follow.
    void forget();

    // Whether this packet brings its picture a second time, twice as wide and high. What the stream announces
    // needn't come: some recorders keep only the smaller ones.
    static bool hasLargerPicture(std::span<const std::uint8_t> packet);
    // Of the last picture that was begun; I where its header can't be read.
    svac::PictureType lastType() const { return lastType_; }

private:
    struct Unit;
    svac::Result read(const Unit& unit, std::int64_t mark);
    svac::Result readSlice(const Unit& unit, svac::BitReader& reader, std::int64_t mark);

    SceneReader* const scene_;
    svac::Messages messages_;
    svac::HeaderReader headers_;
    svac::StreamSecurity security_;
    std::array<svac::LayerDecoder, 2> layers_;
    std::array<bool, 2> hasStarted_{};
    svac::PictureType lastType_ = svac::PictureType::I;
    std::vector<std::uint8_t> payload_;
    std::shared_ptr<const svac::Frame> picture_;
};

}  // namespace codecs
