// Video streams under damage. The first byte chooses a good one; then come changes of five bytes each: the
// frame, the place in it and the new value.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "codecs/video/mpeg4/Mpeg4Decoder.h"
#include "codecs/video/tests/Mpeg4Frames.h"
#include "infra/Utils/ByteReader.h"

namespace {

using Frames = std::vector<std::vector<std::uint8_t>>;

std::vector<std::uint8_t> outputOf(const std::string& command) {
    std::FILE* const output = popen(command.c_str(), "r");
    if (!output) std::abort();
    std::vector<std::uint8_t> bytes(1 << 20);
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), output));
    if (pclose(output) != 0 || bytes.empty()) std::abort();
    return bytes;
}

std::vector<Frames> makeStreams() {
    std::vector<Frames> streams;
    for (const char* options :
         {"-bf 2 -flags +mv4+aic", "-ps 100", "-mpeg_quant 1 -bf 1", "-flags +ildct+ilme -bf 2"})
        streams.push_back(codecs::test::framesOf(
            outputOf("ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=80x64:rate=25 -frames:v 8 "
                     "-c:v mpeg4 -threads 1 -g 5 "
                     "-q:v 4 " +
                     std::string(options) + " -f m4v -")));
    return streams;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::vector<Frames> streams = makeStreams();
    if (size < 6) return 0;
    Frames frames = streams[data[0] % streams.size()];
    Quzon::Infra::ByteReader changes({data + 1, size - 1});
    while (changes.left() >= 5) {
        std::vector<std::uint8_t>& frame = frames[changes.u8() % frames.size()];
        const std::size_t at = changes.le<std::uint16_t>() % (frame.size() + 1);
        const auto value = changes.le<std::uint16_t>();
        if (value >> 8 == 0 && at > 0)
            frame.resize(at);
        else if (at < frame.size())
            frame[at] = static_cast<std::uint8_t>(value);
    }
    codecs::Mpeg4Decoder decoder;
    for (const auto& frame : frames) {
        // A few bytes can ask for pictures that take seconds.
        const auto size = codecs::Mpeg4Decoder::sizeOf(frame);
        if (size && size->width * size->height <= 1 << 16) decoder.decode(frame);
    }
    return 0;
}
