#pragma once

#include <openssl/types.h>

#include <cstdint>

// Raw SM2 signatures and ciphertexts as the DER that other cryptographic modules take. Unlike the encoded
// forms of the exported interface (Sm2Forms.h) this is strict DER, without needless zeros. Failures are told
// on the console under "SecurityUnit".

namespace Quzon::Security {

namespace Asn1Type {
enum : int {
    Signature = 0,   // r and s, 32 bytes each
    Ciphertext = 1,  // x, y and hash, 32 bytes each, and at least one byte of ciphertext
};
}

// Returns the length written, or -1. 72 bytes are enough for every signature; a ciphertext needs more room
// than `data` has.
int SecUnit_asn1Encode(const std::uint8_t* data, std::uint32_t inlen, int type, std::uint8_t* out,
                       std::uint32_t outlen);

// The steps of it: 0 or less is a failure.
int sigToASN1(const std::uint8_t* data, std::uint32_t datalen, std::uint8_t* out, std::uint32_t outlen);
int sm2EnDataToASN1(const std::uint8_t* data, std::uint32_t inlen, std::uint8_t* out, std::uint32_t outlen);
// Two numbers out of 64 bytes, owned by the caller. 0, or -1 and two nulls.
int getXYBN(const std::uint8_t* data, std::uint32_t inlen, BIGNUM** x, BIGNUM** y);

}  // namespace Quzon::Security
