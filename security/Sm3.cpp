#include "security/Sm3.h"

#include <openssl/crypto.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "infra/Utils/ByteReader.h"

namespace Quzon::Security {

namespace {

constexpr std::size_t kBlock = 64;

constexpr std::uint32_t mixState(std::uint32_t x) { return x ^ std::rotl(x, 9) ^ std::rotl(x, 17); }
constexpr std::uint32_t mixMessage(std::uint32_t x) { return x ^ std::rotl(x, 15) ^ std::rotl(x, 23); }

}  // namespace

void sm3Compress(std::uint32_t (&state)[8], const std::uint8_t* block) {
    std::uint32_t w[68];
    for (int i = 0; i < 16; ++i) w[i] = Infra::getBe<std::uint32_t>(block + 4 * i);
    for (int i = 16; i < 68; ++i)
        w[i] =
            mixMessage(w[i - 16] ^ w[i - 9] ^ std::rotl(w[i - 3], 15)) ^ std::rotl(w[i - 13], 7) ^ w[i - 6];

    auto [a, b, c, d, e, f, g, h] = state;
    for (int i = 0; i < 64; ++i) {
        const bool first = i < 16;
        const std::uint32_t constant = std::rotl(first ? 0x79CC4519U : 0x7A879D8AU, i % 32);
        const std::uint32_t ss1 = std::rotl(std::rotl(a, 12) + e + constant, 7);
        const std::uint32_t ss2 = ss1 ^ std::rotl(a, 12);
        const std::uint32_t ff = first ? a ^ b ^ c : (a & b) | (a & c) | (b & c);
        const std::uint32_t gg = first ? e ^ f ^ g : (e & f) | (~e & g);
        const std::uint32_t tt1 = ff + d + ss2 + (w[i] ^ w[i + 4]);
        const std::uint32_t tt2 = gg + h + ss1 + w[i];
        d = c;
        c = std::rotl(b, 9);
        b = a;
        a = tt1;
        h = g;
        g = std::rotl(f, 19);
        f = e;
        e = mixState(tt2);
    }
    const std::uint32_t turned[] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; ++i) state[i] ^= turned[i];
}

void sm3Start(SM3Context& context) {
    context = {
        {0x7380166F, 0x4914B2B9, 0x172442D7, 0xDA8A0600, 0xA96F30BC, 0x163138AA, 0xE38DEE4D, 0xB0FB0E4E},
        0,
        {},
        0};
}

void sm3Update(SM3Context& context, std::span<const std::uint8_t> data) {
    const auto compress = [&context](const std::uint8_t* block) {
        sm3Compress(context.state, block);
        ++context.blocks;
    };
    const auto keep = [&context](std::span<const std::uint8_t> bytes) {
        std::ranges::copy(bytes, context.buffer + context.buffered);
        context.buffered += static_cast<std::uint32_t>(bytes.size());
    };
    if (context.buffered > 0) {
        const auto head = data.first(std::min(data.size(), kBlock - context.buffered));
        keep(head);
        data = data.subspan(head.size());
        if (context.buffered < kBlock) return;
        compress(context.buffer);
        context.buffered = 0;
    }
    for (; data.size() >= kBlock; data = data.subspan(kBlock)) compress(data.data());
    keep(data);
}

Sm3Digest sm3Finish(SM3Context& context) {
    const std::uint64_t bits = (std::uint64_t{context.blocks} * kBlock + context.buffered) * 8;
    std::array<std::uint8_t, kBlock + 8> end{0x80};
    // The length fills the last eight bytes of a block.
    const std::size_t zeros = (2 * kBlock - 9 - context.buffered) % kBlock;
    Infra::putBe(&end[1 + zeros], bits);
    sm3Update(context, std::span(end).first(9 + zeros));

    Sm3Digest digest;
    for (int i = 0; i < 8; ++i) Infra::putBe(&digest[4 * i], context.state[i]);
    return digest;
}

Sm3Digest sm3Of(std::initializer_list<std::span<const std::uint8_t>> parts) {
    SM3Context context;
    sm3Start(context);
    for (const auto part : parts) sm3Update(context, part);
    return sm3Finish(context);
}

void sm3HmacStart(SM3HmacContext& context, std::span<const std::uint8_t> key) {
    Sm3Digest digest;
    if (key.size() > kBlock) key = digest = sm3Of({key});
    std::memset(context.innerPad, 0x36, kBlock);
    std::memset(context.outerPad, 0x5C, kBlock);
    for (std::size_t i = 0; i < key.size(); ++i) {
        context.innerPad[i] ^= key[i];
        context.outerPad[i] ^= key[i];
    }
    sm3Start(context.hash);
    sm3Update(context.hash, context.innerPad);
}

Sm3Digest sm3HmacFinish(SM3HmacContext& context) {
    const Sm3Digest inner = sm3Finish(context.hash);
    sm3Start(context.hash);
    sm3Update(context.hash, context.outerPad);
    sm3Update(context.hash, inner);
    return sm3Finish(context.hash);
}

void sm3DeriveKey(std::span<const std::uint8_t> secret, std::span<std::uint8_t> out) {
    for (std::uint32_t count = 1; !out.empty(); ++count) {
        std::uint8_t number[4];
        Infra::putBe(number, count);
        const Sm3Digest block = sm3Of({secret, number});
        const std::size_t length = std::min(out.size(), block.size());
        std::copy_n(block.begin(), length, out.begin());
        out = out.subspan(length);
    }
}

void randomBytes(std::span<std::uint8_t> out) {
    while (!out.empty()) {
        std::array<std::uint8_t, 128> fresh;
        for (int tries = 1; ::getentropy(fresh.data(), fresh.size()) != 0; ++tries)
            if (tries == 100) std::abort();
        const Sm3Digest block = sm3Of({fresh});
        OPENSSL_cleanse(fresh.data(), fresh.size());
        const std::size_t length = std::min(out.size(), block.size());
        std::copy_n(block.begin(), length, out.begin());
        out = out.subspan(length);
    }
}

}  // namespace Quzon::Security
