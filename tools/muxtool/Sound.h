#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

// The sound for a record, cut into frames as recorders store them, each with the time at which it begins.
struct Sound {
    std::vector<std::uint8_t> data;  // what the frames point into
    std::vector<SGFrameInfo> frames;
};

// The name tells the format: .alaw and .mulaw (8000 Hz, one channel), .aac (with ADTS headers) or .mp2.
// Throws std::runtime_error when the file is none of these or cannot be read.
bool isSound(const std::filesystem::path& path);
Sound readSound(const std::filesystem::path& path);
