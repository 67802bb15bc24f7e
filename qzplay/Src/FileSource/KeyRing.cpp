/*
 * Keeps copies of a port's keys and passes them to demux handles by two ways: a new key goes at
 * once to the handle at work, and GiveTo repeats all that are held for a handle just opened. Files
 * and streams take keys by different library calls, chosen at the moment of giving.
 */
#include "qzplay/Src/FileSource/KeyRing.h"

#include <utility>

#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

namespace {

constexpr int kLongestPassphrase = 512;
constexpr int kPublicKeyLength = 64;
// Types of records; those in between are of a ring, too.
constexpr int kCallersRecord = 3, kLastRingRecord = 7;

std::vector<std::uint8_t> copyOf(const std::uint8_t* bytes, int length) {
    return bytes && length > 0 ? std::vector(bytes, bytes + length) : std::vector<std::uint8_t>();
}

}  // namespace

bool CKeyRing::SetDecryptKey(const void* key, int length, DemuxHandle working) {
    if (!key || length <= 0 || length > kLongestPassphrase) return false;
    const std::lock_guard lock(mutex_);
    passphrase_ = copyOf(static_cast<const std::uint8_t*>(key), length);
    GivePassphrase(working);
    return true;
}

bool CKeyRing::SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size, DemuxHandle working) {
    if (type < kCallersRecord || type > kLastRingRecord) return false;
    if (!record || size != kRecordSize || !record->key || record->keyLength <= 0) return false;
    const bool isCallers = type == kCallersRecord;
    // The record states no length for its public key: 64 bytes are read from there, and none for a
    // caller's record.
    Record copy{isCallers, copyOf(record->key, record->keyLength),
                copyOf(record->second, record->secondLength),
                copyOf(record->publicKey, isCallers ? 0 : kPublicKeyLength)};
    // Must come before the move below, which empties the copy.
    copy.GiveTo(working);
    const std::lock_guard lock(mutex_);
    records_[next_] = std::move(copy);
    // The eleventh record goes to slot 0 again, over the oldest.
    next_ = (next_ + 1) % records_.size();
    return true;
}

void CKeyRing::GiveTo(DemuxHandle handle) const {
    const std::lock_guard lock(mutex_);
    GivePassphrase(handle);
    // next_ is the oldest slot once all are filled. After three records it is 3: slots 3 to 9 are
    // empty and skipped, then come 0, 1 and 2.
    for (std::size_t i = 0; i < records_.size(); ++i) records_[(next_ + i) % records_.size()].GiveTo(handle);
}

// The caller holds mutex_; locking it here again would hang.
void CKeyRing::GivePassphrase(DemuxHandle handle) const {
    if (handle.number == 0 || passphrase_.empty()) return;
    const auto give = handle.isFile ? SP_FileEncryptKey : SP_StreamEncryptKey;
    give(handle.number, KeyType::Stream, passphrase_.data(), static_cast<int>(passphrase_.size()));
}

void CKeyRing::Record::GiveTo(DemuxHandle handle) const {
    if (handle.number == 0 || key.empty()) return;
    SP_KEY_BLOCK block;
    // The block only points into this record's vectors, so they must stay unchanged during the
    // call.
    block.key = key.data();
    block.keyLength = static_cast<int>(key.size());
    block.second = second.empty() ? nullptr : second.data();
    block.secondLength = static_cast<int>(second.size());
    block.publicKey = publicKey.empty() ? nullptr : publicKey.data();
    // Types 4 to 7 are no longer told apart here: all go as RingLast, or as parameter 8 for a
    // stream.
    if (handle.isFile)
        SP_FileEncryptKey(handle.number, isCallers ? KeyType::Caller : KeyType::RingLast, &block,
                          sizeof(block));
    else
        SP_SetParam(handle.number, isCallers ? 4 : 8, &block, sizeof(block));
}

}  // namespace qzplay
