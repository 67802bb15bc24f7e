// SM2 and SM3 for callers in C. The work is done in security/.

#include <algorithm>
#include <span>

#include "qzplay/include/vexo_sm.h"
#include "security/Sm2.h"
#include "security/Sm2Forms.h"
#include "security/Sm3.h"

namespace {

using namespace Quzon::Security;

// The view borrows the caller's memory and copies nothing, so the memory must outlive the call. A
// null pointer is valid only with length 0.
std::span<const std::uint8_t> bytes(const void* data, std::uint32_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}

// Chosen for signed lengths. A negative one becomes an empty view; cast directly, -1 would turn
// into 4294967295 bytes.
std::span<const std::uint8_t> bytes(const void* data, int length) {
    return bytes(data, static_cast<std::uint32_t>(std::max(length, 0)));
}

// Stores the size an encoder wrote and reports success. The old value of *length is never read, so
// it does not limit the encoder and the output buffer must be large enough beforehand.
int tell(std::size_t written, int* length) {
    *length = static_cast<int>(written);
    return 0;
}

// What is signed: the digest that the caller made, or one of the bytes as they are.
int digestOf(int flag, const void* data, std::uint32_t length, Sm3Digest& digest) {
    const auto source = bytes(data, length);
    // Flag 0 hashes the data, flag 1 takes the data as a finished digest. Signing with flag 0
    // therefore equals signing the result of sm3() over the same bytes with flag 1.
    if (flag != 0 && flag != 1) return SM2_ERROR_FLAG;
    // A finished digest must be exactly as long as an SM3 digest, 32 bytes. The copy below relies
    // on this, because it writes as many bytes as the source has.
    if (flag == 1 && source.size() != digest.size()) return SM2_ERROR_DIGEST;
    if (flag == 1)
        std::ranges::copy(source, digest.begin());
    else
        digest = sm3Of({source});
    return 0;
}

}  // namespace

int SM2_Init_ECCParameter(void) {
    // The curve is set without any context argument, so it is shared by the calls that follow and
    // not tied to a key record.
    sm2SetCurve(kRecommendedCurve);
    return 0;
}

int SM2_Init_ECCParameter_ex(const uint8_t* p, const uint8_t* a, const uint8_t* b, const uint8_t* Gx,
                             const uint8_t* Gy, const uint8_t* n) {
    sm2SetCurve({p, a, b, Gx, Gy, n});
    return 0;
}

int SM2_GenerateKeyPair(SM2PublicKeyRecord* publicKey, SM2PrivateKeyRecord* privateKey) {
    return sm2GenerateKeys(*publicKey, *privateKey);
}

int SM2_Sign(int flag, const SM2PrivateKeyRecord* privateKey, const void* data, uint32_t length,
             SM2SignatureRecord* signature) {
    Sm3Digest digest;
    // With flag 0 only the message is hashed, without the signer's id. To bind the id and public
    // key too, the caller first runs SM2_Sm3Hash and passes its digest with flag 1, both here and
    // in SM2_Verify.
    const int result = digestOf(flag, data, length, digest);
    return result != 0 ? result : sm2Sign(*privateKey, digest, *signature);
}

int SM2_Verify(int flag, const SM2PublicKeyRecord* publicKey, const void* data, uint32_t length,
               const SM2SignatureRecord* signature) {
    Sm3Digest digest;
    const int result = digestOf(flag, data, length, digest);
    return result != 0 ? result : sm2Verify(*publicKey, digest, *signature);
}

int SM2_Encrypt(const SM2PublicKeyRecord* publicKey, const void* message, uint32_t length,
                SM2CipherRecord* cipher) {
    return sm2Encrypt(*publicKey, bytes(message, length), *cipher);
}

int SM2_Decrypt(const SM2PrivateKeyRecord* privateKey, const SM2CipherRecord* cipher, void* message,
                uint32_t* length) {
    // The length goes in by reference and comes back as the size of the plaintext. It is no
    // capacity, as SM2_Test passes 0, so message needs room for the longest plaintext expected.
    return sm2Decrypt(*privateKey, *cipher, static_cast<std::uint8_t*>(message), *length);
}

int EncodePublicKey(const SM2PublicKeyRecord* publicKey, uint8_t* out, int* length) {
    return tell(encodePublicKey(*publicKey, out), length);
}

int DecodePublicKey(SM2PublicKeyRecord* publicKey, const uint8_t* in, int length) {
    return decodePublicKey(bytes(in, length), *publicKey);
}

int EncodeECCSignature(const SM2SignatureRecord* signature, uint8_t* out, int* length) {
    return tell(encodeSignature(*signature, out), length);
}

int DecodeECCSignature(SM2SignatureRecord* signature, const uint8_t* in, int length) {
    return decodeSignature(bytes(in, length), *signature);
}

int EncodeECCCipher(const SM2CipherRecord* cipher, uint8_t* out, int* length) {
    // Has to be checked here: encodeCipher returns only a size, and tell turns that into success.
    if (cipher->L > SM2_LONGEST_MESSAGE) return SM2_ERROR_LENGTH;
    return tell(encodeCipher(*cipher, out), length);
}

int DecodeECCCipher(SM2CipherRecord* cipher, const uint8_t* in, int length) {
    return decodeCipher(bytes(in, length), *cipher);
}

void SM2_Sm3HashGall(const void* id, uint32_t idLength, const SM2PublicKeyRecord* publicKey,
                     uint8_t* digest) {
    // Invalid input returns with digest untouched, and there is no result to show it.
    if (!publicKey || !id || idLength == 0 || idLength > kLongestSm2Id) return;
    std::ranges::copy(sm2SignerDigest(bytes(id, idLength), *publicKey), digest);
}

void SM2_Sm3Hash(const void* message, uint32_t length, const void* id, uint32_t idLength,
                 const SM2PublicKeyRecord* publicKey, uint8_t* digest) {
    if (!publicKey) {
        // Without a public key this is plain SM3, but only if no id is given either. A key missing
        // beside an id leaves digest as it was.
        if (!id && idLength == 0) sm3(message, length, digest);
        return;
    }
    if (!id || idLength == 0 || idLength > kLongestSm2Id) return;
    const Sm3Digest signer = sm2SignerDigest(bytes(id, idLength), *publicKey);
    // The signer's digest is hashed first and the message after it, in one run. Swapping them
    // would give a digest that no other SM2 implementation accepts.
    std::ranges::copy(sm3Of({signer, bytes(message, length)}), digest);
}

// A context goes through sm3_starts, then sm3_update as often as needed, then sm3_finish.
// Splitting the data differently between updates does not change the digest.
SM3Context* sm3_starts(SM3Context* context) {
    sm3Start(*context);
    return context;
}

void sm3_update(SM3Context* context, const void* data, uint32_t length) {
    sm3Update(*context, bytes(data, length));
}

uint8_t* sm3_finish(SM3Context* context, uint8_t* digest) {
    // Writes 32 bytes, so the caller's buffer must hold that many.
    std::ranges::copy(sm3Finish(*context), digest);
    return digest;
}

// Mixes one block of 64 bytes straight into the state. Only the state is passed on, so whatever
// else the context tracks does not learn of this block.
void wc_sm3_compress_ex(SM3Context* context, const uint8_t* block) { sm3Compress(context->state, block); }

void sm3(const void* data, uint32_t length, uint8_t* digest) {
    std::ranges::copy(sm3Of({bytes(data, length)}), digest);
}

void sm3_hmac_starts(SM3HmacContext* context, const void* key, uint32_t keyLength) {
    sm3HmacStart(*context, bytes(key, keyLength));
}

void sm3_hmac_update(SM3HmacContext* context, const void* data, uint32_t length) {
    // Message bytes go to the context's inner hash through the ordinary SM3 update, so
    // sm3_hmac_starts must have put the key in before.
    sm3Update(context->hash, bytes(data, length));
}

void sm3_hmac_finish(SM3HmacContext* context, uint8_t* mac) {
    std::ranges::copy(sm3HmacFinish(*context), mac);
}

void sm3_hmac(const void* key, uint32_t keyLength, const void* data, uint32_t length, uint8_t* mac) {
    // Takes the same three steps as the streaming functions on a local context, so both ways give
    // the same code for the same key and data.
    SM3HmacContext context;
    sm3HmacStart(context, bytes(key, keyLength));
    sm3Update(context.hash, bytes(data, length));
    std::ranges::copy(sm3HmacFinish(context), mac);
}

void sm3kdf(uint8_t* out, uint32_t length, const void* secret, uint32_t secretLength) {
    // The length of the output view says how much key to derive, and out must have room for all of
    // it.
    sm3DeriveKey(bytes(secret, secretLength), {out, length});
}

int genrandom(void* out, uint32_t length) {
    randomBytes({static_cast<std::uint8_t*>(out), length});
    return 0;
}

// The functions from here down take no arguments and do no work: each answers SM2_ERROR_FAILED, so
// callers must treat split keys and hashing of files as unavailable.
int SM2_GenKeyComponent1(void) { return SM2_ERROR_FAILED; }
int SM2_GenKeyComponent2(void) { return SM2_ERROR_FAILED; }
int SM2_KeyComponent1Sign(void) { return SM2_ERROR_FAILED; }
int SM2_KeyComponent2Sign(void) { return SM2_ERROR_FAILED; }
int SM2_KeyComponent3Sign(void) { return SM2_ERROR_FAILED; }
int SM2_KeyComponent1Dec(void) { return SM2_ERROR_FAILED; }
int SM2_KeyComponent2Dec(void) { return SM2_ERROR_FAILED; }
int SM2_KeyComponent3Dec(void) { return SM2_ERROR_FAILED; }
int sm3_file(void) { return SM2_ERROR_FAILED; }
