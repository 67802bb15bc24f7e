/*
 * Makes SM2 keys, signs, verifies, encrypts and decrypts with OpenSSL's big numbers and curve
 * points, on a curve built from plain parameters. The operations share one group, held by curve():
 * the recommended one until sm2SetCurve replaces it. Each operation sets a mark on OpenSSL's error
 * queue, wraps the group in an Arithmetic of its own and gives SM2_ERROR_POINT when there is no
 * group. Numbers travel in records as 64-byte fields with the value in the last 32 bytes, and
 * intermediate points as Affine, two coordinates at full width.
 */
#include "security/Sm2.h"

#include <openssl/bn.h>
#include <openssl/crypto.h>
#include <openssl/ec.h>
#include <openssl/err.h>

#include <algorithm>
#include <array>
#include <functional>
#include <memory>

namespace Quzon::Security {

namespace {

constexpr int kNumber = 32;  // bytes, at the end of fields of 64

// Makes a deleter without state out of an OpenSSL free function. Numbers and points use the
// clearing variants, so private keys, nonces and shared points are wiped when they go.
template <auto Free>
struct Release {
    template <typename T>
    void operator()(T* object) const {
        Free(object);
    }
};
using Number = std::unique_ptr<BIGNUM, Release<BN_clear_free>>;
using Point = std::unique_ptr<EC_POINT, Release<EC_POINT_clear_free>>;
using Group = std::unique_ptr<EC_GROUP, Release<EC_GROUP_free>>;
using Context = std::unique_ptr<BN_CTX, Release<BN_CTX_free>>;

// What OpenSSL refuses here is no news for a program that uses it, too.
class NoErrorsLeft {
public:
    // Only errors raised after the mark are dropped; those the calling program had in the queue
    // stay. It has to be the first local of a function, so that it is destroyed last and covers
    // the rest.
    NoErrorsLeft() { ERR_set_mark(); }
    ~NoErrorsLeft() { ERR_pop_to_mark(); }
    NoErrorsLeft(const NoErrorsLeft&) = delete;
    NoErrorsLeft& operator=(const NoErrorsLeft&) = delete;
};

Number numberAt(const std::uint8_t* bytes) { return Number(BN_bin2bn(bytes, kNumber, nullptr)); }
// The first 32 bytes of the field are ignored, whatever they hold.
Number numberIn(const std::uint8_t (&field)[64]) { return numberAt(field + kNumber); }
// Pads with leading zeros to 32 bytes and fails for a number that needs more. The first half of
// the field is left as it is, so callers clear the record beforehand.
bool put(const Number& number, std::uint8_t (&field)[64]) {
    return BN_bn2binpad(number.get(), field + kNumber, kNumber) == kNumber;
}

struct Affine {
    std::array<std::uint8_t, kNumber> x, y;
};

// One operation's view of the curve: every step that OpenSSL can refuse tells so.
class Arithmetic {
public:
    // The group is borrowed and must outlive this object; the order belongs to the group. The
    // BN_CTX is scratch space that threads must not share, hence a new one for each operation.
    // Without a group the order is null, so isReady must be asked before anything else.
    explicit Arithmetic(const EC_GROUP* group)
        : group_(group), order_(group ? EC_GROUP_get0_order(group) : nullptr), context_(BN_CTX_new()) {}

    bool isReady() const { return group_ && context_; }
    const BIGNUM* order() const { return order_; }
    BN_CTX* context() const { return context_.get(); }

    // From 1 to the order less 2: a private key must not be the last number, for it could sign nothing.
    // Numbers that are too large are drawn anew; cutting them would make some more likely than others, and
    // signatures would give the key away bit by bit.
    Number random() const {
        // The bound is exclusive: with `last` = order - 1, the loop lets through 1 to order - 2.
        // Masking to the order's bit length keeps the loop short for orders below 256 bits: with
        // 200 bits, about half of the draws or more are accepted, where unmasked ones would hardly
        // ever be.
        const int bits = BN_num_bits(order_);
        std::array<std::uint8_t, kNumber> bytes;
        Number number(BN_new()), last(BN_dup(order_));
        if (!number || !last || BN_sub_word(last.get(), 1) != 1) return nullptr;
        do {
            randomBytes(bytes);
            if (!BN_bin2bn(bytes.data(), kNumber, number.get())) return nullptr;
            if (BN_num_bits(number.get()) > bits) BN_mask_bits(number.get(), bits);
        } while (BN_is_zero(number.get()) || BN_cmp(number.get(), last.get()) >= 0);
        // The raw bytes equal the number, which serves as a private key or a nonce, so they are
        // not left on the stack.
        OPENSSL_cleanse(bytes.data(), bytes.size());
        // Asks OpenSSL for its constant-time code paths wherever this number is used, since
        // running time could tell something about it.
        BN_set_flags(number.get(), BN_FLG_CONSTTIME);
        return number;
    }

    // Null unless the point is on the curve.
    Point point(const std::uint8_t (&x)[64], const std::uint8_t (&y)[64]) const {
        // EC_POINT_set_affine_coordinates checks the curve equation. Keys and ciphertexts from
        // outside pass through here before a secret number is multiplied with their point.
        Point point(EC_POINT_new(group_));
        const Number xNumber = numberIn(x), yNumber = numberIn(y);
        if (!point || !xNumber || !yNumber ||
            EC_POINT_set_affine_coordinates(group_, point.get(), xNumber.get(), yNumber.get(), context()) !=
                1)
            return nullptr;
        return point;
    }

    // generator × g + point × p, without what is null. False for the point at infinity, too.
    bool multiply(const BIGNUM* g, const EC_POINT* point, const BIGNUM* p, Affine& product) const {
        // The point at infinity has no affine coordinates, so reading them is what refuses it. The
        // padded output keeps leading zeros: the coordinates go into hashes and the key
        // derivation, where a shorter field would change the result.
        const Point result(EC_POINT_new(group_));
        const Number x(BN_new()), y(BN_new());
        return result && x && y && EC_POINT_mul(group_, result.get(), g, point, p, context()) == 1 &&
               EC_POINT_get_affine_coordinates(group_, result.get(), x.get(), y.get(), context()) == 1 &&
               BN_bn2binpad(x.get(), product.x.data(), kNumber) == kNumber &&
               BN_bn2binpad(y.get(), product.y.data(), kNumber) == kNumber;
    }

    // (digest + x) modulo the order: what signer and verifier must agree on.
    Number commitment(const Sm3Digest& digest, const Affine& point) const {
        // The digest may be larger than the order; BN_mod_add reduces the sum, so the result lies
        // between 0 and order - 1.
        const Number e = numberAt(digest.data()), x = numberAt(point.x.data());
        Number r(BN_new());
        if (!e || !x || !r || BN_mod_add(r.get(), e.get(), x.get(), order_, context()) != 1) return nullptr;
        return r;
    }

private:
    const EC_GROUP* group_;
    const BIGNUM* order_;
    Context context_;
};

// Big-endian and 32 bytes each, as numberAt reads them. kA, kB, kGx and kGy are also hashed byte
// for byte in sm2SignerDigest, so their width matters there, too.
constexpr std::uint8_t kP[] = {0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                               0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00,
                               0x00, 0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr std::uint8_t kA[] = {0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                               0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00,
                               0x00, 0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFC};
constexpr std::uint8_t kB[] = {0x28, 0xE9, 0xFA, 0x9E, 0x9D, 0x9F, 0x5E, 0x34, 0x4D, 0x5A, 0x9E,
                               0x4B, 0xCF, 0x65, 0x09, 0xA7, 0xF3, 0x97, 0x89, 0xF5, 0x15, 0xAB,
                               0x8F, 0x92, 0xDD, 0xBC, 0xBD, 0x41, 0x4D, 0x94, 0x0E, 0x93};
constexpr std::uint8_t kGx[] = {0x32, 0xC4, 0xAE, 0x2C, 0x1F, 0x19, 0x81, 0x19, 0x5F, 0x99, 0x04,
                                0x46, 0x6A, 0x39, 0xC9, 0x94, 0x8F, 0xE3, 0x0B, 0xBF, 0xF2, 0x66,
                                0x0B, 0xE1, 0x71, 0x5A, 0x45, 0x89, 0x33, 0x4C, 0x74, 0xC7};
constexpr std::uint8_t kGy[] = {0xBC, 0x37, 0x36, 0xA2, 0xF4, 0xF6, 0x77, 0x9C, 0x59, 0xBD, 0xCE,
                                0xE3, 0x6B, 0x69, 0x21, 0x53, 0xD0, 0xA9, 0x87, 0x7C, 0xC6, 0x2A,
                                0x47, 0x40, 0x02, 0xDF, 0x32, 0xE5, 0x21, 0x39, 0xF0, 0xA0};
constexpr std::uint8_t kN[] = {0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                               0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x72, 0x03, 0xDF, 0x6B, 0x21, 0xC6,
                               0x05, 0x2B, 0x53, 0xBB, 0xF4, 0x09, 0x39, 0xD5, 0x41, 0x23};

// Null when the numbers make no curve that OpenSSL takes.
Group makeGroup(const Sm2Parameters& parameters) {
    // Fewer numbers than this are found by trying, and a signature may never come to an end.
    constexpr int kLeastOrderBits = 128;
    const NoErrorsLeft noErrors;
    const Context context(BN_CTX_new());
    const Number p = numberAt(parameters.p), a = numberAt(parameters.a), b = numberAt(parameters.b),
                 x = numberAt(parameters.gx), y = numberAt(parameters.gy), n = numberAt(parameters.n);
    if (!context || !p || !a || !b || !x || !y || !n || BN_num_bits(n.get()) < kLeastOrderBits)
        return nullptr;
    Group group(EC_GROUP_new_curve_GFp(p.get(), a.get(), b.get(), context.get()));
    if (!group) return nullptr;
    // A generator that is not on the curve is refused here. The group keeps copies of the
    // generator and the order, so the local numbers may go.
    const Point generator(EC_POINT_new(group.get()));
    if (!generator ||
        EC_POINT_set_affine_coordinates(group.get(), generator.get(), x.get(), y.get(), context.get()) != 1 ||
        EC_GROUP_set_generator(group.get(), generator.get(), n.get(), nullptr) != 1)
        return nullptr;
    return group;
}

// Built on first use, which C++ lets just one thread do. It returns a reference so that
// sm2SetCurve can put another group, or null, in its place.
Group& curve() {
    static Group group = makeGroup(kRecommendedCurve);
    return group;
}

bool isZero(std::span<const std::uint8_t> bytes) {
    return std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0; });
}

// Turns a message into its ciphertext and back. False when the key stream is all zeros.
bool turn(const Affine& secret, std::span<const std::uint8_t> source, std::uint8_t* destination) {
    // The key stream is derived from x followed by y. It is as long as the source, which must not
    // exceed SM2_LONGEST_MESSAGE; both callers check that first. An empty source counts as a
    // stream of zeros and gives false.
    std::array<std::uint8_t, 2 * kNumber> both;
    std::ranges::copy(secret.x, both.begin());
    std::ranges::copy(secret.y, both.begin() + kNumber);
    std::array<std::uint8_t, SM2_LONGEST_MESSAGE> stream;
    const auto used = std::span(stream).first(source.size());
    sm3DeriveKey(both, used);
    std::ranges::transform(source, used, destination, std::bit_xor<std::uint8_t>());
    return !isZero(used);
}

}  // namespace

constexpr Sm2Parameters kRecommendedCurve{kP, kA, kB, kGx, kGy, kN};

// Parameters that makeGroup refuses leave no curve at all, and the operations then fail with
// SM2_ERROR_POINT until a good set arrives. No operation may be running meanwhile, because
// Arithmetic holds a bare pointer to the group that is released here.
void sm2SetCurve(const Sm2Parameters& parameters) { curve() = makeGroup(parameters); }

int sm2GenerateKeys(SM2PublicKeyRecord& publicKey, SM2PrivateKeyRecord& privateKey) {
    const NoErrorsLeft noErrors;
    const Arithmetic arithmetic(curve().get());
    // Both records are cleared first, so a failure leaves no key in them, and the upper halves of
    // the fields stay zero.
    publicKey = {256, {}, {}};
    privateKey = {256, {}};
    if (!arithmetic.isReady()) return SM2_ERROR_POINT;
    const Number d = arithmetic.random();
    Affine point;
    if (!d || !arithmetic.multiply(d.get(), nullptr, nullptr, point) || !put(d, privateKey.K))
        return SM2_ERROR_POINT;
    std::ranges::copy(point.x, publicKey.x + kNumber);
    std::ranges::copy(point.y, publicKey.y + kNumber);
    return 0;
}

int sm2Sign(const SM2PrivateKeyRecord& privateKey, const Sm3Digest& digest, SM2SignatureRecord& signature) {
    const NoErrorsLeft noErrors;
    const Arithmetic arithmetic(curve().get());
    // After a failure the signature is all zeros, which sm2Verify refuses because r and s must be
    // at least 1.
    signature = {};
    if (!arithmetic.isReady()) return SM2_ERROR_POINT;
    const BIGNUM* const n = arithmetic.order();
    BN_CTX* const context = arithmetic.context();

    // `sum` holds 1 + d for the inversion and is used again for r + k in the loop. For d = order -
    // 1 the sum is the order itself, which has no inverse, and signing fails.
    const Number d = numberIn(privateKey.K), inverse(BN_new()), s(BN_new()), sum(BN_new());
    if (!d || !inverse || !s || !sum || BN_add(sum.get(), d.get(), BN_value_one()) != 1)
        return SM2_ERROR_FAILED;
    BN_set_flags(d.get(), BN_FLG_CONSTTIME);
    BN_set_flags(sum.get(), BN_FLG_CONSTTIME);
    if (!BN_mod_inverse(inverse.get(), sum.get(), n, context)) return SM2_ERROR_FAILED;

    // Each round draws a new k. Two signatures with the same k and different r would let anyone
    // compute the private key.
    for (;;) {
        const Number k = arithmetic.random();
        Affine point;
        if (!k || !arithmetic.multiply(k.get(), nullptr, nullptr, point)) return SM2_ERROR_POINT;
        const Number r = arithmetic.commitment(digest, point);
        if (!r || BN_add(sum.get(), r.get(), k.get()) != 1) return SM2_ERROR_FAILED;
        // If r + k is the order, s comes out as -r, and the verifier's r + s would be 0. Comparing
        // with the order alone is enough: both numbers are below it, so the sum is less than twice
        // the order.
        if (BN_is_zero(r.get()) || BN_cmp(sum.get(), n) == 0) continue;
        // s = (k - r × d) / (1 + d)
        if (BN_mod_mul(s.get(), r.get(), d.get(), n, context) != 1 ||
            BN_mod_sub(s.get(), k.get(), s.get(), n, context) != 1 ||
            BN_mod_mul(s.get(), s.get(), inverse.get(), n, context) != 1)
            return SM2_ERROR_FAILED;
        if (BN_is_zero(s.get())) continue;
        return put(r, signature.r) && put(s, signature.s) ? 0 : SM2_ERROR_FAILED;
    }
}

int sm2Verify(const SM2PublicKeyRecord& publicKey, const Sm3Digest& digest,
              const SM2SignatureRecord& signature) {
    const NoErrorsLeft noErrors;
    const Arithmetic arithmetic(curve().get());
    if (!arithmetic.isReady()) return SM2_ERROR_POINT;
    const BIGNUM* const n = arithmetic.order();
    const Number r = numberIn(signature.r), s = numberIn(signature.s), t(BN_new());
    if (!r || !s || !t) return SM2_ERROR_SIGNATURE;
    const auto isInRange = [n](const Number& number) {
        return !BN_is_zero(number.get()) && BN_cmp(number.get(), n) < 0;
    };
    // Values from the order upwards are refused, not reduced; otherwise r and r + order would pass
    // as two forms of one signature.
    if (!isInRange(r) || !isInRange(s) ||
        BN_mod_add(t.get(), r.get(), s.get(), n, arithmetic.context()) != 1 || BN_is_zero(t.get()))
        return SM2_ERROR_SIGNATURE;
    const Point key = arithmetic.point(publicKey.x, publicKey.y);
    // s × G + t × key is (s + t × d) × G, which is the signer's k × G. With small numbers, order
    // 11, d = 3, k = 5 and r = 4: s = (5 - 12) / 4 = 1, t = 4 + 1 = 5, and 1 + 5 × 3 = 16 is 5
    // again modulo 11.
    Affine point;
    if (!key || !arithmetic.multiply(s.get(), key.get(), t.get(), point)) return SM2_ERROR_SIGNATURE;
    const Number expected = arithmetic.commitment(digest, point);
    return expected && BN_cmp(expected.get(), r.get()) == 0 ? 0 : SM2_ERROR_SIGNATURE;
}

int sm2Encrypt(const SM2PublicKeyRecord& publicKey, std::span<const std::uint8_t> message,
               SM2CipherRecord& cipher) {
    const NoErrorsLeft noErrors;
    const Arithmetic arithmetic(curve().get());
    const Point key = arithmetic.isReady() ? arithmetic.point(publicKey.x, publicKey.y) : nullptr;
    if (!key) return SM2_ERROR_POINT;
    if (message.size() > SM2_LONGEST_MESSAGE) return SM2_ERROR_LENGTH;
    SM2CipherRecord result{};
    Affine open, secret;
    // `open` is k × G and travels with the message; `secret` is k × key, which the receiver gets
    // as d × open. turn gives false for an empty message, so without the test for emptiness the
    // loop would never end.
    do {
        const Number k = arithmetic.random();
        if (!k || !arithmetic.multiply(k.get(), nullptr, nullptr, open) ||
            !arithmetic.multiply(nullptr, key.get(), k.get(), secret))
            return SM2_ERROR_POINT;
        // With a key stream of zeros the message would go out in the clear.
    } while (isZero(secret.x) || (!turn(secret, message, result.C2) && !message.empty()));
    std::ranges::copy(open.x, result.x + kNumber);
    std::ranges::copy(open.y, result.y + kNumber);
    std::ranges::copy(sm3Of({secret.x, message, secret.y}), result.hash);
    result.L = static_cast<std::uint32_t>(message.size());
    // Written only now, so a failure leaves the caller's record as it was.
    cipher = result;
    return 0;
}

int sm2Decrypt(const SM2PrivateKeyRecord& privateKey, const SM2CipherRecord& cipher, std::uint8_t* message,
               std::uint32_t& length) {
    const NoErrorsLeft noErrors;
    // L comes with the ciphertext and decides how much of C2 and of the local buffers is used, so
    // it is checked before anything else.
    if (cipher.L > SM2_LONGEST_MESSAGE) return SM2_ERROR_LENGTH;
    const Arithmetic arithmetic(curve().get());
    const Point open = arithmetic.isReady() ? arithmetic.point(cipher.x, cipher.y) : nullptr;
    if (!open) return SM2_ERROR_POINT;
    const Number d = numberIn(privateKey.K);
    if (!d) return SM2_ERROR_FAILED;
    BN_set_flags(d.get(), BN_FLG_CONSTTIME);
    Affine secret;
    // A private key of 0 ends here, too: its product is the point at infinity, which multiply
    // refuses.
    if (!arithmetic.multiply(nullptr, open.get(), d.get(), secret) || isZero(secret.x) || isZero(secret.y))
        return SM2_ERROR_FAILED;
    // The text is first turned into a local buffer. The caller's message and length change only
    // after the hash has matched; the message needs room for L bytes.
    std::array<std::uint8_t, SM2_LONGEST_MESSAGE> clear;
    const auto used = std::span(clear).first(cipher.L);
    // A key stream of zeros is fine here: there are encoders that let it pass.
    turn(secret, {cipher.C2, cipher.L}, clear.data());
    const Sm3Digest hash = sm3Of({secret.x, used, secret.y});
    // Compares in a time that does not depend on where the first difference is.
    if (CRYPTO_memcmp(hash.data(), cipher.hash, hash.size()) != 0) return SM2_ERROR_FAILED;
    std::ranges::copy(used, message);
    length = cipher.L;
    return 0;
}

Sm3Digest sm2SignerDigest(std::span<const std::uint8_t> id, const SM2PublicKeyRecord& publicKey) {
    // The length goes in as bits in two big-endian bytes: an id of 16 bytes has 128 bits and gives
    // 00 80. Ids must therefore be shorter than 8192 bytes.
    const std::size_t bits = id.size() * 8;
    const std::uint8_t idBits[] = {static_cast<std::uint8_t>(bits >> 8), static_cast<std::uint8_t>(bits)};
    return sm3Of({idBits, id, kA, kB, kGx, kGy, std::span(publicKey.x).subspan(kNumber),
                  std::span(publicKey.y).subspan(kNumber)});
}

}  // namespace Quzon::Security
