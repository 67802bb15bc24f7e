/*
 * Checks SecUnit_asn1Encode from both sides: the exact DER bytes it writes for fixed-width input,
 * and the refusals, each known by -1, a message on standard output and an output buffer left as it
 * was. Both tests run a table of cases and trace the name or message of the one at hand.
 */
#include "security/SecurityUnit.h"

#include <gtest/gtest.h>

#include <string>

#include "security/tests/Hex.h"

namespace {

using namespace Quzon::Security;

Bytes repeat(int byte, std::size_t count) { return Bytes(count, static_cast<std::uint8_t>(byte)); }

TEST(SecurityUnit, WritesStrictDer) {
    const Bytes low = repeat(0x11, 32), high = repeat(0x80, 32), shortOne = hex("0000") + repeat(0x22, 30);
    const Bytes hash = repeat(0x33, 32);
    struct Case {
        const char* name;
        int type;
        Bytes in, want;
    };
    for (const Case& c : {
             // DER integers are signed, so 0x80 at the front needs a zero byte before it: 2 + 33 +
             // 2 + 32 = 69, the 45 in the head.
             Case{"a number with its first bit set", 0, high + low,
                  hex("3045022100") + high + hex("0220") + low},
             Case{"a number that begins with zeros", 0, shortOne + low,
                  hex("3042021E") + repeat(0x22, 30) + hex("0220") + low},
             Case{"a ciphertext", 1, low + high + hash + hex("55"),
                  hex("306A0220") + low + hex("022100") + high + hex("0420") + hash + hex("040155")},
         }) {
        SCOPED_TRACE(c.name);
        Bytes out(200);
        const int length = SecUnit_asn1Encode(c.in.data(), static_cast<std::uint32_t>(c.in.size()), c.type,
                                              out.data(), static_cast<std::uint32_t>(out.size()));
        ASSERT_EQ(length, static_cast<int>(c.want.size()));
        out.resize(c.want.size());
        EXPECT_EQ(out, c.want);
    }
}

TEST(SecurityUnit, RefusesAndTells) {
    struct Case {
        std::uint32_t inlen;
        int type;
        std::uint32_t outlen;
        const char* told;
    };
    // Longer than any inlen below, and 0x7F needs no zero in front: two numbers take 2 + 34 + 34 =
    // 70 bytes, one more than the 69 offered.
    const Bytes in(200, 0x7F);
    for (const Case& c : {
             Case{0, 0, 72, "the input data is wrong inlen:0,outlen:72."},
             Case{64, 2, 72, "the encode the type:2 is not support."},
             Case{63, 0, 72, "the input datalen:63 invalid."},
             Case{64, 0, 69, "the out buf is too short!"},
             Case{96, 1, 200, "the input data is wrong inlen:96,outLen:200."},
             Case{97, 1, 97, "the input data is wrong inlen:97,outLen:97."},
             Case{97, 1, 98, "the outpub buf is too small in len:98,expectLen:107 failed!"},
         }) {
        SCOPED_TRACE(c.told);
        Bytes out(c.outlen, 0xEE);
        testing::internal::CaptureStdout();
        EXPECT_EQ(SecUnit_asn1Encode(in.data(), c.inlen, c.type, out.data(), c.outlen), -1);
        EXPECT_NE(testing::internal::GetCapturedStdout().find(c.told), std::string::npos);
        // A refusal must come before the first byte is written.
        EXPECT_EQ(out, Bytes(c.outlen, 0xEE));
    }
}

}  // namespace
