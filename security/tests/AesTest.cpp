#include "security/Aes.h"

#include <gtest/gtest.h>

#include "security/SPAes.h"
#include "security/tests/EncryptedFrame.h"

using Quzon::StreamParser::CSPAes;

namespace {

TEST(Aes, TurnsThePublishedVectorsBothWays) {
    struct Case {
        const char* name;
        Bytes key, clear, cipher;
    };
    const Bytes fips = hex("00112233445566778899aabbccddeeff");
    for (const Case& c : {
             Case{"FIPS 197, 128 bits", run(0, 16), fips, hex("69c4e0d86a7b0430d8cdb78070b4c55a")},
             Case{"FIPS 197, 192 bits", run(0, 24), fips, hex("dda97ca4864cdfe06eaf70a0ec0d7191")},
             Case{"FIPS 197, 256 bits", run(0, 32), fips, hex("8ea2b7ca516745bfeafc49904b496089")},
             // openssl enc -aes-256-ecb -nopad; the last 8 bytes are no whole block
             Case{"openssl enc", run(0, 32), kText,
                  hex("42eb7afe94e4477d52bfa54857b99efd71daf5b447ebac37dea954bb52df5761")},
         }) {
        SCOPED_TRACE(c.name);
        CSPAes aes;
        ASSERT_TRUE(aes.SetKey(c.key.data(), static_cast<int>(c.key.size())));
        Bytes out(c.cipher.size());
        std::size_t length = out.size();
        EXPECT_TRUE(aes.Encrypt(c.clear.data(), c.clear.size(), out.data(), &length));
        EXPECT_EQ(length, c.cipher.size());
        EXPECT_EQ(out, c.cipher);
        EXPECT_TRUE(aes.Decrypt(out.data(), out.size(), out.data(), &length));  // in place
        EXPECT_EQ(out, Bytes(c.clear.begin(), c.clear.begin() + static_cast<std::ptrdiff_t>(out.size())));
    }
}

TEST(Aes, StreamsMatchOpensslEnc) {
    const Bytes key = run(0, 32), vector = run(0xa0, 16);
    Bytes out = kText;
    EXPECT_TRUE(Quzon::Security::Aes256Ofb(key.data(), vector.data(), out.data(), out.data(), out.size()));
    EXPECT_EQ(out, hex("9af073890f981e747b2e9ba57f638d9417bcc2ad2416684d464bbb22e0cdb2150496fc4b2a976bbf"));

    const Bytes chained = hex("a175e094b38317ca74949eab1bb7478ca88b878851444b9c6762226e29072caf");
    Bytes clear(32);
    EXPECT_TRUE(Quzon::Security::Aes256CbcDecrypt(key.data(), vector.data(), chained.data(), clear.data(),
                                                  clear.size()));
    EXPECT_EQ(clear, Bytes(kText.begin(), kText.begin() + 32));
    EXPECT_FALSE(
        Quzon::Security::Aes256CbcDecrypt(key.data(), vector.data(), chained.data(), clear.data(), 31));
}

TEST(Aes, RefusedKeysTakeTheOldOneAlongUnlessTheyCannotBeKeys) {
    struct Case {
        int length;
        bool set, hasKey;
    };
    const Bytes key(100, 7);
    for (const Case& c : {Case{16, true, true}, Case{24, true, true}, Case{32, true, true},
                          Case{20, false, false}, Case{1, false, false}, Case{15, false, true},
                          Case{0, false, true}, Case{-16, false, true}, Case{64, false, true}}) {
        SCOPED_TRACE(c.length);
        CSPAes aes;
        ASSERT_TRUE(aes.SetKey(key.data(), 32));
        EXPECT_EQ(aes.SetKey(key.data(), c.length), c.set);
        EXPECT_EQ(aes.HasKey(), c.hasKey);
    }
}

TEST(Aes, WritesNothingBeyondTheRoomGiven) {
    CSPAes aes;
    std::size_t room = 16;
    Bytes out(32);
    EXPECT_FALSE(aes.Decrypt(kText.data(), 16, out.data(), &room)) << "no key yet";
    ASSERT_TRUE(aes.SetKey(run(0, 16).data(), 16));
    room = 31;
    EXPECT_FALSE(aes.Encrypt(kText.data(), 32, out.data(), &room));
    EXPECT_FALSE(aes.Decrypt(kText.data(), 32, out.data(), &room));
    EXPECT_EQ(out, Bytes(32));
    EXPECT_FALSE(aes.Encrypt(kText.data(), 8, out.data(), &room));
    EXPECT_TRUE(aes.Decrypt(kText.data(), 8, out.data(), &room));
    EXPECT_EQ(room, 0u);
}

}  // namespace
