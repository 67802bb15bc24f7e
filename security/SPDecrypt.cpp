#include "security/SPDecrypt.h"

#include <openssl/evp.h>

#include <algorithm>
#include <cstring>

#include "infra/Utils/Checksum.h"
#include "security/Aes.h"

namespace Quzon::StreamParser {
namespace {

constexpr int kRecordSize = 49;  // marker, key id, key

// At most what the field holds; the rest of the field is zero.
template <std::size_t N>
std::array<std::uint8_t, N> field(const void* data, int length) {
    std::array<std::uint8_t, N> bytes{};
    if (data && length > 0) std::memcpy(bytes.data(), data, std::min(N, static_cast<std::size_t>(length)));
    return bytes;
}

bool sha256(const void* data, std::size_t length, std::uint8_t* digest) {
    return EVP_Digest(data, length, digest, nullptr, EVP_sha256(), nullptr) == 1;
}

}  // namespace

bool CSPDecrypt::SetKey(int type, const void* data, int length) {
    if (type != 8 || !data || length <= 0) return false;
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    if (bytes[0] == 1 && length % kRecordSize == 0) {
        for (int at = 0; at < length; at += kRecordSize) {
            StreamKey slot;
            slot.id = field<16>(bytes + at + 1, 16);
            slot.key = field<32>(bytes + at + 17, 32);
            streamKeys_.add(slot);
        }
        return true;
    }
    StreamKey slot;
    if (!DeriveKey(data, length, slot.key.data(), static_cast<int>(slot.key.size()))) return false;
    streamKeys_.add(slot);
    return true;
}

bool CSPDecrypt::AddKey(const void* key, int keyLength, const void* ownerId, int ownerIdLength) {
    if (!key || keyLength < 1 || keyLength > 64) return false;
    currentCallerKey_ = field<32>(key, keyLength);
    if (ownerId && ownerIdLength >= 1 && ownerIdLength <= 64)
        callerKeys_.add({field<64>(ownerId, ownerIdLength), currentCallerKey_});
    return true;
}

bool CSPDecrypt::AddKeyRecord(const SP_KEY_RECORD& record) {
    if (!record.key || record.keyLength <= 0 || record.keyId == KeyId{} || record.vector == KeyId{})
        return false;
    streamKeys_.add({record.keyId, field<32>(record.key, record.keyLength), record.vector,
                     field<64>(record.ownerId, record.ownerIdLength), record.unwrapMode});
    return true;
}

void CSPDecrypt::SetDecryptMode(int mode) {
    if (mode_ == 0 || mode_ == 1) mode_ = mode;
}

bool CSPDecrypt::Decrypt(const SP_FRAME_INFO& frame, const std::uint8_t* source, int length,
                         std::uint8_t* destination) const {
    if (!source || !destination || length <= 0) return false;
    Key key;
    return findKey(frame.encryption, key) &&
           Security::Aes256Ofb(key.data(), frame.encryption.vector.data(), source, destination,
                               static_cast<std::size_t>(length));
}

// A frame that names no key belongs to the first one, or to a passphrase given later: after a wrong one the
// right one must still work. The same holds for keys that were given twice under one id.
bool CSPDecrypt::findKey(const SP_ENCRYPTION& frame, Key& key) const {
    if (!HasKey() || (frame.method != 8 && frame.method != 9)) return false;
    const auto id = field<16>(frame.keyId.data(), 16);
    const StreamKey& first = streamKeys_.slots[0];
    if ((id == KeyId{} || id == first.id) && provenKey(frame, first, key)) return true;
    for (std::size_t back = 0; back < streamKeys_.filled; ++back) {
        const StreamKey& slot = streamKeys_.newest(back);
        if (&slot != &first && slot.id == id && provenKey(frame, slot, key)) return true;
    }
    return false;
}

bool CSPDecrypt::provenKey(const SP_ENCRYPTION& frame, const StreamKey& slot, Key& key) const {
    const auto proven = [&] { return proves(frame.checkValue, slot.id, key); };
    if (frame.method == 8) {
        key = slot.key;
        return proven();
    }
    if (mode_ == 1) return unwrap(slot, currentCallerKey_, key) && proven();
    for (std::size_t back = 0; mode_ == 0 && back < callerKeys_.filled; ++back) {
        const CallerKey& caller = callerKeys_.newest(back);
        if (caller.owner == slot.owner && unwrap(slot, caller.key, key) && proven()) return true;
    }
    return false;
}

bool CSPDecrypt::unwrap(const StreamKey& slot, const Key& with, Key& key) {
    if (slot.unwrapMode != 0 && slot.unwrapMode != 1) return false;
    const auto turn = slot.unwrapMode == 0 ? Security::Aes256Ofb : Security::Aes256CbcDecrypt;
    return turn(with.data(), slot.vector.data(), slot.key.data(), key.data(), key.size());
}

// Frames carry 16 bits that tell their key from others.
bool CSPDecrypt::proves(std::uint16_t checkValue, const KeyId& id, const Key& key) {
    std::array<std::uint8_t, 51> block{};
    block[0] = 1;
    block[1] = block[18] = ':';
    std::copy(id.begin(), id.end(), block.begin() + 2);
    std::copy(key.begin(), key.end(), block.begin() + 19);
    std::array<std::uint8_t, 32> digest{};
    return sha256(block.data(), block.size(), digest.data()) && Infra::crc16Arc(digest) == checkValue;
}

bool CSPDecrypt::DeriveKey(const void* passphrase, int length, std::uint8_t* output, int outputLength) {
    std::array<std::uint8_t, 32> digest{};
    if (!passphrase || length <= 0 || outputLength < 0 || outputLength > static_cast<int>(digest.size()) ||
        !sha256(passphrase, static_cast<std::size_t>(length), digest.data()))
        return false;
    if (output) std::copy_n(digest.begin(), outputLength, output);
    return true;
}

}  // namespace Quzon::StreamParser
