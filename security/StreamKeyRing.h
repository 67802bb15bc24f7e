#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/ParserRecord.h"

namespace Quzon::StreamParser {

// Decrypts frames with a 0xB6 record. Each QZAV analyser owns one and calls it on its parsing thread.
//
// No recorder's documentation explains these frames, and no recording was at hand. This is how they are read
// here, and nowhere else:
// - Every frame carries its own key, wrapped: one SM4 block under the first 16 bytes of a caller's key. The
//   frame names that key by an id. Its algorithm byte changes nothing.
// - What was unwrapped decrypts the frame's region with SM4 in output feedback, from the frame's vector on.
// - Once a key-distribution frame came, its wrapped key and id serve all frames instead of their own.
// - Encryption methods 10 and 12 are SM4. 11 and 13 are taken for SM1, which is not public.
class CStreamKeyRing {
public:
    // A caller's key: at least 16 bytes, with an id of up to 20 in `second`. It takes the place of the one
    // with the same id, an eleventh that of the oldest. A key without an id serves frames whose id no other
    // has.
    bool AddKey(const SP_KEY_BLOCK& key);
    // From a key-distribution frame. Nothing changes unless 16 bytes of key are there.
    void SetStreamKey(std::span<const std::uint8_t> wrapped, std::span<const std::uint8_t> id);

    // Turns the region where it stands. False, and nothing changed, without a key for this frame.
    bool DecryptFrame(const SP_ENCRYPTION& frame, std::span<std::uint8_t> region) const;

private:
    using Id = std::array<std::uint8_t, 20>;  // filled up with zeros
    using Key = std::array<std::uint8_t, 16>;
    struct Entry {
        Id id{};
        Key key{};
    };
    static Id idOf(std::span<const std::uint8_t> bytes);
    const Entry* find(const Id& id) const;

    std::vector<Entry> callerKeys_;  // the oldest first
    bool hasStreamKey_ = false;
    Entry streamKey_;  // still wrapped
};

}  // namespace Quzon::StreamParser
