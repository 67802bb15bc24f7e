#pragma once

#include <vector>

#include "qzplay/Src/ImageProcessor/IVideoAlgorithm.h"

namespace qzplay {

// Takes fog out of pictures. A foggy picture is taken for scene · t + light · (1 − t): t says how much of the
// scene comes through, and is reckoned for each place from its darkest colour, which without fog would be
// nearly black.
class CDeHazeProc final : public IVideoAlgorithm {
public:
    static constexpr int kType = AlgorithmType::DeHaze;

    // The luma of the fog, from 1 to 255; 0 looks for it in each picture.
    void SetLight(int light) { light_ = light; }
    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) override;

private:
    struct Cell {
        int darkest = 0;  // of all samples and colours, above black
        int luma = 0;     // their mean
    };
    void measure(const VideoDecodeOutput& picture, int black);
    int findLight() const;
    void findGains(int light);
    void widen(int row, int cellWidth, std::vector<int>& gains) const;
    void apply(const VideoDecodeOutput& source, VideoDecodeOutput& target, int plane, int middle);

    int light_ = 0;
    int columns_ = 0, rows_ = 0;
    std::vector<Cell> cells_;
    std::vector<int> gains_;  // 1 / t of each cell, in 256ths
    std::vector<int> above_, below_;
};

}  // namespace qzplay
