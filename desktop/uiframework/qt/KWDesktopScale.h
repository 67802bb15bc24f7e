#pragma once

#include <string_view>

// How large the user's desktop draws things: 1, 1.25, 1.5 … Desktops tell it as the resolution of texts in
// the resources of the X server. Values that aren't on the way of a quarter are those of monitors, not of a
// choice, and a scale of 1.04 would blur every picture.
double KWDesktopScale();
double KWScaleOfResources(std::string_view resources);
