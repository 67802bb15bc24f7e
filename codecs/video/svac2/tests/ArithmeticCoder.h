#pragma once

#include <cstdint>
#include <vector>

namespace svac2test {

// Codes bits with the probability (in 256ths) that they are 0.
class ArithmeticCoder {
public:
    ArithmeticCoder() { bit(0); }  // each segment begins with it

    void bit(int value, int probability = 128);
    void literal(int count, int value);  // most significant bit first
    void number(int value);              // small numbers take few bits
    // Changes a probability in the way that headers do: by a distance from 0 to 253.
    void change(std::uint8_t& probability, int distance);
    void keep() { bit(0, 252); }

    std::vector<std::uint8_t> finish();

private:
    void shift();

    std::vector<std::uint8_t> bytes_;
    std::uint32_t low_ = 0;
    std::uint32_t range_ = 255;
    int waiting_ = 0;  // bits above the lowest eight
};

}  // namespace svac2test
