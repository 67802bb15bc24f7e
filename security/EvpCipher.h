#pragma once

#include <openssl/evp.h>

#include <cstddef>
#include <cstdint>
#include <memory>

// What all ciphers here need of OpenSSL. Nothing is ever padded, so lengths never change.

namespace Quzon::Security {

struct EvpCipherFree {
    void operator()(EVP_CIPHER_CTX* cipher) const { EVP_CIPHER_CTX_free(cipher); }
};
using EvpCipher = std::unique_ptr<EVP_CIPHER_CTX, EvpCipherFree>;

enum class Direction : int { Decrypt = 0, Encrypt = 1 };

// Null without memory, or when OpenSSL doesn't have this kind. Kinds without a vector take null.
EvpCipher startCipher(const EVP_CIPHER* kind, const void* key, const void* vector, Direction direction);

// Goes on where the last call ended. Source and destination may be the same buffer.
bool runCipher(EVP_CIPHER_CTX* cipher, const std::uint8_t* source, std::uint8_t* destination,
               std::size_t length);

}  // namespace Quzon::Security
