/*
 * Turns raw SM2 signatures and ciphertexts, fixed-width fields laid end to end, into DER with
 * OpenSSL's ASN.1 encoder. SecUnit_asn1Encode checks the arguments and picks the step by type;
 * both steps read two numbers from the first 64 bytes through getXYBN and hand them to an OpenSSL
 * object that owns them from then on. The encoder allocates a buffer of its own, which is copied
 * out once its length is known to fit. A step fails with 0 or a negative value, and the entry
 * point makes -1 of either.
 */
#include "security/SecurityUnit.h"

#include <openssl/asn1t.h>
#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/err.h>

#include <array>
#include <cstring>
#include <memory>

#include "infra/Infra3/PrintLog.h"

namespace Quzon::Security {

struct SecUnitSM2CiphertextValue {
    BIGNUM* xCoordinate;
    BIGNUM* yCoordinate;
    ASN1_OCTET_STRING* hash;
    ASN1_OCTET_STRING* ciphertext;
};

namespace {

// The order here is the order in the DER. The two numbers become INTEGERs: leading zero bytes are
// dropped, and one is put in front when the top bit is set. The octet strings keep their exact
// length.
ASN1_SEQUENCE(SecUnitSM2CiphertextValue) =
    {
        ASN1_SIMPLE(SecUnitSM2CiphertextValue, xCoordinate, BIGNUM),
        ASN1_SIMPLE(SecUnitSM2CiphertextValue, yCoordinate, BIGNUM),
        ASN1_SIMPLE(SecUnitSM2CiphertextValue, hash, ASN1_OCTET_STRING),
        ASN1_SIMPLE(SecUnitSM2CiphertextValue, ciphertext, ASN1_OCTET_STRING),
} static_ASN1_SEQUENCE_END(SecUnitSM2CiphertextValue)

        constexpr std::uint32_t kPoint = 64,
                                kHash = 32;

struct ValueFree {
    void operator()(SecUnitSM2CiphertextValue* value) const {
        ASN1_item_free(reinterpret_cast<ASN1_VALUE*>(value), ASN1_ITEM_rptr(SecUnitSM2CiphertextValue));
    }
};
struct SignatureFree {
    void operator()(ECDSA_SIG* signature) const { ECDSA_SIG_free(signature); }
};
// The encoder's buffer comes from OpenSSL's allocator and must go back to it, not to delete.
struct BufferFree {
    void operator()(std::uint8_t* buffer) const { OPENSSL_free(buffer); }
};
using Buffer = std::unique_ptr<std::uint8_t, BufferFree>;

// Whoever reads these logs finds a message by its number: the numbers stay what they are.
#define SECURITY_UNIT_LOG(line, ...)                                                                  \
    Infra::PrintLogConsole(Infra::LogLevel::Error, "SecurityUnit", "Src\\Asn1\\Asn1", __func__, line, \
                           "Unknown", __VA_ARGS__)

// Takes the oldest error off this thread's OpenSSL queue. The array is returned by value, so its
// text lives until the log statement that asked for it has ended.
std::array<char, 512> lastError() {
    std::array<char, 512> text;
    ERR_error_string_n(ERR_get_error(), text.data(), text.size());
    return text;
}

}  // namespace

int getXYBN(const std::uint8_t* data, std::uint32_t inlen, BIGNUM** x, BIGNUM** y) {
    if (x) *x = nullptr;
    if (y) *y = nullptr;
    if (!data || !x || !y || inlen != kPoint) {
        SECURITY_UNIT_LOG(32, "the argument is null or the inLen:%u is wrong!\n", inlen);
        return -1;
    }
    const struct {
        BIGNUM** number;
        int newLine, fillLine;
        const char* fillText;
    } halves[] = {{x, 39, 44, "the publicKey x to BN failed!\n"},
                  {y, 51, 56, "the publicKey y to BN failed!\n"}};
    for (const auto& half : halves) {
        *half.number = BN_new();
        if (!*half.number)
            SECURITY_UNIT_LOG(half.newLine, "the BN_new failed!\n");
        else if (!BN_bin2bn(data, kPoint / 2, *half.number))
            SECURITY_UNIT_LOG(half.fillLine, "%s", half.fillText);
        else {
            data += kPoint / 2;
            continue;
        }
        // BN_free takes null, so this also serves when the first number failed and the second was
        // never made.
        BN_free(*x);
        BN_free(*y);
        *x = *y = nullptr;
        return -1;
    }
    return 0;
}

int sigToASN1(const std::uint8_t* data, std::uint32_t datalen, std::uint8_t* out, std::uint32_t outlen) {
    if (datalen != kPoint) {
        SECURITY_UNIT_LOG(141, "the input datalen:%u invalid.\n", datalen);
        return 0;
    }
    BIGNUM *r = nullptr, *s = nullptr;
    if (getXYBN(data, datalen, &r, &s) != 0) {
        SECURITY_UNIT_LOG(147, "to struct failed!\n");
        return -1;
    }
    // Until ECDSA_SIG_set0 succeeds, r and s belong to this function and are freed by hand;
    // afterwards the signature frees them.
    const std::unique_ptr<ECDSA_SIG, SignatureFree> signature(ECDSA_SIG_new());
    if (!signature || ECDSA_SIG_set0(signature.get(), r, s) != 1) {
        SECURITY_UNIT_LOG(155, "new failed!\n");
        BN_free(r);
        BN_free(s);
        return -1;
    }
    // Given a null pointer, i2d_ECDSA_SIG allocates the buffer itself. When r and s both have the
    // top bit set, each takes 33 bytes after a header of 2, so the whole is 2 + 2 × 35 = 72 bytes;
    // smaller numbers take less.
    std::uint8_t* encoded = nullptr;
    const int length = i2d_ECDSA_SIG(signature.get(), &encoded);
    const Buffer owner(encoded);
    if (length <= 0) {
        SECURITY_UNIT_LOG(168, "to buf failed, the err:%s!\n", lastError().data());
        return length;
    }
    if (static_cast<std::uint32_t>(length) > outlen) {
        SECURITY_UNIT_LOG(173, "the out buf is too short!\n");
        return -1;
    }
    std::memcpy(out, encoded, static_cast<std::size_t>(length));
    return length;
}

int sm2EnDataToASN1(const std::uint8_t* data, std::uint32_t inlen, std::uint8_t* out, std::uint32_t outlen) {
    // This only rules out hopeless sizes; the exact check follows the encoding. The shortest
    // input, 97 bytes, becomes 2 + 35 + 35 + 34 + 3 = 109 when both coordinates have the top bit
    // set.
    if (!data || inlen <= kPoint + kHash || inlen >= outlen) {
        SECURITY_UNIT_LOG(273, "the input data is wrong inlen:%u,outLen:%u.\n", inlen, outlen);
        return -1;
    }
    BIGNUM *x = nullptr, *y = nullptr;
    if (getXYBN(data, kPoint, &x, &y) != 0) {
        SECURITY_UNIT_LOG(279, "to struct failed!\n");
        return -1;
    }
    const std::unique_ptr<SecUnitSM2CiphertextValue, ValueFree> value(
        reinterpret_cast<SecUnitSM2CiphertextValue*>(
            ASN1_item_new(ASN1_ITEM_rptr(SecUnitSM2CiphertextValue))));
    if (!value) {
        SECURITY_UNIT_LOG(287, "new failed!\n");
        BN_free(x);
        BN_free(y);
        return -1;
    }
    // ASN1_item_new has already made numbers for these two fields, which would leak if they were
    // just overwritten. From here on the value owns x and y, so later failures need no BN_free.
    BN_free(value->xCoordinate);
    BN_free(value->yCoordinate);
    value->xCoordinate = x;
    value->yCoordinate = y;
    if (ASN1_OCTET_STRING_set(value->hash, data + kPoint, kHash) != 1) {
        SECURITY_UNIT_LOG(298, "set hash failed:%s!\n", lastError().data());
        return -1;
    }
    if (ASN1_OCTET_STRING_set(value->ciphertext, data + kPoint + kHash,
                              static_cast<int>(inlen - kPoint - kHash)) != 1) {
        SECURITY_UNIT_LOG(305, "set ciphertext failed:%s!\n", lastError().data());
        return -1;
    }
    std::uint8_t* encoded = nullptr;
    const int length = ASN1_item_i2d(reinterpret_cast<ASN1_VALUE*>(value.get()), &encoded,
                                     ASN1_ITEM_rptr(SecUnitSM2CiphertextValue));
    const Buffer owner(encoded);
    if (length <= 0) {
        SECURITY_UNIT_LOG(314, "i2d_ASN1_OCTET_STRING failed, the err:%s!\n", lastError().data());
        return -1;
    }
    if (static_cast<std::uint32_t>(length) > outlen) {
        SECURITY_UNIT_LOG(319, "the outpub buf is too small in len:%u,expectLen:%d failed!\n", outlen,
                          length);
        return -1;
    }
    std::memcpy(out, encoded, static_cast<std::size_t>(length));
    return length;
}

int SecUnit_asn1Encode(const std::uint8_t* data, std::uint32_t inlen, int type, std::uint8_t* out,
                       std::uint32_t outlen) {
    if (!data || !out || inlen == 0 || outlen == 0) {
        SECURITY_UNIT_LOG(359, "the input data is wrong inlen:%u,outlen:%u.\n", inlen, outlen);
        return -1;
    }
    int length = 0;
    if (type == Asn1Type::Signature) {
        length = sigToASN1(data, inlen, out, outlen);
    } else if (type == Asn1Type::Ciphertext) {
        length = sm2EnDataToASN1(data, inlen, out, outlen);
    } else {
        SECURITY_UNIT_LOG(373, "the encode the type:%d is not support.\n", type);
        return -1;
    }
    if (length > 0) return length;
    SECURITY_UNIT_LOG(378, "encode failed.\n");
    return -1;
}

}  // namespace Quzon::Security
