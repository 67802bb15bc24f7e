/*
 * Builds the boxes that tell a player how to decode a track, and returns them as bytes for
 * CMp4Track::SetEntry. DescribePictures takes the decoder's settings from the key frame itself and
 * also reports whether they were all there, so that the caller can try again with a later one.
 * DescribeSound gets the AAC settings from its caller and chooses between the plain, the MP4 and
 * the QuickTime layout. Both close their boxes in an inner block before they copy the bytes, since
 * sizes are filled in at that point.
 */
#include "streampackage/Src/mp4packet/SampleEntry.h"

#include <algorithm>

#include "streampackage/Src/mp4packet/Box.h"
#include "streampackage/Src/tool/ByteWriter.h"
#include "streampackage/Src/tool/CodecConfig.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/H265ESParser.h"

namespace Quzon::StreamPackage {

namespace {

using StreamParser::Bytes;
using StreamParser::ParameterSets;

void PutHevcConfig(BeWriter& out, const ParameterSets& found) {
    StreamParser::H265Sps sps;
    // Without a set the defaults are written, and DescribePictures reports the entry as
    // incomplete.
    if (!found.sps.empty()) sps = StreamParser::ReadH265Sps(found.sps[0]).sps;
    const Box box(out, "hvcC");
    out.Put8(1);
    out.Add(sps.generalProfile);
    out.Put16(0xF000);
    out.Put8(0xFC);
    out.Put8(0xFC | sps.chromaFormat);
    // 10 bits give 2 and so the byte 0xFA. Luma and chroma get the same depth.
    const auto depth = static_cast<std::uint32_t>(sps.format.bitDepth - 8);
    out.Put8(0xF8 | depth);
    out.Put8(0xF8 | depth);
    out.Put16(0);
    out.Put8(0x0F);  // one layer, lengths of four bytes

    const struct {
        int type;
        std::vector<Bytes> sets;
    } arrays[] = {{StreamParser::H265Unit::Vps, FittingSets(found.vps, UINT8_MAX)},
                  {StreamParser::H265Unit::Sps, FittingSets(found.sps, UINT8_MAX)},
                  {StreamParser::H265Unit::Pps, FittingSets(found.pps, UINT8_MAX)}};
    // Must agree with the loop below, which leaves empty arrays out.
    out.Put8(static_cast<std::uint32_t>(
        std::ranges::count_if(arrays, [](const auto& array) { return !array.sets.empty(); })));
    for (const auto& [type, sets] : arrays) {
        if (sets.empty()) continue;
        out.Put8(static_cast<std::uint32_t>(type));
        out.Put16(static_cast<std::uint32_t>(sets.size()));
        for (const Bytes set : sets) PutParameterSet(out, set);
    }
}

using Descriptor = std::vector<std::uint8_t>;

void AppendDescriptor(Descriptor& to, std::uint8_t tag, Bytes content) {
    std::uint8_t length[4];
    // The length stands before the content, so a descriptor has to be finished before it can be
    // put into another: they are built from the inside out.
    const std::size_t count = WriteDescriptorLength(length, static_cast<std::uint32_t>(content.size()));
    to.push_back(tag);
    to.insert(to.end(), length, length + count);
    to.insert(to.end(), content.begin(), content.end());
}

void PutStreamDescriptor(BeWriter& out, bool isVideo, std::uint8_t objectType, Bytes config) {
    // The kind of stream stands above two low bits: 4 << 2 | 1 = 0x11 for pictures, 5 << 2 | 1 =
    // 0x15 for sound.
    Descriptor decoder{objectType, static_cast<std::uint8_t>(isVideo ? 0x11 : 0x15)};
    decoder.resize(decoder.size() + 11);  // buffer size and bit rates, which nobody knows
    // MP2 comes without settings, and then the descriptor is left out rather than written empty.
    if (!config.empty()) AppendDescriptor(decoder, 5, config);
    Descriptor stream{0, static_cast<std::uint8_t>(isVideo ? 1 : 2), 0x10};
    AppendDescriptor(stream, 4, decoder);
    AppendDescriptor(stream, 6, std::array<std::uint8_t, 1>{2});
    Descriptor whole;
    AppendDescriptor(whole, 3, stream);
    const Box box(out, "esds", 0);
    out.Add(whole);
}

const char* NameOf(int encodeType) {
    switch (encodeType) {
        case VideoCodec::MPEG4:
            return "mp4v";
        case VideoCodec::MJPEG:
            return "jpeg";
        case VideoCodec::MPEG2:
            return "mp2v";
        case VideoCodec::H265:
            return "hvc1";
        // Takes in all the numbers that recorders have for H.264, as encodeType comes here
        // unchanged from the frame.
        default:
            return "avc1";
    }
}

void PutEntryStart(BeWriter& out) {
    out.Zeros(6);
    // Number 1 is the single entry that CMp4Track writes into "dref".
    out.Put16(1);  // data reference
}

void PutSoundDescriptor(BeWriter& out, int encodeType, std::uint16_t aacConfig) {
    std::uint8_t config[2];
    Infra::putBe(config, aacConfig);
    if (encodeType == AudioCodec::AAC)
        PutStreamDescriptor(out, false, 0x40, config);
    else
        PutStreamDescriptor(out, false, 0x69, {});
}

void PutQuickTimeFormat(BeWriter& out) {
    {
        // The block ends this box before the next begins; otherwise "mp4a" would lie inside it.
        const Box format(out, "frma");
        out.Name("mp4a");
    }
    const Box format(out, "mp4a");
    out.Zeros(4);
}

}  // namespace

PictureEntry DescribePictures(const SGFrameInfo& key) {
    BeWriter out;
    bool isComplete = true;
    {
        const Box entry(out, NameOf(key.encodeType));
        PutEntryStart(out);
        out.Zeros(16);
        // The size in pixels as coded; stretching for samples that aren't square is left to the
        // width in "tkhd".
        out.Put16(static_cast<std::uint32_t>(key.width));
        out.Put16(static_cast<std::uint32_t>(key.height));
        // 72 dots an inch in both directions, with 16 bits behind the point.
        out.Put({0x480000u, 0x480000u, 0u});
        out.Put16(1);   // frame in a sample
        out.Zeros(32);  // name of the encoder
        out.Put16(24);  // colour depth
        out.Put16(0xFFFF);
        if (isH264(key.encodeType) || key.encodeType == VideoCodec::H265) {
            const ParameterSets sets = StreamParser::FindParameterSets(key.encodeType, payloadOf(key));
            // The configuration box is written even if sets are missing, so the entry keeps its
            // form until a better one replaces it. MJPEG and MPEG-2 need no settings and stay
            // complete.
            isComplete = !sets.sps.empty() && !sets.pps.empty();
            if (key.encodeType == VideoCodec::H265) {
                PutHevcConfig(out, sets);
            } else {
                const Box box(out, "avcC");
                PutAvcConfig(out, sets);
            }
        }
        if (key.encodeType == VideoCodec::MPEG4) {
            const Bytes headers = Mpeg4Headers(payloadOf(key));
            isComplete = !headers.empty();
            PutStreamDescriptor(out, true, 0x20, headers);
        }
    }
    return {out.Bytes(), isComplete};
}

std::vector<std::uint8_t> DescribeSound(const SGFrameInfo& sound, std::uint16_t aacConfig, bool isQuickTime) {
    const bool isPlain = sound.encodeType != AudioCodec::AAC && sound.encodeType != AudioCodec::MP2;
    // Chooses version 1 of the entry, which has four more numbers and a "wave" box. The version
    // field and these additions must go together, or a reader looks for the next box in the wrong
    // place.
    const bool isLong = isQuickTime && !isPlain;
    BeWriter out;
    {
        const Box entry(out, isPlain ? "alaw" : "mp4a");
        PutEntryStart(out);
        out.Put16(isLong ? 1 : 0);
        out.Zeros(6);
        out.Put16(static_cast<std::uint32_t>(sound.channels));
        out.Put16(sound.bitsPerSample > 0 ? static_cast<std::uint32_t>(sound.bitsPerSample) : 16);
        out.Put16(isLong ? 0xFFFE : 0);
        out.Put16(0);
        const auto rate = static_cast<std::uint32_t>(sound.sampleRate);
        // The rate has 16 bits before the point: 48000 becomes 0xBB800000, while 96000 doesn't fit
        // and is written as 0. The track's time scale still holds the real rate.
        out.Put32(rate <= UINT16_MAX ? rate << 16 : 0);
        if (isLong) {
            // Samples in a packet, bytes in a packet, bytes in a frame and bytes in a sample.
            out.Put({1024u, 0u, 0u, 2u});
            const Box wave(out, "wave");
            PutQuickTimeFormat(out);
            PutSoundDescriptor(out, sound.encodeType, aacConfig);
        } else if (!isPlain) {
            PutSoundDescriptor(out, sound.encodeType, aacConfig);
        }
    }
    return out.Bytes();
}

}  // namespace Quzon::StreamPackage
