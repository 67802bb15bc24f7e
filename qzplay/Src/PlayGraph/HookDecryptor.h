#pragma once

#include <vector>

#include "infra/Records/FrameRecord.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Makes a caller's decryption known to all ports, from any thread. One more table for a method takes the
// place of the one before, for streams that begin later. False for an incomplete table, a method below 4,
// and a ninth method.
bool RegisterDecryptHook(const DecryptHook* hook);

// The hooks' side of one port: decrypts frames of encryption method 4 and above with the hook of that
// method. Used by one thread at a time.
class HookDecryptor {
public:
    HookDecryptor() = default;
    ~HookDecryptor();
    HookDecryptor(const HookDecryptor&) = delete;
    HookDecryptor& operator=(const HookDecryptor&) = delete;

    // In place; 0 or less means that the frame must be dropped.
    int Decrypt(SP_FRAME_INFO& frame);

private:
    struct Session {
        int method;
        DecryptHook hook;
        void* handle;
    };
    Session* session(int method);

    std::vector<Session> sessions_;
};

}  // namespace qzplay
