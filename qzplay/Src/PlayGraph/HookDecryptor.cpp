/*
 * Keeps the callers' decryption hooks in one table for the whole process, and for each port the
 * sessions opened with them. A frame's method selects the session, which is opened when the first
 * such frame comes and closed with the port's object. The mutex guards the table alone. Sessions
 * hold their own copy of the hook, so replacing an entry doesn't touch those already open.
 */
#include "qzplay/Src/PlayGraph/HookDecryptor.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "security/EncryptedRegion.h"

namespace qzplay {
namespace {

constexpr std::size_t kMostHooks = 8;

struct Registered {
    int method;
    DecryptHook hook;
};
struct Registry {
    std::mutex mutex;
    std::vector<Registered> hooks;
};
// Never destroyed: ports may still play while the process ends.
Registry& registry = *new Registry;

std::optional<DecryptHook> hookFor(int method) {
    const std::lock_guard lock(registry.mutex);
    for (const Registered& entry : registry.hooks)
        if (entry.method == method) return entry.hook;
    return std::nullopt;
}

}  // namespace

bool RegisterDecryptHook(const DecryptHook* hook) {
    if (!hook || !hook->Type || !hook->Initialise || !hook->Release || !hook->Open || !hook->Decrypt ||
        !hook->Close)
        return false;
    // Asked before the lock is taken, so the caller's function never runs with the mutex held.
    const int method = hook->Type();
    if (method < 4) return false;
    const std::lock_guard lock(registry.mutex);
    const auto old = std::find_if(registry.hooks.begin(), registry.hooks.end(),
                                  [&](const Registered& entry) { return entry.method == method; });
    if (old != registry.hooks.end()) {
        old->hook = *hook;
        return true;
    }
    // Checked after the search: a full table still lets a known method be replaced.
    if (registry.hooks.size() == kMostHooks) return false;
    registry.hooks.push_back({method, *hook});
    return true;
}

HookDecryptor::~HookDecryptor() {
    for (const Session& session : sessions_) {
        session.hook.Close(session.handle);
        session.hook.Release();
    }
}

HookDecryptor::Session* HookDecryptor::session(int method) {
    for (Session& session : sessions_)
        if (session.method == method) return &session;
    const auto hook = hookFor(method);
    if (!hook || hook->Initialise() <= 0) return nullptr;
    void* handle = hook->Open();
    if (!handle) {
        // Undoes the Initialise that succeeded. No session is stored, so the next frame of this
        // method tries again.
        hook->Release();
        return nullptr;
    }
    return &sessions_.emplace_back(Session{method, *hook, handle});
}

int HookDecryptor::Decrypt(SP_FRAME_INFO& frame) {
    const auto region = Quzon::Security::encryptedRegion(frame);
    Session* const open = region ? session(frame.encryption.method) : nullptr;
    if (!open) return 0;
    const int offset = static_cast<int>(frame.encryption.offset);
    int length = frame.payloadLength;
    // The hook gets a start that lies offset bytes before the region: with offset 16 and a region
    // of 100 bytes, it finds them at 16 to 115.
    const int result = open->hook.Decrypt(open->handle, region->data() - offset, &length, offset,
                                          static_cast<int>(region->size()));
    if (result <= 0) return result;
    // The hook may shorten the payload but not lengthen it: of 1000 bytes, 990 is accepted and
    // 1001 drops the frame.
    if (length < 0 || length > frame.payloadLength) return 0;
    frame.payloadLength = length;
    frame.encryption.decrypted = true;
    return result;
}

}  // namespace qzplay
