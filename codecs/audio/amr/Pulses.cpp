/*
 * Builds the pulse vector of one subframe from the numbers a frame carries. decodePulses picks the
 * layout by the mode and moves the caller's field pointer past what that layout uses. The layouts
 * with 2 to 4 pulses give each one a sign bit in place, while the two largest put two pulses on
 * each track through placeTwo, which reads the second sign out of their order.
 */
#include "codecs/audio/amr/Pulses.h"

#include <algorithm>
#include <initializer_list>

namespace codecs::amr {
namespace {

using acelp::Code;

// From the number received to the place. Numbers of neighbouring places differ in one bit: 2, 6
// and 4 (010, 110, 100) stand for 3, 4 and 5.
constexpr int kGray[8] = {0, 1, 3, 2, 5, 6, 4, 7};

// Each with a sign of its own.
Code place(std::initializer_list<int> places, int signs) {
    Code code{};
    for (const int at : places) {
        // The lowest bit is the first pulse's sign, and 1 means positive. Pulses are set and not
        // added, so where two meet, as two11 allows on track 1, the later one stays.
        code[at] = signs & 1 ? 8191 : -8192;
        signs >>= 1;
    }
    return code;
}

// Two with one sign: if the second one stands before the first, its own is the other one.
void placeTwo(Code& code, int first, int second, Word16 height) {
    code[first] = height;
    // Added, because both may share a place: 8191 twice gives 16382.
    code[second] = fixed::add(code[second], second < first ? fixed::negate(height) : height);
}

Code two9(int subframe, int index, int signs) {
    // Where the pulses may begin, by the subframe.
    constexpr int kStarts[2][8] = {{0, 2, 0, 3, 0, 2, 0, 3}, {1, 3, 2, 4, 1, 4, 1, 4}};
    // In subframe 1 with bit 6 clear, the pulses start at 0 and 3.
    const int* const starts = &kStarts[index >> 6 & 1][2 * subframe];
    return place({5 * (index & 7) + starts[0], 5 * (index >> 3 & 7) + starts[1]}, signs);
}

Code two11(int index, int signs) {
    const int track = index >> 4 & 3;
    return place(
        {5 * (index >> 1 & 7) + 1 + 2 * (index & 1), 5 * (index >> 6 & 7) + (track == 3 ? 4 : track)}, signs);
}

Code three14(int index, int signs) {
    return place({5 * (index & 7), 5 * (index >> 4 & 7) + 1 + 2 * (index >> 3 & 1),
                  5 * (index >> 8 & 7) + 2 + 2 * (index >> 7 & 1)},
                 signs);
}

Code four17(int index, int signs) {
    return place({5 * kGray[index & 7], 5 * kGray[index >> 3 & 7] + 1, 5 * kGray[index >> 6 & 7] + 2,
                  5 * kGray[index >> 10 & 7] + 3 + (index >> 9 & 1)},
                 signs);
}

// 4 signs, then 8 places of 10 each: two numbers hold three, the last one two.
Code eight31(const Word16* fields) {
    int places[8];
    const auto three = [&places](int number, int a, int b, int c) {
        // Three digits of base 5 go up to 124. 125 would make the last place 10, and places end at
        // 9.
        const int high = std::min(number >> 3, 124);
        places[a] = high % 5 * 2 + (number & 1);
        places[b] = high / 5 % 5 * 2 + (number >> 1 & 1);
        places[c] = high / 25 * 2 + (number >> 2 & 1);
    };
    three(fields[4], 0, 4, 1);
    three(fields[5], 2, 6, 5);
    // Spreads 0 to 31 over 0 to 24. Odd rows of five run backwards, so that 4 and 5 both give the
    // digit 4.
    const int high = ((fields[6] >> 2) * 25 + 12) >> 5;
    places[3] = (high / 5 % 2 == 1 ? 4 - high % 5 : high % 5) * 2 + (fields[6] & 1);
    places[7] = high / 5 * 2 + (fields[6] >> 1 & 1);

    Code code{};
    for (int track = 0; track < 4; ++track)
        placeTwo(code, 4 * places[track] + track, 4 * places[track + 4] + track,
                 fields[track] ? -8191 : 8191);
    return code;
}

Code ten35(const Word16* fields) {
    Code code{};
    for (int track = 0; track < 5; ++track)
        placeTwo(code, 5 * kGray[fields[track] & 7] + track, 5 * kGray[fields[track + 5] & 7] + track,
                 fields[track] & 8 ? -4096 : 4096);
    return code;
}

}  // namespace

acelp::Code decodePulses(Mode mode, int subframe, const Word16*& fields) {
    const Word16* const first = fields;
    fields += mode == Mode::k1220 ? 10 : mode == Mode::k1020 ? 7 : 2;
    switch (mode) {
        case Mode::k475:
        case Mode::k515:
            return two9(subframe, first[0], first[1]);
        case Mode::k590:
            return two11(first[0], first[1]);
        case Mode::k670:
            return three14(first[0], first[1]);
        case Mode::k740:
        case Mode::k795:
            return four17(first[0], first[1]);
        case Mode::k1020:
            return eight31(first);
        default:
            return ten35(first);
    }
}

}  // namespace codecs::amr
