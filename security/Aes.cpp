#include "security/Aes.h"

#include <new>

#include "security/EvpCipher.h"

namespace Quzon::Security {

struct AesContext {
    EvpCipher encrypt;
    EvpCipher decrypt;
};

AesContext* AesCreateContext(const void* key, int length) {
    const EVP_CIPHER* kind = length == 16   ? EVP_aes_128_ecb()
                             : length == 24 ? EVP_aes_192_ecb()
                             : length == 32 ? EVP_aes_256_ecb()
                                            : nullptr;
    if (!key || !kind) return nullptr;
    AesContextPtr context(new (std::nothrow) AesContext);
    if (!context) return nullptr;
    context->encrypt = startCipher(kind, key, nullptr, Direction::Encrypt);
    context->decrypt = startCipher(kind, key, nullptr, Direction::Decrypt);
    return context->encrypt && context->decrypt ? context.release() : nullptr;
}

void AesFreeContext(AesContext* context) { delete context; }

bool AesEncryptBlocks(AesContext* context, const std::uint8_t* source, std::uint8_t* destination,
                      std::size_t blocks) {
    return runCipher(context->encrypt.get(), source, destination, blocks * 16);
}

bool AesDecryptBlocks(AesContext* context, const std::uint8_t* source, std::uint8_t* destination,
                      std::size_t blocks) {
    return runCipher(context->decrypt.get(), source, destination, blocks * 16);
}

bool Aes256Ofb(const std::uint8_t* key, const std::uint8_t* vector, const std::uint8_t* source,
               std::uint8_t* destination, std::size_t length) {
    const EvpCipher cipher = startCipher(EVP_aes_256_ofb(), key, vector, Direction::Encrypt);
    return cipher && runCipher(cipher.get(), source, destination, length);
}

bool Aes256CbcDecrypt(const std::uint8_t* key, const std::uint8_t* vector, const std::uint8_t* source,
                      std::uint8_t* destination, std::size_t length) {
    if (length % 16 != 0) return false;
    const EvpCipher cipher = startCipher(EVP_aes_256_cbc(), key, vector, Direction::Decrypt);
    return cipher && runCipher(cipher.get(), source, destination, length);
}

}  // namespace Quzon::Security
