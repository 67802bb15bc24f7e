#include "codecs/video/svac/StreamSecurity.h"

#include <algorithm>
#include <array>

#include "security/EvpCipher.h"

namespace codecs::svac {

using Quzon::Security::Direction;
using Quzon::Security::runCipher;

namespace {

constexpr std::size_t kDesKey = 8;

// Keys whose rounds have no more than two different ones: encrypting twice, with the same key or with another
// of them, gives the clear text back. Each is two bytes, twice, then what they become in the other half,
// twice. Parity bits don't count.
bool isWeakDesKey(std::span<const std::uint8_t> key) {
    constexpr std::array<std::array<int, 2>, 4> kBytes{{{0, 0}, {0x1E, 0x0E}, {0xE0, 0xF0}, {0xFE, 0xFE}}};
    for (std::size_t i = 0; i < kDesKey; ++i) {
        const auto known =
            std::ranges::find(kBytes, key[i % 2] & 0xFE, [](const auto& pair) { return pair[0]; });
        if (known == kBytes.end() || (key[i] & 0xFE) != (*known)[i / 4]) return false;
    }
    return true;
}

}  // namespace

struct StreamSecurity::Cipher {
    Quzon::Security::EvpCipher context;
    std::size_t blockSize;
};

StreamSecurity::StreamSecurity(Messages& messages) : messages_(messages) {}
StreamSecurity::~StreamSecurity() = default;

void StreamSecurity::setKey(std::span<const std::uint8_t> key) {
    constexpr std::size_t kLongest = 64;
    key_.assign(key.begin(), key.begin() + static_cast<std::ptrdiff_t>(std::min(key.size(), kLongest)));
    isKeyNew_ = true;
}

Result StreamSecurity::readParameters(BitReader& reader) {
    isEncrypted_ = reader.readBit();
    const bool isSigned = reader.readBit();
    if (isEncrypted_ && key_.empty()) return Result::NoKey;
    const int type = isEncrypted_ ? static_cast<int>(reader.read(4)) : -1;
    if (isSigned) {
        reader.read(4 + 4);                       // hash and options
        if (reader.read(4) > 0) reader.read(16);  // of signatures
    }
    if (isEncrypted_ && (type != type_ || isKeyNew_)) {
        const Result made = makeCipher(type);
        if (failed(made)) return made;
    }
    return reader.isOverrun() ? Result::OutOfData : Result::Done;
}

Result StreamSecurity::makeCipher(int type) {
    enum { Des = 1, Aes = 2 };
    cipher_ = nullptr;
    type_ = -1;
    std::vector<std::uint8_t> key = key_;
    const EVP_CIPHER* kind = nullptr;
    if (type == Des) {
        if (key.size() != kDesKey) messages_.tell("DES: key len %d error", static_cast<int>(key.size()));
        key.resize(kDesKey);
        if (isWeakDesKey(key)) messages_.tell("DES: weak key was set");
        // OpenSSL has it as three passes. With one key the first two undo each other.
        for (int i = 0; i < 2; ++i) key.insert(key.end(), key.begin(), key.begin() + kDesKey);
        kind = EVP_des_ede3_ecb();
    } else if (type == Aes) {
        kind = key.size() == 16   ? EVP_aes_128_ecb()
               : key.size() == 24 ? EVP_aes_192_ecb()
               : key.size() == 32 ? EVP_aes_256_ecb()
                                  : nullptr;
        if (!kind) {
            messages_.tell("AES: key len %d error, must 16, 24 or 32 bytes", static_cast<int>(key.size()));
            return Result::NoKey;
        }
    } else {
        messages_.tell("unimplemented encryption type: %d", type);
        return Result::Done;
    }
    auto context = startCipher(kind, key.data(), nullptr, Direction::Decrypt);
    if (!context) return Result::NoKey;
    cipher_ = std::make_unique<Cipher>(Cipher{std::move(context), type == Des ? 8u : 16u});
    type_ = type;
    isKeyNew_ = false;
    return Result::Done;
}

void StreamSecurity::decrypt(std::vector<std::uint8_t>& payload) {
    if (!isEncrypted_ || !cipher_) return;
    // Zeros at its end were taken for filling in front of the next start code.
    const std::size_t block = cipher_->blockSize;
    payload.resize((payload.size() + block - 1) / block * block);
    runCipher(cipher_->context.get(), payload.data(), payload.data(), payload.size());
}

}  // namespace codecs::svac
