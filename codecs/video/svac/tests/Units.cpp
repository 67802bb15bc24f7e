/*
 * Puts single units into a stream. `appendUnit` writes the start code and the header in clear, has
 * the payload filled up and encrypted if there is a cipher, and only then breaks up what looks
 * like a start code, since encrypted bytes can look like one too.
 */
#include "codecs/video/svac/tests/Units.h"

#include <openssl/evp.h>

#include <memory>
#include <stdexcept>

namespace svactest {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes encrypted(const Bytes& clear, const Secret& secret) {
    const EVP_CIPHER* kind = nullptr;
    std::string key = secret.key;
    if (secret.cipher == Cipher::des) {
        key = key + key + key;  // three times the same key is plain DES
        kind = EVP_des_ede3_ecb();
    } else {
        kind = key.size() == 16   ? EVP_aes_128_ecb()
               : key.size() == 24 ? EVP_aes_192_ecb()
                                  : EVP_aes_256_ecb();
    }
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    Bytes out(clear.size());
    int length = 0;
    // The length is compared first, because OpenSSL reads as many key bytes as the cipher wants.
    // AES keys of odd lengths end up here as well. Without padding the input must be whole blocks,
    // and all of them are out after the update.
    if (static_cast<int>(key.size()) != EVP_CIPHER_key_length(kind) ||
        EVP_EncryptInit_ex(context.get(), kind, nullptr, reinterpret_cast<const std::uint8_t*>(key.data()),
                           nullptr) != 1 ||
        EVP_CIPHER_CTX_set_padding(context.get(), 0) != 1 ||
        EVP_EncryptUpdate(context.get(), out.data(), &length, clear.data(), static_cast<int>(clear.size())) !=
            1) {
        throw std::runtime_error("no such cipher");
    }
    return out;
}

Bytes secured(Bytes payload, const Secret& secret) {
    const std::size_t block = secret.cipher == Cipher::des ? 8 : 16;
    // Rounds up to whole blocks with zeros: 9 bytes become 16 for DES, while 16 stay 16.
    payload.resize((payload.size() + block - 1) / block * block);
    return encrypted(payload, secret);
}

}  // namespace

void appendUnit(Bytes& stream, int type, bool reference, Bytes payload, const Secret& secret,
                bool authenticated) {
    const bool secretly = secret.cipher != Cipher::none;
    stream.insert(
        stream.end(),
        {0, 0, 1, static_cast<std::uint8_t>(reference << 6 | type << 2 | secretly << 1 | authenticated)});
    if (authenticated) stream.push_back(30);  // how long its signature is, less 2
    if (secretly) payload = secured(std::move(payload), secret);
    int zeros = 0;
    for (const std::uint8_t byte : payload) {
        // 0 0 1 becomes 0 0 3 1. The count starts anew behind the 3, so 0 0 0 0 becomes 0 0 3 0 0.
        // Zeros at the very end stay as they are.
        if (zeros >= 2 && byte <= 3) {  // would look like a start code
            stream.push_back(3);
            zeros = 0;
        }
        stream.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
}

}  // namespace svactest
