#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "codecs/image/jpegdec/InverseDct.h"
#include "codecs/image/jpegdec/JpegDecoder.h"

namespace codecs {

// Brings decoded components into the planes of the caller. One whose samples fit its plane as they are goes
// there directly; any other is decoded at its own size first, and samples are repeated or left out at the
// end.
class OutputPlanes {
public:
    // The pitches and the format that a picture gets, without any look at the planes.
    void choose(const FrameHeader& frame, const JpegDecInput& input, const JpegDecPicture& picture);
    // Then, before anything is written: 0, or a negative code when the planes are too small.
    int open(const JpegDecPicture& picture);
    void finish();

    const std::array<std::int32_t, 4>& pitches() const { return pitches_; }

    // Block by block, counted in the component's own blocks; what lies outside the picture is dropped.
    void store(int component, int column, int row, const std::int16_t* block, bool topHalf,
               const InverseDct& dct) const {
        const Samples& to = targets_[static_cast<std::size_t>(component)];
        if (8 * column + 8 <= to.columns && 8 * row + 8 <= to.rows) [[likely]]
            dct.store(block, topHalf, to.at(8 * column, 8 * row), to.pitch);
        else
            storeEdge(to, column, row, block, topHalf, dct);
    }
    // For a component that never came.
    void makeGrey(int component);
    // A whole component, for decoders that bring their own planes.
    void copy(int component, const std::uint8_t* from, std::ptrdiff_t pitch);
    // R, G, B after another in plane 0; `isBgr` tells the other order.
    void copyPacked(const std::uint8_t* from, std::ptrdiff_t pitch, bool isBgr);

private:
    struct Samples {
        std::uint8_t* first = nullptr;
        std::ptrdiff_t pitch = 0;
        int columns = 0, rows = 0;

        std::uint8_t* at(int x, int y) const { return first + y * pitch + x; }
    };
    // How much smaller than the picture a plane is: 1 halves.
    struct Shifts {
        int x = 0, y = 0;
    };

    static void storeEdge(const Samples& to, int column, int row, const std::int16_t* block, bool topHalf,
                          const InverseDct& dct);
    bool isPacked() const;
    bool fits(std::size_t component) const;
    int planeRows(std::size_t plane) const;
    void fillOwnPitches();
    bool takeWantedPitches(const JpegDecPicture& picture);
    void resize(std::size_t component);

    FrameHeader frame_;
    int planeCount_ = 0;
    bool isGreyAs420_ = false;
    std::array<Shifts, 4> shifts_;
    std::array<std::int32_t, 4> pitches_{};
    std::array<Samples, 4> planes_;   // of the caller
    std::array<Samples, 4> targets_;  // what components are decoded into
    std::array<std::vector<std::uint8_t>, 4> own_;
};

}  // namespace codecs
