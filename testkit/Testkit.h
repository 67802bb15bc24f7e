#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <thread>
#include <vector>

// Shared by the tests of several components.
namespace testkit {

// A clip that the build made (the list stands in testkit/CMakeLists.txt).
std::filesystem::path clip(const char* name);

// Records of four seconds, from 1:59:58 on, in the nights of 2024 in which computers in New York and Berlin
// changed to summer time and back. Recorders' clocks go on.
struct Night {
    const char* record;
    int month, day;
};
inline constexpr Night kNights[] = {
    {"march10.zav", 3, 10}, {"march31.zav", 3, 31}, {"october27.zav", 10, 27}, {"november3.zav", 11, 3}};

// Streams for sound codecs with the samples that their standards' own programs make of them, read in place.
// Tests skip themselves where `exists` says that the folder is missing: it is no part of the sources.
std::filesystem::path referenceSound(const char* name);
// Clips that phones, cameras and other people's encoders wrote, by the same rule.
std::filesystem::path footage(const char* name);

std::vector<std::uint8_t> readFile(const std::filesystem::path& path);
void writeFile(const std::filesystem::path& path, std::span<const std::uint8_t> bytes);

// A path as the program has it. The standard library's own way refuses all letters but ASCII, and the project
// may lie in any folder.
inline std::wstring wide(const std::filesystem::path& path) {
    const std::u32string text = path.u32string();
    return {text.begin(), text.end()};
}

// A path as one word of a shell command, whatever the folders are called.
std::string quoted(const std::filesystem::path& path);

// What a program writes to its standard output. Throws when the program fails.
std::vector<std::uint8_t> outputOf(const std::string& command);

// Has ffmpeg write a file, with these arguments before its name.
void makeWithFfmpeg(const std::string& arguments, const std::filesystem::path& path);
// A clip of the build as one of its inputs.
std::string inputClip(const char* name);

// What ffprobe says about the pictures of a clip, in the order of the stream.
struct ProbedFrame {
    std::size_t position = 0;
    std::size_t size = 0;
    int width = 0;
    int height = 0;
    char kind = 0;  // I, P or B
};
struct Probe {
    int rate = 0;  // rate/per frames a second
    int per = 0;
    std::vector<ProbedFrame> frames;
};
Probe probe(const char* name);
// The positions of these pictures, in the order in which they are shown.
std::vector<std::size_t> displayOrder(const char* name);

// Options of ffmpeg for MPEG-4 video. Transforms round in different ways; this one does as our own decoder.
inline constexpr const char* kMpeg4Decoding = "-threads 1 -cpuflags 0 -idct xvid ";

// The MD5 of each picture of a file in 4:2:0, as ffmpeg decodes and shows them.
std::vector<std::string> pictureSums(const std::filesystem::path& path);

// All pictures of a file, one behind the other: red, green and blue as ffmpeg shows them.
std::vector<std::uint8_t> pixelsOf(const std::filesystem::path& path);
// The mean difference of a byte; of other sizes it is as large as can be.
double difference(std::span<const std::uint8_t> one, std::span<const std::uint8_t> other);
// Which picture of a clip, given as its pixels, a picture file shows. -1 when it is none of them.
int pictureIn(const std::filesystem::path& file, std::span<const std::uint8_t> clip);

// For what other threads bring about. Patient, so that no test depends on the speed of the machine; false
// when it never comes.
template <typename Ready>
bool waitFor(Ready isReady) {
    for (int i = 0; i < 20'000; ++i) {
        if (isReady()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

// A folder of the test's own, gone with the object: tests run side by side. Throws when its disk is nearly
// full.
class TempFolder {
public:
    TempFolder();
    ~TempFolder();
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(const char* name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};

// Ends the process as a return from main does, but slowly: threads that still run get the time to stumble
// over what was destroyed. For death tests.
[[noreturn]] void endProcess();

}  // namespace testkit
