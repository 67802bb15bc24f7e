#include "security/StreamKeyRing.h"

#include <algorithm>

#include "security/EvpCipher.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kMostKeys = 10;

bool runSm4(const EVP_CIPHER* kind, const std::uint8_t* key, const std::uint8_t* vector,
            std::span<const std::uint8_t> source, std::uint8_t* destination) {
    const auto cipher = Security::startCipher(kind, key, vector, Security::Direction::Decrypt);
    return cipher && Security::runCipher(cipher.get(), source.data(), destination, source.size());
}

}  // namespace

CStreamKeyRing::Id CStreamKeyRing::idOf(std::span<const std::uint8_t> bytes) {
    Id id{};
    std::copy_n(bytes.begin(), std::min(bytes.size(), id.size()), id.begin());
    return id;
}

bool CStreamKeyRing::AddKey(const SP_KEY_BLOCK& key) {
    Entry entry;
    if (!key.key || key.keyLength < static_cast<int>(entry.key.size())) return false;
    std::copy_n(key.key, entry.key.size(), entry.key.begin());
    if (key.second && key.secondLength > 0)
        entry.id = idOf({key.second, static_cast<std::size_t>(key.secondLength)});
    std::erase_if(callerKeys_, [&entry](const Entry& old) { return old.id == entry.id; });
    if (callerKeys_.size() == kMostKeys) callerKeys_.erase(callerKeys_.begin());
    callerKeys_.push_back(entry);
    return true;
}

void CStreamKeyRing::SetStreamKey(std::span<const std::uint8_t> wrapped, std::span<const std::uint8_t> id) {
    if (wrapped.size() < streamKey_.key.size()) return;
    std::copy_n(wrapped.begin(), streamKey_.key.size(), streamKey_.key.begin());
    streamKey_.id = idOf(id);
    hasStreamKey_ = true;
}

const CStreamKeyRing::Entry* CStreamKeyRing::find(const Id& id) const {
    const auto found = std::ranges::find(callerKeys_, id, &Entry::id);
    return found == callerKeys_.end() ? nullptr : &*found;
}

bool CStreamKeyRing::DecryptFrame(const SP_ENCRYPTION& frame, std::span<std::uint8_t> region) const {
    if (frame.method != 10 && frame.method != 12) return false;
    const Entry wrapped = hasStreamKey_ ? streamKey_ : Entry{frame.keyId, frame.key};
    const Entry* callers = find(wrapped.id);
    if (!callers) callers = find(Id{});
    Key key;
    return callers && runSm4(EVP_sm4_ecb(), callers->key.data(), nullptr, wrapped.key, key.data()) &&
           runSm4(EVP_sm4_ofb(), key.data(), frame.vector.data(), region, region.data());
}

}  // namespace Quzon::StreamParser
