/*
 * Turns the spectrum fields of a frame into one synthesis filter for each subframe. Speech frames
 * are coded as the miss of a prediction: decode adds the fields' table entries to a mean and a
 * share of the last miss, spaces the frequencies out, turns them into cosines and interpolates
 * between frames. missed_, now_ and pairs_ carry over from frame to frame, so frames must be
 * decoded in order, lost ones included. Pauses need no prediction: decodePause works without
 * state, and follow puts its result in place of the speech state.
 */
#include "codecs/audio/amr/Spectrum.h"

#include <algorithm>

#include "codecs/audio/amr/Codebooks.h"

namespace codecs::amr {

using namespace fixed;
using acelp::Lsp;

namespace {

// Of half a circle, in 64 steps.
constexpr Word16 kCosines[65] = {
    32767,  32729,  32610,  32413,  32138,  31786,  31357,  30853,  30274,  29622,  28899,  28106,  27246,
    26320,  25330,  24279,  23170,  22006,  20788,  19520,  18205,  16846,  15447,  14010,  12540,  11039,
    9512,   7962,   6393,   4808,   3212,   1608,   0,      -1608,  -3212,  -4808,  -6393,  -7962,  -9512,
    -11039, -12540, -14010, -15447, -16846, -18205, -19520, -20788, -22006, -23170, -24279, -25330, -26320,
    -27246, -28106, -28899, -29622, -30274, -30853, -31357, -31786, -32138, -32413, -32610, -32729, -32768};

// The reverse: 1/16 of a step's length for each unit.
constexpr Word16 kSlopes[64] = {-26887, -8812, -5323, -3813, -2979, -2444, -2081, -1811, -1608, -1450, -1322,
                                -1219,  -1132, -1059, -998,  -946,  -901,  -861,  -827,  -797,  -772,  -750,
                                -730,   -713,  -699,  -687,  -677,  -668,  -662,  -657,  -654,  -652,  -652,
                                -654,   -657,  -662,  -668,  -677,  -687,  -699,  -713,  -730,  -750,  -772,
                                -797,   -827,  -861,  -901,  -946,  -998,  -1059, -1132, -1219, -1322, -1450,
                                -1608,  -1811, -2081, -2444, -2979, -3813, -5323, -8812, -26887};

// Where a pause's spectrum is told from.
constexpr Frequencies kPauses[8] = {{-258, -318, -439, -634, -656, -773, -711, -502, -268, -193},
                                    {-2, 125, 122, -39, -9, 105, 129, 283, 372, 575},
                                    {-277, -324, -197, -487, -445, -362, -292, -27, 177, 543},
                                    {342, 517, 516, 130, 27, -104, -120, -140, -74, -56},
                                    {-564, -943, -1520, -965, -814, -526, -322, -2, 159, 657},
                                    {-312, -284, -386, -597, -493, -526, -418, -229, 105, 449},
                                    {-557, -870, -1075, -919, -950, -752, -709, -316, 62, 486},
                                    {-314, -191, -203, -330, -160, -103, -51, 131, 338, 515}};

// For all modes but 12.2 kbit/s.
constexpr Frequencies kMeanOfPieces{1546, 2272, 3778, 5488, 6972, 8382, 10047, 11229, 12766, 13714};
// The share of the last miss that is expected again, in 1/32768: 14381 is about 0.44. The five
// pairs of 12.2 kbit/s use one share of 0.65 for all frequencies.
constexpr Lsp kPrediction{9556, 10769, 12571, 13292, 14381, 11651, 10588, 9767, 8593, 6484};
constexpr Word16 kPredictionOfPairs = 21299;

Frequencies join(const Word16* low, const Word16* middle, const Word16* high) {
    return {low[0], low[1], low[2], middle[0], middle[1], middle[2], high[0], high[1], high[2], high[3]};
}

// a with the weight, b with the rest.
Frequencies mixed(const Frequencies& a, Word16 weight, const Frequencies& b, Word16 rest) {
    // Weights are in 1/32768 and should add up to about 32768, or the level of the result shifts.
    Frequencies result;
    for (std::size_t i = 0; i < result.size(); ++i) result[i] = add(mult(a[i], weight), mult(b[i], rest));
    return result;
}

// Three quarters of a, one of b.
Lsp nearer(const Lsp& a, const Lsp& b) {
    Lsp result;
    // Made of shifts, so that no step needs more than 16 bits: 1000 and 2000 give 500 + (1000 -
    // 250) = 1250.
    for (std::size_t i = 0; i < result.size(); ++i) result[i] = add(shr(b[i], 2), sub(a[i], shr(a[i], 2)));
    return result;
}

Frequencies sum(const Frequencies& a, const Frequencies& b) {
    Frequencies result;
    for (std::size_t i = 0; i < result.size(); ++i) result[i] = add(a[i], b[i]);
    return result;
}
Frequencies difference(const Frequencies& a, const Frequencies& b) {
    Frequencies result;
    for (std::size_t i = 0; i < result.size(); ++i) result[i] = sub(a[i], b[i]);
    return result;
}

}  // namespace

Lsp toPairs(const Frequencies& frequencies) {
    Lsp pairs;
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        // The upper bits pick the table step and the lower 8 go between its ends. The clamp keeps
        // step + 1 inside the table. For 384 that is step 1 and half of the way from 32729 to
        // 32610: 32729 - 60 = 32669.
        const int step = std::clamp(frequencies[i] >> 8, 0, 63);
        // L_mult doubles its product, so the shift by 9 below divides by 256.
        const Word32 rest = L_mult(sub(kCosines[step + 1], kCosines[step]), frequencies[i] & 0xFF);
        pairs[i] = add(kCosines[step], extract_l(L_shr(rest, 9)));
    }
    return pairs;
}

Frequencies toFrequencies(const Lsp& pairs) {
    Frequencies frequencies;
    // Not reset for each value: cosines fall as frequencies rise, so going from the last pair to
    // the first, the step can only go down. Pairs out of order would get a wrong step.
    int step = 63;
    for (std::size_t i = pairs.size(); i-- > 0;) {
        while (step > 0 && kCosines[step] < pairs[i]) --step;
        // Both factors are negative or zero within a step, so the result counts upwards. With the
        // shift and the rounding it is difference * slope / 4096: a full step from 32729 to 32610
        // gives -119 * -8812 / 4096 = 256.
        const Word32 rest = L_mult(sub(pairs[i], kCosines[step]), kSlopes[step]);
        frequencies[i] = add(round(L_shl(rest, 3)), static_cast<Word16>(step << 8));
    }
    return frequencies;
}

void keepApart(Frequencies& frequencies) {
    constexpr Word16 kGap = 205;  // 50 Hz
    // One pass from the lowest up, in which each repaired value sets the limit for the next: 100
    // and 300 become 205 and 410. Afterwards the frequencies rise strictly, as toFrequencies needs
    // of the pairs made from them, unless add saturates.
    Word16 least = kGap;
    for (Word16& frequency : frequencies) {
        frequency = std::max(frequency, least);
        least = add(frequency, kGap);
    }
}

Filters Spectrum::decode(Mode mode, const Word16* fields, bool isBad) {
    // Must come before now_ changes, since frequenciesOf goes from one to the other. The pairs of
    // the last frame are kept for the same reason.
    before_ = now_;
    const Lsp last = pairs_;
    if (mode == Mode::k1220) {
        // This mode sends two spectra, which belong to subframes 1 and 3. Subframes 0 and 2 take
        // the halves between their neighbours.
        const auto [middle, end] = decodeFivePairs(fields, isBad);
        pairs_ = end;
        return {acelp::toFilter(acelp::halfWay(middle, last)), acelp::toFilter(middle),
                acelp::toFilter(acelp::halfWay(middle, end)), acelp::toFilter(end)};
    }
    pairs_ = decodeThreePieces(mode, fields, isBad);
    // One spectrum for the whole frame, reached in quarters: the first subframe is still three
    // quarters the last frame.
    return {acelp::toFilter(nearer(last, pairs_)), acelp::toFilter(acelp::halfWay(last, pairs_)),
            acelp::toFilter(nearer(pairs_, last)), acelp::toFilter(pairs_)};
}

Lsp Spectrum::decodeThreePieces(Mode mode, const Word16* fields, bool isBad) {
    Frequencies expected;
    for (std::size_t i = 0; i < expected.size(); ++i)
        expected[i] = add(kMeanOfPieces[i], mult(missed_[i], kPrediction[i]));
    if (isBad) {
        // 0.9 of the last spectrum and 0.1 of the mean, so a long loss ends near the mean.
        now_ = mixed(now_, 29491, kMeanOfPieces, 3277);
        // The miss that would have led here, so that the next good frame is predicted from the
        // faded spectrum and not from an outdated one.
        missed_ = difference(now_, expected);
    } else {
        // These two modes use every second entry of the middle table, hence 6 numbers for each
        // index instead of 3.
        if (mode == Mode::k475 || mode == Mode::k515)
            missed_ = join(&kLow[3 * fields[0]], &kMiddle[6 * fields[1]], &kHigh515[4 * fields[2]]);
        else
            missed_ = join(mode == Mode::k795 ? &kLow795[3 * fields[0]] : &kLow[3 * fields[0]],
                           &kMiddle[3 * fields[1]], &kHigh[4 * fields[2]]);
        now_ = sum(missed_, expected);
    }
    keepApart(now_);
    return toPairs(now_);
}

std::array<Lsp, 2> Spectrum::decodeFivePairs(const Word16* fields, bool isBad) {
    Frequencies expected;
    for (std::size_t i = 0; i < expected.size(); ++i)
        expected[i] = add(kMeanFrequencies[i], mult(missed_[i], kPredictionOfPairs));
    if (isBad) {
        // Here the fade is slower, 0.95 to 0.05, and both halves of the frame get the same
        // spectrum.
        now_ = mixed(now_, 31128, kMeanFrequencies, 1639);
        missed_ = difference(now_, expected);
        keepApart(now_);
        return {toPairs(now_), toPairs(now_)};
    }
    // An entry holds four numbers: two frequencies for the middle of the frame, then the same two
    // for its end. The third index has its sign in the lowest bit, which turns all four around.
    const Word16* const pairs[] = {&kPair1[4 * fields[0]], &kPair2[4 * fields[1]],
                                   &kPair3[4 * (fields[2] >> 1)], &kPair4[4 * fields[3]],
                                   &kPair5[4 * fields[4]]};
    Frequencies middle;
    for (std::size_t i = 0; i < middle.size(); ++i) {
        middle[i] = pairs[i / 2][i % 2];
        missed_[i] = pairs[i / 2][2 + i % 2];
        if (i / 2 != 2 || fields[2] % 2 == 0) continue;
        middle[i] = negate(middle[i]);
        missed_[i] = negate(missed_[i]);
    }
    // Both spectra rest on the same prediction, but just the miss of the second one is kept for
    // the next frame.
    middle = sum(middle, expected);
    now_ = sum(missed_, expected);
    keepApart(middle);
    keepApart(now_);
    return {toPairs(middle), toPairs(now_)};
}

Lsp Spectrum::decodePause(const Word16* fields) {
    // The first field picks one of 8 offsets to the mean, which takes the place of the prediction,
    // so lost frames before it don't matter.
    Frequencies frequencies = sum(join(&kLow[3 * fields[1]], &kMiddle[3 * fields[2]], &kHigh[4 * fields[3]]),
                                  sum(kMeanOfPieces, kPauses[fields[0]]));
    keepApart(frequencies);
    return toPairs(frequencies);
}

void Spectrum::follow(const Frequencies& frequencies) {
    // The next speech frame is then predicted from the mean alone, while its interpolation starts
    // at the spectrum of the pause.
    missed_ = {};
    now_ = frequencies;
    pairs_ = toPairs(frequencies);
    remember();
}

Frequencies Spectrum::frequenciesOf(int subframe) const {
    // The same steps that decode takes with one spectrum per frame, but on frequencies instead of
    // cosines.
    switch (subframe) {
        case 0:
            return nearer(before_, now_);
        case 1:
            return acelp::halfWay(before_, now_);
        case 2:
            return nearer(now_, before_);
        default:
            return now_;
    }
}

void Spectrum::remember() {
    constexpr Word16 kWeight = 5243;  // 0.16
    for (std::size_t i = 0; i < average_.size(); ++i) {
        // The old average minus 0.16 of itself plus 0.16 of the new value, rounded once at the
        // end: 1000 and 2000 give 1160.
        const Word32 rest = L_msu(L_deposit_h(average_[i]), kWeight, average_[i]);
        average_[i] = round(L_mac(rest, kWeight, now_[i]));
    }
}

}  // namespace codecs::amr
