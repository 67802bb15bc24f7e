#pragma once

namespace codecs::svac2 {

// How a unit of the stream ended. What is below 0 ends the call; callers of the decoder see these numbers.
enum class Result : int {
    Done = 0,        // of a slice: its picture is whole
    NotWhole = 1,    // the picture goes on in another slice
    NoPicture = -1,  // or no reference, or no memory
    Invalid = -2,
    Unsupported = -3,
    BadSequence = -5,
    TooManyTiles = -6,
    BadBlock = -7,
    NoSuchTile = -11,
    Encrypted = -10001,
    OtherLayer = -10002,  // of a kind that isn't decoded: no failure
};

constexpr bool failed(Result result) { return static_cast<int>(result) < 0; }

}  // namespace codecs::svac2
