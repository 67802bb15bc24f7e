// Frames of every encryption method that the system knows, with right and wrong keys.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>

#include "security/SPDecrypt.h"
#include "security/SecurityKey.h"
#include "security/tests/EncryptedFrame.h"

using Quzon::StreamParser::CSPDecrypt;

namespace {

// ---- the port's security key

class SecurityKeyTest : public ::testing::Test {
protected:
    // openssl enc -aes-128-ecb -nopad, behind two clear bytes and before eight
    Bytes payload = [] {
        Bytes bytes = text("..");
        const Bytes cipher = hex("e19eb706b6d06778bf677f8f18f98ce3b7e6f76b6513f8c900631ffc2f3442ae");
        bytes.insert(bytes.end(), cipher.begin(), cipher.end());
        bytes.insert(bytes.end(), kText.begin() + 32, kText.end());
        return bytes;
    }();
    qzplay::SecurityKey key;
    const Bytes right = text("0123456789abcdef");
};

TEST_F(SecurityKeyTest, DecryptsTheWholeBlocksOfTheRegion) {
    SP_FRAME_INFO frame = frameOver(payload, 1, 2, 40);
    EXPECT_EQ(key.Decrypt(frame), -1) << "no key";
    ASSERT_TRUE(key.Set(right.data(), 16));
    EXPECT_TRUE(key.Set(right.data(), 12)) << "for the demultiplexer alone";
    EXPECT_EQ(key.Decrypt(frame), 1);
    EXPECT_EQ(Bytes(payload.begin() + 2, payload.end()), kText);
    EXPECT_EQ(key.Decrypt(frame), 0) << "decrypted already";
}

TEST_F(SecurityKeyTest, FramesTellTheirKey) {
    SP_FRAME_INFO frame = frameOver(payload, 1, 2, 32);
    frame.encryption.hasKeyCheck = true;
    frame.encryption.keyCheck = 0x9a30f847;
    frame.encryption.keySalt = {5, 6};
    const Bytes before = payload;
    ASSERT_TRUE(key.Set(text("fedcba9876543210").data(), 16));
    EXPECT_EQ(key.Decrypt(frame), -2);
    EXPECT_EQ(payload, before);
    ASSERT_TRUE(key.Set(right.data(), 16));
    EXPECT_EQ(key.Decrypt(frame), 1);
}

TEST_F(SecurityKeyTest, RegionsOutsideThePayloadAreRefused) {
    ASSERT_TRUE(key.Set(right.data(), 16));
    const Bytes before = payload;
    struct Case {
        std::uint32_t offset, length;
        int result;
    };
    for (const Case& c : {Case{10, 32, 1}, Case{11, 32, -1}, Case{0xFFFFFFF0, 32, -1},
                          Case{16, 0xFFFFFFF0, -1}, Case{42, 0, 1}, Case{0, 15, 1}}) {
        SCOPED_TRACE(std::to_string(c.offset) + "+" + std::to_string(c.length));
        payload = before;
        SP_FRAME_INFO frame = frameOver(payload, 1, c.offset, c.length);
        EXPECT_EQ(key.Decrypt(frame), c.result);
        EXPECT_EQ(payload == before, c.length != 32 || c.result < 0);
    }
}

TEST_F(SecurityKeyTest, KeysMayComeWhileFramesAreDecrypted) {
    ASSERT_TRUE(key.Set(right.data(), 16));
    const Bytes before = payload;
    std::thread caller([this] {
        for (int i = 0; i < 300; ++i) key.Set(right.data(), 16);
    });
    for (int i = 0; i < 300; ++i) {
        payload = before;
        SP_FRAME_INFO frame = frameOver(payload, 1, 2, 32);
        EXPECT_EQ(key.Decrypt(frame), 1);
        EXPECT_EQ(Bytes(payload.begin() + 2, payload.end()), kText);
    }
    caller.join();
}

// ---- keys of the stream and of the caller

constexpr std::uint16_t kCheckOfRecord = 0x857e;  // key id 11…11, key 00…1f
constexpr std::uint16_t kCheckOfSecret = 0x26e1;  // no key id, SHA-256 of "secret"

Bytes keyRecord(int id, const Bytes& key) {
    Bytes record(1, 1);
    record.resize(17, static_cast<std::uint8_t>(id));
    record.insert(record.end(), key.begin(), key.end());
    return record;
}

struct Protected {
    Bytes bytes;
    SP_FRAME_INFO frame;

    Protected(int method, int keyId, std::uint16_t check, const char* cipher) : bytes(hex(cipher)) {
        frame.encryption.method = method;
        frame.encryption.checkValue = check;
        std::fill_n(frame.encryption.keyId.begin(), 16, static_cast<std::uint8_t>(keyId));
        for (std::size_t i = 0; i < 16; ++i) frame.encryption.vector[i] = static_cast<std::uint8_t>(0xa0 + i);
    }
    // What Decrypt makes of it; unchanged bytes when it refuses.
    Bytes with(const CSPDecrypt& keys) {
        Bytes out = bytes;
        const bool done = keys.Decrypt(frame, bytes.data(), static_cast<int>(bytes.size()), out.data());
        EXPECT_EQ(done, out != bytes);
        return out;
    }
};

// openssl enc -aes-256-ofb under the two keys
Protected underRecord(int method) {
    return {method, 0x11, kCheckOfRecord,
            "9af073890f981e747b2e9ba57f638d9417bcc2ad2416684d464bbb22e0cdb2150496fc4b2a976bbf"};
}
Protected underSecret() {
    return {8, 0, kCheckOfSecret,
            "14bd312022d2fb12ad1999b4b12dea562256a128bb41064dd81af84e253e3a704534985ec2b731c7"};
}

bool passphrase(CSPDecrypt& keys, const std::string& text) {
    return keys.SetKey(8, text.data(), static_cast<int>(text.size()));
}

TEST(FrameDecryptor, FindsTheKeyThatTheFrameNames) {
    CSPDecrypt keys;
    EXPECT_FALSE(keys.HasKey());
    Bytes records = keyRecord(0x33, run(9, 32));
    const Bytes right = keyRecord(0x11, run(0, 32));
    records.insert(records.end(), right.begin(), right.end());
    ASSERT_TRUE(keys.SetKey(8, records.data(), 98));
    EXPECT_TRUE(keys.HasKey());
    EXPECT_EQ(underRecord(8).with(keys), kText);

    // One byte less is a passphrase, and nobody's key id.
    CSPDecrypt other;
    ASSERT_TRUE(other.SetKey(8, records.data(), 97));
    EXPECT_NE(underRecord(8).with(other), kText);
    for (const int length : {0, -49}) EXPECT_FALSE(other.SetKey(8, records.data(), length));
    EXPECT_FALSE(other.SetKey(1, records.data(), 98));
}

TEST(FrameDecryptor, TheRightPassphraseWorksAfterWrongOnes) {
    struct Case {
        int wrongOnes;
        bool stillKnown;
    };
    CSPDecrypt keys;
    int given = 0;
    for (const Case& c : {Case{1, false}, Case{8, true}, Case{10, false}}) {  // ten keys are remembered
        SCOPED_TRACE(c.wrongOnes);
        for (int i = 0; i < c.wrongOnes; ++i)
            ASSERT_TRUE(passphrase(keys, "wrong " + std::to_string(++given)));
        EXPECT_EQ(underSecret().with(keys) == kText, c.stillKnown);
        ASSERT_TRUE(passphrase(keys, "secret"));
        EXPECT_EQ(underSecret().with(keys), kText);
    }
}

TEST(FrameDecryptor, CallerKeysUnwrapStreamKeys) {
    struct Case {
        const char* name;
        int unwrapMode;
        const char* wrapped;
    };
    for (const Case& c :
         {Case{"ofb", 0, "964cfa3f2f4b06f6ceb943426411407b10a84fb33e325b3e9aa8598b15b0a744"},
          Case{"cbc", 1, "9ffc61294b0c7b75361981e19660d8001fcdc7cb73117de82447e584b78d9215"}}) {
        SCOPED_TRACE(c.name);
        const Bytes wrapped = hex(c.wrapped), owner = text("recorder 7"), right(32, 0x77), wrong(32, 0x78);
        Quzon::StreamParser::SP_KEY_RECORD record;
        record.key = wrapped.data();
        record.keyLength = 32;
        record.keyId.fill(0x11);
        record.unwrapMode = c.unwrapMode;
        record.ownerId = owner.data();
        record.ownerIdLength = static_cast<int>(owner.size());
        CSPDecrypt keys;
        EXPECT_FALSE(keys.AddKeyRecord(record)) << "no vector";
        record.vector.fill(0x22);
        ASSERT_TRUE(keys.AddKeyRecord(record));

        EXPECT_NE(underRecord(9).with(keys), kText) << "no caller key";
        ASSERT_TRUE(keys.AddKey(wrong.data(), 32, owner.data(), 10));
        EXPECT_NE(underRecord(9).with(keys), kText);
        ASSERT_TRUE(keys.AddKey(right.data(), 32, owner.data(), 10));
        EXPECT_EQ(underRecord(9).with(keys), kText);
        EXPECT_NE(underRecord(8).with(keys), kText) << "the wrapped key is no frame key";

        ASSERT_TRUE(keys.AddKey(wrong.data(), 32, nullptr, 0));
        keys.SetDecryptMode(1);
        EXPECT_NE(underRecord(9).with(keys), kText);
        ASSERT_TRUE(keys.AddKey(right.data(), 32, nullptr, 0));
        EXPECT_EQ(underRecord(9).with(keys), kText);
        keys.SetDecryptMode(2);
        keys.SetDecryptMode(1);
        EXPECT_NE(underRecord(9).with(keys), kText) << "an unknown mode stays";
    }
}

}  // namespace
