#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "codecs/audio/AudioCodecBuffer.h"
#include "codecs/audio/SoundBits.h"
#include "codecs/audio/mpeg/MpegHeader.h"

namespace codecs {

// Decodes whole frames of MPEG audio layer III. A frame may begin in what the frames before it left unused,
// so each of them is needed.
class Layer3FrameDecoder {
public:
    // Appends the samples. False when there are none: the frame is damaged, or it begins in one that is not
    // there.
    bool decode(const MpegHeader& header, std::span<const std::uint8_t> frame, AudioCodecBuffer& out);

private:
    static constexpr std::size_t kLines = 576;
    static constexpr std::size_t kSubbands = 32;
    static constexpr std::size_t kSlots = kLines / kSubbands;
    using Lines = std::array<float, kLines>;

    enum BlockType : std::uint8_t { Normal, Start, Short, Stop };
    struct Block {
        int bits = 0;
        int pairs = 0;  // lines coded two at a time; behind them four at a time, then zeros
        int gain = 0;
        int scaleKind = 0;
        BlockType type = Normal;
        bool isMixed = false;  // the lowest subbands are long all the same
        bool isBoosted = false;
        bool hasWideSteps = false;
        bool hasPlainQuads = false;
        std::array<int, 3> tables{};
        std::array<std::size_t, 2> regionEnds{};  // lines
        std::array<int, 3> windowGains{};
    };
    // Lines that share a scale factor, in the order in which they are coded.
    struct Band {
        std::size_t start = 0;
        std::size_t count = 0;
        int window = -1;  // of a short block
    };
    struct Bands {
        std::array<Band, 39> list;
        std::size_t count = 0;
        std::size_t longLines = 0;
    };
    struct Channel {
        std::array<int, 39> factors{};
        std::array<std::array<float, kSlots>, kSubbands> overlap{};
        std::array<float, 1024> wave{};  // 16 turns of 64 values
        std::size_t newest = 0;
    };

    bool readSideInfo(SoundBits& bits);
    void readBlock(SoundBits& bits, Block& block) const;
    Bands bandsOf(const Block& block) const;
    void readFactors(SoundBits& bits, const Block& block, const Bands& bands, int granule, int channel);
    void readFactorParts(SoundBits& bits, const Block& block, const Bands& bands, int channel);
    static std::size_t readLines(SoundBits& bits, const Block& block, int end,
                                 std::array<int, kLines>& values);
    void scale(const Block& block, const Bands& bands, int channel, const std::array<int, kLines>& values);
    void joinStereo(const Block& right, const Bands& bands);
    void synthesize(const Block& block, const Bands& bands, int channel, std::uint8_t* pcm);

    MpegHeader header_;
    std::vector<std::uint8_t> data_;  // of this frame and what may still be needed of those before
    std::size_t dataBegin_ = 0;
    std::array<std::array<bool, 4>, 2> keepsFactors_{};  // those of the first half
    std::array<std::array<Block, 2>, 2> blocks_{};
    std::array<Channel, 2> channels_;
    std::array<Lines, 2> lines_{};
};

}  // namespace codecs
