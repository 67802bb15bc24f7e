#pragma once

#include <cstdint>
#include <vector>

#include "infra/Records/ParserRecord.h"

namespace Quzon::StreamParser {

// Keys come before the data that tells which analyser will need them: this keeps them for it.
class CKeyList {
public:
    // Whether this can be a key at all; only such ones are added.
    static bool IsKey(int type, const void* key, int length);
    void Add(int type, const void* key, int length);

    // Hands every key to a stream or file analyser, the oldest first, and forgets it.
    template <typename Analyser>
    void GiveTo(Analyser& analyser) {
        for (const Key& key : keys_) {
            if (key.type < KeyType::Caller) {
                analyser.SetDecryptKey(key.type, key.bytes.data(), static_cast<int>(key.bytes.size()));
                continue;
            }
            const SP_KEY_BLOCK block = BlockOf(key);
            analyser.SetDecryptKey(key.type, &block, sizeof(block));
        }
        keys_.clear();
    }

private:
    struct Key {
        int type;
        std::vector<std::uint8_t> bytes, second, publicKey;
    };
    static SP_KEY_BLOCK BlockOf(const Key& key);

    std::vector<Key> keys_;
};

}  // namespace Quzon::StreamParser
