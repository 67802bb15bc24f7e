#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/processor.h"
#include "platform/surface.h"

namespace platform {

// Makes pixels for the screen out of decoded pictures, YV12 into BGRA: what every window asks for with each
// picture. In another size each sample is a mean of those around its place, the near ones counting most and
// none left out. Colours are exact to a level. One thread at a time.
//
// What is taken along has the same colours: the pixels also become BGR24 and RGB24, and samples of another
// range or matrix (YV12), which others turn into those pixels again.
class ScreenScaler {
public:
    explicit ScreenScaler(Processor processor = thisProcessor());

    // Stretches all of the source onto all of the target, and touches nothing beyond the rows of either.
    // False for other formats and for pictures that are too small for it.
    bool scale(const Pixels& source, const Pixels& target);

private:
    // Where the samples of one direction come from.
    struct Axis {
        int taps = 0;                       // samples of the source that each of the target is made of
        std::vector<int> first;             // the first of them
        std::vector<std::uint16_t> shares;  // what each of them counts: 256 together
    };
    struct Plane {
        Axis x, y;
        std::vector<std::uint8_t> scaled;  // as many rows as are worked on at a time
    };

    // `step` is the way in the source from one sample of the target to the next.
    static Axis axisOf(int source, int target, double step);
    void prepare(const Pixels& source, const Pixels& target);
    template <int kBytes>
    class Rows;
    template <int kBytes>
    static void convert(ScreenScaler& scaler, const Pixels& source, const Pixels& target);
    template <int kBytes>
    void scaleRows(const Pixels& source, int plane, int top);

    void (*const convert_)(ScreenScaler&, const Pixels&, const Pixels&);
    int sizes_[4] = {};  // that the rest is made for
    Plane planes_[3];
    std::ptrdiff_t pitch_ = 0;                  // of all rows here
    std::vector<std::uint8_t> rows_, columns_;  // between the two directions
    std::vector<std::uint8_t> pixels_;          // two rows, for targets that aren't BGRA
};

}  // namespace platform
