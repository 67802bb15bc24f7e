/*
 * Checks how CStreamKeyRing picks the key for an encrypted frame, with one known text under SM4. A
 * caller's key unwraps the key that the frame or the stream brings, and that one decrypts the
 * text. The helper Keys builds such frames; each test changes the ring step by step, so the order
 * of its lines matters.
 */
#include "security/StreamKeyRing.h"

#include <gtest/gtest.h>

#include <string>

#include "security/tests/Hex.h"

namespace {

using Quzon::StreamParser::CStreamKeyRing;

// Made with the openssl program: -sm4-ecb -nopad for the wrapped key, -sm4-ofb for the text.
const Bytes kCallersKey = hex("000102030405060708090A0B0C0D0E0F");
const Bytes kWrapped = hex("A73851AA4341E968C71DD8A3A0C8497C");
// 17 bytes, one more than a block of SM4, so a partial block is covered too.
const Bytes kSecret = hex("B5E9EF107AA46538327A5F2FA87AA8B3A7");
const Bytes kClear = text("Seventeen letters");

struct Keys : CStreamKeyRing {
    bool add(const Bytes& key, const std::string& id) {
        return AddKey({key.data(), static_cast<int>(key.size()),
                       reinterpret_cast<const std::uint8_t*>(id.data()), static_cast<int>(id.size()),
                       nullptr});
    }
    // The text that comes out for a frame that names this key.
    Bytes decrypt(const std::string& id, int method = 10) const {
        SP_ENCRYPTION frame;
        frame.method = method;
        std::ranges::copy(id, frame.keyId.begin());
        std::ranges::copy(kWrapped, frame.key.begin());
        std::ranges::copy(run(0x20, 16), frame.vector.begin());
        Bytes region = kSecret;
        const bool isDecrypted = DecryptFrame(frame, region);
        // True means that the bytes changed, not that the key was right: a wrong key gives true
        // and garbage.
        EXPECT_EQ(isDecrypted, region != kSecret);
        return region;
    }
};

TEST(StreamKeyRing, FindsTheKeyThatAFrameNames) {
    const Bytes other = run(50, 16);
    Keys keys;
    EXPECT_EQ(keys.decrypt("camera"), kSecret);
    EXPECT_FALSE(keys.add(run(0, 15), "camera"));
    // The key with an empty id serves each frame whose id has none of its own.
    EXPECT_TRUE(keys.add(kCallersKey, ""));
    EXPECT_EQ(keys.decrypt("camera"), kClear);
    EXPECT_EQ(keys.decrypt("camera", 12), kClear);
    EXPECT_EQ(keys.decrypt("camera", 11), kSecret);
    EXPECT_EQ(keys.decrypt("camera", 13), kSecret);
    EXPECT_TRUE(keys.add(other, "camera"));
    EXPECT_NE(keys.decrypt("camera"), kClear);
    EXPECT_EQ(keys.decrypt("camera 2"), kClear);
    // The same id again replaces its key, and of the 32 bytes only the first 16 count.
    EXPECT_TRUE(keys.add(kCallersKey + Bytes(16, 9), "camera"));
    EXPECT_EQ(keys.decrypt("camera"), kClear);
}

TEST(StreamKeyRing, KeepsTenKeys) {
    Keys keys;
    for (int i = 0; i < 10; ++i) keys.add(kCallersKey, std::to_string(i));
    // A known id takes no new place, so "0" is still there; the eleventh id, "10", then pushes it
    // out.
    keys.add(kCallersKey, "9");
    EXPECT_EQ(keys.decrypt("0"), kClear);
    keys.add(kCallersKey, "10");
    EXPECT_EQ(keys.decrypt("0"), kSecret);
    EXPECT_EQ(keys.decrypt("1"), kClear);
}

TEST(StreamKeyRing, AKeyInTheStreamTakesThePlaceOfThoseInFrames) {
    Keys keys;
    keys.add(kCallersKey, "owner");
    // 15 bytes are too few for a key and change nothing: the key in the frame still counts.
    keys.SetStreamKey(run(0, 15), text("owner"));
    EXPECT_EQ(keys.decrypt("owner"), kClear);
    // From here on the id given with the stream key, not the frame's, picks the caller's key, so
    // "somebody" is decrypted too.
    keys.SetStreamKey(kWrapped + Bytes(16), text("owner"));
    EXPECT_EQ(keys.decrypt("somebody"), kClear);
    keys.SetStreamKey(run(0, 16), text("owner"));
    EXPECT_NE(keys.decrypt("owner"), kClear);
}

}  // namespace
