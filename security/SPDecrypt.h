#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "infra/Records/FrameRecord.h"

namespace Quzon::StreamParser {

// A key that travels in the stream, itself encrypted. A key-distribution frame carries it: its "key id" of
// variable length names the owner, its algorithm byte is the unwrapping mode, and of its two blocks of 16
// bytes the first is the key id, the second the vector, the order in which frames repeat them.
struct SP_KEY_RECORD {
    const std::uint8_t* key = nullptr;
    int keyLength = 0;
    std::array<std::uint8_t, 16> keyId{};
    int unwrapMode = 0;  // 0 output feedback, 1 cipher block chaining
    const std::uint8_t* ownerId = nullptr;
    int ownerIdLength = 0;
    std::array<std::uint8_t, 16> vector{};
};

// Decrypts frames of encryption methods 8 (a key of the caller's or the stream's) and 9 (a stream key that a
// caller's key unwraps). It remembers the last ten keys of each kind, so that keys can change within a
// recording and a wrong one can be followed by the right one. Each QZAV analyser owns one and calls it on
// its parsing thread.
class CSPDecrypt {
public:
    bool HasKey() const { return streamKeys_.filled > 0; }

    // Keys from the caller; `type` is 8. Data of n × 49 bytes that begins with 1 is n records of marker, key
    // id (16) and key (32); everything else is a passphrase.
    bool SetKey(int type, const void* data, int length);
    // A caller's key for method 9. Without an owner id it is the current key alone.
    bool AddKey(const void* key, int keyLength, const void* ownerId, int ownerIdLength);
    // A stream key that a key-distribution frame brought.
    bool AddKeyRecord(const SP_KEY_RECORD& record);
    // How method 9 finds the caller's key: 0 by owner id, 1 the current one. Any other mode stays for good,
    // and no frame of method 9 can be decrypted.
    void SetDecryptMode(int mode);

    // Turns `length` bytes; source and destination may be the same buffer. Writes nothing unless a key
    // proves to be the right one by the frame's check value.
    bool Decrypt(const SP_FRAME_INFO& frame, const std::uint8_t* source, int length,
                 std::uint8_t* destination) const;

    // SHA-256 of the passphrase, cut to at most 32 bytes.
    static bool DeriveKey(const void* passphrase, int length, std::uint8_t* output, int outputLength);

private:
    using KeyId = std::array<std::uint8_t, 16>;
    using Key = std::array<std::uint8_t, 32>;
    using OwnerId = std::array<std::uint8_t, 64>;

    struct StreamKey {
        KeyId id{};
        Key key{};
        KeyId vector{};
        OwnerId owner{};
        int unwrapMode = 0;
    };
    struct CallerKey {
        OwnerId owner{};
        Key key{};
    };
    // The eleventh entry takes the place of the first.
    template <typename T>
    struct Ring {
        std::array<T, 10> slots{};
        std::size_t filled = 0;
        std::size_t next = 0;

        void add(const T& value) {
            slots[next] = value;
            next = (next + 1) % slots.size();
            if (filled < slots.size()) ++filled;
        }
        const T& newest(std::size_t back) const {
            return slots[(next + slots.size() - 1 - back) % slots.size()];
        }
    };

    static bool proves(std::uint16_t checkValue, const KeyId& id, const Key& key);
    static bool unwrap(const StreamKey& slot, const Key& with, Key& key);
    bool findKey(const SP_ENCRYPTION& frame, Key& key) const;
    bool provenKey(const SP_ENCRYPTION& frame, const StreamKey& slot, Key& key) const;

    Ring<StreamKey> streamKeys_;
    Ring<CallerKey> callerKeys_;
    Key currentCallerKey_{};
    int mode_ = 0;
};

}  // namespace Quzon::StreamParser
