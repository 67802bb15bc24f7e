#include "security/SecurityKey.h"

#include <openssl/evp.h>
#include <zlib.h>

#include <algorithm>
#include <array>

#include "security/EncryptedRegion.h"

namespace qzplay {
namespace {

// A frame's key check is the CRC-32 of the key's MD5 in upper-case hexadecimal digits, the format's magic
// and two bytes of the frame's own. All but the last two are the same for every frame.
bool checkSeedOf(const void* key, int length, std::uint32_t& seed) {
    std::array<std::uint8_t, 16> digest{};
    if (EVP_Digest(key, static_cast<std::size_t>(length), digest.data(), nullptr, EVP_md5(), nullptr) != 1)
        return false;
    std::array<std::uint8_t, 36> text{};
    for (std::size_t i = 0; i < digest.size(); ++i) {
        text[2 * i] = static_cast<std::uint8_t>("0123456789ABCDEF"[digest[i] >> 4]);
        text[2 * i + 1] = static_cast<std::uint8_t>("0123456789ABCDEF"[digest[i] & 15]);
    }
    std::copy_n("QZAV", 4, text.begin() + 32);
    seed = static_cast<std::uint32_t>(crc32(0, text.data(), text.size()));
    return true;
}

}  // namespace

bool SecurityKey::Set(const void* key, int length) {
    if (!key || (length != 16 && length != 24 && length != 32)) return true;
    std::uint32_t seed = 0;
    Quzon::Security::AesContextPtr context(
        checkSeedOf(key, length, seed) ? Quzon::Security::AesCreateContext(key, length) : nullptr);
    const std::lock_guard lock(mutex_);
    checkSeed_ = seed;
    context_.swap(context);
    return context_ != nullptr;
}

int SecurityKey::Decrypt(SP_FRAME_INFO& frame) {
    const SP_ENCRYPTION& encryption = frame.encryption;
    if (encryption.method != 1 || encryption.decrypted || frame.status != FrameStatus::Ok ||
        frame.dataKind != 0)
        return 0;
    const std::lock_guard lock(mutex_);
    if (!context_) return -1;
    if (encryption.hasKeyCheck && encryption.keyCheck != 0 &&
        crc32(checkSeed_, encryption.keySalt.data(), encryption.keySalt.size()) != encryption.keyCheck)
        return -2;
    const auto region = Quzon::Security::encryptedRegion(frame);
    if (!region || !Quzon::Security::AesDecryptBlocks(context_.get(), region->data(), region->data(),
                                                      region->size() / 16))
        return -1;
    frame.encryption.decrypted = true;
    return 1;
}

}  // namespace qzplay
