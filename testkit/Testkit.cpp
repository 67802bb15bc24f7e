/*
 * Gives tests their clips, files, temporary folders and the answers of ffmpeg and ffprobe.
 * Commands are put together as shell text, with paths passed through quoted, and run by outputOf,
 * which collects their output in memory. What is known of a clip's pictures is read from a text
 * file beside it, and pictures are compared as plain RGB bytes. Most failures are thrown as
 * runtime_error with the path or command in the text.
 */
#include "testkit/Testkit.h"

#include <stdlib.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>

namespace testkit {
namespace {

// Set by endProcess and read when lastMoment is destroyed. It has no destructor to run, so it can
// still be read that late.
std::atomic<bool> isEnding = false;

struct LastMoment {
    ~LastMoment() {
        if (isEnding) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
};
// Constructed before everything else, so that all of that is gone when this is destroyed.
__attribute__((init_priority(101))) const LastMoment lastMoment;

}  // namespace

// std::exit destroys static objects but not the locals of the functions that are still running.
// The flag has to be set before it, or the process would end without the delay.
void endProcess() {
    isEnding = true;
    std::exit(0);
}

std::filesystem::path clip(const char* name) {
    const auto path = std::filesystem::path(TESTKIT_CLIPS) / name;
    if (!std::filesystem::exists(path)) throw std::runtime_error("no such clip: " + path.string());
    return path;
}

// Unlike clip, these two don't throw for a missing path, so that a test can look for itself and
// skip.
std::filesystem::path referenceSound(const char* name) { return std::filesystem::path(TESTKIT_SOUND) / name; }
std::filesystem::path footage(const char* name) { return std::filesystem::path(TESTKIT_FOOTAGE) / name; }

std::vector<std::uint8_t> readFile(const std::filesystem::path& path) {
    std::ifstream in(path, std::ios::binary);
    if (!in) throw std::runtime_error("cannot read " + path.string());
    return {std::istreambuf_iterator<char>(in), std::istreambuf_iterator<char>()};
}

void writeFile(const std::filesystem::path& path, std::span<const std::uint8_t> bytes) {
    std::ofstream out(path, std::ios::binary);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    // Small writes may wait in the buffer, and a full disk shows when they are flushed. The
    // destructor would hide that error.
    if (!out.flush()) throw std::runtime_error("cannot write " + path.string());
}

std::string quoted(const std::filesystem::path& path) {
    std::string word = "'";
    // Inside single quotes the shell takes everything literally but the quote itself, which has to
    // close, escape and reopen them: it's becomes 'it'\''s'.
    for (const char letter : path.string()) word += letter == '\'' ? "'\\''" : std::string(1, letter);
    return word + "'";
}

std::vector<std::uint8_t> outputOf(const std::string& command) {
    std::vector<std::uint8_t> output;
    FILE* const pipe = ::popen(command.c_str(), "r");
    if (!pipe) throw std::runtime_error("cannot start " + command);
    std::array<std::uint8_t, 65536> part;
    // fread returns less than a full part at the end of the output and then 0, which ends the
    // loop.
    while (const std::size_t size = std::fread(part.data(), 1, part.size(), pipe))
        output.insert(output.end(), part.begin(), part.begin() + static_cast<std::ptrdiff_t>(size));
    // Waits for the command and yields its status. Output that came before a failure is dropped.
    if (::pclose(pipe) != 0) throw std::runtime_error("failed: " + command);
    return output;
}

void makeWithFfmpeg(const std::string& arguments, const std::filesystem::path& path) {
    // Without -nostdin ffmpeg would read from the terminal of the tests, and without -y it would
    // not replace an existing file.
    outputOf("ffmpeg -nostdin -v error -y " + arguments + " " + quoted(path));
}

std::string inputClip(const char* name) {
    const std::filesystem::path path = clip(name);
    // How much of a WAV file makes a packet differs between versions otherwise.
    return (path.extension() == ".wav" ? "-max_size 4096 -i " : "-i ") + quoted(path) + " ";
}

namespace {

Probe readProbe(const char* name) {
    std::ifstream in(clip((std::string(name) + ".probe").c_str()));
    Probe result;
    int length = 0;  // of a picture, in units of the stream
    for (std::string line; std::getline(in, line);) {
        ProbedFrame frame;
        // A line counts as a frame when all five fields are read; otherwise it is tried as a
        // packet and then as a stream. With "stream,1/90000" and "packet,3600", per becomes 1 *
        // 3600 and 90000/3600 gives 25 frames a second.
        if (std::sscanf(line.c_str(), "frame,%zu,%zu,%d,%d,%c", &frame.position, &frame.size, &frame.width,
                        &frame.height, &frame.kind) == 5)
            result.frames.push_back(frame);
        else if (std::sscanf(line.c_str(), "packet,%d", &length) != 1)
            std::sscanf(line.c_str(), "stream,%d/%d", &result.per, &result.rate);
    }
    // Versions differ in the rates that they tell: some count fields.
    result.per *= length;
    // per is also 0 when the stream or packet line is missing. Callers may thus divide by it.
    if (result.frames.empty() || result.per == 0)
        throw std::runtime_error(std::string("nothing known of ") + name);
    return result;
}

}  // namespace

Probe probe(const char* name) {
    Probe result = readProbe(name);
    // The file lists frames as they are shown. Sorted by position they stand as in the stream: 0,
    // 900, 500 becomes 0, 500, 900. displayOrder leaves out this step.
    std::ranges::sort(result.frames, {}, &ProbedFrame::position);
    return result;
}

std::vector<std::size_t> displayOrder(const char* name) {
    std::vector<std::size_t> positions;
    for (const ProbedFrame& frame : readProbe(name).frames) positions.push_back(frame.position);
    return positions;
}

std::vector<std::string> pictureSums(const std::filesystem::path& path) {
    // The codec has to be known first, since options for the decoder must stand before -i.
    const auto codec = outputOf(
        "ffprobe -v error -select_streams v:0 -show_entries stream=codec_name -of csv=p=0 " + quoted(path));
    std::string options;
    if (std::string(codec.begin(), codec.end()).starts_with("mpeg4")) options = kMpeg4Decoding;
    if (path.extension() == ".m4v") options += " -f m4v";
    const auto output = outputOf("ffmpeg -nostdin -v error " + options + " -i " + quoted(path) +
                                 " -map 0:v -pix_fmt yuv420p -f framemd5 -vsync 0 -");
    std::istringstream text(std::string(output.begin(), output.end()));
    std::vector<std::string> sums;
    // Lines with # are the head of the framemd5 output. In the others the sum is the last field,
    // 32 hexadecimal digits behind the last space.
    for (std::string line; std::getline(text, line);)
        if (!line.starts_with('#')) sums.push_back(line.substr(line.rfind(' ') + 1, 32));
    return sums;
}

std::vector<std::uint8_t> pixelsOf(const std::filesystem::path& path) {
    return outputOf("ffmpeg -nostdin -v error -i " + quoted(path) + " -vsync 0 -f rawvideo -pix_fmt rgb24 -");
}

double difference(std::span<const std::uint8_t> one, std::span<const std::uint8_t> other) {
    // Also keeps an empty input from dividing by zero. 255 is the greatest difference that two
    // bytes can have.
    if (one.empty() || one.size() != other.size()) return 255;
    std::int64_t sum = 0;
    for (std::size_t i = 0; i < one.size(); ++i) sum += std::abs(one[i] - other[i]);
    return static_cast<double>(sum) / static_cast<double>(one.size());
}

// Compares the file with each picture of the clip and keeps the closest whose mean difference is
// below kSame; of equals the first wins. The clip must have the same width and height, because the
// file's size in bytes is the step through it.
int pictureIn(const std::filesystem::path& file, std::span<const std::uint8_t> clip) {
    constexpr double kSame = 8;  // also of a JPEG that isn't of the best quality
    const auto picture = pixelsOf(file);
    int closest = -1;
    double least = kSame;
    // Without the test for an empty picture the step would be 0 and the loop would not end. A
    // remainder shorter than a picture is left out.
    for (std::size_t at = 0; !picture.empty() && at + picture.size() <= clip.size(); at += picture.size()) {
        const double now = difference(picture, clip.subspan(at, picture.size()));
        if (now >= least) continue;
        least = now;
        closest = static_cast<int>(at / picture.size());
    }
    return closest;
}

TempFolder::TempFolder() {
    const std::filesystem::path parent = std::filesystem::temp_directory_path();
    // The program asks its user what to do when there is little room, and tests would wait for the answer.
    constexpr std::uintmax_t kLeastRoom = 128 << 20;
    if (std::filesystem::space(parent).available < kLeastRoom)
        throw std::runtime_error("less than 128 MB are free in " + parent.string());
    // mkdtemp replaces the six X in place, so name holds the real path afterwards.
    std::string name = (parent / "vaultine-test-XXXXXX").string();
    if (!mkdtemp(name.data())) throw std::runtime_error("cannot make " + name);
    path_ = name;
}

TempFolder::~TempFolder() {
    std::error_code ignored;
    // With an error code it doesn't throw for files that can't be removed; an exception leaving a
    // destructor would end the process.
    std::filesystem::remove_all(path_, ignored);
}

}  // namespace testkit
