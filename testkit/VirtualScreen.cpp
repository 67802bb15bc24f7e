/*
 * Runs a private Xvfb server for a test and acts as an X client on it. The constructor starts the
 * server, learns its display number through a pipe, points DISPLAY at it and connects; the
 * destructor disconnects, stops the server and puts DISPLAY back. The other methods share that one
 * connection. Those that change something then wait for the answer to a harmless query, so the
 * server has carried out the change when they return.
 */
#include "testkit/VirtualScreen.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <memory>
#include <stdexcept>

namespace testkit {
namespace {

// Starts the server and returns the number of the display that it chose.
std::string start(const std::string& size, const char* without, pid_t& server) {
    int ends[2];
    // No close-on-exec flag here: the server must inherit the writing end, whose number it gets as
    // text.
    if (pipe2(ends, 0) != 0) throw std::runtime_error("no pipe");
    const std::string answer = std::to_string(ends[1]);
    server = fork();
    if (server == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // also when the test crashes
        const int nowhere = ::open("/dev/null", O_RDWR);
        dup2(nowhere, 1);
        dup2(nowhere, 2);
        // With no extension to leave out, the null in place of "-extension" already ends the
        // argument list.
        execlp("Xvfb", "Xvfb", "-displayfd", answer.c_str(), "-screen", "0", size.c_str(), "-nolisten", "tcp",
               "-noreset", without ? "-extension" : nullptr, without, static_cast<char*>(nullptr));
        _exit(127);
    }
    ::close(ends[1]);
    // The parent's own writing end had to be closed first, or a server that fails to start would
    // never bring the end of the pipe and the loop would hang. The number then stays empty, which
    // the constructor takes as failure.
    std::string number;
    char digit = 0;
    while (::read(ends[0], &digit, 1) == 1 && digit != '\n') number += digit;
    ::close(ends[0]);
    return number;
}

// xcb leaves it to the caller to free replies and events. Where the result is ignored, it is freed
// at the end of the statement.
template <typename Reply>
std::unique_ptr<Reply, void (*)(void*)> owned(Reply* reply) {
    return {reply, free};
}

}  // namespace

VirtualScreen::VirtualScreen(int width, int height, const char* without) {
    const std::string size = std::to_string(width) + "x" + std::to_string(height) + "x24";
    const std::string number = start(size, without, server_);
    if (const char* before = getenv("DISPLAY")) displayBefore_ = before;
    setenv("DISPLAY", (":" + number).c_str(), 1);
    // Without an address, libraries for desktops start a bus for the screen. It ends with that, and has them
    // end this process.
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
    // Must follow the setting of DISPLAY, which a null name makes xcb read. Failure shows in
    // xcb_connection_has_error, not as a null pointer.
    connection_ = xcb_connect(nullptr, nullptr);
    if (number.empty() || xcb_connection_has_error(connection_))
        throw std::runtime_error("Xvfb does not start");
}

VirtualScreen::~VirtualScreen() {
    xcb_disconnect(connection_);
    kill(server_, SIGTERM);
    waitpid(server_, nullptr, 0);
    displayBefore_.empty() ? unsetenv("DISPLAY") : setenv("DISPLAY", displayBefore_.c_str(), 1);
}

void VirtualScreen::setResources(const std::string& resources) {
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
    xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, root, XCB_ATOM_RESOURCE_MANAGER, XCB_ATOM_STRING,
                        8, static_cast<std::uint32_t>(resources.size()), resources.data());
    // The server handles the requests of one connection in order, so this reply proves that the
    // property is in place.
    owned(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
}

std::uintptr_t VirtualScreen::open(int x, int y, int width, int height) {
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data;
    const xcb_window_t window = xcb_generate_id(connection_);
    // The window selects no events. Client messages sent with an empty event mask arrive all the
    // same, as they go to the client that created the window.
    xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window, screen->root, static_cast<std::int16_t>(x),
                      static_cast<std::int16_t>(y), static_cast<std::uint16_t>(width),
                      static_cast<std::uint16_t>(height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    xcb_map_window(connection_, window);
    owned(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
    return window;
}

void VirtualScreen::resize(std::uintptr_t window, int width, int height) {
    const std::uint32_t size[] = {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
    xcb_configure_window(connection_, static_cast<xcb_window_t>(window),
                         XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
    owned(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
}

void VirtualScreen::close(std::uintptr_t window) {
    xcb_destroy_window(connection_, static_cast<xcb_window_t>(window));
    owned(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
}

VirtualScreen::Picture VirtualScreen::read(std::uintptr_t window) const {
    const auto id = static_cast<xcb_window_t>(window);
    const auto size = owned(xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, id), nullptr));
    if (!size) throw std::runtime_error("no such window");
    const auto image = owned(xcb_get_image_reply(
        connection_,
        xcb_get_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, id, 0, 0, size->width, size->height, ~0u),
        nullptr));
    if (!image) throw std::runtime_error("the window cannot be read");
    const std::uint8_t* data = xcb_get_image_data(image.get());
    // The pixels belong to the reply, so they are copied before it is freed.
    return {size->width, size->height, {data, data + xcb_get_image_data_length(image.get())}};
}

std::vector<std::uint32_t> VirtualScreen::message(int milliseconds) const {
    for (;;) {
        // Waiting for a reply can already have moved events from the socket into xcb's queue. That
        // is emptied before each poll, or a message could lie there unnoticed.
        while (const auto event = owned(xcb_poll_for_event(connection_))) {
            if ((event->response_type & 0x7F) != XCB_CLIENT_MESSAGE) continue;
            const auto& message = reinterpret_cast<const xcb_client_message_event_t&>(*event);
            return {message.data.data32, message.data.data32 + 5};
        }
        pollfd ready{xcb_get_file_descriptor(connection_), POLLIN, 0};
        if (poll(&ready, 1, milliseconds) <= 0) return {};
    }
}

}  // namespace testkit
