#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <sstream>
#include <string>
#include <vector>

#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "testkit/Testkit.h"

// What goes into the muxers, and what others say of their files.

inline std::string told(const std::string& command) {
    const std::vector<std::uint8_t> text = testkit::outputOf(command + " 2>&1");
    return {text.begin(), text.end()};
}

// Numbers that ffprobe tells of the packets of a track, one a packet.
inline std::vector<double> probed(const std::filesystem::path& path, const std::string& track,
                                  const std::string& entry) {
    std::istringstream lines(told("ffprobe -v error -select_streams " + track + " -show_entries packet=" +
                                  entry + " -of csv=p=0 " + testkit::quoted(path)));
    std::vector<double> numbers;
    for (std::string line; std::getline(lines, line);) numbers.push_back(std::stod(line));
    return numbers;
}

// Pictures and sound of two clips as a recorder would give them, all with time stamps.
inline std::vector<SeenFrame> recorded(const char* video, const char* sound) {
    std::vector<SeenFrame> frames = Quzon::StreamParser::indexedFrames(testkit::clip(video));
    for (std::size_t i = 0; i < frames.size(); ++i)
        frames[i].info.timeStamp = static_cast<std::uint32_t>(i * 40);
    std::vector<SeenFrame> heard = Quzon::StreamParser::indexedFrames(testkit::clip(sound));
    frames.insert(frames.end(), heard.begin(), heard.end());
    std::ranges::stable_sort(frames, {}, [](const SeenFrame& frame) { return frame.info.timeStamp; });
    return frames;
}
