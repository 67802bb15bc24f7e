#pragma once

#include <cstdint>
#include <span>

#include "qzplay/include/vexo_sm.h"
#include "security/Sm3.h"

// SM2 (GB/T 32918) over OpenSSL's arithmetic, on the one curve of the process. Results are those of the
// exported interface. All may run side by side, except with the functions that set the curve.

namespace Quzon::Security {

// Six numbers of 32 bytes, the highest byte first.
struct Sm2Parameters {
    const std::uint8_t *p, *a, *b, *gx, *gy, *n;
};
extern const Sm2Parameters kRecommendedCurve;

// It is set from the start. One that can't be used makes the functions below answer SM2_ERROR_POINT.
void sm2SetCurve(const Sm2Parameters& parameters);

int sm2GenerateKeys(SM2PublicKeyRecord& publicKey, SM2PrivateKeyRecord& privateKey);
int sm2Sign(const SM2PrivateKeyRecord& privateKey, const Sm3Digest& digest, SM2SignatureRecord& signature);
int sm2Verify(const SM2PublicKeyRecord& publicKey, const Sm3Digest& digest,
              const SM2SignatureRecord& signature);

// Write nothing unless they succeed; `message` has room for SM2_LONGEST_MESSAGE bytes.
int sm2Encrypt(const SM2PublicKeyRecord& publicKey, std::span<const std::uint8_t> message,
               SM2CipherRecord& cipher);
int sm2Decrypt(const SM2PrivateKeyRecord& privateKey, const SM2CipherRecord& cipher, std::uint8_t* message,
               std::uint32_t& length);

// What a signer's id and key add to the digest of a message, always with the recommended curve. The id is not
// longer than its length field can tell.
constexpr std::size_t kLongestSm2Id = 0xFFFF / 8;
Sm3Digest sm2SignerDigest(std::span<const std::uint8_t> id, const SM2PublicKeyRecord& publicKey);

}  // namespace Quzon::Security
