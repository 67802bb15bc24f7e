#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

namespace Quzon::StreamPackage {

// The head of an ASF file, always of the same length: it is written again as more becomes known.
class CAsfHeader {
public:
    static constexpr std::size_t kLength = 818;  // with the head of the data behind it
    static constexpr std::size_t kMostCodecData = 192;
    static constexpr std::uint32_t kPacketLength = 2076;

    explicit CAsfHeader(bool isBroadcast) : isBroadcast_(isBroadcast) {}

    // Codec data that is too long has to stay in the pictures.
    void SetVideo(const SGFrameInfo& key, std::vector<std::uint8_t> codecData, std::uint64_t interval);
    void SetAudio(const SGFrameInfo& frame, std::uint16_t aacConfig);
    bool HasAudio() const { return audio_.channels > 0; }

    std::uint64_t packets = 0;
    std::uint64_t fileLength = 0;  // 0 as long as the file isn't complete
    std::uint64_t duration = 0;    // in units of 100 ns, as all times in the file

    std::vector<std::uint8_t> Build() const;
    struct IndexEntry {
        std::uint32_t packet;
        std::uint16_t count;
    };
    // One entry a second: where the last key frame before it begins.
    static std::vector<std::uint8_t> BuildIndex(const std::vector<IndexEntry>& entries);

private:
    const bool isBroadcast_;
    SGFrameInfo video_, audio_;
    std::vector<std::uint8_t> codecData_;
    std::uint64_t interval_ = 0;  // from picture to picture
    std::uint64_t created_ = 0;
    std::uint16_t aacConfig_ = 0;
};

}  // namespace Quzon::StreamPackage
