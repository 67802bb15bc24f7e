/*
 * Has the ffmpeg program encode made-up sound while the test runs, and compares what our MP3, MP2
 * and Vorbis decoders make of it with libmad or ffmpeg. sound and encode build and run the
 * command, decode feeds one of our decoders in pieces, and farthest finds the greatest difference
 * between two results. MP2 must match exactly; against other MP3 and Vorbis decoders a difference
 * of 2 is allowed. Some tests first rewrite frame headers, add tags or take packets out of their
 * pages, and expect the same sound.
 */
#include <gtest/gtest.h>
#include <mad.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "codecs/audio/mpeg/Mp2Decoder.h"
#include "codecs/audio/mpeg/Mp3Decoder.h"
#include "codecs/audio/vorbis/VorbisDecoder.h"
#include "testkit/Testkit.h"

namespace {

using namespace codecs;
using Bytes = std::vector<std::uint8_t>;
using Samples = std::vector<std::int16_t>;

// Three each for MPEG 2.5, 2 and 1, in this order.
constexpr int kRates[] = {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};

// A second of tones, noise and clicks, which make the encoders use all that they have.
std::string sound(int rate, int channels) {
    const std::string r = std::to_string(rate);
    // The double quotes are for the shell, because of the bar and the brackets, and the single
    // ones for ffmpeg, where a comma would begin another filter. The clicks last 3 ms and come
    // every 0.4 s.
    return "-f lavfi -i "
           "\"aevalsrc='0.3*sin(880*PI*t*(1+t))+0.2*(random(0)-0.5)+if(lt(mod(t,0.4),0.003),0.4,0)|"
           "0.4*sin(1000*PI*t)+0.1*(random(1)-0.5)+if(lt(mod(t,0.4),0.003),0.3,0)':s=" +
           r + ":d=1\" -ac " + std::to_string(channels) + " ";
}

Bytes encode(const std::string& arguments, const char* format) {
    // The arguments must end in a blank, as "-f" follows directly. The last dash sends the result
    // to standard output.
    return testkit::outputOf("ffmpeg -nostdin -v error " + arguments + "-f " + format + " -");
}

Samples samplesIn(const Bytes& pcm) {
    Samples samples;
    for (std::size_t i = 0; i + 1 < pcm.size(); i += 2)
        samples.push_back(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&pcm[i])));
    return samples;
}

Samples decodeWithFFmpeg(const char* decoder, const Bytes& stream) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "stream", stream);
    // In front of -i the option chooses the decoder; behind it, it would choose an encoder.
    return samplesIn(
        encode("-c:a " + std::string(decoder) + " -i " + testkit::quoted(folder / "stream") + " ", "s16le"));
}

template <typename Decoder>
Samples decode(const Bytes& stream, std::size_t piece = SIZE_MAX) {
    // Without a piece size the whole stream goes in at once, since the smaller of SIZE_MAX and the
    // rest is the rest.
    Decoder decoder;
    Samples samples;
    Bytes pcm(4 << 20);
    for (std::size_t at = 0; at < stream.size(); at += std::min(piece, stream.size() - at)) {
        AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
        EXPECT_EQ(decoder.decode(&stream[at], static_cast<int>(std::min(piece, stream.size() - at)), out), 0);
        const Samples part = samplesIn({pcm.begin(), pcm.begin() + out.length});
        samples.insert(samples.end(), part.begin(), part.end());
    }
    return samples;
}

int farthest(const Samples& ours, const Samples& theirs) {
    // Two 16 bit samples differ by 65535 at most, so this fails under any bound a test may set.
    // Nothing decoded is no agreement either.
    if (ours.size() != theirs.size() || ours.empty()) return 65536;
    int worst = 0;
    for (std::size_t i = 0; i < ours.size(); ++i) worst = std::max(worst, std::abs(ours[i] - theirs[i]));
    return worst;
}

Samples decodeWithMad(Bytes stream) {
    // libmad reads on behind a frame and won't decode the last one without these bytes. The stream
    // is a copy, so the caller's stays as it is.
    stream.insert(stream.end(), MAD_BUFFER_GUARD, 0);
    mad_stream input;
    mad_frame frame;
    mad_synth synthesis;
    mad_stream_init(&input);
    mad_frame_init(&frame);
    mad_synth_init(&synthesis);
    mad_stream_buffer(&input, stream.data(), stream.size());
    Samples samples;
    // Lost sync and broken frames are recoverable and passed over. Running out of data is not, and
    // ends the loop.
    while (mad_frame_decode(&frame, &input) == 0 || MAD_RECOVERABLE(input.error)) {
        if (input.error != MAD_ERROR_NONE) {
            // Reset by hand, or the next good frame could be taken for a failed one.
            input.error = MAD_ERROR_NONE;
            continue;
        }
        mad_synth_frame(&synthesis, &frame);
        for (int i = 0; i < synthesis.pcm.length; ++i) {
            for (int channel = 0; channel < synthesis.pcm.channels; ++channel) {
                // libmad's numbers have 28 bits of fraction and ours 15, so 13 go, with half of
                // the last place added first. 0.5 is 2^27 and becomes 16384; 1.0 becomes 32768 and
                // is clamped to 32767.
                constexpr int kMore = MAD_F_FRACBITS - 15;
                const int sample = (synthesis.pcm.samples[channel][i] + (1 << (kMore - 1))) >> kMore;
                samples.push_back(static_cast<std::int16_t>(std::clamp(sample, -32768, 32767)));
            }
        }
    }
    mad_synth_finish(&synthesis);
    mad_frame_finish(&frame);
    mad_stream_finish(&input);
    return samples;
}

// Calls `change` with each frame's header.
template <typename Change>
void forHeaders(Bytes& stream, Change change) {
    for (std::size_t at = 0; at + 4 <= stream.size();) {
        // Read before the change, which may take away what the length is computed from. The stream
        // must consist of frames alone, since the next header is looked for right behind each.
        const std::size_t length = readMpegHeader(&stream[at])->frameLength();
        change(&stream[at]);
        at += length;
    }
}

}  // namespace

TEST(Mp3, SoundsAsInOtherPlayers) {
    for (const int rate : kRates) {
        for (const int channels : {1, 2}) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, " << channels << " channels");
            // No info frame and no tag, so both decoders see the same frames and give equally many
            // samples.
            const Bytes stream =
                encode(sound(rate, channels) + "-c:a libmp3lame -write_xing 0 -id3v2_version 0 ", "mp3");
            const Samples ours = decode<Mp3Decoder>(stream);
            EXPECT_LE(farthest(ours, decodeWithMad(stream)), 2);
            if (channels == 2 && rate == 44100) {
                EXPECT_EQ(decode<Mp3Decoder>(stream, 1), ours) << "byte by byte";
            }
        }
    }
}

// No encoder at hand makes it, but a joint stereo stream can be read like that.
TEST(Mp3, HearsIntensityStereo) {
    Bytes stream =
        encode(sound(44100, 2) + "-c:a libmp3lame -joint_stereo 1 -write_xing 0 -id3v2_version 0 ", "mp3");
    forHeaders(stream, [](std::uint8_t* header) {
        // The top two bits are the channel mode. Bit 0x10 turns intensity stereo on in a joint
        // stereo frame and leaves its length as it is.
        if (header[3] >> 6 == MpegHeader::JointStereo) header[3] |= 0x10;
    });
    EXPECT_LE(farthest(decode<Mp3Decoder>(stream), decodeWithFFmpeg("mp3float", stream)), 2);
}

TEST(Mp3, TagsAreNoSound) {
    const Bytes frames = encode(sound(32000, 1) + "-c:a libmp3lame -write_xing 0 -id3v2_version 0 ", "mp3");
    const Samples wanted = decode<Mp3Decoder>(frames);
    Bytes tagged{'I', 'D', '3', 4, 0, 0x40, 0, 0, 1, 2};  // 130 bytes, an extended header among them
    // The tag's size has 7 bits to a byte: 1 * 128 + 2 = 130, and 10 for its head. The 0xFF
    // filling looks like the beginning of a frame header, so the tag has to be skipped by its
    // size.
    tagged.resize(140, 0xFF);
    tagged.insert(tagged.end(), frames.begin(), frames.end());
    tagged.insert(tagged.end(), {'T', 'A', 'G'});
    // With the three letters this makes the 128 bytes of the old kind of tag at the end.
    tagged.resize(tagged.size() + 125, 0xFF);
    EXPECT_EQ(decode<Mp3Decoder>(tagged), wanted);
    EXPECT_EQ(decode<Mp3Decoder>(tagged, 11), wanted);
}

TEST(Mp2, SoundsAsInFFmpeg) {
    for (const int rate : {16000, 24000, 32000, 44100, 48000}) {
        for (const int channels : {1, 2}) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, " << channels << " channels");
            Bytes stream = encode(sound(rate, channels) + "-c:a mp2 ", "mp2");
            // Taken before the headers are changed below, and the yardstick for all three runs.
            const Samples wanted = decodeWithFFmpeg("mp2", stream);
            EXPECT_EQ(decode<Mp2Decoder>(stream), wanted);
            EXPECT_EQ(decode<Mp2Decoder>(stream, 61), wanted);
            // The free format: no frame tells its length.
            forHeaders(stream, [](std::uint8_t* header) { header[2] &= 15; });
            // A bit rate index of 0 leaves the decoder to find the length from the distance
            // between headers, here with pieces of 997 bytes that end at changing places.
            EXPECT_EQ(decode<Mp2Decoder>(stream, 997), wanted);
        }
    }
}

TEST(Vorbis, SoundsAsInFFmpegToItsEnd) {
    const Bytes stream = encode(sound(44100, 2) + "-c:a libvorbis ", "ogg");
    const Samples ours = decode<VorbisDecoder>(stream);
    EXPECT_LE(farthest(ours, decodeWithFFmpeg("vorbis", stream)), 2);
    EXPECT_EQ(decode<VorbisDecoder>(stream, 3), ours);

    // The packets of the same pages, each with its length in front.
    Bytes packets, packet;
    // A page has a head of 27 bytes, the last of which counts the segments, then a byte with the
    // length of each segment, then their data.
    for (std::size_t at = 0; at + 27 <= stream.size();) {
        const std::size_t segments = stream[at + 26];
        std::size_t data = at + 27 + segments;
        for (std::size_t i = 0; i < segments; ++i) {
            const std::uint8_t length = stream[at + 27 + i];
            packet.insert(packet.end(), &stream[data], &stream[data] + length);
            data += length;
            // A segment of 255 bytes says that the packet goes on, if need be on the next page, so
            // the packet is kept across pages. 600 bytes are 255 + 255 + 90, and 510 end with a
            // segment of 0.
            if (length == 255) continue;
            // Two bytes, the low one first.
            packets.push_back(static_cast<std::uint8_t>(packet.size()));
            packets.push_back(static_cast<std::uint8_t>(packet.size() >> 8));
            packets.insert(packets.end(), packet.begin(), packet.end());
            packet.clear();
        }
        at = data;
    }
    Samples fromPackets = decode<VorbisDecoder>(packets, 1000);
    ASSERT_GE(fromPackets.size(), ours.size()) << "only pages tell where the last packet ends";
    // The end of the sound is told by a position in the last page, so here some samples come after
    // it and are cut off.
    fromPackets.resize(ours.size());
    EXPECT_EQ(fromPackets, ours);
}

TEST(Vorbis, SaysWhatIsNone) {
    VorbisDecoder decoder;
    const Bytes stream(100, 1);
    Bytes pcm(100);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = 100};
    EXPECT_EQ(decoder.decode(nullptr, 1, out), -2);
    EXPECT_EQ(decoder.decode(stream.data(), 0, out), -3);
    // Read as a length, the first two bytes ask for 0x0101 = 257 bytes and 98 follow, so the
    // decoder waits for more.
    EXPECT_EQ(decoder.decode(stream.data(), 100, out), 0) << "the first packet isn't whole";
    // Length 4 and all four bytes are there, but they are no Vorbis header.
    const Bytes wrong{4, 0, 1, 2, 3, 4};
    EXPECT_EQ(VorbisDecoder().decode(wrong.data(), 6, out), -7);
}
