#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

#include "infra/Records/ParserRecord.h"

namespace qzplay {

// A handle of the demux library; 0 is none.
struct DemuxHandle {
    int number = 0;
    bool isFile = false;
};

// The keys of a port, kept for every demux handle that it opens: a passphrase and the last ten records of
// keys. Any thread may call.
class CKeyRing {
public:
    // What callers pass as the size of a record, whatever sizeof says.
    static constexpr int kRecordSize = 44;

    // A handle that is at work already gets the new key at once.
    //
    // False for keys that are empty or longer than 512 bytes: the one before stays.
    bool SetDecryptKey(const void* key, int length, DemuxHandle working = {});
    // Types 3 to 7. Copies what the record leads to. False for other types, for a record without a key and
    // for another size.
    bool SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size, DemuxHandle working = {});

    // All of them, the oldest first.
    void GiveTo(DemuxHandle handle) const;

private:
    struct Record {
        bool isCallers = false;  // not one of a ring
        std::vector<std::uint8_t> key, second, publicKey;
        void GiveTo(DemuxHandle handle) const;
    };
    void GivePassphrase(DemuxHandle handle) const;

    mutable std::mutex mutex_;
    std::vector<std::uint8_t> passphrase_;
    std::array<Record, 10> records_;
    std::size_t next_ = 0;
};

}  // namespace qzplay
