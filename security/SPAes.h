#pragma once

#include <cstddef>
#include <cstdint>

#include "security/Aes.h"

namespace Quzon::StreamParser {

// AES over whole blocks as frames of encryption method 1 carry it. Every QZAV analyser owns one, and so
// does the frame writer; an object serves one call at a time.
class CSPAes {
public:
    bool HasKey() const { return context_ != nullptr; }

    // Keys of 16, 24 and 32 bytes work. Other even lengths below 64 (and 1) are refused, too, and take the
    // previous key along; what cannot be a key at all leaves it.
    bool SetKey(const void* key, int length);

    // Each whole block of 16 bytes on its own; what remains behind the last one is neither turned nor
    // copied. `destinationLength` is the room on entry and the bytes written on return; false writes
    // nothing. Source and destination may be the same buffer. Less than a block is an error for Encrypt
    // and nothing to do for Decrypt.
    bool Encrypt(const std::uint8_t* source, std::size_t sourceLength, std::uint8_t* destination,
                 std::size_t* destinationLength);
    bool Decrypt(const std::uint8_t* source, std::size_t sourceLength, std::uint8_t* destination,
                 std::size_t* destinationLength);

private:
    Security::AesContextPtr context_;
};

}  // namespace Quzon::StreamParser
