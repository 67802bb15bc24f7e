#include "desktop/main/KeepAwake.h"

#include <sys/uio.h>
#include <xcb/xcb.h>
#include <xcb/xcbext.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCall>
#include <QDBusPendingCallWatcher>
#include <cstdint>

namespace {

// The X server's own timers, those of the screen saver and of the display's power, stand still for as long as
// a client asks for it: until its connection ends with the program.
void SuspendScreenSaver() {
    static xcb_connection_t* const server = xcb_connect(nullptr, nullptr);
    if (xcb_connection_has_error(server)) return;  // there is none
    static xcb_extension_t screenSaver{"MIT-SCREEN-SAVER", 0};
    const xcb_query_extension_reply_t* const found = xcb_get_extension_data(server, &screenSaver);
    if (!found || !found->present) return;
    struct {
        std::uint8_t extension = 0, request = 0;
        std::uint16_t length = 0;  // the library fills in these three
        std::uint32_t suspend = 1;
    } message;
    iovec parts[4]{};  // it needs the first two for itself
    parts[2] = {&message, sizeof message};
    constexpr std::uint8_t kSuspend = 5;
    const xcb_protocol_request_t request{.count = 2, .ext = &screenSaver, .opcode = kSuspend, .isvoid = 1};
    xcb_send_request(server, 0, parts + 2, &request);
    xcb_flush(server);
}

}  // namespace

void KeepSystemAwake() {
    // Without an address a bus would be started just for this, and stay behind.
    if (!qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS")) return SuspendScreenSaver();
    QDBusMessage call =
        QDBusMessage::createMethodCall("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                       "org.freedesktop.ScreenSaver", "Inhibit");
    call << "Vaultine"
         << "Looking through records";
    auto* const answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call), qApp);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer] {
        if (answer->isError()) SuspendScreenSaver();
        answer->deleteLater();
    });
}
