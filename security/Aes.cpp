#include "security/Aes.h"

#include <openssl/evp.h>

#include <algorithm>
#include <new>

namespace Quzon::Security {
namespace {

struct CipherFree {
    void operator()(EVP_CIPHER_CTX* cipher) const { EVP_CIPHER_CTX_free(cipher); }
};
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, CipherFree>;

enum : int { Decrypt = 0, Encrypt = 1 };

Cipher start(const EVP_CIPHER* kind, const void* key, const void* vector, int direction) {
    Cipher cipher(EVP_CIPHER_CTX_new());
    if (!cipher || EVP_CipherInit_ex(cipher.get(), kind, nullptr, static_cast<const std::uint8_t*>(key),
                                     static_cast<const std::uint8_t*>(vector), direction) != 1)
        return nullptr;
    // With padding on, decryption would hold back the last block.
    EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
    return cipher;
}

bool run(EVP_CIPHER_CTX* cipher, const std::uint8_t* source, std::uint8_t* destination, std::size_t length) {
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

}  // namespace

struct AesContext {
    Cipher encrypt;
    Cipher decrypt;
};

AesContext* AesCreateContext(const void* key, int length) {
    const EVP_CIPHER* kind = length == 16   ? EVP_aes_128_ecb()
                             : length == 24 ? EVP_aes_192_ecb()
                             : length == 32 ? EVP_aes_256_ecb()
                                            : nullptr;
    if (!key || !kind) return nullptr;
    AesContextPtr context(new (std::nothrow) AesContext);
    if (!context) return nullptr;
    context->encrypt = start(kind, key, nullptr, Encrypt);
    context->decrypt = start(kind, key, nullptr, Decrypt);
    return context->encrypt && context->decrypt ? context.release() : nullptr;
}

void AesFreeContext(AesContext* context) { delete context; }

bool AesEncryptBlocks(AesContext* context, const std::uint8_t* source, std::uint8_t* destination,
                      std::size_t blocks) {
    return run(context->encrypt.get(), source, destination, blocks * 16);
}

bool AesDecryptBlocks(AesContext* context, const std::uint8_t* source, std::uint8_t* destination,
                      std::size_t blocks) {
    return run(context->decrypt.get(), source, destination, blocks * 16);
}

bool Aes256Ofb(const std::uint8_t* key, const std::uint8_t* vector, const std::uint8_t* source,
               std::uint8_t* destination, std::size_t length) {
    const Cipher cipher = start(EVP_aes_256_ofb(), key, vector, Encrypt);
    return cipher && run(cipher.get(), source, destination, length);
}

bool Aes256CbcDecrypt(const std::uint8_t* key, const std::uint8_t* vector, const std::uint8_t* source,
                      std::uint8_t* destination, std::size_t length) {
    if (length % 16 != 0) return false;
    const Cipher cipher = start(EVP_aes_256_cbc(), key, vector, Decrypt);
    return cipher && run(cipher.get(), source, destination, length);
}

}  // namespace Quzon::Security
