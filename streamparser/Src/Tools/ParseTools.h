#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "infra/Records/FrameRecord.h"

// Small helpers of the container readers. Numbers and checksums are read with infra/Utils, dates with
// infra/Utils/PackedTime.h.

namespace Quzon::StreamParser {

// Four-character codes are compared in upper case.
void StrToUpper(std::span<std::uint8_t> text);

// The time stamps of MP4 files, which are those of Greenwich, as a clock showed them here. They count seconds
// from 1904, but many writers count from 1970: numbers below that distance are taken so.
SP_TIME Mp4TimeToDateTime(std::uint64_t seconds);

// The AudioCodec of a WAVE format tag; 0 for one that is not supported.
int WaveFormatTagToAudioEncodeType(std::uint16_t tag);

// Offset of the first MP4 box of this type: where its size stands, four bytes before the type.
std::optional<std::size_t> FindBoxType(std::span<const std::uint8_t> data, std::string_view type);

// Replaces the length before each unit of an MP4 sample by a start code, in place. A length that cannot be
// right ends it: the rest stays as it is.
void AvccToAnnexB(std::span<std::uint8_t> sample);

// The fraction nearest to rate/scale whose parts fit 16 bits, as frame records have it.
std::pair<std::uint16_t, std::uint16_t> FitFraction(std::uint64_t rate, std::uint64_t scale);

}  // namespace Quzon::StreamParser
