/*
 * Registers a decryption hook that inverts bytes, and checks which frames HookDecryptor hands to
 * it. The hook is registered first, then frames go through Decrypt, and leaving the scope must
 * release what was opened. A counter shared by the hook's functions shows when that happens.
 */
#include "qzplay/Src/PlayGraph/HookDecryptor.h"

#include <gtest/gtest.h>

#include "security/tests/EncryptedFrame.h"

namespace {

// Its address also serves as the handle, so the hook can tell that it gets back what it gave out.
int opened = 0;

DecryptHook invert(int (*type)()) {
    DecryptHook hook;
    hook.Type = type;
    hook.Initialise = [] { return 1; };
    hook.Release = [] { --opened; };
    hook.Open = []() -> void* {
        ++opened;
        return &opened;
    };
    // Shortens the payload by one byte, so the test can see that the new length reaches the frame:
    // 40 becomes 39.
    hook.Decrypt = [](void* handle, unsigned char* payload, int* length, int offset, int encrypted) {
        EXPECT_EQ(handle, &opened);
        for (int i = offset; i < offset + encrypted; ++i) payload[i] ^= 0xFF;
        *length -= 1;
        return 1;
    };
    hook.Close = [](void* handle) { EXPECT_EQ(handle, &opened); };
    return hook;
}

TEST(DecryptHook, ServesFramesOfItsMethod) {
    const DecryptHook low = invert([] { return 3; });
    EXPECT_FALSE(qzplay::RegisterDecryptHook(&low));
    const DecryptHook hook = invert([] { return 20; });
    ASSERT_TRUE(qzplay::RegisterDecryptHook(&hook));

    Bytes payload = kText;
    SP_FRAME_INFO frame = frameOver(payload, 20, 4, 3);
    // 4 + 37 = 41 reaches one byte past the payload of 40, so the hook mustn't be called.
    SP_FRAME_INFO outside = frameOver(payload, 20, 4, 37);
    SP_FRAME_INFO unknown = frameOver(payload, 21, 4, 3);
    {
        qzplay::HookDecryptor hooks;
        EXPECT_LE(hooks.Decrypt(unknown), 0);
        EXPECT_LE(hooks.Decrypt(outside), 0);
        EXPECT_EQ(payload, kText);
        // Neither refused frame has opened a handle. The first one that fits does, and the second
        // uses the same.
        EXPECT_EQ(opened, 0);
        EXPECT_GT(hooks.Decrypt(frame), 0);
        EXPECT_EQ(frame.payloadLength, 39);
        EXPECT_EQ(payload[4], static_cast<std::uint8_t>(kText[4] ^ 0xFF));
        EXPECT_EQ(payload[7], kText[7]);
        EXPECT_GT(hooks.Decrypt(frame), 0);
        EXPECT_EQ(opened, 1);
    }
    EXPECT_EQ(opened, 0);
}

}  // namespace
