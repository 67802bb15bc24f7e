#pragma once

#include <cstdint>
#include <mutex>

#include "infra/Records/FrameRecord.h"
#include "security/Aes.h"

namespace qzplay {

// The security key of one port: decrypts frames of encryption method 1 on their way to the decoder. A caller
// may set a key while the source's thread decrypts.
class SecurityKey {
public:
    // Keys of 16, 24 and 32 bytes take the place of the one before; others are for the demultiplexer alone
    // and change nothing here. False when a key could not be set up: then there is none.
    bool Set(const void* key, int length);

    // 1: decrypted in place. 0: not for this key, unchanged. Negative: the frame must be dropped, -2 when it
    // proves that it was encrypted with another key, else -1.
    int Decrypt(SP_FRAME_INFO& frame);

private:
    std::mutex mutex_;
    Quzon::Security::AesContextPtr context_;
    std::uint32_t checkSeed_ = 0;  // CRC-32 over what every frame's key check begins with
};

}  // namespace qzplay
