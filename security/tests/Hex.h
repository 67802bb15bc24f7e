/*
 * Builds byte vectors for tests from hex digits, characters or counted runs, and joins them with
 * +.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

inline Bytes hex(std::string_view digits) {
    Bytes bytes;
    // Digits are read in pairs: an odd last one is dropped, so "ABC" gives the single byte AB.
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16)));
    return bytes;
}

inline Bytes text(std::string_view characters) { return {characters.begin(), characters.end()}; }

// The bytes first, first + 1, …
inline Bytes run(int first, int count) {
    Bytes bytes;
    for (int i = 0; i < count; ++i) bytes.push_back(static_cast<std::uint8_t>(first + i));
    return bytes;
}

inline Bytes operator+(Bytes front, const Bytes& back) {
    front.insert(front.end(), back.begin(), back.end());
    return front;
}
