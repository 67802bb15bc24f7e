#pragma once

#include <array>
#include <vector>

#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"

namespace qzplay {

// Takes back the shaking of a camera. Each picture is laid over an earlier one to find out how far the camera
// has moved; quick movements are undone, slow ones followed. What the camera didn't see at the edges is
// filled with the samples next to it.
class CStableProc final : public IVideoAlgorithm {
public:
    static constexpr int kType = AlgorithmType::Stable;

    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) override;

private:
    struct Shift {
        int x = 0, y = 0;
        Shift operator+(Shift other) const { return {x + other.x, y + other.y}; }
        bool operator==(const Shift&) const = default;
    };
    struct Luma {
        int width = 0, height = 0, stride = 0;
        const std::uint8_t* samples = nullptr;
    };
    // A picture, then the same at half the size, and so on.
    struct Pyramid {
        static constexpr int kLevels = 4;
        std::array<Luma, kLevels> levels;
        std::array<std::vector<std::uint8_t>, kLevels> memory;
    };
    // In one direction: where the camera is, where it would be without shaking, what the picture shows.
    struct Path {
        double slow = 0;
        double shown = 0;
        int follow(int place, int slack, int farthest);
    };

    static void halve(Pyramid& pyramid);
    static int difference(const Luma& now, const Luma& before, Shift shift, int margin, int step);
    static Shift nearest(const Luma& now, const Luma& before, Shift guess, int radius, int margin, int step);
    bool find(Shift& moved);
    void keepAsReference(Shift place);
    Shift follow(const VideoDecodeOutput& source, int frame);

    Pyramid now_, reference_;
    Shift referencePlace_;
    Path across_, down_;
    int lastFrame_ = 0;
    Shift lastPlace_, lastShift_;
};

}  // namespace qzplay
