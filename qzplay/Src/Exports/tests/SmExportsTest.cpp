// SM2 and SM3 as callers use them, and against the openssl program both ways.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "qzplay/include/vexo_sm.h"
#include "security/SecurityUnit.h"
#include "security/tests/Hex.h"
#include "testkit/Testkit.h"

namespace {

using testkit::outputOf;
using testkit::quoted;

// Sixteen characters, which is the length passed with it below. The openssl commands get the same
// id, since it goes into the digest that is signed.
constexpr const char* kId = "1234567812345678";

std::uint32_t sizeOf(const Bytes& bytes) { return static_cast<std::uint32_t>(bytes.size()); }

Bytes sm3Of(const Bytes& message) {
    Bytes digest(32);
    sm3(message.data(), sizeOf(message), digest.data());
    return digest;
}

// A fresh pair on the curve that is set at that moment. A failure is recorded by EXPECT, but the
// test that made the object goes on.
struct Keys {
    SM2PublicKeyRecord open;
    SM2PrivateKeyRecord secret;
    Keys() { EXPECT_EQ(SM2_GenerateKeyPair(&open, &secret), 0); }
};

template <typename Record>
Bytes encode(int (*encoder)(const Record*, std::uint8_t*, int*), const Record& record) {
    // 246 bytes hold the longest ciphertext form: two numbers of 2 + 33 bytes, a hash of 2 + 32,
    // data of 3 + 136 and an outer header of 3. The encoder is not told this size; it reports what
    // it used through length, and the rest is cut off.
    Bytes form(246);
    int length = 0;
    EXPECT_EQ(encoder(&record, form.data(), &length), 0);
    form.resize(static_cast<std::size_t>(length));
    return form;
}

template <typename Record>
int decode(int (*decoder)(Record*, const std::uint8_t*, int), const Bytes& form, Record& record) {
    // A form that was cut by resize may still own spare memory behind its end, which would hide a
    // read too far. The copy is allocated for its own size.
    const std::vector<std::uint8_t> own(form);  // one byte too far is caught
    return decoder(&record, own.data(), static_cast<int>(own.size()));
}

// Compares whole records, bytes without meaning included. Callers pass records that start
// uninitialized, so the function that makes a record and the one that decodes it must both set the
// unused bytes alike.
template <typename Record>
bool isSame(const Record& a, const Record& b) {
    return std::memcmp(&a, &b, sizeof(a)) == 0;
}

TEST(SM3, GivesTheDigestsOfTheStandard) {
    EXPECT_EQ(sm3Of(text("abc")), hex("66C7F0F462EEEDD9D1F2D46BDC10E4E24167C4875CF2F7A2297DA02B8F4BA8E0"));
    std::string sixteen;
    // 64 bytes fill one SM3 block exactly, so the padding has to go into a second block.
    for (int i = 0; i < 16; ++i) sixteen += "abcd";
    EXPECT_EQ(sm3Of(text(sixteen)), hex("DEBE9FF92275B8A138604889C18E5A4D6FDB70E5387E5765293DCBA39C0C5732"));
}

TEST(SM3, AgreesWithOpensslHoweverTheMessageIsCut) {
    const testkit::TempFolder folder;
    // Padding takes at least 9 bytes, a marker and an 8-byte length. 55 + 9 = 64 still fits one
    // block while 56 needs another; 119 and 120 are the same edge one block later.
    for (const int length : {0, 1, 55, 56, 63, 64, 65, 119, 120, 1000}) {
        SCOPED_TRACE(length);
        const Bytes message = run(length, length);
        testkit::writeFile(folder / "message", message);
        const Bytes want = outputOf("openssl dgst -sm3 -binary " + quoted(folder / "message"));
        EXPECT_EQ(sm3Of(message), want);
        // Pieces of 63 leave one byte free in a block, 64 match the blocks, and 65 spill one byte
        // over. The empty message skips the loop, so sm3_finish then follows sm3_starts directly.
        for (const std::size_t piece : {1, 63, 64, 65}) {
            SM3Context context;
            ASSERT_EQ(sm3_starts(&context), &context);
            // The last piece is what remains: 1000 bytes in pieces of 64 end with one of 40.
            for (std::size_t at = 0; at < message.size(); at += piece)
                sm3_update(&context, &message[at],
                           static_cast<std::uint32_t>(std::min(piece, message.size() - at)));
            Bytes digest(32);
            EXPECT_EQ(sm3_finish(&context, digest.data()), digest.data());
            EXPECT_EQ(digest, want) << piece;
        }
    }
}

TEST(SM3, MakesTheMacsOfOpenssl) {
    const testkit::TempFolder folder;
    const Bytes message = text("what is protected");
    testkit::writeFile(folder / "message", message);
    // HMAC pads a key of up to one block, 64 bytes, with zeros, but hashes a longer one first, so
    // 64 and 65 take different ways.
    for (const int length : {0, 1, 64, 65}) {
        std::string digits;
        // Two hex digits for each key byte, so that openssl gets the same key as the 0x5A bytes
        // below.
        for (int i = 0; i < length; ++i) digits += "5a";
        Bytes mac(32);
        const Bytes key(static_cast<std::size_t>(length), 0x5A);
        sm3_hmac(key.data(), sizeOf(key), message.data(), sizeOf(message), mac.data());
        EXPECT_EQ(mac, outputOf("openssl mac -binary -digest SM3 -macopt hexkey:" + digits + " -in " +
                                quoted(folder / "message") + " HMAC"))
            << length;
    }
}

TEST(SM3, DerivesAsManyBytesAsAsked) {
    const Bytes secret = text("secret");
    // The expected stream is built by hand: SM3 over the secret followed by a 32-bit big-endian
    // counter that starts at 1. Length 33 takes the whole first digest and one byte of the second.
    const Bytes blocks = sm3Of(secret + hex("00000001")) + sm3Of(secret + hex("00000002"));
    for (const int length : {0, 1, 32, 33, 64}) {
        // One byte more than the longest request, filled with 0xEE, shows that nothing is written
        // past the length asked for; length 0 must leave the buffer as it was.
        Bytes out(65, 0xEE);
        sm3kdf(out.data(), static_cast<std::uint32_t>(length), secret.data(), sizeOf(secret));
        EXPECT_EQ(out, Bytes(blocks.begin(), blocks.begin() + length) +
                           Bytes(static_cast<std::size_t>(65 - length), 0xEE));
    }
}

TEST(SM3, RandomBytesFillWhatWasAskedFor) {
    Bytes first(40), second(40);
    genrandom(first.data(), 40);
    genrandom(second.data(), 40);
    EXPECT_NE(first, second);
    // The last 8 bytes would still be zero if the filling stopped early. Random bytes give that by
    // chance once in 2^64 runs.
    EXPECT_NE(Bytes(first.end() - 8, first.end()), Bytes(8));
}

TEST(SM2, VerifiesTheExampleOfTheStandard) {
    SM2PublicKeyRecord key;
    // 0x42 is 66: a zero byte for unused bits, the 04 that marks an uncompressed point, and two
    // coordinates of 32 bytes.
    ASSERT_EQ(decode(DecodePublicKey,
                     hex("03420004"
                         "09F9DF311E5421A150DD7D161E4BC5C672179FAD1833FC076BB08FF356F35020"
                         "CCEA490CE26775A52DC6EA718CC1AA600AED05FBF35E084A6632F6072DA9AD13"),
                     key),
              0);
    SM2SignatureRecord signature;
    // Both numbers have their top bit set, so DER puts a zero byte before them to keep them
    // positive. Each then has 33 bytes (0x21), and 2 * (2 + 33) = 70 is the outer 0x46.
    ASSERT_EQ(decode(DecodeECCSignature,
                     hex("3046022100"
                         "F5A03B0648D2C4630EEAC513E1BB81A15944DA3827D5B74143AC7EACEEE720B3"
                         "022100"
                         "B1B6AA29DF212FD8763182BC0D421CA1BB9038FD1F7F42D4840B69C485BBC1AA"),
                     signature),
              0);
    Bytes digest(32);
    // The digest covers the id and the public key as well as the message, so the key must be
    // decoded first. Flag 1 below tells SM2_Verify that it gets this finished digest.
    SM2_Sm3Hash("message digest", 14, kId, 16, &key, digest.data());
    EXPECT_EQ(SM2_Verify(1, &key, digest.data(), 32, &signature), 0);
    digest[31] ^= 1;
    EXPECT_EQ(SM2_Verify(1, &key, digest.data(), 32, &signature), SM2_ERROR_SIGNATURE);
}

TEST(SM2, SignaturesAndCiphertextsGoBothWaysWithOpenssl) {
    const testkit::TempFolder folder;
    const Bytes message = text("from 09:14 to 09:17, camera 3");
    testkit::writeFile(folder / "message", message);
    const auto at = [&folder](const char* name) { return quoted(folder / name); };
    for (int round = 0; round < 3; ++round) {
        const Keys keys;
        const Bytes publicForm = encode(EncodePublicKey, keys.open);
        // A DER private key put together by hand. The outer 0x77 is 119: 3 bytes of version, 34 of
        // key, 12 of curve and 2 + 68 of public key. K is 64 bytes wide with the number at its
        // end, hence the upper half of the array.
        testkit::writeFile(folder / "key", hex("30770201010420") +
                                               Bytes(keys.secret.K + 32, keys.secret.K + 64) +
                                               hex("A00A06082A811CCF5501822DA144") + publicForm);
        const Bytes whole = outputOf("openssl pkey -inform DER -in " + at("key") + " -pubout -outform DER");
        // Guards the line below, which would step back past the beginning if openssl had printed
        // nothing.
        ASSERT_GT(whole.size(), publicForm.size());
        // The public key file names the algorithm first and ends with the bit string, which is the
        // 68 bytes that EncodePublicKey makes.
        EXPECT_EQ(Bytes(whole.end() - 68, whole.end()), publicForm);

        const std::string with = " -inkey " + at("key") + " -keyform DER";
        // With -rawin openssl hashes the message itself, together with the id, so a signature
        // passes only if SM2_Sm3Hash arrives at the same digest.
        const std::string hashed =
            with + " -rawin -digest sm3 -pkeyopt distid:" + kId + " -in " + at("message");
        Bytes digest(32);
        SM2_Sm3Hash(message.data(), sizeOf(message), kId, 16, &keys.open, digest.data());

        SM2SignatureRecord signature;
        ASSERT_EQ(decode(DecodeECCSignature, outputOf("openssl pkeyutl -sign" + hashed), signature), 0);
        EXPECT_EQ(SM2_Verify(1, &keys.open, digest.data(), 32, &signature), 0);

        ASSERT_EQ(SM2_Sign(1, &keys.secret, digest.data(), 32, &signature), 0);
        const Bytes raw =
            Bytes(signature.r + 32, signature.r + 64) + Bytes(signature.s + 32, signature.s + 64);
        // The longest form of two 32-byte numbers: 2 + 2 * (2 + 33) = 72. A positive result is the
        // length used, and the rest must be cut off before openssl reads the file.
        Bytes der(72);
        const int length = Quzon::Security::SecUnit_asn1Encode(raw.data(), 64, 0, der.data(), 72);
        ASSERT_GT(length, 0);
        der.resize(static_cast<std::size_t>(length));
        testkit::writeFile(folder / "signature", der);
        const Bytes told = outputOf("openssl pkeyutl -verify -sigfile " + at("signature") + hashed);
        EXPECT_NE(std::string(told.begin(), told.end()).find("Verified Successfully"), std::string::npos);

        SM2CipherRecord cipher;
        // SM2_Decrypt is not told how large the buffer is, so it has to hold the longest message
        // whatever the ciphertext contains.
        Bytes clear(SM2_LONGEST_MESSAGE);
        std::uint32_t clearLength = 0;
        ASSERT_EQ(
            decode(DecodeECCCipher, outputOf("openssl pkeyutl -encrypt -in " + at("message") + with), cipher),
            0);
        ASSERT_EQ(SM2_Decrypt(&keys.secret, &cipher, clear.data(), &clearLength), 0);
        clear.resize(clearLength);
        EXPECT_EQ(clear, message);

        // Encryption draws a random number, so ciphertexts cannot be compared with each other;
        // openssl has to decrypt this one instead.
        ASSERT_EQ(SM2_Encrypt(&keys.open, message.data(), sizeOf(message), &cipher), 0);
        testkit::writeFile(folder / "cipher", encode(EncodeECCCipher, cipher));
        EXPECT_EQ(outputOf("openssl pkeyutl -decrypt -in " + at("cipher") + with), message);
    }
}

// Often enough for numbers that begin with zeros or with a set bit.
TEST(SM2, WhatItMakesComesBackFromItsForms) {
    // A random 32-byte number begins with a zero byte about once in 256 times. Four numbers in
    // each round go through forms of varying length, which makes 1200 in all and some four or five
    // such cases.
    for (std::uint32_t round = 0; round < 300; ++round) {
        const Keys keys;
        SM2PublicKeyRecord open;
        ASSERT_EQ(decode(DecodePublicKey, encode(EncodePublicKey, keys.open), open), 0);
        ASSERT_TRUE(isSame(open, keys.open));

        SM2SignatureRecord made, signature;
        ASSERT_EQ(SM2_Sign(0, &keys.secret, &round, sizeof(round), &made), 0);
        ASSERT_EQ(decode(DecodeECCSignature, encode(EncodeECCSignature, made), signature), 0);
        ASSERT_TRUE(isSame(signature, made));
        // Uses the decoded key and signature, not the ones that were made, so the forms have to
        // carry all that verifying needs.
        ASSERT_EQ(SM2_Verify(0, &open, &round, sizeof(round), &signature), 0);

        // The length runs from 0 to the longest message and starts again: round 136 encrypts 136
        // bytes and round 137 none.
        const Bytes message(round % (SM2_LONGEST_MESSAGE + 1), 0x55);
        SM2CipherRecord hidden, cipher;
        ASSERT_EQ(SM2_Encrypt(&open, message.data(), sizeOf(message), &hidden), 0);
        ASSERT_EQ(decode(DecodeECCCipher, encode(EncodeECCCipher, hidden), cipher), 0);
        ASSERT_TRUE(isSame(cipher, hidden));
        Bytes clear(SM2_LONGEST_MESSAGE);
        std::uint32_t length = 0;
        ASSERT_EQ(SM2_Decrypt(&keys.secret, &hidden, clear.data(), &length), 0);
        clear.resize(length);
        ASSERT_EQ(clear, message);
    }
}

TEST(SM2, TellsWhatIsWrong) {
    const Keys keys;
    const Bytes message(137, 1);
    SM2SignatureRecord signature;
    EXPECT_EQ(SM2_Sign(1, &keys.secret, message.data(), 31, &signature), SM2_ERROR_DIGEST);
    // The length is wrong here as well, so this also fixes the order of the checks: the flag comes
    // before the digest length.
    EXPECT_EQ(SM2_Sign(2, &keys.secret, message.data(), 31, &signature), SM2_ERROR_FLAG);
    EXPECT_EQ(SM2_Verify(2, &keys.open, message.data(), 32, &signature), SM2_ERROR_FLAG);
    // Zero is outside the range from 1 to the order less one that r and s must lie in.
    signature = {};
    EXPECT_EQ(SM2_Verify(1, &keys.open, message.data(), 32, &signature), SM2_ERROR_SIGNATURE);

    SM2CipherRecord cipher, before;
    // A pattern in the record shows that an encryption which is refused leaves its output alone.
    std::memset(&cipher, 0xEE, sizeof(cipher));
    before = cipher;
    SM2PublicKeyRecord elsewhere = keys.open;
    // Changing one bit of y takes the point off the curve.
    elsewhere.y[63] ^= 1;
    EXPECT_EQ(SM2_Encrypt(&elsewhere, message.data(), 1, &cipher), SM2_ERROR_POINT);
    EXPECT_EQ(SM2_Encrypt(&keys.open, message.data(), 137, &cipher), SM2_ERROR_LENGTH);
    EXPECT_TRUE(isSame(cipher, before));

    ASSERT_EQ(SM2_Encrypt(&keys.open, message.data(), 9, &cipher), 0);
    Bytes clear(SM2_LONGEST_MESSAGE);
    std::uint32_t length = 77;
    // Damages a copy, so each failure below comes from one change alone. The buffer and the length
    // are shared, and the checks after the three calls show that none of them wrote there.
    const auto decryptWith = [&](auto damage) {
        SM2CipherRecord damaged = cipher;
        damage(damaged);
        return SM2_Decrypt(&keys.secret, &damaged, clear.data(), &length);
    };
    // A wrong hash shows only after the data has been decrypted, and even then the clear text must
    // not reach the caller's buffer.
    EXPECT_EQ(decryptWith([](SM2CipherRecord& c) { c.hash[0] ^= 1; }), SM2_ERROR_FAILED);
    EXPECT_EQ(decryptWith([](SM2CipherRecord& c) { c.y[63] ^= 1; }), SM2_ERROR_POINT);
    EXPECT_EQ(decryptWith([](SM2CipherRecord& c) { c.L = 137; }), SM2_ERROR_LENGTH);
    EXPECT_EQ(length, 77U);
    EXPECT_EQ(clear, Bytes(SM2_LONGEST_MESSAGE));

    // The last number below the order: one more than this key has no inverse.
    SM2PrivateKeyRecord last{256, {}};
    const Bytes number = hex("FFFFFFFEFFFFFFFFFFFFFFFFFFFFFFFF7203DF6B21C6052B53BBF40939D54122");
    // Goes into the second half of the 64-byte K; the first half stays zero.
    std::copy(number.begin(), number.end(), last.K + 32);
    EXPECT_EQ(SM2_Sign(1, &last, message.data(), 32, &signature), SM2_ERROR_FAILED);
}

TEST(SM2, HashesNothingWhenTheSignerIsHalfKnown) {
    const Keys keys;
    const Bytes untouched(32, 0xEE), id(8192, 'x');
    Bytes digest = untouched;
    // An id without length, a missing key and an id that is too long must each leave the digest as
    // it was, so a caller can tell only by filling it beforehand.
    SM2_Sm3Hash("a", 1, kId, 0, &keys.open, digest.data());
    SM2_Sm3Hash("a", 1, kId, 16, nullptr, digest.data());
    SM2_Sm3HashGall(kId, 16, nullptr, digest.data());
    // The hash takes the length of the id in bits as a 16-bit number: 8192 * 8 = 65536 no longer
    // fits, while 8191 * 8 = 65528 does.
    SM2_Sm3HashGall(id.data(), 8192, &keys.open, digest.data());
    EXPECT_EQ(digest, untouched);
    SM2_Sm3HashGall(id.data(), 8191, &keys.open, digest.data());
    EXPECT_NE(digest, untouched);
    // With neither id nor key the result is the plain SM3 of the message, not a refusal.
    SM2_Sm3Hash("abc", 3, nullptr, 0, nullptr, digest.data());
    EXPECT_EQ(digest, sm3Of(text("abc")));
}

TEST(SM2, ReadsOnlySoundForms) {
    // n33 and high are the same number with and without the leading zero. Without it the top bit
    // makes the number negative in DER.
    const Bytes n32(32, 0x11), n33 = hex("00") + Bytes(32, 0x99), n31(31, 0x11), high(32, 0x99);
    // Writes the length as a single byte, which DER allows up to 127. Longer contents need 0x81
    // before the length and are spelled out below.
    const auto part = [](int tag, const Bytes& content) {
        return Bytes{static_cast<std::uint8_t>(tag), static_cast<std::uint8_t>(content.size())} + content;
    };
    struct Case {
        const char* name;
        Bytes form;
        int want;
    };
    // Numbers of 1, 31 and 33 bytes are read, those of 0 and 34 are not. Sizes that do not add up,
    // such as a byte behind the sequence, give SM2_ERROR_LENGTH, and wrong tags give
    // SM2_ERROR_CONTENT.
    for (const Case& c : {
             Case{"short numbers", part(0x30, part(2, {7}) + part(2, n31)), 0},
             Case{"a number of 33 bytes", part(0x30, part(2, n33) + part(2, Bytes(33, 1))), 0},
             Case{"an empty number", part(0x30, part(2, {}) + part(2, n32)), SM2_ERROR_LENGTH},
             Case{"a number of 34 bytes", part(0x30, part(2, Bytes(34)) + part(2, n32)), SM2_ERROR_LENGTH},
             Case{"a wrong second tag", part(0x30, part(2, n32) + part(4, n32)), SM2_ERROR_CONTENT},
             Case{"a byte behind it", part(0x30, part(2, n32) + part(2, n32)) + hex("00"), SM2_ERROR_LENGTH},
             Case{"no sequence", part(0x31, part(2, n32) + part(2, n32)), SM2_ERROR_CONTENT},
         }) {
        SM2SignatureRecord signature;
        EXPECT_EQ(decode(DecodeECCSignature, c.form, signature), c.want) << c.name;
    }

    const Bytes hash = part(4, n32), data = part(4, {1, 2});
    // Here a number may have up to 64 bytes, and the data may be empty. In the last case 3 * 34
    // bytes, a header of 3 and 137 bytes of data make 242, and three zeros fill up the 245 (0xF5)
    // that the outer length promises.
    for (const Case& c : {
             Case{"short numbers", part(0x30, part(2, {7}) + part(2, n31) + hash + data), 0},
             Case{"64 bytes", part(0x30, part(2, Bytes(64, 1)) + part(2, {7}) + part(4, n32) + part(4, {})),
                  0},
             Case{"65 bytes", part(0x30, part(2, Bytes(65, 1)) + part(2, {7}) + data), SM2_ERROR_LENGTH},
             Case{"x below zero", part(0x30, part(2, high) + part(2, n32) + hash + data), SM2_ERROR_LENGTH},
             Case{"y below zero", part(0x30, part(2, n32) + part(2, high) + hash + data), SM2_ERROR_CONTENT},
             Case{"a needless zero", part(0x30, part(2, hex("00") + n32) + part(2, n32) + hash + data),
                  SM2_ERROR_CONTENT},
             Case{"a short hash", part(0x30, part(2, n32) + part(2, n32) + part(4, n31) + data),
                  SM2_ERROR_LENGTH},
             Case{"too much data",
                  hex("3081F5") + part(2, n32) + part(2, n32) + hash + hex("048189") + Bytes(137) +
                      Bytes(0xF5 - 34 * 3 - 3 - 137),
                  SM2_ERROR_LENGTH},
         }) {
        SM2CipherRecord cipher;
        EXPECT_EQ(decode(DecodeECCCipher, c.form, cipher), c.want) << c.name;
    }

    SM2PublicKeyRecord key;
    // The header promises 66 bytes but 65 follow. The next form has the right size and a wrong
    // tag, and so gets the other error.
    EXPECT_EQ(decode(DecodePublicKey, hex("03420004") + Bytes(63), key), SM2_ERROR_LENGTH);
    EXPECT_EQ(decode(DecodePublicKey, hex("04420004") + Bytes(64), key), SM2_ERROR_CONTENT);
}

// The address sanitizer tells when a decoder reads or writes too far.
TEST(SM2, SurvivesDamagedForms) {
    const Keys keys;
    const Bytes message(SM2_LONGEST_MESSAGE, 3);
    SM2SignatureRecord signature;
    SM2CipherRecord cipher;
    ASSERT_EQ(SM2_Sign(0, &keys.secret, message.data(), 136, &signature), 0);
    ASSERT_EQ(SM2_Encrypt(&keys.open, message.data(), 136, &cipher), 0);
    // A fixed seed gives the same damage in each run, so a failure can be repeated.
    std::minstd_rand random(1);
    for (const Bytes& form : {encode(EncodePublicKey, keys.open), encode(EncodeECCSignature, signature),
                              encode(EncodeECCCipher, cipher)}) {
        // Goes from the empty form through cut ones to twice the full length, where zeros follow
        // the form.
        for (std::size_t length = 0; length < 2 * form.size(); ++length) {
            Bytes damaged = form;
            damaged.resize(length);
            // Damage adds up: the first round decodes the form as cut or extended, and each later
            // one has one more byte overwritten, 19 by the last.
            for (int round = 0; round < 20; ++round) {
                // Records on the heap let the sanitizer see a write past their end. The result is
                // ignored, since a damaged form may still be readable.
                decode(DecodePublicKey, damaged, *std::make_unique<SM2PublicKeyRecord>());
                decode(DecodeECCSignature, damaged, *std::make_unique<SM2SignatureRecord>());
                // make_unique zeroes the record, so L is defined even if the decoder refuses the
                // form and writes nothing.
                const auto read = std::make_unique<SM2CipherRecord>();
                decode(DecodeECCCipher, damaged, *read);
                ASSERT_LE(read->L, 136U);
                // An empty form has no byte to damage, and the remainder by zero would be
                // undefined.
                if (length > 0) damaged[random() % length] = static_cast<std::uint8_t>(random());
            }
        }
    }
}

TEST(SM2, TakesAnotherCurve) {
    // The 256-bit curve that most certificates use.
    const Bytes p = hex("FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFF");
    const Bytes a = hex("FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFC");
    const Bytes b = hex("5AC635D8AA3A93E7B3EBBD55769886BC651D06B0CC53B0F63BCE3C3E27D2604B");
    const Bytes x = hex("6B17D1F2E12C4247F8BCE6E563A440F277037D812DEB33A0F4A13945D898C296");
    const Bytes y = hex("4FE342E2FE1A7F9B8EE7EB4A7C0F9E162BCE33576B315ECECBB6406837BF51F5");
    const Bytes n = hex("FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632551");
    // Must be made before the curve is changed, since keys come from the curve in force.
    const Keys before;
    const Bytes digest(32, 5);
    SM2SignatureRecord signature;
    // Replaces the curve for the calls that follow, not just for one record; the functions below
    // take no curve of their own.
    ASSERT_EQ(SM2_Init_ECCParameter_ex(p.data(), a.data(), b.data(), x.data(), y.data(), n.data()), 0);
    {
        const Keys keys;
        EXPECT_EQ(SM2_Sign(1, &keys.secret, digest.data(), 32, &signature), 0);
        EXPECT_EQ(SM2_Verify(1, &keys.open, digest.data(), 32, &signature), 0);
        // The older key is a point of the other curve, which SM2_Verify reports as a bad signature
        // and not as a bad point.
        EXPECT_EQ(SM2_Verify(1, &before.open, digest.data(), 32, &signature), SM2_ERROR_SIGNATURE);
    }
    // Passing x in place of y gives a base point off the curve. Setting the parameters still
    // succeeds, and the error first shows when signing.
    ASSERT_EQ(SM2_Init_ECCParameter_ex(p.data(), a.data(), b.data(), x.data(), x.data(), n.data()), 0);
    EXPECT_EQ(SM2_Sign(1, &before.secret, digest.data(), 32, &signature), SM2_ERROR_POINT);
    // Puts the standard curve back, which later tests in the same process rely on. The older keys
    // then work again.
    ASSERT_EQ(SM2_Init_ECCParameter(), 0);
    EXPECT_EQ(SM2_Sign(1, &before.secret, digest.data(), 32, &signature), 0);
    EXPECT_EQ(SM2_Verify(1, &before.open, digest.data(), 32, &signature), 0);
}

}  // namespace
