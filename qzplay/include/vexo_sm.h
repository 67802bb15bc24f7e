#ifndef VEXO_SM_H
#define VEXO_SM_H

/*
 * SM2 (GB/T 32918: keys, signatures, encryption) and SM3 (GB/T 32905: hashes, HMAC), as qzplay exports them
 * for programs in C and C++. To sign a message so that others can verify it:
 *
 *     SM2_GenerateKeyPair(&publicKey, &privateKey);
 *     SM2_Sm3Hash(message, length, "1234567812345678", 16, &publicKey, digest);
 *     SM2_Sign(1, &privateKey, digest, 32, &signature);
 *
 * No function checks its pointers. All can be called from several threads at once, except those that set the
 * curve: no other SM2_ function may run beside them.
 */

#include <stdint.h>

#define VEXO_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Results of the SM2_ functions; 0 is success ---- */

enum {
    SM2_ERROR_FLAG = 0x1001,      /* the flag is neither 0 nor 1 */
    SM2_ERROR_DIGEST = 0x1002,    /* a digest that isn't 32 bytes long */
    SM2_ERROR_SIGNATURE = 0x1003, /* the signature doesn't verify */
    SM2_ERROR_POINT = 0x1004,  /* a public key or ciphertext is not of this curve, or the curve is unusable */
    SM2_ERROR_FAILED = 0x1005, /* decryption failed, a private key that can't sign, or a function not built */
    SM2_ERROR_LENGTH = 0x1006, /* too long, or a wrong length in an encoded form */
    SM2_ERROR_CONTENT = 0x1007 /* a wrong tag or content in an encoded form */
};

/* ---- Records ---- */

/* Numbers of 256 bits stand at the end of a field of 64 bytes, the highest byte first, behind 32 zeros. */

enum { SM2_LONGEST_MESSAGE = 136 }; /* bytes that one encryption takes */

typedef struct {
    uint32_t bits; /* 256 */
    uint8_t x[64];
    uint8_t y[64];
} SM2PublicKeyRecord;

typedef struct {
    uint32_t bits; /* 256 */
    uint8_t K[64];
} SM2PrivateKeyRecord;

typedef struct {
    uint8_t r[64];
    uint8_t s[64];
} SM2SignatureRecord;

typedef struct {
    uint8_t x[64];
    uint8_t y[64];
    uint8_t hash[32];
    uint32_t L; /* bytes used of C2; the rest are zeros */
    uint8_t C2[SM2_LONGEST_MESSAGE];
} SM2CipherRecord;

typedef struct {
    uint32_t state[8];
    uint32_t blocks;    /* of 64 bytes, compressed so far */
    uint8_t buffer[64]; /* what waits to become a block */
    uint32_t buffered;  /* bytes in it, 0 to 63 */
} SM3Context;

typedef struct {
    SM3Context hash;
    uint8_t innerPad[64];
    uint8_t outerPad[64];
} SM3HmacContext;

/* ---- The curve ---- */

/* The recommended curve is there from the start; this brings it back. */
VEXO_API int SM2_Init_ECCParameter(void);
/* Another curve for the whole process, of six numbers of 32 bytes. Always 0: a curve that can't be used makes
 * the functions that need it answer SM2_ERROR_POINT. */
VEXO_API int SM2_Init_ECCParameter_ex(const uint8_t* p, const uint8_t* a, const uint8_t* b, const uint8_t* Gx,
                                      const uint8_t* Gy, const uint8_t* n);

/* ---- Keys, signatures, encryption ---- */

VEXO_API int SM2_GenerateKeyPair(SM2PublicKeyRecord* publicKey, SM2PrivateKeyRecord* privateKey);

/* Flag 1: `data` is a digest, best made by SM2_Sm3Hash. Flag 0: it is hashed as it is, without the signer's
 * id and key, which other programs expect in the digest. */
VEXO_API int SM2_Sign(int flag, const SM2PrivateKeyRecord* privateKey, const void* data, uint32_t length,
                      SM2SignatureRecord* signature);
VEXO_API int SM2_Verify(int flag, const SM2PublicKeyRecord* publicKey, const void* data, uint32_t length,
                        const SM2SignatureRecord* signature);

/* Up to SM2_LONGEST_MESSAGE bytes. A failure writes nothing. */
VEXO_API int SM2_Encrypt(const SM2PublicKeyRecord* publicKey, const void* message, uint32_t length,
                         SM2CipherRecord* cipher);
VEXO_API int SM2_Decrypt(const SM2PrivateKeyRecord* privateKey, const SM2CipherRecord* cipher, void* message,
                         uint32_t* length);

/* ---- Encoded forms ---- */

/* A DER BIT STRING of 68 bytes, the end of what `openssl pkey -pubout -outform DER` writes. */
VEXO_API int EncodePublicKey(const SM2PublicKeyRecord* publicKey, uint8_t* out, int* length);
VEXO_API int DecodePublicKey(SM2PublicKeyRecord* publicKey, const uint8_t* in, int length);

/* DER with two INTEGERs that keep their leading zeros, at most 72 bytes. Strict readers refuse one signature
 * in 128 for those zeros. Signatures without them are read, too. */
VEXO_API int EncodeECCSignature(const SM2SignatureRecord* signature, uint8_t* out, int* length);
VEXO_API int DecodeECCSignature(SM2SignatureRecord* signature, const uint8_t* in, int length);

/* DER as `openssl pkeyutl` reads and writes it, at most 246 bytes. */
VEXO_API int EncodeECCCipher(const SM2CipherRecord* cipher, uint8_t* out, int* length);
VEXO_API int DecodeECCCipher(SM2CipherRecord* cipher, const uint8_t* in, int length);

/* ---- Digests for signatures, 32 bytes ---- */

/* Of the signer's id (at most 8,191 bytes) and key, always with the recommended curve. Writes nothing when
 * one of them is missing. */
VEXO_API void SM2_Sm3HashGall(const void* id, uint32_t idLength, const SM2PublicKeyRecord* publicKey,
                              uint8_t* digest);
/* Of that digest and the message, or, with neither id nor key, of the message alone. Writes nothing when only
 * one of the two is there. */
VEXO_API void SM2_Sm3Hash(const void* message, uint32_t length, const void* id, uint32_t idLength,
                          const SM2PublicKeyRecord* publicKey, uint8_t* digest);

/* ---- SM3; digests are 32 bytes long ---- */

VEXO_API SM3Context* sm3_starts(SM3Context* context);
VEXO_API void sm3_update(SM3Context* context, const void* data, uint32_t length);
VEXO_API uint8_t* sm3_finish(SM3Context* context, uint8_t* digest);
/* Works one block of 64 bytes into `state`, and counts nothing. */
VEXO_API void wc_sm3_compress_ex(SM3Context* context, const uint8_t* block);
VEXO_API void sm3(const void* data, uint32_t length, uint8_t* digest);

VEXO_API void sm3_hmac_starts(SM3HmacContext* context, const void* key, uint32_t keyLength);
VEXO_API void sm3_hmac_update(SM3HmacContext* context, const void* data, uint32_t length);
VEXO_API void sm3_hmac_finish(SM3HmacContext* context, uint8_t* mac);
VEXO_API void sm3_hmac(const void* key, uint32_t keyLength, const void* data, uint32_t length, uint8_t* mac);

/* `length` bytes of key out of a secret, as GB/T 32918 derives them. */
VEXO_API void sm3kdf(uint8_t* out, uint32_t length, const void* secret, uint32_t secretLength);

/* Bytes that nobody can guess. Ends the process when the system has none. Always 0. */
VEXO_API int genrandom(void* out, uint32_t length);

/* ---- Others ---- */

/* Goes once through keys, signature, encryption and encoded forms, and prints what failed. */
VEXO_API int SM2_Test(void);

/* Exported for programs that look for them, but not built: they do nothing and answer SM2_ERROR_FAILED,
 * whatever they are given. */
VEXO_API int SM2_GenKeyComponent1(void);
VEXO_API int SM2_GenKeyComponent2(void);
VEXO_API int SM2_KeyComponent1Sign(void);
VEXO_API int SM2_KeyComponent2Sign(void);
VEXO_API int SM2_KeyComponent3Sign(void);
VEXO_API int SM2_KeyComponent1Dec(void);
VEXO_API int SM2_KeyComponent2Dec(void);
VEXO_API int SM2_KeyComponent3Dec(void);
VEXO_API int sm3_file(void);

#ifdef __cplusplus
}
#endif

#endif
