// The sound codecs under damaged frames. The first byte chooses the codec, the second one what the frame says
// of its sound, the third one how long the frames are.

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/AudioDecode/IAudioDecode.h"

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 4) return 0;
    const auto codec = qzplay::CreateAudioCodec(data[0] % 64);
    if (!codec || codec->Open() < 0) return 0;
    SP_FRAME_INFO frame;
    frame.channels = data[1] % 4;
    frame.bitsPerSample = data[1] / 4 % 4 * 8;
    frame.sampleRate = 8000 * (data[1] / 16);
    const std::size_t most = std::size_t{data[2]} * 16 + 1;
    std::vector<std::uint8_t> pcm(4096);
    for (std::size_t at = 3; at < size; at += most) {
        const std::vector<std::uint8_t> payload(data + at, data + std::min(at + most, size));
        frame.payload = payload.data();
        frame.payloadLength = static_cast<int>(payload.size());
        qzplay::AudioDecodeOutput out;
        out.pcm = pcm.data();
        out.capacity = static_cast<int>(pcm.size());
        codec->Decode(frame, out);
        if (out.length < 0 || out.length > out.capacity) std::abort();
    }
    return 0;
}
