#pragma once

namespace codecs::svac {

// How a unit of the stream ended. What is below 0 ends the call; callers of the decoder see these numbers.
enum class Result : int {
    Done = 0,      // of a slice: its picture is whole
    NotWhole = 1,  // the picture goes on in another slice
    OutOfMemory = -1,
    Invalid = -2,
    InvalidType = -3,
    BadSequence = -5,  // or one that needs a new decoder
    BadParameters = -6,
    BadCoefficients = -8,
    NoKey = -9,
    NothingThere = -10,
    OutOfData = -11,
    QueueFull = -1000,
};

constexpr bool failed(Result result) { return static_cast<int>(result) < 0; }

}  // namespace codecs::svac
