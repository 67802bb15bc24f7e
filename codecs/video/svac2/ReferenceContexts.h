#pragma once

#include "codecs/video/svac2/ModeInfo.h"

namespace codecs::svac2 {

// Which probabilities the decisions on a block's references take, by its neighbours; null where there is
// none.

// The kind of reference that all compound blocks have in common.
constexpr int kCompoundReference = 3;

int isInterContext(const ModeInfo* above, const ModeInfo* left);
int isCompoundContext(const ModeInfo* above, const ModeInfo* left);
int singleReferenceContext(int node, const ModeInfo* above, const ModeInfo* left);    // node 0 to 3
int compoundReferenceContext(int node, const ModeInfo* above, const ModeInfo* left);  // node 0 to 2

}  // namespace codecs::svac2
