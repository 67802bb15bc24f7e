#pragma once

#include "codecs/video/h26l/H26LPicture.h"

namespace codecs::h26l {

// From where a picture or field is predicted, and how. B pictures lie between their references.
struct References {
    std::array<Planes, 2> planes;  // forward, backward
    // Vectors of the later reference, from which those of Direct macroblocks are made: they are multiplied
    // with `place` of `distance`, which is that between the references.
    const std::vector<Vector>* colocated = nullptr;
    int place = 1;
    int distance = 2;
    bool hasQuarters = false;   // vectors point to quarters of a sample, not to halves
    bool roundsDirect = false;  // scaled vectors are even
};

// Makes samples of what was read of a macroblock. False for an intra mode that doesn't exist.
bool reconstruct(Field& field, int column, int row, Residual& residual, const References& references,
                 const Planes& to);

// Smooths the edges between blocks, once all macroblocks are there.
void filterEdges(const Field& field, const Planes& planes);

}  // namespace codecs::h26l
