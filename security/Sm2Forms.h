#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "qzplay/include/vexo_sm.h"

// The encoded forms of SM2 records that peers exchange. Reading answers with the results of the exported
// interface; a record that can't be read is left cleared.

namespace Quzon::Security {

// These return what they wrote: 68 bytes, up to 72, up to 246. The ciphertext's L was checked.
std::size_t encodePublicKey(const SM2PublicKeyRecord& key, std::uint8_t* out);
std::size_t encodeSignature(const SM2SignatureRecord& signature, std::uint8_t* out);
std::size_t encodeCipher(const SM2CipherRecord& cipher, std::uint8_t* out);

int decodePublicKey(std::span<const std::uint8_t> in, SM2PublicKeyRecord& key);
int decodeSignature(std::span<const std::uint8_t> in, SM2SignatureRecord& signature);
int decodeCipher(std::span<const std::uint8_t> in, SM2CipherRecord& cipher);

}  // namespace Quzon::Security
