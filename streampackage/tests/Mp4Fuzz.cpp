// MP4 files under damage. The input is a list of changes to a sound file: three bytes for the place, four for
// what stands there from then on.

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ByteReader.h"
#include "streampackage/Src/mp4packet/Mp4Packet.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/FileAnalzyer/MP4/MP4File.h"

namespace {

using File = std::vector<std::uint8_t>;

// Pictures in H.264 and sound in AAC.
File makeFile(int type) {
    // Must be declared before the muxer that writes into it through the callbacks.
    MuxedFile file;
    Quzon::StreamPackage::CMp4Packet muxer(file.callbacks(), type);
    muxer.WriteHeader(nullptr);
    const File picture{0,    0,    0,    1,    0x67, 0x42, 0, 0x0A, 0xF8, 0x41, 0xA2, 0, 0, 0, 1,
                       0x68, 0xCE, 0x38, 0x80, 0,    0,    0, 1,    0x65, 0x88, 0x84, 1, 2, 3, 4};
    const File sound{0xFF, 0xF1, 0x4C, 0x40, 1, 0x3F, 0xFC, 'b', 'c'};
    SP_FRAME_INFO frame;
    for (int i = 0; i < 12; ++i) {
        frame.type = FrameType::Video;
        frame.encodeType = VideoCodec::H264;
        // Frames 0, 4 and 8 are marked as key frames. The payload is the same for every picture,
        // so the mark alone makes the difference.
        frame.subType = i % 4 ? VideoSubType::Predicted : VideoSubType::Key;
        muxer.InputData(frameToMux(frame, picture));
        frame.type = FrameType::Audio;
        frame.encodeType = AudioCodec::AAC;
        frame.channels = 1;
        muxer.InputData(frameToMux(frame, sound));
    }
    // Completes the file, so it must come before the bytes are returned.
    muxer.Finish();
    return file.bytes;
}

void readAll(const File& bytes) {
    // CMP4File opens its input by name, and /proc/self/fd gives the file in memory one. The
    // descriptor has to stay open until the last frame is read.
    const int memory = ::memfd_create("clip.mp4", 0);
    if (::write(memory, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) std::abort();
    Quzon::StreamParser::CMP4File file;
    file.ParseFile(Quzon::StreamParser::OpenFileManipulate("/proc/self/fd/" + std::to_string(memory),
                                                           Quzon::StreamParser::FileMode::Read),
                   nullptr);
    const std::int64_t count = file.GetIndexCount(Quzon::StreamParser::IndexFilter::All);
    // An index can't have more entries than the file has bytes; abort() makes the fuzzer report
    // it.
    if (count > static_cast<std::int64_t>(bytes.size())) std::abort();
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
    // volatile forces each read to take place, so that a sanitizer sees any that goes outside the
    // payload.
    volatile std::uint8_t seen = 0;  // all that a record leads to must be there
    for (std::int64_t i = 0; i < count; ++i)
        if (file.GetFrameByIndex(i, index, frame) == ParserResult::Ok)
            for (int at = 0; at < frame.payloadLength; ++at) seen = seen ^ frame.payload[at];
    ::close(memory);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    // Damaged files would otherwise fill the output with messages and slow down the run.
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Both samples are made once, at the first call, and serve all later inputs.
    static const File small = makeFile(SGContainer::MP4Small), wide = makeFile(SGContainer::MOV);
    if (size == 0) return 0;
    // An odd first byte picks the MP4Small sample, an even one the MOV sample. The copy keeps the
    // samples intact for the next input.
    File file = data[0] % 2 ? small : wide;
    constexpr std::size_t kChange = 7;
    // Changes are applied in turn, so a later one may overwrite an earlier one. A rest of fewer
    // than seven bytes is ignored.
    for (std::size_t at = 1; at + kChange <= size; at += kChange) {
        // Three less than the size, so that the four bytes fit: with 1000 bytes the highest place
        // is 996, and the change ends at 999.
        const std::size_t place =
            (std::size_t{data[at]} << 16 | std::size_t{data[at + 1]} << 8 | data[at + 2]) % (file.size() - 3);
        std::copy_n(&data[at + 3], 4, &file[place]);
    }
    readAll(file);
    return 0;
}
