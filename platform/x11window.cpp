/*
 * Finds windows of an X server by their ids, leaves messages with them and shows pictures in them.
 * findX11Window goes through the process's one Connection, whose find() takes a window from its
 * map or asks the server for it. No thread waits for events: alive() and area() call
 * Connection::update, which reads what has arrived and writes size and end into the atomics of the
 * windows. present() hands the surface's memory to the server as a Segment kept in the surface, or
 * else copies the rows into requests. Windows and the connection hold each other, and lose() is
 * what parts them.
 */
#include "platform/x11window.h"

#include <fcntl.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace platform {
namespace {

template <typename Reply>
using Owned = std::unique_ptr<Reply, void (*)(void*)>;
// Replies and errors of xcb come from malloc and belong to the caller. A null one makes an empty
// pointer, so !owned(xcb_request_check(...)) reads as "no error".
template <typename Reply>
Owned<Reply> owned(Reply* reply) {
    return {reply, std::free};
}

class X11Window;

// Lives as long as anything of its server does.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    explicit Connection(xcb_connection_t* server);
    ~Connection() { xcb_disconnect(server); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    bool broken() const { return xcb_connection_has_error(server) != 0; }
    std::shared_ptr<X11Window> find(xcb_window_t id);
    // Learns what happened to the windows since the last call.
    void update();

    xcb_connection_t* const server;
    xcb_atom_t messageType = XCB_ATOM_NONE;
    std::atomic<bool> sharesMemory = false;

private:
    std::shared_ptr<X11Window> open(xcb_window_t id);
    void lose(xcb_window_t id);

    // Guards windows_. update() holds it while it reads events too, or two threads could apply two
    // sizes in the wrong order.
    std::mutex mutex_;
    std::unordered_map<xcb_window_t, std::shared_ptr<X11Window>> windows_;
};

// A surface's memory as the server sees it.
class Segment final : public SurfaceReader {
public:
    // The id is made from the member `connection`, which must therefore stay declared before `id`.
    // The check waits for the server's answer, so `valid` is settled when the constructor ends;
    // the last argument lets the server only read the memory.
    Segment(std::shared_ptr<Connection> owner, int memoryFile)
        : connection(std::move(owner)), id(xcb_generate_id(connection->server)) {
        const int file = fcntl(memoryFile, F_DUPFD_CLOEXEC, 0);  // sending closes it
        if (file < 0) return;
        const auto attached = xcb_shm_attach_fd_checked(connection->server, id, file, 1);
        valid = !owned(xcb_request_check(connection->server, attached));
    }
    ~Segment() override {
        // A reply that nobody fetches or discards would stay with xcb until the connection closes.
        if (reading_) xcb_discard_reply(connection->server, last_.sequence);
        // The detach is queued behind any picture sent before, so the server reads that one first.
        if (valid) xcb_shm_detach(connection->server, id);
    }
    // The server answers in order: once it answers this, it has read the picture sent before.
    void mark() {
        // Only the newest request needs to be kept: its answer comes after all earlier ones, and
        // so covers the earlier pictures as well.
        if (reading_) xcb_discard_reply(connection->server, last_.sequence);
        last_ = xcb_get_input_focus(connection->server);
        reading_ = true;
    }
    void wait() override {
        // Sends what is still buffered and blocks until the answer is there. On a broken
        // connection it gives null, so the wait ends then too.
        if (reading_) owned(xcb_get_input_focus_reply(connection->server, last_, nullptr));
        reading_ = false;
    }

    const std::shared_ptr<Connection> connection;
    const xcb_shm_seg_t id;
    bool valid = false;

private:
    xcb_get_input_focus_cookie_t last_{};
    bool reading_ = false;
};

class X11Window final : public Window {
public:
    X11Window(std::shared_ptr<Connection> connection, xcb_window_t id, int depth)
        : connection_(std::move(connection)),
          id_(id),
          depth_(depth),
          context_(xcb_generate_id(connection_->server)) {
        // A new graphics context asks for exposure events on copies; nothing here handles them.
        const std::uint32_t noExposures = 0;
        xcb_create_gc(connection_->server, context_, id, XCB_GC_GRAPHICS_EXPOSURES, &noExposures);
    }
    ~X11Window() override { xcb_free_gc(connection_->server, context_); }

    bool alive() const override {
        connection_->update();
        return alive_ && !connection_->broken();
    }
    Rect area() const override {
        connection_->update();
        const std::uint32_t size = size_;
        return {0, 0, static_cast<int>(size >> 16), static_cast<int>(size & 0xFFFF)};
    }
    bool post(unsigned int message, std::uintptr_t first, std::intptr_t second) override;
    bool present(Surface& surface, Rect part) override;

    // Told by the connection.
    void setSize(int width, int height) {
        // Width and height share one atomic, so a reader can't get the width of one event with the
        // height of another. 1920 x 1080 is kept as 0x07800438, and area() takes it apart again.
        size_ = static_cast<std::uint32_t>(width) << 16 | (height & 0xFFFF);
    }
    // Final for this object. If the id is used again, find() makes a new X11Window for it.
    void setGone() { alive_ = false; }

private:
    bool presentShared(Surface& surface, Rect part);
    bool presentCopied(const Pixels& pixels, Rect part);

    const std::shared_ptr<Connection> connection_;
    const xcb_window_t id_;
    const int depth_;
    const xcb_gcontext_t context_;
    std::atomic<std::uint32_t> size_ = 0;
    std::atomic<bool> alive_ = true;
};

Connection::Connection(xcb_connection_t* server) : server(server) {
    constexpr char kType[] = "VEXO_MESSAGE";
    // Sent before the questions about shared memory and fetched after them, so its answer costs no
    // wait of its own. The length leaves out the closing zero: 12 characters. If no answer comes,
    // messageType stays XCB_ATOM_NONE.
    const auto type = xcb_intern_atom(server, 0, sizeof kType - 1, kType);
    // This answer belongs to xcb's own cache and must not be freed, unlike the replies that go
    // through owned().
    const auto* shm = xcb_get_extension_data(server, &xcb_shm_id);
    if (shm && shm->present) {
        const auto version =
            owned(xcb_shm_query_version_reply(server, xcb_shm_query_version(server), nullptr));
        // Memory can be handed over as a file since 1.2.
        sharesMemory = version && (version->major_version > 1 || version->minor_version >= 2);
    }
    if (const auto atom = owned(xcb_intern_atom_reply(server, type, nullptr))) messageType = atom->atom;
}

std::shared_ptr<X11Window> Connection::find(xcb_window_t id) {
    // Held through open() as well, so two threads that ask for a new id at once get the same
    // object.
    const std::lock_guard lock(mutex_);
    const auto found = windows_.find(id);
    return found != windows_.end() ? found->second : open(id);
}

// Asks the server, with the lock held: what it reports afterwards is newer than these answers.
std::shared_ptr<X11Window> Connection::open(xcb_window_t id) {
    // Reports changes of size and the end of the window. The mask belongs to this connection
    // alone; what the window's own program selected stays as it is.
    const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    const auto selected = xcb_change_window_attributes_checked(server, id, XCB_CW_EVENT_MASK, &events);
    // Both requests go out before either answer is awaited. Events are selected first, so a change
    // of size is either in this answer or comes as an event.
    const auto asked = xcb_get_geometry(server, id);
    const bool exists = !owned(xcb_request_check(server, selected));
    const auto geometry = owned(xcb_get_geometry_reply(server, asked, nullptr));
    if (!exists || !geometry) return nullptr;
    auto window = std::make_shared<X11Window>(shared_from_this(), id, geometry->depth);
    window->setSize(geometry->width, geometry->height);
    windows_[id] = window;
    return window;
}

// Call with the lock held. Others may still own the window, so it is marked as gone before the map
// lets go of it. Ids that aren't in the map are passed over, as the resource of an error may be
// something else than a window.
void Connection::lose(xcb_window_t id) {
    const auto found = windows_.find(id);
    if (found == windows_.end()) return;
    found->second->setGone();
    windows_.erase(found);
}

void Connection::update() {
    const auto self = shared_from_this();  // the last window may go here
    const std::lock_guard lock(mutex_);
    // Takes what has arrived and doesn't block when there is nothing.
    while (const auto event = owned(xcb_poll_for_event(server))) {
        // The top bit marks events that a program sent with SendEvent. A ConfigureNotify is 22,
        // one sent by a window manager 150; both become 22 here.
        const int type = event->response_type & 0x7F;
        if (type == XCB_CONFIGURE_NOTIFY) {
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(*event);
            const auto found = windows_.find(change.window);
            if (found != windows_.end()) found->second->setSize(change.width, change.height);
        } else if (type == XCB_DESTROY_NOTIFY) {
            lose(reinterpret_cast<const xcb_destroy_notify_event_t&>(*event).window);
        } else if (type == 0) {
            // Type 0 is an error from a request that nobody checked, such as a message or a
            // picture. When it names one of our windows, that window counts as gone.
            lose(reinterpret_cast<const xcb_generic_error_t&>(*event).resource_id);
        }
    }
    // No more events will come from a broken connection. Letting go of its windows here also ends
    // the circle of owners, so that the connection can be destroyed.
    if (broken()) {
        while (!windows_.empty()) lose(windows_.begin()->first);
    }
}

bool X11Window::post(unsigned int message, std::uintptr_t first, std::intptr_t second) {
    if (!alive()) return false;
    // Widened to 64 bits first, so the shift by 32 holds where pointers are shorter. A first value
    // of 0x1122334455667788 travels as 0x55667788, then 0x11223344; a second value of -1 fills
    // both its halves with ones.
    const std::uint64_t values[] = {first, static_cast<std::uint64_t>(second)};
    xcb_client_message_event_t event{};
    event.response_type = XCB_CLIENT_MESSAGE;
    event.format = 32;
    event.window = id_;
    event.type = connection_->messageType;
    event.data.data32[0] = message;
    for (int i = 0; i < 2; ++i) {
        event.data.data32[1 + 2 * i] = static_cast<std::uint32_t>(values[i]);
        event.data.data32[2 + 2 * i] = static_cast<std::uint32_t>(values[i] >> 32);
    }
    // With no event mask, the server delivers to the client that made the window.
    xcb_send_event(connection_->server, 0, id_, XCB_EVENT_MASK_NO_EVENT,
                   reinterpret_cast<const char*>(&event));
    // True means that the message was handed to the connection, not that it was received. If the
    // window went meanwhile, the error shows in a later update().
    return xcb_flush(connection_->server) > 0;
}

bool X11Window::present(Surface& surface, Rect part) {
    const bool trueColour = depth_ == 24 || depth_ == 32;
    // Cut to the surface, since both ways of sending read its memory at these coordinates. The
    // server itself cuts what lies outside the window.
    part = {std::max(part.left, 0), std::max(part.top, 0), std::min(part.right, surface.width()),
            std::min(part.bottom, surface.height())};
    if (!trueColour || surface.format() != PixelFormat::BGRA || part.width() <= 0 || part.height() <= 0 ||
        !alive())
        return false;
    // pixels() is called only when sharing failed, because it waits for an earlier reader of the
    // surface.
    const bool sent = presentShared(surface, part) || presentCopied(surface.pixels(), part);
    return xcb_flush(connection_->server) > 0 && sent;
}

bool X11Window::presentShared(Surface& surface, Rect part) {
    if (!connection_->sharesMemory) return false;
    // Null when the surface has no reader yet or one of another kind. A segment of an earlier
    // connection won't do either, as its id means nothing to this one.
    auto* segment = dynamic_cast<Segment*>(surface.reader.get());
    if (!segment || segment->connection != connection_) {
        surface.reader = std::make_unique<Segment>(connection_, surface.memoryFile());
        segment = static_cast<Segment*>(surface.reader.get());
    }
    if (!segment->valid) {  // a server on another machine
        // Turns sharing off for all windows of the connection, so later pictures are copied
        // without another try.
        connection_->sharesMemory = false;
        return false;
    }
    const auto x = static_cast<std::int16_t>(part.left);
    const auto y = static_cast<std::int16_t>(part.top);
    // The server wants the width of the whole image in pixels: a pitch of 7680 bytes is 1920.
    // Source and target have the same x and y.
    xcb_shm_put_image(connection_->server, id_, context_, static_cast<std::uint16_t>(surface.pitch() / 4),
                      static_cast<std::uint16_t>(surface.height()), static_cast<std::uint16_t>(x),
                      static_cast<std::uint16_t>(y), static_cast<std::uint16_t>(part.width()),
                      static_cast<std::uint16_t>(part.height()), x, y, static_cast<std::uint8_t>(depth_),
                      XCB_IMAGE_FORMAT_Z_PIXMAP, 0, segment->id, 0);
    // Must follow the picture: the answer to an earlier request would say nothing about it.
    segment->mark();
    return true;
}

// Through the connection, in as many pieces as its longest request makes necessary.
bool X11Window::presentCopied(const Pixels& pixels, Rect part) {
    const std::size_t rowBytes = static_cast<std::size_t>(part.width()) * 4;
    // The limit is told in units of 4 bytes, and 64 bytes are kept free for the request's header.
    // With a limit of 65535 units and a part 1920 wide, a piece has 262076 / 7680 = 34 rows, so
    // 1080 rows take 32 pieces, the last with 26. The min keeps the subtraction from wrapping when
    // a broken connection tells 0.
    const std::size_t room = std::size_t{xcb_get_maximum_request_length(connection_->server)} * 4;
    const int rows = static_cast<int>((room - std::min<std::size_t>(room, 64)) / rowBytes);
    // Without room for a single row the loop below would never advance.
    if (rows == 0) return false;
    std::vector<std::uint8_t> piece;
    for (int top = part.top; top < part.bottom; top += rows) {
        const int count = std::min(rows, part.bottom - top);
        piece.resize(rowBytes * static_cast<std::size_t>(count));
        // The request wants the rows without gaps, while the surface's pitch may be longer than a
        // row of the part.
        for (int y = 0; y < count; ++y) {
            std::memcpy(piece.data() + rowBytes * static_cast<std::size_t>(y),
                        pixels.planes[0] + std::ptrdiff_t{pixels.pitches[0]} * (top + y) + part.left * 4,
                        rowBytes);
        }
        xcb_put_image(connection_->server, XCB_IMAGE_FORMAT_Z_PIXMAP, id_, context_,
                      static_cast<std::uint16_t>(part.width()), static_cast<std::uint16_t>(count),
                      static_cast<std::int16_t>(part.left), static_cast<std::int16_t>(top), 0,
                      static_cast<std::uint8_t>(depth_), static_cast<std::uint32_t>(piece.size()),
                      piece.data());
    }
    return true;
}

// Null without a server. Asks again after a failure: a program may get its screen later.
std::shared_ptr<Connection> connection() {
    static std::mutex mutex;
    static auto& current = *new std::shared_ptr<Connection>;  // pictures may be shown while the process ends
    // Held while connecting too, so threads that ask at the same time share one connection.
    const std::lock_guard lock(mutex);
    if (current) {
        current->update();  // a server that went away shows when it is read from
        if (!current->broken()) return current;
        // Windows and segments that are still held keep the old connection alive until they go.
        current.reset();
    }
    if (!std::getenv("DISPLAY")) return nullptr;
    xcb_connection_t* server = xcb_connect(nullptr, nullptr);
    if (xcb_connection_has_error(server)) {
        // xcb_connect returns an object even when it fails, and that has to be released as well.
        xcb_disconnect(server);
        return nullptr;
    }
    return current = std::make_shared<Connection>(server);
}

}  // namespace

std::shared_ptr<Window> findX11Window(WindowHandle handle) {
    if (handle == 0 || handle > 0x1FFFFFFF) return nullptr;  // ids have 29 bits
    const auto server = connection();
    const auto window = server ? server->find(static_cast<xcb_window_t>(handle)) : nullptr;
    // The connection may have broken since connection() looked, while the map still held the
    // window.
    return window && !server->broken() ? window : nullptr;
}

}  // namespace platform
