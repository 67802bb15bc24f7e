#pragma once

#include <memory>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/Sound.h"

namespace qzplay {

// Decodes the frames of one sound stream, in order. Destroying it closes it.
class IKWAudioDecode {
public:
    virtual ~IKWAudioDecode() = default;
    // Below 0 when it cannot decode anything.
    virtual int Open() { return 1; }
    // Writes to out.pcm, never beyond out.capacity, and sets out.length and, where the frame tells otherwise,
    // out.bits. Above 0 when there is something.
    virtual int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) = 0;
};

// By AudioCodec; not open yet. Null for a code that stands for no codec.
std::unique_ptr<IKWAudioDecode> CreateAudioCodec(int encodeType);

}  // namespace qzplay
