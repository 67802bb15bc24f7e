#pragma once

#include "codecs/audio/G726.h"
#include "codecs/audio/g7221/G7221Decoder.h"
#include "qzplay/Src/AudioDecode/IAudioDecode.h"

namespace qzplay {

// Samples of 8 bits count from 0 to 255 in files and streams, and from -128 to 127 everywhere behind here.
class CPCM8 final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

// Also 8-bit sound of WAV and AVI files, which have one code for both.
class CPCM16 final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

// Sound of a two-way talk: samples as they are.
class CTalkAudio final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

class CG711a final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

class CG711u final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

// Also corrects the frame's bits per sample: its later readers get what was decoded.
class CG726 final : public IKWAudioDecode {
public:
    explicit CG726(int codeBits) : codeBits_(codeBits) {}
    int Open() override;
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;

private:
    const int codeBits_;
    codecs::G726Decoder decoder_;
};

// Each frame is one block.
class CIMA final : public IKWAudioDecode {
public:
    int Open() override;
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

// The frames don't tell how they were made: their record does.
class CG722_1 final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;

private:
    int bitRate_ = 0;
    int sampleRate_ = 0;
    codecs::G7221Decoder decoder_;
};

class CMSAdpcm final : public IKWAudioDecode {
public:
    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) override;
};

}  // namespace qzplay
