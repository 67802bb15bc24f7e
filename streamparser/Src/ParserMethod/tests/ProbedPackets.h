/*
 * Brings the frames that the library reads and the packets that ffprobe prints into one shape, so
 * that tests can compare them by sum, size, key mark and time. Both overloads of packetsOf sort by
 * track: one by ffprobe's stream number, the other with 0 for pictures and 1 plus the channel for
 * sound, so they agree only where pictures are the first stream. indexedFrames gets the frames
 * through an index, and expectSame compares two tracks.
 */
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstddef>
#include <filesystem>
#include <map>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "infra/Utils/Checksum.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ParserMethod/tests/IndexedFile.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

// The frames of a container beside the packets that ffprobe finds in it.
namespace Quzon::StreamParser {

struct Packet {
    std::string sum;
    long time = 0;  // ms, of decoding
    bool isKey = false;
    std::size_t size = 0;
    long shown = 0;  // ms, of display; 0 where the file doesn't tell it
};
using Packets = std::map<int, std::vector<Packet>>;  // by the stream's number

inline Packets packetsOf(const std::filesystem::path& path) {
    const std::vector<std::uint8_t> csv = testkit::outputOf(
        "ffprobe -v error -show_data_hash MD5 -show_entries "
        "packet=stream_index,pts_time,dts_time,size,flags,data_hash "
        "-of csv=p=0 " +
        testkit::quoted(path));
    std::istringstream lines(std::string(csv.begin(), csv.end()));
    Packets packets;
    for (std::string stream, shown, time, size, flags, sum; std::getline(lines, stream, ',');) {
        for (std::string* field : {&shown, &time, &size, &flags}) std::getline(lines, *field, ',');
        std::getline(lines, sum);
        if (sum.empty()) std::getline(lines, sum);  // behind what it tells of samples to be skipped
        // The sum follows the name of its method and a colon; 32 digits are an MD5 sum, and
        // anything behind them is dropped. Seconds become whole milliseconds, 0.033367 becoming
        // 33. Only the time of display may be N/A: std::stod throws if that of decoding is.
        packets[std::stoi(stream)].push_back(
            {sum.substr(sum.find(':') + 1, 32), std::lround(std::stod(time) * 1000), flags[0] == 'K',
             std::stoul(size), shown == "N/A" ? 0 : std::lround(std::stod(shown) * 1000)});
    }
    return packets;
}

inline Packets packetsOf(const std::vector<SeenFrame>& frames) {
    Packets packets;
    for (const SeenFrame& frame : frames) {
        const bool isSound = frame.info.type == FrameType::Audio;
        // An AAC payload begins with an ADTS header, which the packets of ffprobe don't have, so
        // sum and size leave it out.
        const std::size_t header = frame.info.encodeType == AudioCodec::AAC ? kAdtsHeaderSize : 0;
        packets[isSound ? 1 + frame.info.channelIndex : 0].push_back(
            {Quzon::Infra::md5Hex(Bytes(frame.payload).subspan(header)),
             static_cast<long>(frame.info.timeStamp), isSound || isKeyFrame(frame.info),
             frame.payload.size() - header, static_cast<long>(frame.info.timeStamp)});
    }
    return packets;
}

inline void expectSame(const std::vector<Packet>& ours, const std::vector<Packet>& theirs) {
    ASSERT_EQ(ours.size(), theirs.size());
    for (std::size_t i = 0; i < ours.size(); ++i) {
        ASSERT_EQ(ours[i].sum, theirs[i].sum) << i;
        ASSERT_EQ(ours[i].isKey, theirs[i].isKey) << i;
        ASSERT_NEAR(static_cast<double>(ours[i].time), static_cast<double>(theirs[i].time), 1) << i;
    }
}

// As the play library reads a file.
inline std::vector<SeenFrame> indexedFrames(const std::filesystem::path& path) {
    FrameList list;
    forIndexedFrames(path, [&list](SP_FRAME_INFO& frame) { list.OnFrame(frame); });
    // Without the move the list would be copied, as a member of a local variable isn't moved by
    // itself.
    return std::move(list.frames);
}

}  // namespace Quzon::StreamParser
