/*
 * Makes coloured outlines for the flat views of a fisheye picture, and separately turns a request
 * to move a view into the library's form; the two share no state, so neither has to be called
 * first.
 */
#include "desktop/vexomodule/FisheyeViews.h"

#include <iterator>

namespace VEXO_MODULE {
namespace {

constexpr std::uint32_t kColours[] = {0x0000FF, 0x00F0FF, 0xFF00C8, 0xFFDE00, 0x00008C, 0x007EFF};

// Once around the place. Where it begins at the corner of the picture the line doesn't: 0, 0 would end it.
void SurroundPlace(const VEXO_RECT& place, FISHEYE_SUBWIN_REGION& region) {
    const int left = place.left + 1, top = place.top + 1, right = place.right - 2, bottom = place.bottom - 2;
    // The last point repeats the first and so closes the line. With 9 points there are 8 steps: i
    // = 3 gives side 1 and part 4, halfway down the right edge.
    const int steps = static_cast<int>(region.outline.size()) - 1;
    for (int i = 0; i <= steps; ++i) {
        const int side = i * 4 / steps, part = i * 4 % steps;
        const int across = (right - left) * part / steps, down = (bottom - top) * part / steps;
        region.outline[static_cast<std::size_t>(i)] =
            side == 0   ? FISHEYE_SUBWIN_REGION::Point{left + across, top}
            : side == 1 ? FISHEYE_SUBWIN_REGION::Point{right, top + down}
            : side == 2 ? FISHEYE_SUBWIN_REGION::Point{right - across, bottom}
            : side == 3 ? FISHEYE_SUBWIN_REGION::Point{left, bottom - down}
                        : FISHEYE_SUBWIN_REGION::Point{left, top};
    }
}

}  // namespace

std::vector<FISHEYE_SUBWIN_REGION> FisheyeRegions(const VEXO_FISHEYE_PARAM& views) {
    std::vector<FISHEYE_SUBWIN_REGION> regions;
    for (int i = 0; i < views.count; ++i) {
        if (views.views[i].panorama) continue;
        FISHEYE_SUBWIN_REGION& region = regions.emplace_back();
        // The new region is already counted, hence the 1. Panoramas take no colour, and a seventh
        // flat view gets the first one again.
        region.colour = kColours[(regions.size() - 1) % std::size(kColours)];
        region.right = views.output.width;
        region.bottom = views.output.height;
        SurroundPlace(views.views[i].place, region);
    }
    return regions;
}

VEXO_FISHEYE_EPTZ FisheyeMove(const FISHEYE_EPTZPARAM& param, int mode) {
    VEXO_FISHEYE_EPTZ move{param.command, param.target, param.value, param.x, param.y};
    // These come with twice the distance, and a little more.
    const bool isDoubled = mode == 8 || mode == 11 || mode == 14;
    // Other commands keep x and y in every mode. Here x 250 and y 125 become 100 and 50.
    if (param.command == FISHEYE_EPTZPARAM::MOVE_REGION && isDoubled) {
        move.x = (param.x - 50) / 2;
        move.y = (param.y - 25) / 2;
    }
    return move;
}

}  // namespace VEXO_MODULE
