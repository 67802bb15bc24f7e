#include "security/SPAes.h"

namespace Quzon::StreamParser {
namespace {

using Turn = bool (*)(Security::AesContext*, const std::uint8_t*, std::uint8_t*, std::size_t);

bool wholeBlocks(Turn turn, Security::AesContext* context, const std::uint8_t* source,
                 std::size_t sourceLength, std::uint8_t* destination, std::size_t* destinationLength) {
    const std::size_t blocks = sourceLength / 16;
    if (!context || !source || !destination || !destinationLength || *destinationLength < blocks * 16)
        return false;
    if (!turn(context, source, destination, blocks)) return false;
    *destinationLength = blocks * 16;
    return true;
}

}  // namespace

bool CSPAes::SetKey(const void* key, int length) {
    if (!key || length < 1 || length > 63 || (length % 2 != 0 && length != 1)) return false;
    context_.reset(Security::AesCreateContext(key, length));
    return HasKey();
}

bool CSPAes::Encrypt(const std::uint8_t* source, std::size_t sourceLength, std::uint8_t* destination,
                     std::size_t* destinationLength) {
    return sourceLength >= 16 && wholeBlocks(Security::AesEncryptBlocks, context_.get(), source, sourceLength,
                                             destination, destinationLength);
}

bool CSPAes::Decrypt(const std::uint8_t* source, std::size_t sourceLength, std::uint8_t* destination,
                     std::size_t* destinationLength) {
    return wholeBlocks(Security::AesDecryptBlocks, context_.get(), source, sourceLength, destination,
                       destinationLength);
}

}  // namespace Quzon::StreamParser
