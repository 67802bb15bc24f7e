#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace svactest {

enum UnitType {
    sliceUnit = 1,
    keySliceUnit = 2,
    largerSliceUnit = 3,
    largerKeySliceUnit = 4,
    sceneUnit = 5,
    sequenceUnit = 7,
    parameterUnit = 8,
    securityUnit = 9
};

enum class Cipher { none = 0, des = 1, aes = 2 };  // as security parameter sets number them

struct Secret {
    Cipher cipher = Cipher::none;
    std::string key;  // 8 bytes for DES, 16, 24 or 32 for AES
};

// Appends a start code, the unit's header and its payload, which ends with the bit that BitWriter::finish
// sets.
void appendUnit(std::vector<std::uint8_t>& stream, int type, bool reference,
                std::vector<std::uint8_t> payload, const Secret& secret = {}, bool authenticated = false);

}  // namespace svactest
