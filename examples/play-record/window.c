#include "window.h"

#include <stdlib.h>
#include <string.h>
#include <xcb/xcb.h>

struct Window {
    xcb_connection_t* display;
    xcb_window_t handle;
    xcb_atom_t closing;
};

static xcb_atom_t findAtom(xcb_connection_t* display, const char* name) {
    xcb_intern_atom_reply_t* reply =
        xcb_intern_atom_reply(display, xcb_intern_atom(display, 0, (uint16_t)strlen(name), name), NULL);
    const xcb_atom_t atom = reply ? reply->atom : XCB_ATOM_NONE;
    free(reply);
    return atom;
}

Window* openWindow(const char* title, uint16_t width, uint16_t height) {
    Window* window = calloc(1, sizeof *window);
    const xcb_screen_t* screen;
    uint32_t values[2];
    if (!window) return NULL;
    window->display = xcb_connect(NULL, NULL);
    if (xcb_connection_has_error(window->display)) {
        closeWindow(window);
        return NULL;
    }
    screen = xcb_setup_roots_iterator(xcb_get_setup(window->display)).data;
    window->handle = xcb_generate_id(window->display);
    values[0] = screen->black_pixel;
    values[1] = XCB_EVENT_MASK_KEY_PRESS;
    xcb_create_window(window->display, XCB_COPY_FROM_PARENT, window->handle, screen->root, 0, 0, width,
                      height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                      XCB_CW_BACK_PIXEL | XCB_CW_EVENT_MASK, values);
    xcb_change_property(window->display, XCB_PROP_MODE_REPLACE, window->handle, XCB_ATOM_WM_NAME,
                        XCB_ATOM_STRING, 8, (uint32_t)strlen(title), title);
    xcb_map_window(window->display, window->handle);
    /* The close button shall send a message, not end the connection. The answers also tell that there is a
     * window now, for other connections too. */
    window->closing = findAtom(window->display, "WM_DELETE_WINDOW");
    xcb_change_property(window->display, XCB_PROP_MODE_REPLACE, window->handle,
                        findAtom(window->display, "WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1, &window->closing);
    xcb_flush(window->display);
    return window;
}

void closeWindow(Window* window) {
    xcb_disconnect(window->display);
    free(window);
}

uintptr_t windowHandle(const Window* window) { return window->handle; }

static uint32_t keyOf(const Window* window, const xcb_key_press_event_t* event) {
    const xcb_get_keyboard_mapping_cookie_t question =
        xcb_get_keyboard_mapping(window->display, event->detail, 1);
    xcb_get_keyboard_mapping_reply_t* reply = xcb_get_keyboard_mapping_reply(window->display, question, NULL);
    const uint32_t key =
        reply && reply->keysyms_per_keycode > 0 ? xcb_get_keyboard_mapping_keysyms(reply)[0] : 0;
    free(reply);
    return key;
}

uint32_t waitForKey(Window* window) {
    uint32_t key = 0;
    while (key == 0) {
        xcb_generic_event_t* event = xcb_wait_for_event(window->display);
        const int type = event ? event->response_type & 127 : 0;
        if (!event) return 'q'; /* the screen is gone */
        if (type == XCB_KEY_PRESS) key = keyOf(window, (const xcb_key_press_event_t*)event);
        if (type == XCB_CLIENT_MESSAGE &&
            ((const xcb_client_message_event_t*)event)->data.data32[0] == window->closing)
            key = 'q';
        free(event);
    }
    return key;
}
