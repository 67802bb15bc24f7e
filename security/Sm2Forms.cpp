#include "security/Sm2Forms.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"

namespace Quzon::Security {

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::size_t kNumber = 32;  // bytes, at the end of fields of 64
enum Tag : std::uint8_t { Integer = 0x02, BitString = 0x03, OctetString = 0x04, Sequence = 0x30 };
constexpr std::uint8_t kUncompressed = 0x04;

Bytes numberIn(const std::uint8_t (&field)[64]) { return Bytes(field).subspan(kNumber); }
void put(Bytes number, std::uint8_t (&field)[64]) {
    std::ranges::copy(number, std::end(field) - number.size());
}

class Writer {
public:
    explicit Writer(std::uint8_t* out) : start_(out), at_(out) {}
    void byte(std::size_t value) { *at_++ = static_cast<std::uint8_t>(value); }
    void bytes(Bytes data) { at_ = std::ranges::copy(data, at_).out; }
    void head(Tag tag, std::size_t length) {
        byte(tag);
        if (length >= 0x80) byte(0x81);  // nothing here reaches 256
        byte(length);
    }
    // A first bit that is set would make the number negative.
    void integer(Bytes number) {
        const bool isHigh = number[0] >= 0x80;
        head(Integer, number.size() + isHigh);
        if (isHigh) byte(0);
        bytes(number);
    }
    std::size_t written() const { return static_cast<std::size_t>(at_ - start_); }

private:
    std::uint8_t *start_, *at_;
};

std::size_t integerSize(Bytes number) { return 2 + number.size() + (number[0] >= 0x80); }

Bytes withoutZeros(Bytes number) {
    while (number.size() > 1 && number[0] == 0) number = number.subspan(1);
    return number;
}

// Lengths below 128 are one byte; others tell first how many bytes they take.
std::size_t readLength(Infra::ByteReader& reader) {
    std::size_t length = reader.u8();
    if (length < 0x80) return length;
    std::size_t count = length & 0x7F;
    for (length = 0; count > 0 && reader.ok(); --count) length = (length << 8 | reader.u8()) & 0xFFFF;
    return length;
}

int readCoordinate(Infra::ByteReader& reader, int ifNegative, std::uint8_t (&field)[64]) {
    if (reader.left() == 0) return SM2_ERROR_LENGTH;
    if (reader.u8() != Integer) return SM2_ERROR_CONTENT;
    const Bytes number = reader.take(reader.u8());
    if (!reader.ok() || number.size() > sizeof(field)) return SM2_ERROR_LENGTH;
    if (number.size() == kNumber && number[0] >= 0x80) return ifNegative;
    if (number.size() == kNumber + 1 && (number[0] != 0 || number[1] < 0x80)) return SM2_ERROR_CONTENT;
    put(number, field);
    return 0;
}

int readCipher(Infra::ByteReader reader, SM2CipherRecord& cipher) {
    if (reader.left() == 0) return SM2_ERROR_LENGTH;
    if (reader.u8() != Sequence) return SM2_ERROR_CONTENT;
    const std::size_t length = readLength(reader);
    if (length != reader.left() || !reader.ok()) return SM2_ERROR_LENGTH;
    if (const int result = readCoordinate(reader, SM2_ERROR_LENGTH, cipher.x)) return result;
    if (const int result = readCoordinate(reader, SM2_ERROR_CONTENT, cipher.y)) return result;

    if (reader.left() == 0) return SM2_ERROR_LENGTH;
    if (reader.u8() != OctetString) return SM2_ERROR_CONTENT;
    if (reader.u8() != sizeof(cipher.hash)) return SM2_ERROR_LENGTH;
    std::ranges::copy(reader.take(sizeof(cipher.hash)), cipher.hash);

    if (reader.left() == 0) return SM2_ERROR_LENGTH;
    if (reader.u8() != OctetString) return SM2_ERROR_CONTENT;
    const Bytes data = reader.take(readLength(reader));
    if (!reader.ok() || data.size() > sizeof(cipher.C2)) return SM2_ERROR_LENGTH;
    std::ranges::copy(data, cipher.C2);
    cipher.L = static_cast<std::uint32_t>(data.size());
    return 0;
}

int readSignature(Infra::ByteReader reader, SM2SignatureRecord& signature) {
    if (reader.left() == 0) return SM2_ERROR_LENGTH;
    if (reader.u8() != Sequence) return SM2_ERROR_CONTENT;
    const std::size_t length = reader.u8();
    const std::size_t behind = reader.left();
    for (auto* field : {&signature.r, &signature.s}) {
        if (reader.left() == 0) return SM2_ERROR_LENGTH;
        if (reader.u8() != Integer) return SM2_ERROR_CONTENT;
        const Bytes number = reader.take(reader.u8());
        if (number.empty() || number.size() > kNumber + 1) return SM2_ERROR_LENGTH;
        put(number.last(std::min(number.size(), kNumber)), *field);
    }
    return reader.left() == 0 && length == behind ? 0 : SM2_ERROR_LENGTH;
}

}  // namespace

std::size_t encodePublicKey(const SM2PublicKeyRecord& key, std::uint8_t* out) {
    Writer writer(out);
    writer.head(BitString, 2 + 2 * kNumber);
    writer.byte(0);  // bits that the last byte doesn't use
    writer.byte(kUncompressed);
    writer.bytes(numberIn(key.x));
    writer.bytes(numberIn(key.y));
    return writer.written();
}

int decodePublicKey(Bytes in, SM2PublicKeyRecord& key) {
    if (in.size() != 4 + 2 * kNumber || in[1] != 2 + 2 * kNumber) return SM2_ERROR_LENGTH;
    if (in[0] != BitString || in[2] != 0 || in[3] != kUncompressed) return SM2_ERROR_CONTENT;
    key = {256, {}, {}};
    put(in.subspan(4, kNumber), key.x);
    put(in.last(kNumber), key.y);
    return 0;
}

std::size_t encodeSignature(const SM2SignatureRecord& signature, std::uint8_t* out) {
    const Bytes r = numberIn(signature.r), s = numberIn(signature.s);
    Writer writer(out);
    writer.head(Sequence, integerSize(r) + integerSize(s));
    writer.integer(r);
    writer.integer(s);
    return writer.written();
}

int decodeSignature(Bytes in, SM2SignatureRecord& signature) {
    SM2SignatureRecord read{};
    const int result = readSignature(Infra::ByteReader(in), read);
    signature = result == 0 ? read : SM2SignatureRecord{};
    return result;
}

std::size_t encodeCipher(const SM2CipherRecord& cipher, std::uint8_t* out) {
    const Bytes x = withoutZeros(numberIn(cipher.x)), y = withoutZeros(numberIn(cipher.y));
    const Bytes data(cipher.C2, cipher.L);
    const std::size_t dataSize = (data.size() < 0x80 ? 2 : 3) + data.size();
    Writer writer(out);
    writer.head(Sequence, integerSize(x) + integerSize(y) + 2 + sizeof(cipher.hash) + dataSize);
    writer.integer(x);
    writer.integer(y);
    writer.head(OctetString, sizeof(cipher.hash));
    writer.bytes(cipher.hash);
    writer.head(OctetString, data.size());
    writer.bytes(data);
    return writer.written();
}

int decodeCipher(Bytes in, SM2CipherRecord& cipher) {
    SM2CipherRecord read{};
    const int result = readCipher(Infra::ByteReader(in), read);
    cipher = result == 0 ? read : SM2CipherRecord{};
    return result;
}

}  // namespace Quzon::Security
