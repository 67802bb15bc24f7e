#include "security/SecurityKey.h"

#include <optional>
#include <string>

#include "infra/Utils/Checksum.h"
#include "security/EncryptedRegion.h"

using Quzon::Infra::crc32;
using Quzon::Infra::md5Hex;

namespace qzplay {
namespace {

// A frame's key check is the CRC-32 of the key's MD5 in upper-case hexadecimal digits, the format's magic
// and two bytes of the frame's own. All but the last two are the same for every frame. Nothing when the
// system refuses MD5.
std::optional<std::uint32_t> checkSeedOf(const void* key, int length) {
    std::string text = md5Hex({static_cast<const std::uint8_t*>(key), static_cast<std::size_t>(length)});
    if (text.empty()) return std::nullopt;
    for (char& c : text)
        if (c >= 'a') c = static_cast<char>(c - 'a' + 'A');
    text += "QZAV";
    return crc32({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

}  // namespace

bool SecurityKey::Set(const void* key, int length) {
    if (!key || (length != 16 && length != 24 && length != 32)) return true;
    const auto seed = checkSeedOf(key, length);
    Quzon::Security::AesContextPtr context(seed ? Quzon::Security::AesCreateContext(key, length) : nullptr);
    const std::lock_guard lock(mutex_);
    checkSeed_ = seed.value_or(0);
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
        crc32(encryption.keySalt, checkSeed_) != encryption.keyCheck)
        return -2;
    const auto region = Quzon::Security::encryptedRegion(frame);
    if (!region || !Quzon::Security::AesDecryptBlocks(context_.get(), region->data(), region->data(),
                                                      region->size() / 16))
        return -1;
    frame.encryption.decrypted = true;
    return 1;
}

}  // namespace qzplay
