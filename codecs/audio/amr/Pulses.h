#pragma once

#include "codecs/audio/Acelp.h"
#include "codecs/audio/amr/Frame.h"

namespace codecs::amr {

// The pulses of a subframe, by the next fields of a frame; `fields` goes on behind them.
acelp::Code decodePulses(Mode mode, int subframe, const Word16*& fields);

}  // namespace codecs::amr
