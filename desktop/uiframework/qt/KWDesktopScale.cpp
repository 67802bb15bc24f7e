/*
 * Asks the X server for the resource text on its root window and derives the scale from the font
 * resolution in it. Without a server, a reply or a matching line the scale is 1.
 */
#include "desktop/uiframework/qt/KWDesktopScale.h"

#include <xcb/xcb.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <string>

double KWScaleOfResources(std::string_view resources) {
    constexpr std::string_view kName = "Xft.dpi:";
    constexpr double kUnscaled = 96;
    while (!resources.empty()) {
        const std::string line(resources.substr(0, resources.find('\n')));
        resources.remove_prefix(std::min(line.size() + 1, resources.size()));
        if (!line.starts_with(kName)) continue;
        // 120 gives 1.25, while 100 gives 1.04 and is rounded to 1. A line without a number gives
        // 0, which the clamp raises to 1.
        const double scale = std::strtod(line.c_str() + kName.size(), nullptr) / kUnscaled;
        return std::clamp(std::round(scale * 4) / 4, 1.0, 4.0);
    }
    return 1;
}

double KWDesktopScale() {
    // xcb_connect() returns an object even when it fails, and that needs disconnecting too.
    const std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> server(xcb_connect(nullptr, nullptr),
                                                                                xcb_disconnect);
    if (xcb_connection_has_error(server.get())) return 1;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server.get())).data->root;
    constexpr std::uint32_t kWords = 16'384;  // 64 KB; the resources of a desktop have a few hundred bytes
    const auto request =
        xcb_get_property(server.get(), 0, root, XCB_ATOM_RESOURCE_MANAGER, XCB_ATOM_STRING, 0, kWords);
    const std::unique_ptr<xcb_get_property_reply_t, void (*)(void*)> reply(
        xcb_get_property_reply(server.get(), request, nullptr), std::free);
    if (!reply) return 1;
    // The text has no ending 0, hence the length; it belongs to the reply, which outlives the
    // call.
    return KWScaleOfResources({static_cast<const char*>(xcb_get_property_value(reply.get())),
                               static_cast<std::size_t>(xcb_get_property_value_length(reply.get()))});
}
