// Records whose frames carry SM4-encrypted payloads, from the file to the pictures.

#include <gtest/gtest.h>

#include <array>
#include <string>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/PlayGraph/HookDecryptor.h"
#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"
#include "security/EvpCipher.h"
#include "security/tests/Hex.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using namespace Quzon;
using Sums = GraphPlayer::Sums;

// Makes encrypted copies of a clear record, plays them and compares the sums of the pictures with
// those of the clear stream. encryptRecord() gives each frame its own key and vector, wraps that
// key with a caller's key and puts it into an extension from recordOf(); sm4() does both
// encryptions in place on its copy of the data, and an empty vector means none. play() hands the
// callers' keys to the graph before it opens the file. For one mode the payload is only inverted,
// and a registered hook turns it back.
Bytes sm4(const EVP_CIPHER* kind, const Bytes& key, const Bytes& vector, Bytes data) {
    const auto cipher = Security::startCipher(kind, key.data(), vector.empty() ? nullptr : vector.data(),
                                              Security::Direction::Encrypt);
    EXPECT_TRUE(cipher && Security::runCipher(cipher.get(), data.data(), data.data(), data.size()));
    return data;
}

// SM4 takes 16 bytes of `key`, so of a longer one only the first 16 wrap the frame keys. `id` goes
// into the record and to the player; it may be empty, but has room for 20 bytes at most.
struct CallersKey {
    Bytes key;
    std::string id;
};

// The modes of a 0xB6 record: methods 10 to 13 in another order.
enum Mode : std::uint8_t { Sm4 = 1, Sm4Too = 2, ForHook = 3, Unknown = 4 };

// Only its address is used, as a handle that isn't null.
int hookHandle;

// The vector fills bytes 27 to 42, the id 44 to 63 and the wrapped key 64 to 79; what isn't set
// stays zero. Lengths aren't checked: a longer id would run into the key, which is copied last.
Bytes recordOf(Mode mode, std::size_t payload, const Bytes& wrapped, const std::string& id,
               const Bytes& vector) {
    Bytes record(80);
    record[0] = 0xB6;
    record[1] = 80;
    record[2] = mode;
    // Three bytes, the lowest first: a payload of 70000 bytes, 0x011170, is written as 70 11 01.
    for (int i = 0; i < 3; ++i) record[6 + i] = static_cast<std::uint8_t>(payload >> (8 * i));
    std::ranges::copy(vector, record.begin() + 27);
    record[43] = mode;
    std::ranges::copy(id, record.begin() + 44);
    std::ranges::copy(wrapped, record.begin() + 64);
    return record;
}

// The clear record with all its payloads encrypted, under the callers' keys in turn.
void encryptRecord(const std::filesystem::path& file, Mode mode, const std::vector<CallersKey>& keys) {
    const Bytes clear = testkit::readFile(testkit::clip("plain.zav"));
    Bytes out;
    const auto append = [&out](const auto& bytes) { out.insert(out.end(), bytes.begin(), bytes.end()); };
    for (std::size_t at = 0, number = 0; at < clear.size(); ++number) {
        // The total spans header, extension, payload and trailer, so it also leads to the next
        // frame.
        const std::size_t length = Infra::getLe<std::uint32_t>(&clear[at + Qzav::At::TotalLength]);
        const std::size_t extension = clear[at + Qzav::At::ExtensionLength];
        const auto begin = clear.begin() + static_cast<std::ptrdiff_t>(at);
        const auto payloadAt = begin + static_cast<std::ptrdiff_t>(Qzav::kHeaderSize + extension);
        Bytes payload(payloadAt, begin + static_cast<std::ptrdiff_t>(length - Qzav::kTrailerSize));
        Bytes head(begin, payloadAt);
        at += length;

        // With two keys, even frames take the first and odd ones the second, so the player has to
        // change keys at every frame.
        const CallersKey& callers = keys[number % keys.size()];
        const Bytes frameKey = run(static_cast<int>(number), 16),
                    vector = run(3 * static_cast<int>(number), 16);
        const Bytes wrapped = sm4(EVP_sm4_ecb(), callers.key, {}, frameKey);
        // Only the extension grows, by the 80 bytes of recordOf(), as neither OFB nor the
        // inversion changes the length of a payload. The extension's length is one byte, so the
        // clear one may have 175 at most.
        const auto total = static_cast<std::uint32_t>(length + 80);
        Infra::putLe(&head[Qzav::At::TotalLength], total);
        head[Qzav::At::ExtensionLength] = static_cast<std::uint8_t>(extension + 80);
        // The sum comes after both lengths, since it is made from the header that holds them.
        head[Qzav::At::HeaderSum] = Qzav::headerSum(head.data());
        append(head);
        append(recordOf(mode, payload.size(), wrapped, callers.id, vector));
        // Frames of the unknown mode are encrypted like the others, so that nothing but their mode
        // can keep them from playing.
        if (mode == ForHook)
            for (std::uint8_t& byte : payload) byte ^= 0xFF;
        else
            payload = sm4(EVP_sm4_ofb(), frameKey, vector, payload);
        append(payload);
        append(Qzav::kTrailerMagic);
        // The trailer repeats the new total after its magic.
        out.resize(out.size() + 4);
        Infra::putLe(&out[out.size() - 4], total);
    }
    testkit::writeFile(file, out);
}

Sums play(const std::filesystem::path& file, const std::vector<CallersKey>& keys) {
    GraphPlayer player;
    for (const CallersKey& key : keys) {
        // The parameter points into `keys`, which the caller holds until play() returns.
        const VEXO_DECRYPT_PARAM param{key.key.data(), static_cast<int>(key.key.size()),
                                       reinterpret_cast<const unsigned char*>(key.id.data()),
                                       static_cast<int>(key.id.size()), nullptr};
        EXPECT_EQ(player.graph.Get<CPlayKeys>().SetSecurityKeyEx(4, &param, VEXO_DECRYPT_PARAM_LENGTH), 1);
    }
    player.open(file);
    player.play();
    EXPECT_TRUE(player.waitForEnd());
    return player.take();
}

TEST(Sm4Record, PlaysWithItsKeysAlone) {
    // The first id has exactly 20 letters and so reaches up to the wrapped key, with no zero
    // between them.
    const CallersKey one{run(100, 16), "twenty letters long."}, two{run(50, 32), "two"}, any{run(50, 16), ""};
    const Sums all = testkit::pictureSums(testkit::clip("plain.h264"));
    // The first case gives the keys in the other order, so their ids have to choose. In the second
    // no id given is that of the record, which leaves the key without one. Where a case doesn't
    // play, no picture at all may come, not even a garbled one.
    const struct {
        const char* name;
        Mode mode;
        std::vector<CallersKey> of, given;
        bool plays;
    } cases[] = {
        {"two keys in turn", Sm4, {one, two}, {two, one}, true},
        {"the other method, a key without an id", Sm4Too, {two}, {one, any}, true},
        {"no key", Sm4, {one}, {}, false},
        {"the key of others", Sm4, {one}, {two}, false},
        {"another cipher", Unknown, {one}, {one}, false},
    };
    const testkit::TempFolder folder;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        encryptRecord(folder / "record.zav", c.mode, c.of);
        EXPECT_EQ(play(folder / "record.zav", c.given), c.plays ? all : Sums{});
    }
}

// A caller who knows the other cipher gets its frames as they were recorded.
TEST(Sm4Record, LeavesOtherCiphersToAHook) {
    DecryptHook hook{};
    hook.Type = [] { return 11; };
    hook.Initialise = [] { return 1; };
    hook.Release = [] {};
    hook.Open = []() -> void* { return &hookHandle; };
    hook.Close = [](void*) {};
    // The same inversion as in encryptRecord(), which undoes itself, and only from `offset` on for
    // `length` bytes.
    hook.Decrypt = [](void*, unsigned char* payload, int*, int offset, int length) {
        for (int i = offset; i < offset + length; ++i) payload[i] ^= 0xFF;
        return 1;
    };
    ASSERT_TRUE(RegisterDecryptHook(&hook));
    const CallersKey key{run(100, 16), ""};
    const testkit::TempFolder folder;
    encryptRecord(folder / "record.zav", ForHook, {key});
    // The key is given as well, though the payload isn't encrypted with it: the frames must still
    // go to the hook.
    EXPECT_EQ(play(folder / "record.zav", {key}), testkit::pictureSums(testkit::clip("plain.h264")));
}

}  // namespace
