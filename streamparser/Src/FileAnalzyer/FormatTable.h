#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "infra/Records/FrameRecord.h"

namespace Quzon::StreamParser {

namespace FormatFields {

// What frames have in common: one list of fields takes it out of a record and puts it back.
template <typename Frame>
auto OfFrame(Frame& f) {
    return std::tie(f.streamType, f.encodeType, f.frameRate, f.rateNumerator, f.rateDenominator, f.width,
                    f.height, f.codedWidth, f.codedHeight, f.interlace, f.fieldFlags, f.rotation, f.bitDepth,
                    f.h265Value, f.bPictures, f.sampleRate, f.bitsPerSample, f.channels, f.audioBitRate,
                    f.channelIndex, f.channelCount, f.streamCount, f.programCount, f.programNumber,
                    f.channelId, f.encryption.method, f.byte8B, f.bytes94, f.bytes96, f.sharesPacket);
}
template <typename Extension>
auto OfExtension(Extension& e) {
    return std::tie(e.bytes85, e.bytes91, e.has93, e.values93, e.gridColumns, e.gridRows, e.gridWidth,
                    e.gridHeight, e.gridTableOffset, e.gridTableSize, e.byte9A, e.words9A, e.bytes9B,
                    e.word9C, e.byte6Of9C, e.byte7Of9C, e.wordB0, e.columnsB4, e.rowsB4, e.tableOffsetB4,
                    e.tableSizeB4);
}

template <typename... T>
std::tuple<std::remove_cvref_t<T>...> ValuesOf(std::tuple<T...>);

}  // namespace FormatFields

// Keeps once what many frames of an index have in common, under a number.
class CFormatTable {
public:
    std::uint32_t Add(const SP_FRAME_INFO& frame);
    void Restore(std::uint32_t number, SP_FRAME_INFO& frame) const;

private:
    struct Format {
        decltype(FormatFields::ValuesOf(FormatFields::OfFrame(std::declval<SP_FRAME_INFO&>()))) frame;
        decltype(FormatFields::ValuesOf(
            FormatFields::OfExtension(std::declval<SP_FRAME_INFO_EX&>()))) extension;
        auto operator<=>(const Format&) const = default;
    };

    std::map<Format, std::uint32_t> numbers_;
    std::vector<const Format*> formats_;   // the keys of numbers_
    std::array<std::uint32_t, 4> last_{};  // by frame type: mostly a frame is like the one before it
};

}  // namespace Quzon::StreamParser
