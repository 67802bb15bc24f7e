#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

// The one AES (FIPS 197) of the play library, over OpenSSL: demultiplexer, muxers and play graph all
// decrypt and encrypt with it. Nothing is ever padded, so lengths never change.

namespace Quzon::Security {

// One expanded key. It serves one call at a time: its owner sees to that.
struct AesContext;

// Takes keys of 16, 24 and 32 bytes. Null for any other length or without memory.
AesContext* AesCreateContext(const void* key, int length);
void AesFreeContext(AesContext* context);

struct AesContextFree {
    void operator()(AesContext* context) const { AesFreeContext(context); }
};
using AesContextPtr = std::unique_ptr<AesContext, AesContextFree>;

// Electronic code book: each block of 16 bytes stands alone. Source and destination may be the same
// buffer, but must not overlap otherwise.
bool AesEncryptBlocks(AesContext* context, const std::uint8_t* source, std::uint8_t* destination,
                      std::size_t blocks);
bool AesDecryptBlocks(AesContext* context, const std::uint8_t* source, std::uint8_t* destination,
                      std::size_t blocks);
inline bool AesDecryptBlock(AesContext* context, const std::uint8_t* source, std::uint8_t* destination) {
    return AesDecryptBlocks(context, source, destination, 1);
}

// Streams under a key of 32 bytes and a vector of 16, from their first byte on. Output feedback turns any
// number of bytes, the same way in both directions; cipher block chaining takes whole blocks.
bool Aes256Ofb(const std::uint8_t* key, const std::uint8_t* vector, const std::uint8_t* source,
               std::uint8_t* destination, std::size_t length);
bool Aes256CbcDecrypt(const std::uint8_t* key, const std::uint8_t* vector, const std::uint8_t* source,
                      std::uint8_t* destination, std::size_t length);

}  // namespace Quzon::Security
