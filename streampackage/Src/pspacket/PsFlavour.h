#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

#include "streampackage/Src/StreamPackageAPI.h"

namespace Quzon::StreamPackage {

// What the program streams of different makers and platforms have of their own.
struct PsFlavour {
    int container;  // of SGContainer
    std::span<const int> video;
    std::size_t videoCount;  // of that list, without other numbers of the same codec
    std::span<const int> audio;
    int sampleRate = 0;           // the only one of its sound; 0: any
    bool hasDescriptors = false;  // the map tells format and date
    bool isAligned = false;       // packets are multiples of 4 bytes long, times begin at 0, maps are longer
};

namespace PsCodecs {
// The last one is H.264 by another number.
inline constexpr int kVideo[] = {VideoCodec::H264,  VideoCodec::H265, VideoCodec::MPEG4,
                                 VideoCodec::MPEG2, VideoCodec::SVAC, VideoCodec::H264High};
inline constexpr int kQzVideo[] = {VideoCodec::H264,  VideoCodec::H265,    VideoCodec::MPEG4,
                                   VideoCodec::MPEG2, VideoCodec::MJPEG,   VideoCodec::SVAC,
                                   VideoCodec::H26L,  VideoCodec::H264High};
inline constexpr int kGaysVideo[] = {VideoCodec::H264, VideoCodec::H265,  VideoCodec::MPEG4,
                                     VideoCodec::SVAC, VideoCodec::SVAC2, VideoCodec::H264High};
inline constexpr int kGdVideo[] = {VideoCodec::H264, VideoCodec::MPEG4, VideoCodec::H264High};
inline constexpr int kCdjfVideo[] = {VideoCodec::H264, VideoCodec::H265, VideoCodec::MPEG4,
                                     VideoCodec::H264High};
inline constexpr int kAudio[] = {AudioCodec::AAC, AudioCodec::MP2};
inline constexpr int kGaysAudio[] = {AudioCodec::G711a, AudioCodec::G723_1, AudioCodec::G729};
inline constexpr int kGdAudio[] = {AudioCodec::G711a, AudioCodec::G711uOther};
inline constexpr int kCdjfAudio[] = {AudioCodec::AAC, AudioCodec::MP2, AudioCodec::G711a,
                                     AudioCodec::G711uOther};
}  // namespace PsCodecs

inline constexpr PsFlavour kPsFlavours[] = {
    {SGContainer::PS, PsCodecs::kVideo, 4, PsCodecs::kAudio},
    {SGContainer::QzPS, PsCodecs::kQzVideo, 5, PsCodecs::kAudio, 0, true},
    {SGContainer::GaysPS, PsCodecs::kGaysVideo, 5, PsCodecs::kGaysAudio, 8000},
    {SGContainer::GdPS, PsCodecs::kGdVideo, 2, PsCodecs::kGdAudio, 0, false, true},
    {SGContainer::CdjfPS, PsCodecs::kCdjfVideo, 3, PsCodecs::kCdjfAudio},
};

}  // namespace Quzon::StreamPackage
