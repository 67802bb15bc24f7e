/*
 * Copies keys out of the caller's memory and rebuilds the caller's form of them when they are
 * handed on. Types below KeyType::Caller are plain bytes; the others come as an SP_KEY_BLOCK that
 * points to up to three pieces.
 */
#include "streamparser/Src/StreamAnalzyer/KeyList.h"

namespace Quzon::StreamParser {

namespace {
constexpr int kPublicKeyLength = 64;

std::vector<std::uint8_t> Copy(const void* bytes, int length) {
    const auto* from = static_cast<const std::uint8_t*>(bytes);
    return from && length > 0 ? std::vector(from, from + length) : std::vector<std::uint8_t>();
}
}  // namespace

bool CKeyList::IsKey(int type, const void* key, int length) {
    if (!key || length <= 0) return false;
    if (type == KeyType::Aes || type == KeyType::Stream) return true;
    // The exact size is checked before the cast below reads the block.
    if (type < KeyType::Caller || type > KeyType::RingLast || length != sizeof(SP_KEY_BLOCK)) return false;
    const auto& block = *static_cast<const SP_KEY_BLOCK*>(key);
    return block.key && block.keyLength > 0;
}

// Relies on IsKey having accepted the same arguments, as the block is read here unchecked.
void CKeyList::Add(int type, const void* key, int length) {
    if (type < KeyType::Caller) {
        keys_.push_back({type, Copy(key, length), {}, {}});
        return;
    }
    const auto& block = *static_cast<const SP_KEY_BLOCK*>(key);
    // The block gives no length for its public key: wherever the pointer is set, 64 bytes are
    // read.
    keys_.push_back({type, Copy(block.key, block.keyLength), Copy(block.second, block.secondLength),
                     Copy(block.publicKey, kPublicKeyLength)});
}

// The block borrows from `key`, which must outlive its use. Pieces that were absent are null
// again.
SP_KEY_BLOCK CKeyList::BlockOf(const Key& key) {
    SP_KEY_BLOCK block;
    block.key = key.bytes.data();
    block.keyLength = static_cast<int>(key.bytes.size());
    block.second = key.second.empty() ? nullptr : key.second.data();
    block.secondLength = static_cast<int>(key.second.size());
    block.publicKey = key.publicKey.empty() ? nullptr : key.publicKey.data();
    return block;
}

}  // namespace Quzon::StreamParser
