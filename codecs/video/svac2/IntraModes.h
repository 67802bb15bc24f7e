#pragma once

#include <array>

namespace codecs::svac2 {

// The modes that are likely beside two neighbours (0 where one is missing or isn't intra), and how likely it
// is that the mode is none of them.
struct IntraCandidates {
    std::array<int, 5> modes;
    int probability;  // in 1/256
};
IntraCandidates intraCandidates(int one, int other);

}  // namespace codecs::svac2
