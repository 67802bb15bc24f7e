// Video streams under damage. The first byte chooses a good one; then come changes of five bytes each: the
// frame, the place in it and the new value.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "codecs/video/h26l/H26LDecoder.h"
#include "codecs/video/h26l/tests/StreamWriter.h"
#include "codecs/video/mpeg4/Mpeg4Decoder.h"
#include "codecs/video/svac/SvacDecoder.h"
#include "codecs/video/svac/tests/StreamWriter.h"
#include "codecs/video/svac2/Svac2Decoder.h"
#include "codecs/video/svac2/tests/StreamWriter.h"
#include "codecs/video/tests/Mpeg4Frames.h"
#include "infra/Utils/ByteReader.h"

namespace {

using Frames = std::vector<std::vector<std::uint8_t>>;

// Returns at most 1 MiB of what the command prints. It aborts on failure, since fuzzing without a
// good stream would test nothing.
std::vector<std::uint8_t> outputOf(const std::string& command) {
    std::FILE* const output = popen(command.c_str(), "r");
    if (!output) std::abort();
    std::vector<std::uint8_t> bytes(1 << 20);
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), output));
    if (pclose(output) != 0 || bytes.empty()) std::abort();
    return bytes;
}

// The frames are passed to decode() apart from the stream because they are its damaged copy. Types
// are filled for H.26L alone, one for each frame; damage changes the bytes of frames but not their
// number, so the indices keep matching.
struct Stream {
    void (*decode)(const Stream& stream, const Frames& frames);
    Frames frames;
    std::vector<codecs::h26l::PictureType> types{};
};

void decodeMpeg4(const Stream&, const Frames& frames) {
    codecs::Mpeg4Decoder decoder;
    for (const auto& frame : frames) {
        // A few bytes can ask for pictures that take seconds.
        const auto size = codecs::Mpeg4Decoder::sizeOf(frame);
        // Up to 65536 pixels pass, such as 256x256. A frame without a size header reports 0 and is
        // decoded too, while one without any answer is left out.
        if (size && size->width * size->height <= 1 << 16) decoder.decode(frame);
    }
}

void decodeH26l(const Stream& stream, const Frames& frames) {
    codecs::H26LDecoder decoder(64, 64);
    for (std::size_t i = 0; i < frames.size(); ++i) decoder.decode(frames[i], stream.types[i], 1);
}

// A frame can hold several units. The decoder returns how many bytes it has used, which must not
// exceed the rest, and zero or less ends the frame. The picture is taken after each unit, also
// after a failed one.
template <typename Decoder>
void decodeUnits(Decoder decoder, const Frames& frames) {
    for (std::size_t i = 0; i < frames.size(); ++i) {
        std::span<const std::uint8_t> rest = frames[i];
        while (!rest.empty()) {
            const int result = decoder.decode(rest, static_cast<std::int64_t>(i));
            decoder.takePicture();
            if (result <= 0) break;
            rest = rest.subspan(static_cast<std::size_t>(result));
        }
    }
}

// Damaged headers can ask for huge pictures, which would use up the time of a run.
constexpr codecs::PictureLimit kSmall{260, 260};
void decodeSvac(const Stream&, const Frames& frames) {
    decodeUnits(codecs::SvacDecoder(nullptr, kSmall), frames);
}
void decodeSvac2(const Stream&, const Frames& frames) {
    decodeUnits(codecs::Svac2Decoder(nullptr, false, kSmall), frames);
}

// The order matters, as the first input byte picks by index: 0 to 3 are MPEG-4, 4 to 6 H.26L, 7 to
// 10 SVAC and 11 to 13 SVAC2. With these 14 streams a first byte of 20 means stream 6. A stream
// added or moved gives saved inputs another meaning.
std::vector<Stream> makeStreams() {
    std::vector<Stream> streams;
    for (const char* options :
         {"-bf 2 -flags +mv4+aic", "-ps 100", "-mpeg_quant 1 -bf 1", "-flags +ildct+ilme -bf 2"})
        streams.push_back(
            {decodeMpeg4, codecs::test::framesOf(outputOf(
                              "ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=80x64:rate=25 -frames:v 8 "
                              "-c:v mpeg4 -threads 1 -g 5 -q:v 4 " +
                              std::string(options) + " -f m4v -"))});
    for (const h26ltest::Format& format :
         {h26ltest::Format{}, h26ltest::Format{.bigBlocks = true}, h26ltest::Format{.interlaced = true}}) {
        Stream& stream = streams.emplace_back(Stream{decodeH26l, {}});
        for (auto& packet :
             writeStream({.format = format, .between = 1}, h26ltest::spottedPictures(format, 7, 1))) {
            stream.types.push_back(static_cast<codecs::h26l::PictureType>(packet.type));
            stream.frames.push_back(std::move(packet.bytes));
        }
    }
    for (const svactest::StreamFormat& format :
         {svactest::StreamFormat{}, svactest::StreamFormat{.arithmetic = false},
          svactest::StreamFormat{.columns = 3, .rows = 2, .regions = true, .larger = true},
          svactest::StreamFormat{.chroma = svactest::Chroma::full, .depth = 10, .fields = true}}) {
        svactest::StreamWriter writer(format, 1);
        Stream& stream = streams.emplace_back(Stream{decodeSvac, {}});
        constexpr auto kI = svactest::PictureKind::i, kP = svactest::PictureKind::p,
                       kB = svactest::PictureKind::b;
        // In coding order: each B picture comes after the two pictures whose numbers enclose its
        // own.
        for (const auto& [kind, number] : {std::pair{kI, 0}, {kP, 2}, {kB, 1}, {kI, 4}, {kB, 3}, {kP, 5}})
            stream.frames.push_back(writer.write(kind, number));
    }
    for (const svac2test::StreamFormat& format :
         {svac2test::StreamFormat{.width = 66, .height = 50, .offsets = true, .loopFilter = true},
          svac2test::StreamFormat{
              .width = 130, .height = 70, .references = 4, .tiles = true, .resized = true},
          svac2test::StreamFormat{.width = 66,
          .height = 50,
          .tallChroma = true,
          .largeUnits = true,
          .segments = true,
          .layers = true}}) {
        svac2test::StreamWriter writer(format, 1);
        Stream& stream = streams.emplace_back(Stream{decodeSvac2, {}});
        for (int number = 0; number < 6; ++number)
            stream.frames.push_back(writer.write(number % 3 == 0, number));
    }
    return streams;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Built once, at the first input, because it runs ffmpeg and the writers.
    static const std::vector<Stream> streams = makeStreams();
    // One byte for the stream and five for a single change are the least that does anything.
    if (size < 6) return 0;
    const Stream& stream = streams[data[0] % streams.size()];
    // A copy, so that no damage carries over to the next input.
    Frames frames = stream.frames;
    Quzon::Infra::ByteReader changes({data + 1, size - 1});
    while (changes.left() >= 5) {
        std::vector<std::uint8_t>& frame = frames[changes.u8() % frames.size()];
        // The added one avoids a division by zero and allows the place just behind the end, where
        // nothing changes.
        const std::size_t at = changes.le<std::uint16_t>() % (frame.size() + 1);
        const auto value = changes.le<std::uint16_t>();
        // The high byte of the value chooses the kind of damage. At place 16 of a longer frame,
        // 0x0000 cuts the frame to 16 bytes and 0x0141 writes 0x41 there. Place 0 is always a
        // write, so a frame is never cut to nothing.
        if (value >> 8 == 0 && at > 0)
            frame.resize(at);
        else if (at < frame.size())
            frame[at] = static_cast<std::uint8_t>(value);
    }
    stream.decode(stream, frames);
    return 0;
}
