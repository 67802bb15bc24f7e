#include "qzplay/Src/MediaTool/SamplesRecorder.h"

namespace qzplay {
namespace {

bool hasFormat(const SGFrameInfo& sound, const SGFrameInfo& other) {
    return sound.sampleRate == other.sampleRate && sound.bitsPerSample == other.bitsPerSample &&
           sound.channels == other.channels;
}

}  // namespace

IDataRecorder::Result CSamplesRecorder::WriteSamples(const SP_FRAME_INFO&, const SGFrameInfo& samples) {
    return Put(samples);
}

IDataRecorder::Result CSamplesRecorder::WriteSound(const SP_FRAME_INFO& frame,
                                                   const AudioDecodeOutput* sound) {
    if (!HasKey()) return LeftOut;
    if (!sound) return Lost;
    if (sound->length <= 0) return LeftOut;
    SGFrameInfo samples = Describe(frame);
    samples.payload = sound->pcm;
    samples.payloadLength = sound->length;
    samples.sampleRate = sound->sampleRate;
    samples.bitsPerSample = sound->bits;
    samples.channels = sound->channels;
    samples.encodeType = sound->bits == 8 ? AudioCodec::PCM8 : AudioCodec::PCM16Other;
    if (format_.sampleRate == 0) format_ = samples;
    if (!hasFormat(samples, format_) || bytesPerMillisecond(samples) <= 0) return Lost;
    if (sound->bits == 8) {  // unsigned in a file
        samples_.assign(sound->pcm, sound->pcm + sound->length);
        for (std::uint8_t& sample : samples_) sample ^= 0x80;
        samples.payload = samples_.data();
    }
    return WriteSamples(frame, samples);
}

}  // namespace qzplay
