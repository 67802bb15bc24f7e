#pragma once

#include <cstdint>
#include <vector>

namespace svactest {

// How likely a bin is, learnt from the bins before.
struct Model {
    int likely = 0;
    int cycle = 0;
    int state = 1023;  // how unlikely the other value is; small means hardly ever

    void learn(int bin);
};

// Writes bins as one number with as many bits as it takes. The number is kept bit by bit, so that a carry can
// run through all of it.
class ArithmeticCoder {
public:
    void bin(Model& model, int value);
    // One bin told by two models, which both learn from it.
    void bin(Model& a, Model& b, int value);
    void evenBin(int value) { split(255, value != 0); }
    void endBin(bool end) { split(1, end); }
    // Nothing may follow. Whole bytes, which the reader needs to the last.
    std::vector<std::uint8_t> finish();

private:
    void split(int unlikelyPart, bool unlikely);
    void add(int value);

    std::vector<std::uint8_t> bits_ = std::vector<std::uint8_t>(9);  // the lower end of the interval
    int range_ = 511;                                                // its length, in units of the last bit
};

}  // namespace svactest
