/*
 * Writes blocks of coefficients as arithmetic-coded JPEG data. Each block is turned into yes-or-no
 * decisions, every one coded with a state that its context selects and that learns from the
 * outcome. A decision narrows the interval and doubles it back to size, and bytes that fall out at
 * the top wait until no carry can change them. States, contexts and predictors run on from block
 * to block, so blocks must be encoded in the order of the stream, with the finishing step after
 * the last one.
 */
#include "codecs/image/jpegenc/ArithmeticEncoder.h"

#include <cstdlib>

namespace codecs {
namespace {

// Table D.3: the interval of the less probable decision, where to go on after it and after the other one, and
// whether the two then change places. The last estimate stays as it is, for decisions that are even.
struct Estimate {
    std::uint16_t interval;
    std::uint8_t afterLess, afterMore;
    bool changes;
};
// The low seven bits of a State are an index into this table, and the top bit is the decision held
// more probable. Entries refer to each other by index, so their order is fixed.
constexpr Estimate kEstimates[] = {
    {0x5A1D, 1, 1, true},      {0x2586, 14, 2, false},    {0x1114, 16, 3, false},
    {0x080B, 18, 4, false},    {0x03D8, 20, 5, false},    {0x01DA, 23, 6, false},
    {0x00E5, 25, 7, false},    {0x006F, 28, 8, false},    {0x0036, 30, 9, false},
    {0x001A, 33, 10, false},   {0x000D, 35, 11, false},   {0x0006, 9, 12, false},
    {0x0003, 10, 13, false},   {0x0001, 12, 13, false},   {0x5A7F, 15, 15, true},
    {0x3F25, 36, 16, false},   {0x2CF2, 38, 17, false},   {0x207C, 39, 18, false},
    {0x17B9, 40, 19, false},   {0x1182, 42, 20, false},   {0x0CEF, 43, 21, false},
    {0x09A1, 45, 22, false},   {0x072F, 46, 23, false},   {0x055C, 48, 24, false},
    {0x0406, 49, 25, false},   {0x0303, 51, 26, false},   {0x0240, 52, 27, false},
    {0x01B1, 54, 28, false},   {0x0144, 56, 29, false},   {0x00F5, 57, 30, false},
    {0x00B7, 59, 31, false},   {0x008A, 60, 32, false},   {0x0068, 62, 33, false},
    {0x004E, 63, 34, false},   {0x003B, 32, 35, false},   {0x002C, 33, 9, false},
    {0x5AE1, 37, 37, true},    {0x484C, 64, 38, false},   {0x3A0D, 65, 39, false},
    {0x2EF1, 67, 40, false},   {0x261F, 68, 41, false},   {0x1F33, 69, 42, false},
    {0x19A8, 70, 43, false},   {0x1518, 72, 44, false},   {0x1177, 73, 45, false},
    {0x0E74, 74, 46, false},   {0x0BFB, 75, 47, false},   {0x09F8, 77, 48, false},
    {0x0861, 78, 49, false},   {0x0706, 79, 50, false},   {0x05CD, 48, 51, false},
    {0x04DE, 50, 52, false},   {0x040F, 50, 53, false},   {0x0363, 51, 54, false},
    {0x02D4, 52, 55, false},   {0x025C, 53, 56, false},   {0x01F8, 54, 57, false},
    {0x01A4, 55, 58, false},   {0x0160, 56, 59, false},   {0x0125, 57, 60, false},
    {0x00F6, 58, 61, false},   {0x00CB, 59, 62, false},   {0x00AB, 61, 63, false},
    {0x008F, 61, 32, false},   {0x5B12, 65, 65, true},    {0x4D04, 80, 66, false},
    {0x412C, 81, 67, false},   {0x37D8, 82, 68, false},   {0x2FE8, 83, 69, false},
    {0x293C, 84, 70, false},   {0x2379, 86, 71, false},   {0x1EDF, 87, 72, false},
    {0x1AA9, 87, 73, false},   {0x174E, 72, 74, false},   {0x1424, 72, 75, false},
    {0x119C, 74, 76, false},   {0x0F6B, 74, 77, false},   {0x0D51, 75, 78, false},
    {0x0BB6, 77, 79, false},   {0x0A40, 77, 48, false},   {0x5832, 80, 81, true},
    {0x4D1C, 88, 82, false},   {0x438E, 89, 83, false},   {0x3BDD, 90, 84, false},
    {0x34EE, 91, 85, false},   {0x2EAE, 92, 86, false},   {0x299A, 93, 87, false},
    {0x2516, 86, 71, false},   {0x5570, 88, 89, true},    {0x4CA9, 95, 90, false},
    {0x44D9, 96, 91, false},   {0x3E22, 97, 92, false},   {0x3824, 99, 93, false},
    {0x32B4, 99, 94, false},   {0x2E17, 93, 86, false},   {0x56A8, 95, 96, true},
    {0x4F46, 101, 97, false},  {0x47E5, 102, 98, false},  {0x41CF, 103, 99, false},
    {0x3C3D, 104, 100, false}, {0x375E, 99, 93, false},   {0x5231, 105, 102, false},
    {0x4C0F, 106, 103, false}, {0x4639, 107, 104, false}, {0x415E, 103, 99, false},
    {0x5627, 105, 106, true},  {0x50E7, 108, 107, false}, {0x4B85, 109, 103, false},
    {0x5597, 110, 109, false}, {0x504F, 111, 107, false}, {0x5A10, 110, 111, true},
    {0x5522, 112, 109, false}, {0x59EB, 112, 111, true},  {0x5A1D, 113, 113, false}};
constexpr std::uint8_t kEven = 113;

}  // namespace

// Zero bytes are only counted until something else follows them, because those at the very end of
// the data can be left out.
void ArithmeticEncoder::putZeros() {
    for (; stackedZeros_ > 0; --stackedZeros_) out_.put(0);
}

// Settles the last byte and those behind it, now that it is known whether there is a carry.
void ArithmeticEncoder::flushPending(int carry) {
    // A negative pending_ means that there is no byte yet, and nothing is written for it.
    if (pending_ == 0 && !carry) {
        ++stackedZeros_;
    } else if (pending_ >= 0) {
        putZeros();
        out_.putCoded(pending_ + carry);
    }
    if (carry) {
        // The carry turns each waiting 0xFF into 0 and goes on into the byte before: 0x3A, 0xFF,
        // 0xFF becomes 0x3B, 0, 0.
        stackedZeros_ += stackedFF_;
        stackedFF_ = 0;
    } else if (stackedFF_ > 0) {
        putZeros();
        for (; stackedFF_ > 0; --stackedFF_) out_.putCoded(0xFF);
    }
}

void ArithmeticEncoder::shiftOut() {
    // The next byte is in bits 19 to 26, with a carry just above it, so top can exceed 0xFF.
    const std::uint32_t top = base_ >> 19;
    if (top == 0xFF) {
        ++stackedFF_;  // a carry could still run through it
    } else {
        flushPending(top > 0xFF);
        pending_ = static_cast<int>(top & 0xFF);
    }
    base_ &= 0x7FFFF;
    toShift_ += 8;
}

void ArithmeticEncoder::decide(State& state, bool decision) {
    const Estimate& estimate = kEstimates[state & 0x7F];
    const bool isLess = decision != (state >> 7 != 0);
    interval_ -= estimate.interval;
    // While the interval stays large enough, a probable decision costs no bits, and its state
    // learns nothing.
    if (!isLess && interval_ >= 0x8000) return;
    // The larger part always goes to the more probable decision.
    if (isLess == (interval_ >= estimate.interval)) {
        // What is left after the subtraction is the lower part, the estimate the upper one. With
        // an interval of 0x8000 and an estimate of 0x5A1D, only 0x25E3 is left, so here the more
        // probable decision takes the upper part.
        base_ += interval_;
        interval_ = estimate.interval;
    }
    // From state 0, a less probable decision leads to 0x81: estimate 1, with the other decision
    // now the probable one.
    const int changed = isLess && estimate.changes ? 0x80 : 0;
    state =
        static_cast<State>(((state & 0x80) ^ changed) | (isLess ? estimate.afterLess : estimate.afterMore));
    // The interval is below 0x8000 on every way to this point, so at least one doubling is due.
    do {
        interval_ <<= 1;
        base_ <<= 1;
        if (--toShift_ == 0) shiftOut();
    } while (interval_ < 0x8000);
}

// Writes the bits of `rest` below its highest one, which `top` marks, all with one state. For rest
// 5 and top 4 these are 0 and 1; a top of 0 or 1 writes nothing.
void ArithmeticEncoder::encodeBits(State* state, int top, int rest) {
    while (top >>= 1) decide(*state, (top & rest) != 0);
}

void ArithmeticEncoder::encodeFirst(int level, std::size_t component) {
    constexpr std::size_t kSizes = 20;
    // The first component has states of its own; all others share the second set, though each
    // keeps its own predictor and context.
    auto& states = dcStates_[component ? 1 : 0];
    // The context is where four states begin: for zero or not, for the sign, and for the size
    // after a positive and after a negative sign. Five contexts take up states 0 to 19, and those
    // for larger sizes start at 20.
    State* state = &states[contexts_[component]];
    const int difference = level - predictors_[component];
    predictors_[component] = level;
    decide(*state, difference != 0);
    contexts_[component] = 0;
    if (difference == 0) return;

    const bool isNegative = difference < 0;
    decide(state[1], isNegative);
    state += isNegative ? 3 : 2;
    const int rest = std::abs(difference) - 1;
    int top = 0;
    if (rest) {
        decide(*state, true);
        top = 1;
        state = &states[kSizes];
        // One yes for each further bit of the size, each with the next state. A difference of -6
        // has rest 5: yes for rest, two more here, then the no below, and top ends as 4.
        for (int left = rest >> 1; left; left >>= 1, ++state, top <<= 1) decide(*state, true);
    }
    decide(*state, false);
    // The next block of this component is coded by how this difference turned out: 4 or 8 for a
    // small one, 12 or 16 from a magnitude of 3 on, and 0 for none.
    contexts_[component] = (isNegative ? 8 : 4) + (top > 1 ? 8 : 0);
    encodeBits(state + 14, top, rest);
}

void ArithmeticEncoder::encodeOthers(const CodedBlock& block, std::array<State, 256>& states) {
    constexpr std::size_t kLowSizes = 189, kHighSizes = 217;
    // Places 1 to 63 have three states each, 0 to 188: for the end of the block, for zero or not,
    // and for the size.
    const auto of = [&](int place) { return &states[static_cast<std::size_t>(3 * (place - 1))]; };
    int at = 1;
    for (; at < block.end(); ++at) {
        State* state = of(at);
        decide(*state, false);  // not the end of the block
        // The end isn't asked about between zeros. This loop has no bound of its own: it relies on
        // a coefficient other than zero before block.end().
        for (; block.at(at) == 0; ++at, state += 3) decide(state[1], false);
        decide(state[1], true);

        const int level = block.at(at);
        // Signs are coded as even chances. The state is a local copy, since nothing is to be
        // learnt from them.
        State even = kEven;
        decide(even, level < 0);
        state += 2;
        const int rest = std::abs(level) - 1;
        int top = 0;
        if (rest) {
            decide(*state, true);
            top = 1;
            if (int left = rest >> 1) {
                // Unlike in encodeFirst, the second size decision uses the same state as the
                // first; only then do the shared size states take over, chosen by the place.
                decide(*state, true);
                top <<= 1;
                state = &states[at <= kAcConditioning ? kLowSizes : kHighSizes];
                for (left >>= 1; left; left >>= 1, ++state, top <<= 1) decide(*state, true);
            }
        }
        decide(*state, false);
        encodeBits(state + 14, top, rest);
    }
    // A block whose last coefficient is in place 63 needs no end. One with no coefficients after
    // the first consists of this decision alone.
    if (at < kBlockSize) decide(*of(at), true);
}

void ArithmeticEncoder::encode(const CodedBlock& block, int component) {
    encodeFirst(block.levels[0], static_cast<std::size_t>(component));
    encodeOthers(block, acStates_[component ? 1 : 0]);
}

// Of all values in the interval, the one that ends in the most zeros: they needn't be written.
void ArithmeticEncoder::finish() {
    // Clears the low 16 bits of the highest value in the interval. If that falls below the base,
    // adding 0x8000 brings it back inside.
    const std::uint32_t rounded = (interval_ - 1 + base_) & 0xFFFF0000U;
    base_ = rounded < base_ ? rounded + 0x8000 : rounded;
    // Moves the bits to where shiftOut would find them, so that the carry and the last bytes are
    // taken from the same places.
    base_ <<= toShift_;
    flushPending((base_ & 0xF8000000U) != 0);
    // If only zeros remain, they and the counted ones before them are dropped; a JPEG decoder
    // reads zeros past the end of the data.
    if ((base_ & 0x7FFF800U) == 0) return;
    putZeros();
    out_.putCoded(static_cast<int>(base_ >> 19 & 0xFF));
    if (base_ & 0x7F800U) out_.putCoded(static_cast<int>(base_ >> 11 & 0xFF));
}

}  // namespace codecs
