#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/image/jpegdec/Frame.h"
#include "codecs/image/jpegdec/HuffmanDecoder.h"
#include "codecs/image/jpegdec/PictureType.h"

namespace codecs {

// The segments of a picture and what they leave behind. Each reader gets the contents of one segment, as much
// of it as there is, and gives 0 or a negative code.
class JpegHeaders {
public:
    JpegHeaders(int maxWidth, int maxHeight);

    // Forgets all but the tables.
    void beginPicture();

    int readQuantisation(std::span<const std::uint8_t> segment);
    int readHuffman(std::span<const std::uint8_t> segment);
    int readFrame(int process, std::span<const std::uint8_t> segment);
    int readScan(std::span<const std::uint8_t> segment);
    void readRestartInterval(std::span<const std::uint8_t> segment);
    void readAdobe(std::span<const std::uint8_t> segment);
    void readComment(std::span<const std::uint8_t> segment);

    bool hasFrame() const { return frame_.count > 0; }
    const FrameHeader& frame() const { return frame_; }
    const ScanHeader& scan() const { return scan_; }
    int restartInterval() const { return restartInterval_; }
    // Whether a scan brought the component.
    bool isCoded(int component) const { return isCoded_[static_cast<std::size_t>(component)]; }
    const QuantisationTable& quantisation(int component) const;
    const std::array<HuffmanDecoder, 4>& huffman(HuffmanClass kind) const {
        return decoders_[static_cast<std::size_t>(kind)];
    }

private:
    int checkSize(const FrameHeader& frame) const;
    int componentOf(int id) const;

    const int maxWidth_, maxHeight_;
    std::array<QuantisationTable, 4> quantisation_{};
    std::array<std::array<HuffmanTable, 4>, 2> huffman_{};
    std::array<std::array<HuffmanDecoder, 4>, 2> decoders_;

    FrameHeader frame_;
    ScanHeader scan_;
    ColourHints hints_;
    int restartInterval_ = 0;
    std::array<bool, 4> isCoded_{};
};

}  // namespace codecs
