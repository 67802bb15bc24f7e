#include "security/EvpCipher.h"

#include <algorithm>

namespace Quzon::Security {

EvpCipher startCipher(const EVP_CIPHER* kind, const void* key, const void* vector, Direction direction) {
    EvpCipher cipher(EVP_CIPHER_CTX_new());
    if (!cipher ||
        EVP_CipherInit_ex(cipher.get(), kind, nullptr, static_cast<const std::uint8_t*>(key),
                          static_cast<const std::uint8_t*>(vector), static_cast<int>(direction)) != 1)
        return nullptr;
    // With padding on, decryption would hold back the last block.
    EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
    return cipher;
}

bool runCipher(EVP_CIPHER_CTX* cipher, const std::uint8_t* source, std::uint8_t* destination,
               std::size_t length) {
    constexpr std::size_t kMost = std::size_t{1} << 30;  // OpenSSL counts in int
    while (length > 0) {
        const int piece = static_cast<int>(std::min(length, kMost));
        int written = 0;
        if (EVP_CipherUpdate(cipher, destination, &written, source, piece) != 1 || written != piece)
            return false;
        source += piece;
        destination += piece;
        length -= static_cast<std::size_t>(piece);
    }
    return true;
}

}  // namespace Quzon::Security
