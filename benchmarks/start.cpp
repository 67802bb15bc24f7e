// How long a program takes until its main window is on the screen.
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <memory>

#include "benchmarks/Bench.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

class Desktop {
public:
    Desktop() {
        // On the root window this mask reports every top-level window that is mapped, whichever
        // program owns it.
        const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
        const xcb_screen_t* const root = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data;
        xcb_change_window_attributes(connection_, root->root, XCB_CW_EVENT_MASK, &events);
        // Requests wait in a buffer of xcb; this sends the mask before any program is started, so
        // that no window is missed.
        xcb_flush(connection_);
    }
    ~Desktop() { xcb_disconnect(connection_); }

    void startAndWait(const char* program) {
        char* arguments[] = {const_cast<char*>(program), nullptr};
        // Searches PATH for a bare name such as keepassxc, and returns an error number instead of
        // setting errno. The process number is kept for end.
        if (::posix_spawnp(&process_, program, nullptr, nullptr, arguments, environ) != 0) std::abort();
        while (!shows()) continue;
    }
    void end() {
        ::kill(process_, SIGKILL);
        ::waitpid(process_, nullptr, 0);
    }

private:
    // The next window that comes up: whether it is as large as a main window.
    bool shows() {
        // Blocks until something happens and returns null only if the connection has broken. The
        // event comes from malloc, hence free.
        const std::unique_ptr<xcb_generic_event_t, void (*)(void*)> event(xcb_wait_for_event(connection_),
                                                                          ::free);
        if (!event) std::abort();
        // The highest bit only marks events sent by another client, so it is masked out before
        // comparing.
        if ((event->response_type & 0x7F) != XCB_MAP_NOTIFY) return false;
        const xcb_window_t window = reinterpret_cast<const xcb_map_notify_event_t&>(*event).window;
        const std::unique_ptr<xcb_get_geometry_reply_t, void (*)(void*)> size(
            xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window), nullptr), ::free);
        // There is no size if the window has already gone. Windows up to 400 pixels wide, such as
        // a splash screen, do not stop the clock.
        return size && size->width > 400;
    }

    // Initialised before the constructor's body, which uses it. The null name means the display in
    // DISPLAY, so the virtual screen has to exist first.
    xcb_connection_t* const connection_ = xcb_connect(nullptr, nullptr);
    pid_t process_ = 0;
};

}  // namespace

int main() {
    const testkit::VirtualScreen screen;
    // An empty home, so that both programs start without the settings of whoever runs this.
    const testkit::TempFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    Desktop desktop;
    std::vector<double> ours, peer;
    // The first of the eight is thrown away below, which leaves seven times and so a true middle
    // one.
    for (int i = 0; i < 8; ++i) {
        for (const auto& [program, times] : {std::pair{PROGRAM, &ours}, {"keepassxc", &peer}}) {
            times->push_back(bench::seconds([&] { desktop.startAndWait(program); }) * 1e3);
            // Outside the measured time, and it waits until the process is gone before the other
            // program starts.
            desktop.end();
        }
    }
    ours.erase(ours.begin());  // files come into memory
    peer.erase(peer.begin());
    bench::report("start until the main window is there", "ms", bench::median(ours), "KeePassXC",
                  bench::median(peer));
}
