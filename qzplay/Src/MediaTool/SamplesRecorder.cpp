/*
 * Turns decoded sound into a frame of plain samples for WriteSamples: in one format, described by
 * that format's values, with 8-bit samples made unsigned.
 */
#include "qzplay/Src/MediaTool/SamplesRecorder.h"

namespace qzplay {

IDataRecorder::Result CSamplesRecorder::WriteSound(const SGFrameInfo& frame, const AudioDecodeOutput* sound) {
    if (!sound) return Lost;
    const AudioDecodeOutput heard = InOneFormat(*sound);
    // A piece without bytes is left out; one whose bytes gave no samples is lost.
    if (heard.length <= 0) return sound->length <= 0 ? LeftOut : Lost;
    SGFrameInfo samples = frame;
    samples.payload = heard.pcm;
    samples.payloadLength = heard.length;
    samples.sampleRate = heard.sampleRate;
    samples.bitsPerSample = heard.bits;
    samples.channels = heard.channels;
    samples.encodeType = heard.bits == 8 ? AudioCodec::PCM8 : AudioCodec::PCM16Other;
    if (heard.bits == 8) {  // unsigned in a file
        samples_.assign(heard.pcm, heard.pcm + heard.length);
        // Flipping the top bit adds 128: silence goes from 0 to 128, and -128 to 0.
        for (std::uint8_t& sample : samples_) sample ^= 0x80;
        samples.payload = samples_.data();
    }
    return WriteSamples(samples);
}

}  // namespace qzplay
