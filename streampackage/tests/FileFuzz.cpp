// Files under damage, as the play library reads them: indexed, and each frame read back. The first byte
// chooses the format. The rest is a list of changes to a sound file: three bytes for the place, four for what
// stands there from then on. The last change may cut the file off instead.

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ByteReader.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"
#include "streamparser/Src/Tools/FileManipulate.h"

namespace {

using namespace Quzon::StreamParser;
using Data = std::vector<std::uint8_t>;

// Builds one intact file for each format, damages a copy where the input says, and reads it with
// the parser for that format. makeFiles() gathers the samples from the muxers and from the vendor
// builders; readAll() asks for the index and touches every byte of the frames it gets. The format
// is settled before the damage, so that a spoiled signature still reaches the intended parser.
// abort() stands for results that must never occur, so that the fuzzer reports them.
struct File {
    const Format* format;
    Data bytes;
};

const Data kKey{0,    0,    0,    1,    0x67, 0x42, 0, 0x0A, 0xF8, 0x41, 0xA2, 0, 0, 0, 1,
                0x68, 0xCE, 0x38, 0x80, 0,    0,    0, 1,    0x65, 0x88, 0x84, 1, 2, 3, 4};
const Data kPicture{0, 0, 0, 1, 0x41, 0x9A, 0x26, 0x22, 0x3F, 0xB7};

// Pictures in H.264 and sound in AAC.
Data muxed(int container) {
    MuxedFile file;
    const SGCallbacks callbacks = file.callbacks();
    const SGHandle muxer = SG_CreateHandle(container, &callbacks);
    SG_CreateHeader(muxer, nullptr);
    const Data sound{0xFF, 0xF1, 0x4C, 0x40, 1, 0x3F, 0xFC, 'b', 'c'};
    for (int i = 0; i < 12; ++i) {
        // Pictures 0, 4 and 8 are key frames, so there are several places to start from.
        const bool isKey = i % 4 == 0;
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.encodeType = VideoCodec::H264;
        frame.subType = isKey ? VideoSubType::Key : VideoSubType::Predicted;
        frame.width = frame.height = 32;
        frame.frameRate = 25;
        SGFrameInfo picture = frameToMux(frame, isKey ? kKey : kPicture);
        SG_InputFrame(muxer, &picture);
        // The same struct goes on to describe the sound; what was set for the picture stays in it.
        frame.type = FrameType::Audio;
        frame.encodeType = AudioCodec::AAC;
        frame.sampleRate = 48'000;
        frame.channels = 1;
        SGFrameInfo heard = frameToMux(frame, sound);
        SG_InputFrame(muxer, &heard);
    }
    // The tailer completes the file, so it has to come before the bytes are returned.
    SG_CreateTailer(muxer);
    SG_DestroyHandle(muxer);
    return file.bytes;
}

std::vector<File> makeFiles() {
    std::vector<File> files;
    const auto add = [&](Data bytes) {
        // Must come before the bytes are moved away below. A sample that is not recognised, or has
        // no parser for files, stops the run at once, since fuzzing it would test nothing.
        const Format* const format = DetectFormat(bytes, true);
        if (!format || !format->file) std::abort();
        files.push_back({format, std::move(bytes)});
    };
    for (const int container :
         {SGContainer::MP4Small, SGContainer::MOV, SGContainer::MP4Split, SGContainer::ASF, SGContainer::AVI,
          SGContainer::FLV, SGContainer::TS, SGContainer::PS, SGContainer::ZAV})
        add(muxed(container));
    const VendorStreams::Piece key{FrameType::Video, true, kKey}, picture{FrameType::Video, false, kPicture};
    const std::vector pieces{key, picture, key, picture, picture, picture};
    // The vendor files are not detected: their type is known and leads straight to the format.
    for (const VendorStreams::Format& format : VendorStreams::all())
        if (format.hasFiles) files.push_back({FindFormat(format.type), format.build(pieces)});
    return files;
}

void readAll(const File& from) {
    // The parser opens files by name. A file in memory gets one through /proc/self/fd, without
    // touching the disk, but the name holds only while the descriptor is open, hence the close at
    // the very end.
    const int memory = ::memfd_create("file", 0);
    if (::write(memory, from.bytes.data(), from.bytes.size()) != std::ssize(from.bytes)) std::abort();
    const auto file = from.format->file();
    file->ParseFile(OpenFileManipulate("/proc/self/fd/" + std::to_string(memory), FileMode::Read), nullptr);
    const std::int64_t count = file->GetIndexCount(IndexFilter::All);
    // More index entries than bytes in the file can't be real.
    if (count > std::ssize(from.bytes)) std::abort();
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
    // Being volatile, it keeps the compiler from removing the reads, so that a sanitizer can
    // notice one outside the payload.
    volatile std::uint8_t seen = 0;  // all that a record leads to must be there
    for (std::int64_t i = 0; i < count; ++i)
        if (file->GetFrameByIndex(i, index, frame) == ParserResult::Ok)
            for (int at = 0; at < frame.payloadLength; ++at) seen = seen ^ frame.payload[at];
    ::close(memory);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Built at the first call and kept, as making all the samples for each input would be slow.
    static const std::vector<File> files = makeFiles();
    if (size == 0) return 0;
    // A copy, so that the damage doesn't carry over into the next input.
    File file = files[data[0] % files.size()];
    constexpr std::size_t kChange = 7;
    std::size_t at = 1;
    for (; at + kChange <= size; at += kChange) {
        // Leaves room for the four new bytes: in a file of 100 bytes the place is 0 to 96, and the
        // last change covers 96 to 99.
        const std::size_t place =
            (std::size_t{data[at]} << 16 | std::size_t{data[at + 1]} << 8 | data[at + 2]) %
            (file.bytes.size() - 3);
        std::copy_n(&data[at + 3], 4, &file.bytes[place]);
    }
    // Fewer than seven bytes are left here. Two of them are enough for a new length, which the
    // remainder keeps below the present one; it may be 0. An input of 10 bytes has one change at 1
    // to 7 and the cut at 8 and 9.
    if (at + 2 <= size) file.bytes.resize((std::size_t{data[at]} << 8 | data[at + 1]) % file.bytes.size());
    readAll(file);
    return 0;
}
