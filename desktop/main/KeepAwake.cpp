#include "desktop/main/KeepAwake.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCall>

void KeepSystemAwake() {
    // Without an address a bus would be started just for this, and stay behind.
    if (!qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS")) return;
    QDBusMessage call =
        QDBusMessage::createMethodCall("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                       "org.freedesktop.ScreenSaver", "Inhibit");
    call << "Vaultine"
         << "Looking through records";
    QDBusConnection::sessionBus().asyncCall(call);
}
