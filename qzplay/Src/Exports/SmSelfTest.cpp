// One round through all of SM2, for programs that want to know whether it works on this machine.

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string>

#include "qzplay/include/vexo_sm.h"

namespace {

// Hands the result back unchanged, so a step can print its text and leave the test in one
// statement.
int fail(const char* text, int result) {
    std::fputs(text, stdout);
    return result;
}

// Whether a record is the same after it was encoded and decoded.
template <typename Record>
bool comesBack(const Record& record, int (*encode)(const Record*, std::uint8_t*, int*),
               int (*decode)(Record*, const std::uint8_t*, int)) {
    // The encoders are not told this size, so it must hold the longest of the three forms. A
    // larger SM2_LONGEST_MESSAGE makes the encoded cipher longer and may call for more room.
    std::array<std::uint8_t, 256> form;
    int length = 0;
    Record read;
    // The order matters: decoding uses the length that encoding stored, and the comparison reads
    // what decoding filled in. memcmp covers the whole record, so a decoder has to set all of it.
    return encode(&record, form.data(), &length) == 0 && decode(&read, form.data(), length) == 0 &&
           std::memcmp(&read, &record, sizeof(record)) == 0;
}

}  // namespace

int SM2_Test(void) {
    SM2PublicKeyRecord publicKey;
    SM2PrivateKeyRecord privateKey;
    // Sets the recommended curve for later calls as well. A program with its own curve must set
    // that again after the test.
    if (const int result = SM2_Init_ECCParameter()) return fail("SM2_Init_ECCParameter Error\n", result);
    if (const int result = SM2_GenerateKeyPair(&publicKey, &privateKey))
        return fail("SM2_GenerateKeyPair Error\n", result);
    if (!comesBack(publicKey, EncodePublicKey, DecodePublicKey))
        return fail("encode decode public error\n", SM2_ERROR_CONTENT);

    const std::string toSign(SM2_LONGEST_MESSAGE, '0');
    SM2SignatureRecord signature;
    // Flag 0 sends the message through SM3 first, so this step covers the hash too; SM2_Verify
    // must get the same flag.
    if (const int result = SM2_Sign(0, &privateKey, toSign.data(), SM2_LONGEST_MESSAGE, &signature))
        return fail("SM2_Sign Error\n", result);
    if (!comesBack(signature, EncodeECCSignature, DecodeECCSignature))
        return fail("encode decode signature error\n", SM2_ERROR_CONTENT);
    if (const int result = SM2_Verify(0, &publicKey, toSign.data(), SM2_LONGEST_MESSAGE, &signature))
        return fail("SM2_Verify Error\n", result);

    const std::string toHide(SM2_LONGEST_MESSAGE, '1');
    SM2CipherRecord cipher;
    if (const int result = SM2_Encrypt(&publicKey, toHide.data(), SM2_LONGEST_MESSAGE, &cipher))
        return fail("SM2_Encrytp Error\n", result);
    if (!comesBack(cipher, EncodeECCCipher, DecodeECCCipher))
        return fail("encode decode cipher error\n", SM2_ERROR_CONTENT);
    // Sized beforehand because SM2_Decrypt writes through a bare pointer.
    std::string found(SM2_LONGEST_MESSAGE, '\0');
    std::uint32_t length = 0;
    if (const int result = SM2_Decrypt(&privateKey, &cipher, found.data(), &length))
        return fail("SM2_Decrypt Error\n", result);
    // The length is compared as well, since found has its full size whatever was decrypted.
    if (length != SM2_LONGEST_MESSAGE || found != toHide) return fail("SM2_Decrypt Data Error\n", 1);

    std::printf("test sm2 loop = %d\n", 0);
    return 0;
}
