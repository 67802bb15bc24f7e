// svacclip NAME: a recording of SVAC video in NAME.zav, the bare stream in NAME.svac, and in NAME.y4m the
// pictures that a player has to show. No other program writes such streams.

#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>

#include "codecs/video/svac/tests/TestStreams.h"
#include "infra/Utils/PackedTime.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "testkit/Testkit.h"

namespace {

// 100 pictures of 40 ms make four seconds.
constexpr int kPictures = 100;
constexpr int kMilliseconds = 40;  // from one to the next

// The frame borrows the unit's bytes, so the unit has to outlive its use. Kinds other than i and b
// count as predicted.
SGFrameInfo describe(const svactest::AccessUnit& unit, const svactest::StreamFormat& format) {
    SGFrameInfo frame;
    frame.type = FrameType::Video;
    frame.subType = unit.kind == svactest::PictureKind::i   ? VideoSubType::Key
                    : unit.kind == svactest::PictureKind::b ? VideoSubType::Bidirectional
                                                            : VideoSubType::Predicted;
    frame.encodeType = VideoCodec::SVAC;
    frame.payload = unit.bytes.data();
    frame.payloadLength = static_cast<int>(unit.bytes.size());
    // The format counts blocks of 16 by 16 pixels: 8 columns and 6 rows are 128 by 96.
    frame.width = 16 * format.columns;
    frame.height = 16 * format.rows;
    frame.frameRate = 1000 / kMilliseconds;
    return frame;
}

// Sends the units through the muxer in the order of the stream and collects what it puts out. The
// calls keep one order: handle, header, frames, trailer, and the handle's end.
std::vector<std::uint8_t> record(const svactest::TestStream& stream, const svactest::StreamFormat& format) {
    // Turns the muxer's error codes into exceptions, so that main reports them and the program
    // fails.
    const auto check = [](int result) {
        if (result != SGResult::Ok)
            throw std::runtime_error("the muxer refuses, error " + std::to_string(result));
    };
    const auto start = Quzon::Infra::toSeconds(*Quzon::Infra::readTime("2024-03-15 09:00:00"));
    std::vector<std::uint8_t> file;
    SGCallbacks callbacks;
    // The callback writes through this pointer, so the vector must live until the handle is
    // destroyed.
    callbacks.user = &file;
    callbacks.output = [](SGOutputInfo* output, void* user) {  // such records only grow
        auto& bytes = *static_cast<std::vector<std::uint8_t>*>(user);
        bytes.insert(bytes.end(), output->data, output->data + output->length);
    };
    const SGHandle handle = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    SGHeaderInfo header;
    header.videoEncodeType = VideoCodec::SVAC;
    check(SG_CreateHeader(handle, &header));
    std::uint32_t time = 0;
    for (const svactest::AccessUnit& unit : stream.units) {
        SGFrameInfo frame = describe(unit, format);
        frame.timeStamp = time;
        // Whole seconds: the pictures at 0 to 960 ms share the first one, and the picture at 1000
        // ms begins the next.
        frame.wallClock = start + time / 1000;
        check(SG_InputFrame(handle, &frame));
        time += kMilliseconds;
    }
    check(SG_CreateTailer(handle));
    SG_DestroyHandle(handle);
    return file;
}

// Writes YUV4MPEG2: one line of text for the stream, then a mark and the bare planes for each
// picture. It goes by the list of shown pictures and not by the units, whose order may differ.
std::vector<std::uint8_t> pictures(const svactest::TestStream& stream, const svactest::StreamFormat& format) {
    // The rate stands here as text and has to agree with kMilliseconds: 1000 / 40 is 25. For 128
    // by 96 pixels in 4:2:0 a reader expects 128 * 96 * 3 / 2 = 18432 bytes behind each mark.
    const std::string head = "YUV4MPEG2 W" + std::to_string(16 * format.columns) + " H" +
                             std::to_string(16 * format.rows) + " F25:1 Ip A1:1 C420jpeg\n";
    const std::string mark = "FRAME\n";
    std::vector<std::uint8_t> bytes(head.begin(), head.end());
    for (const svactest::Shown& shown : stream.shown) {
        bytes.insert(bytes.end(), mark.begin(), mark.end());
        for (const svactest::Plane& plane : shown.picture.planes)
            bytes.insert(bytes.end(), plane.samples.begin(), plane.samples.end());
    }
    return bytes;
}

}  // namespace

// The handler belongs to the whole function, so a wrong number of arguments, a refusing muxer and
// a failed write all end with a message and exit code 1.
int main(int argc, char** argv) try {
    if (argc != 2) throw std::runtime_error("svacclip NAME");
    const std::string name = argv[1];
    const svactest::StreamFormat format{.columns = 8, .rows = 6};
    // All three files come from this one stream, which is why their pictures can be compared.
    const auto stream = svactest::streamOf(svactest::drawn("testsrc2", format, kPictures), format,
                                           {.pictures = kPictures, .between = 2, .key = 8});
    testkit::writeFile(name + ".svac", stream.bytes());
    testkit::writeFile(name + ".zav", record(stream, format));
    testkit::writeFile(name + ".y4m", pictures(stream, format));
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
