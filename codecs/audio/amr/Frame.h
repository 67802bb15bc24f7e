#pragma once

#include <array>
#include <span>

#include "codecs/audio/FixedPoint.h"

namespace codecs::amr {

using fixed::Word16;

// By the bit rate of speech, in units of 10 bit/s. The order is that of the frame types.
enum class Mode : std::uint8_t { k475, k515, k590, k670, k740, k795, k1020, k1220 };

enum class Received : std::uint8_t {
    Speech,
    BadSpeech,
    PauseBegins,
    Pause,  // tells the background's sound
    BadPause,
    Nothing,
};

struct Frame {
    Received received = Received::Nothing;
    Mode mode = Mode::k475;
    std::array<Word16, 57> fields{};  // of speech in that mode, or the 5 of a pause

    bool isPause() const {
        return received == Received::PauseBegins || received == Received::Pause ||
               received == Received::BadPause;
    }
};

// How many bytes follow the first one of a frame, and what they all say. Frames without any data go on in the
// last mode.
int bytesBehind(std::uint8_t header);
Frame unpack(std::uint8_t header, const std::uint8_t* bytes, Mode last);

// How many bits each field of speech has, from the top; one behind the other they are the codec's own order.
std::span<const std::uint8_t> fieldBits(Mode mode);

// Encoders begin with a frame that sets decoders back to their start. Its first subframe can stand for it.
bool isHoming(const Frame& frame, bool firstSubframeOnly);

// For a frame that never came: fields as good as any.
void makeUp(Frame& frame, Word16& seed);

}  // namespace codecs::amr
